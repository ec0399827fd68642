#include "room/layers/tilemaps.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "core/scoped_change.h"
#include "core/start_value.h"
#include "graphics/drawing/primitives.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/textures/texture_pages.h"
#include "graphics/textures/textures.h"
#include "graphics/view/view.h"
#include "room/layers/layers.h"
#include "sprite/backgrounds.h"
#include "value/conversions.h"

uint32_t TileGlobalMask = TILE_DEFAULT_MASK;
const StartValue MaskAtStart(TileGlobalMask);

namespace {

constexpr uint32_t WHITE = 0xFFFFFFFF;
constexpr int TILE_VERTICES = 6;

// --- where the tiles of a tileset lie ----------------------------------------------------------------------

struct TileTexture {
    const CBackground& tileset;
    TextureD3D* texture;
    // A trimmed picture has lost its margins, and tiles may reach into them: each is then drawn as a part of
    // the picture. The coordinates below are good for untrimmed ones.
    bool trimmed;
    float left, top;     // of image 0
    float width, height; // of a tile
    float stepX, stepY;  // from one image to the next

    const TileGrid& Tiles() const { return tileset.GetTiles(); }
};

std::optional<TileTexture> FindTexture(int32_t tilesetIndex) {
    const CBackground* tileset = Background_Get(tilesetIndex);
    const TPageEntry* entry = tileset ? TexturePage_FindEntry(tileset->GetTexture()) : nullptr;
    const TextureEntry* page = entry ? GR_Texture_GetEntry(entry->texture) : nullptr;
    if (!page || entry->targetWidth <= 0 || entry->targetHeight <= 0) return {};
    const TileGrid& tiles = tileset->GetTiles();
    if (tiles.tileWidth <= 0 || tiles.tileHeight <= 0 || tiles.tileColumns <= 0) return {};

    TileTexture found{*tileset, page->texture};
    found.trimmed = entry->xOffset != 0 || entry->yOffset != 0 || entry->targetWidth != entry->fullWidth ||
                    entry->targetHeight != entry->fullHeight;
    // Pages may hold their pictures smaller than they are.
    const float pixelX = page->texelWidth * float(entry->sourceWidth) / float(entry->targetWidth),
                pixelY = page->texelHeight * float(entry->sourceHeight) / float(entry->targetHeight);
    found.left = float(entry->x) * page->texelWidth + float(tiles.tileBorderX) * pixelX;
    found.top = float(entry->y) * page->texelHeight + float(tiles.tileBorderY) * pixelY;
    found.width = float(tiles.tileWidth) * pixelX;
    found.height = float(tiles.tileHeight) * pixelY;
    found.stepX = found.width + 2 * float(tiles.tileBorderX) * pixelX;
    found.stepY = found.height + 2 * float(tiles.tileBorderY) * pixelY;
    return found;
}

// --- one tile ----------------------------------------------------------------------------------------------

struct Place {
    float x, y, depth;
};

void WriteTile(TexturedVertex* out, const TileTexture& texture, uint32_t cell, uint32_t image,
               const Place& place, uint32_t colour) {
    const auto columns = static_cast<uint32_t>(texture.Tiles().tileColumns);
    float left = float(image % columns) * texture.stepX + texture.left, right = left + texture.width;
    float top = float(image / columns) * texture.stepY + texture.top, bottom = top + texture.height;
    if (cell & TILE_MIRROR) std::swap(left, right);
    if (cell & TILE_FLIP) std::swap(top, bottom);

    struct Corner {
        float u, v;
    };
    Corner upperLeft{left, top}, upperRight{right, top}, lowerLeft{left, bottom}, lowerRight{right, bottom};
    if (cell & TILE_ROTATE) {
        const Corner first = upperLeft;
        upperLeft = lowerLeft;
        lowerLeft = lowerRight;
        lowerRight = upperRight;
        upperRight = first;
    }
    const float farX = place.x + float(texture.Tiles().tileWidth),
                farY = place.y + float(texture.Tiles().tileHeight);
    const auto vertex = [&](Corner corner, float x, float y) {
        return TexturedVertex{corner.u, corner.v, colour, x, y, place.depth};
    };
    out[0] = vertex(upperLeft, place.x, place.y);
    out[1] = out[4] = vertex(upperRight, farX, place.y);
    out[2] = out[3] = vertex(lowerLeft, place.x, farY);
    out[5] = vertex(lowerRight, farX, farY);
}

void DrawTrimmedTile(const TileTexture& texture, uint32_t cell, uint32_t image, const Place& place,
                     uint32_t colour, float alpha) {
    const TileGrid& tiles = texture.Tiles();
    const auto columns = static_cast<uint32_t>(tiles.tileColumns);
    const float stepX = 2 * float(tiles.tileBorderX) + float(tiles.tileWidth),
                stepY = 2 * float(tiles.tileBorderY) + float(tiles.tileHeight);
    const float partLeft = float(image % columns) * stepX + float(tiles.tileBorderX),
                partTop = float(image / columns) * stepY + float(tiles.tileBorderY);
    const float scaleX = cell & TILE_MIRROR ? -1 : 1, scaleY = cell & TILE_FLIP ? -1 : 1;
    // The part turns around its upper left corner, which must then come to lie elsewhere.
    const float halfWidth = float(tiles.tileWidth) / 2, halfHeight = float(tiles.tileHeight) / 2;
    const bool turned = cell & TILE_ROTATE;
    const float x = place.x + (turned ? halfHeight * (1 + scaleY) : halfWidth * (1 - scaleX)),
                y = place.y + (turned ? halfWidth * (1 - scaleX) : halfHeight * (1 - scaleY));
    texture.tileset.DrawGeneral(partLeft, partTop, float(tiles.tileWidth), float(tiles.tileHeight), x, y,
                                scaleX, scaleY, turned ? -90.0f : 0.0f, colour, colour, colour, colour,
                                alpha);
}

// --- a whole map -------------------------------------------------------------------------------------------

// Room for a number of tiles in the batch, taken in pieces that it can hold and given back as far as it was
// not needed.
class TileBatch {
  public:
    TileBatch(TextureD3D* texture, int64_t most) : texture(texture), most(most) {}
    ~TileBatch() {
        if (reserved) VertexBuilder_ReturnVerts(reserved * TILE_VERTICES);
    }
    TileBatch(const TileBatch&) = delete;
    TileBatch& operator=(const TileBatch&) = delete;

    TexturedVertex* Next() {
        if (reserved == 0) {
            reserved = static_cast<int>(std::min<int64_t>(most, VertexBuilder_GetMaxVerts() / TILE_VERTICES));
            next = static_cast<TexturedVertex*>(
                VertexBuilder_Alloc(TRIANGLE_LIST, texture, FORMAT_TEXTURED, reserved * TILE_VERTICES));
        }
        --reserved;
        return std::exchange(next, next + TILE_VERTICES);
    }
    void Pass() { --most; } // one tile fewer can follow

  private:
    TextureD3D* const texture;
    int64_t most;
    int reserved = 0;
    TexturedVertex* next = nullptr;
};

struct CellRange {
    int32_t first, end;
};
// The cells along one axis that reach into the visible part.
CellRange FindVisible(float from, float to, float position, int32_t tileSize, int32_t count) {
    const float size = float(tileSize);
    const auto cell = [&](float number) {
        return number > 0 ? static_cast<int32_t>(std::min(number, float(count))) : 0; // 0 for NaN, too
    };
    return {cell((from - position) / size), cell((to - position + size) / size)};
}

void Draw(const LayerTilemapElement& tilemap, const Place& place) {
    const std::optional<TileTexture> texture = FindTexture(tilemap.tileset);
    if (!texture || tilemap.cells.empty()) return;
    const TileGrid& tiles = texture->Tiles();
    const uint32_t mask = tilemap.mask & TileGlobalMask;
    const auto frame = static_cast<uint32_t>(Real_ToInt32(tilemap.frame));
    CellRange rows{0, tilemap.height}, columns{0, tilemap.width};
    if (!texture->trimmed) {
        const CullRectangle area = GR_FindVisibleArea();
        rows = FindVisible(area.top, area.bottom, place.y, tiles.tileHeight, tilemap.height);
        columns = FindVisible(area.left, area.right, place.x, tiles.tileWidth, tilemap.width);
    }
    TileBatch batch(texture->texture, int64_t(rows.end - rows.first) * (columns.end - columns.first));
    for (int32_t row = rows.first; row < rows.end; ++row) {
        const uint32_t* cells = &tilemap.cells[size_t(row) * size_t(tilemap.width)];
        for (int32_t column = columns.first; column < columns.end; ++column, batch.Pass()) {
            const uint32_t cell = cells[column] & mask;
            const uint32_t image = cell & TILE_INDEX ? tiles.GetImage(cell & TILE_INDEX, frame) : 0;
            if (image == 0) continue;
            const Place at{place.x + float(column) * float(tiles.tileWidth),
                           place.y + float(row) * float(tiles.tileHeight), place.depth};
            if (texture->trimmed)
                DrawTrimmedTile(*texture, cell, image, at, WHITE, 1);
            else
                WriteTile(batch.Next(), *texture, cell, image, at, WHITE);
        }
    }
}

} // namespace

void Tilemap_Draw(const RoomLayer& layer, const LayerTilemapElement& tilemap) {
    Draw(tilemap, {tilemap.x + layer.x, tilemap.y + layer.y, GR_Depth});
}

void Tilemap_DrawAt(const LayerTilemapElement& tilemap, float x, float y, float depth) {
    const ScopedChange current(GR_Depth, depth); // parts of pictures are drawn at it
    Draw(tilemap, {x, y, depth});
}

void Tile_Draw(int32_t tileset, uint32_t tile, int32_t frame, float x, float y, float depth) {
    const std::optional<TileTexture> texture = FindTexture(tileset);
    if (!texture || texture->Tiles().framesPerTile <= 0) return;
    if (texture->trimmed) tile &= TileGlobalMask;
    const auto shown = static_cast<uint32_t>(frame % texture->Tiles().framesPerTile);
    const uint32_t image = tile & TILE_INDEX ? texture->Tiles().GetImage(tile & TILE_INDEX, shown) : 0;
    if (image == 0) return;
    const uint32_t colour = GR_Draw_GetColour();
    if (texture->trimmed) {
        const ScopedChange current(GR_Depth, depth);
        DrawTrimmedTile(*texture, tile, image, {x, y, depth}, colour, GR_Draw_GetAlpha());
    } else {
        TileBatch batch(texture->texture, 1);
        WriteTile(batch.Next(), *texture, tile, image, {x, y, depth}, colour);
    }
}
