// The drawn glyphs of a font file. A glyph is drawn when text needs it for the first time, into a cell of one
// texture. When all cells are taken, the one that was filled longest ago is filled anew.
#pragma once

#include <cstdint>
#include <vector>

class FontFace;
struct FontGlyph;

class GlyphCache {
  public:
    // Cells for all characters, if the texture has room for so many. Glyphs may be wider than any advance.
    GlyphCache(const FontFace& face, int32_t characterCount, int32_t widestGlyph);
    ~GlyphCache();
    GlyphCache(const GlyphCache&) = delete;
    GlyphCache& operator=(const GlyphCache&) = delete;

    // Puts the glyph into a cell. Text that this frame has drawn from that cell is sent to the device first.
    void AddGlyph(FontGlyph& glyph, bool smooth);
    // The glyph is about to be drawn.
    void Touch(const FontGlyph& glyph);

    int TextureId() const { return texture; }

  private:
    struct Cell {
        FontGlyph* glyph = nullptr;
        uint64_t lastUsedFrame = 0;
    };

    const FontFace& face;
    int32_t cellWidth, cellHeight;
    int32_t columns = 1;
    std::vector<Cell> cells;
    int32_t newest = 0; // the cells before it are filled next
    int texture = -1;
};
