// The keys of the sections [curve], [sequence] and [track] of a game's description.
#pragma once

#include <functional>
#include <map>

#include "packer/description/description_line.h"

namespace packer {

using DescriptionKeys = std::map<std::string, std::function<void(DescriptionLine&)>>;

DescriptionKeys CurveKeys(Curve& curve);
DescriptionKeys SequenceKeys(Sequence& sequence);
// Adds a track to the last sequence. "hero/position" lies below the last track that is named "hero".
DescriptionKeys BeginTrack(std::vector<Sequence>& sequences, const Name& path);
SequenceElement ReadSequenceElement(DescriptionLine& line, const std::vector<Sequence>& sequences);

} // namespace packer
