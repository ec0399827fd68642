// A font file, opened with FreeType: which characters it has, how they are spaced and what they look like.
// Sizes that leave here are whole pixels, rounded up.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

struct FT_FaceRec_;
struct FontGlyph;

// FreeType itself runs from the first game that is loaded until the fonts are freed.
void FontFaces_Start();
void FontFaces_Stop();

// Where a glyph is drawn: pixels in rows, which are white and transparent at first.
struct GlyphCanvas {
    uint32_t* pixels;
    int32_t rowLength; // from one row to the next
    int32_t width, height;
};

class FontFace {
  public:
    // Null when the file is no font that can be used, which is said.
    static std::unique_ptr<FontFace> Open(std::vector<uint8_t> file, const std::string& name, float points);
    ~FontFace();
    FontFace(const FontFace&) = delete;
    FontFace& operator=(const FontFace&) = delete;

    std::vector<char32_t> Characters() const; // in their order
    int32_t LineHeight() const;
    int32_t WidestAdvance() const;
    int32_t CellHeight() const; // has room for nearly every glyph

    int32_t GetAdvance(char32_t character) const;
    void Measure(FontGlyph& glyph) const; // its sizes before it is drawn; 0 when it cannot be loaded
    bool HasKerning() const;
    // How far `character` moves after `before`. False when it stays.
    bool GetKerning(char32_t before, char32_t character, int32_t& amount) const;
    // Cuts off what the canvas has no room for. Sets the glyph's sizes again, to what is drawn. A glyph that
    // cannot be drawn keeps them and leaves the canvas empty.
    void Draw(FontGlyph& glyph, bool smooth, const GlyphCanvas& canvas) const;

  private:
    explicit FontFace(std::vector<uint8_t> file) : file(std::move(file)) {}

    std::vector<uint8_t> file; // read by FreeType as long as the face is open
    FT_FaceRec_* face = nullptr;
};
