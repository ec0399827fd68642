#include "text/glyph_cache.h"

#include <algorithm>

#include "core/power_of_two.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/textures/textures.h"
#include "text/font_face.h"
#include "text/fonts.h"

namespace {

constexpr int32_t GAP = 2; // around every cell, for quads reach beyond their glyph
constexpr uint32_t CLEAR_WHITE = 0xFFFFFF;

// As large as font_texture_page_size allows, but with room for about four cells a character at most, and for
// one cell at least.
int32_t TextureSize(int32_t cellWidth, int32_t lineHeight, int32_t cellHeight, int32_t characterCount) {
    const int64_t cellArea = int64_t(cellWidth + 2 * GAP) * (std::max(lineHeight, 1) + 2 * GAP);
    int64_t size = std::clamp(font_texture_page_size, 1, MaxTextureSize);
    while (4 * int64_t(characterCount) < size * size / cellArea)
        size /= 2;
    const uint32_t oneCell =
        Math_NextPowerOfTwo(static_cast<uint32_t>(std::max(cellWidth, cellHeight) + 2 * GAP));
    return static_cast<int32_t>(std::min<int64_t>(std::max<int64_t>(size, oneCell), MaxTextureSize));
}

} // namespace

GlyphCache::GlyphCache(const FontFace& face, int32_t characterCount, int32_t widestGlyph)
    : face(face), cellWidth(std::clamp(std::max(face.WidestAdvance(), widestGlyph), 1, MaxTextureSize)),
      cellHeight(std::clamp(face.CellHeight(), 1, MaxTextureSize)) {
    const int32_t size = TextureSize(cellWidth, face.LineHeight(), cellHeight, characterCount);
    columns = std::max(1, (size - 2 * GAP) / (cellWidth + GAP));
    const int32_t rows = std::max(1, (size - 2 * GAP) / (cellHeight + GAP));
    cells.resize(size_t(std::min<int64_t>(int64_t(columns) * rows, characterCount)));
    texture = GR_Texture_Create(size, size, false);
    if (TextureD3D* record = GR_Texture_GetTexture(texture))
        std::fill_n(reinterpret_cast<uint32_t*>(record->pixels.get()),
                    size_t(record->width) * size_t(record->height), CLEAR_WHITE);
}

GlyphCache::~GlyphCache() { GR_Texture_Free(texture); }

void GlyphCache::Touch(const FontGlyph& glyph) {
    if (glyph.cell >= 0) cells[size_t(glyph.cell)].lastUsedFrame = VertexBuilder_FrameNumber();
}

void GlyphCache::AddGlyph(FontGlyph& glyph, bool smooth) {
    newest = (newest > 0 ? newest : static_cast<int32_t>(cells.size())) - 1;
    Cell& cell = cells[size_t(newest)];
    if (cell.glyph) {
        if (cell.lastUsedFrame == VertexBuilder_FrameNumber()) VertexBuilder_Flush();
        cell.glyph->x = cell.glyph->y = cell.glyph->cell = -1;
    }
    cell.glyph = &glyph;
    glyph.cell = newest;
    glyph.x = GAP + newest % columns * (cellWidth + GAP);
    glyph.y = GAP + newest / columns * (cellHeight + GAP);

    TextureD3D* record = GR_Texture_GetTexture(texture);
    if (!record || !record->pixels) return;
    const GlyphCanvas canvas{reinterpret_cast<uint32_t*>(record->pixels.get()) +
                                 ptrdiff_t(glyph.y) * record->width + glyph.x,
                             record->width, std::min(cellWidth, record->width - glyph.x),
                             std::min(cellHeight, record->height - glyph.y)};
    for (int32_t y = 0; y < canvas.height; ++y)
        std::fill_n(canvas.pixels + ptrdiff_t(y) * canvas.rowLength, std::max(0, canvas.width), CLEAR_WHITE);
    face.Draw(glyph, smooth, canvas);
    TextureD3D_UpdateRegion(record, glyph.x, glyph.y, canvas.width, canvas.height);
}
