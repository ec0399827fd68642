// The data of a vector sprite: its shapes, cut into triangles and given their soft edges. The same bytes
// stand in the sprite's record, and make a ".wzs" file that a game can add while it runs.
#pragma once

#include <cstdint>
#include <vector>

#include "packer/game_builder.h"

namespace packer {

constexpr int32_t VECTOR_DATA_VERSION = 6; // the last one that holds its pictures itself

PictureBounds ShapeBounds(const Sprite& sprite); // right and bottom lie on the outermost edges
PictureBounds ShapeBox(const Sprite& sprite);    // right and bottom are the last pixels inside
std::vector<uint8_t> EncodeVectorData(const Sprite& sprite);

} // namespace packer
