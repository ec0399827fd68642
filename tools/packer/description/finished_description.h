// What can be told only once a description has been read to its end: sizes that come from a sprite, events
// without code, how pictures are drawn, and sounds and instances that no game could use.
#pragma once

#include <vector>

#include "packer/game_builder.h"

namespace packer {

enum { PHYSICS_CIRCLE, PHYSICS_BOX, PHYSICS_POLYGON };

bool IsOgg(const Sound& sound);

// The names of sprites whose origin is their centre carry the line that says so.
void FinishDescription(GameBuilder& game, const std::vector<Name>& centredSprites, bool drawsSmoothly);

} // namespace packer
