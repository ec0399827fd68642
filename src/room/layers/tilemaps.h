// Tilemaps: grids of tiles from a tileset. A cell is a number of 32 bits: which tile, and how it is turned.
#pragma once

#include <cstdint>

class RoomLayer;
struct LayerTilemapElement;

enum TileBits : uint32_t {
    TILE_INDEX = 0x7FFFF, // 0 is the empty tile
    TILE_MIRROR = 0x10000000,
    TILE_FLIP = 0x20000000,
    TILE_ROTATE = 0x40000000, // clockwise, after the other two
};
constexpr uint32_t TILE_DEFAULT_MASK = 0x7FFFFFFF;

// What is left of every cell when tilemaps are drawn; each tilemap has a mask of its own besides.
extern uint32_t TileGlobalMask;

// At the current depth, moved along with the layer.
void Tilemap_Draw(const RoomLayer& layer, const LayerTilemapElement& tilemap);
// Without a layer, for game code.
void Tilemap_DrawAt(const LayerTilemapElement& tilemap, float x, float y, float depth);
// One tile, with the current draw colour.
void Tile_Draw(int32_t tileset, uint32_t tile, int32_t frame, float x, float y, float depth);
