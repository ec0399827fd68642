// Backgrounds: pictures of the data file that rooms draw behind their instances, and tilesets, which are
// backgrounds with a grid of tiles. Both live in one table, filled from the BGND chunk, which rooms read:
// they must be loaded first.
#pragma once

#include <cstdint>

#include "core/byte_reader.h"
#include "core/memory_manager.h"
#include "graphics/textures/texture_pages.h"

// The tiles of a tileset. Image k lies in column k % tileColumns and row k / tileColumns of the picture, with
// a border around it. What a tile shows in a frame of its animation is the number of such an image.
struct TileGrid {
    int32_t tileWidth = 0, tileHeight = 0;
    int32_t tileBorderX = 0, tileBorderY = 0;
    int32_t tileColumns = 0;
    int32_t framesPerTile = 0;
    int32_t tileCount = 0;
    int64_t frameTime = 0; // microseconds

    // 0, the empty image, for a tile or a frame that does not exist.
    uint32_t GetImage(uint32_t tile, uint32_t frame) const {
        if (tile >= static_cast<uint32_t>(tileCount) || frame >= static_cast<uint32_t>(framesPerTile))
            return 0;
        uint32_t image;
        const size_t place = static_cast<size_t>(tile) * static_cast<size_t>(framesPerTile) + frame;
        __builtin_memcpy(&image, tileFrames + place * sizeof image, sizeof image);
        return image;
    }

    void Load(ByteReader record);

  private:
    const uint8_t* tileFrames = nullptr; // in the data file
};

class CBackground : public EngineObject {
  public:
    int32_t GetWidth() const { return width; }
    int32_t GetHeight() const { return height; }
    int64_t GetTexture() const; // the page entry's address, as game code holds it; -1 for none
    const TileGrid& GetTiles() const { return tiles; } // empty for a plain background

    // Each answers false when there is nothing to draw. See sprite_drawing.h; positions are where the upper
    // left corner comes to lie.
    bool DrawGeneral(float left, float top, float partWidth, float partHeight, float x, float y, float xScale,
                     float yScale, float angle, uint32_t colour1, uint32_t colour2, uint32_t colour3,
                     uint32_t colour4, float alpha) const;
    bool DrawPart(float left, float top, float partWidth, float partHeight, float x, float y, float xScale,
                  float yScale, uint32_t colour, float alpha) const;
    bool DrawTiled(float x, float y, float xScale, float yScale, bool across, bool down, uint32_t colour,
                   float alpha) const;

    void Load(ByteReader record, const ByteReader& file);

  private:
    const TPageEntry* pageEntry = nullptr; // in the data file
    int32_t width = 0, height = 0;
    TileGrid tiles;
};

void Background_Init();
bool Background_Load(ByteReader chunk, const ByteReader& file);
void Background_InitTextures(); // once the graphics device is there
void Background_Free();

CBackground* Background_Get(int32_t index); // null when there is none
bool Background_Exists(int32_t index);
const char* Background_GetName(int32_t index); // "<undefined>" when there is none
int32_t Background_Find(const char* name);     // -1 when there is none
