#include "packer/font_baker.h"

#include <algorithm>
#include <ft2build.h>
#include <set>
#include FT_FREETYPE_H

#include "packer/data_writer.h"

namespace packer {

namespace {

constexpr int DOTS_PER_INCH = 96;
constexpr char32_t MISSING_GLYPH = 0x25AF; // drawn in place of characters that a font lacks

int WholePixels(FT_Pos value) { return static_cast<int>((value + 63) >> 6); }

class Face {
  public:
    explicit Face(const Font& font) : smooth(font.smooth) {
        if (FT_Init_FreeType(&library)) throw PackError("FreeType does not start");
        if (FT_New_Face(library, font.file.c_str(), 0, &face)) {
            FT_Done_FreeType(library);
            throw PackError(font.name.Place() + "Cannot read the font file " + font.file);
        }
        FT_Set_Char_Size(face, 0, static_cast<FT_F26Dot6>(font.size * 64), DOTS_PER_INCH, DOTS_PER_INCH);
    }
    ~Face() {
        FT_Done_Face(face);
        FT_Done_FreeType(library);
    }
    Face(const Face&) = delete;
    Face& operator=(const Face&) = delete;

    std::string Name() const { return face->family_name ? face->family_name : ""; }
    int Ascender() const { return WholePixels(face->size->metrics.ascender); }
    bool Has(char32_t character) const { return FT_Get_Char_Index(face, character) != 0; }
    bool HasKerning() const { return FT_HAS_KERNING(face); }

    Glyph Draw(char32_t character) {
        FT_Load_Char(face, character,
                     FT_LOAD_RENDER | (smooth ? FT_LOAD_TARGET_NORMAL : FT_LOAD_TARGET_MONO));
        const FT_GlyphSlot slot = face->glyph;
        Glyph glyph{
            .character = character, .shift = WholePixels(slot->advance.x), .offset = slot->bitmap_left};
        const int width = static_cast<int>(slot->bitmap.width), rows = static_cast<int>(slot->bitmap.rows);
        if (width == 0 || rows == 0) return glyph;
        const int top = std::max(0, Ascender() - slot->bitmap_top);
        glyph.above = std::max(0, slot->bitmap_top - Ascender());
        glyph.picture = Picture(width, top + rows, 0xFFFFFF);
        for (int y = 0; y < rows; ++y)
            for (int x = 0; x < width; ++x)
                glyph.picture.At(x, top + y) |= uint32_t(AlphaAt(slot->bitmap, x, y)) << 24;
        return glyph;
    }

    int Kerning(char32_t left, char32_t right) const {
        FT_Vector distance{};
        FT_Get_Kerning(face, FT_Get_Char_Index(face, left), FT_Get_Char_Index(face, right),
                       FT_KERNING_DEFAULT, &distance);
        return distance.x == 0 ? 0 : WholePixels(distance.x);
    }

  private:
    static uint8_t AlphaAt(const FT_Bitmap& bitmap, int x, int y) {
        const uint8_t* row = bitmap.buffer + y * bitmap.pitch;
        if (bitmap.pixel_mode == FT_PIXEL_MODE_MONO) return row[x / 8] & (0x80 >> x % 8) ? 255 : 0;
        return row[x];
    }

    FT_Library library = nullptr;
    FT_Face face = nullptr;
    bool smooth;
};

// What is no valid UTF-8 is left out.
std::vector<char32_t> Characters(const std::string& text) {
    std::vector<char32_t> characters;
    for (size_t i = 0; i < text.size();) {
        const auto lead = static_cast<uint8_t>(text[i++]);
        const int more = lead < 0x80 ? 0 : lead >> 5 == 6 ? 1 : lead >> 4 == 14 ? 2 : -1;
        if (more < 0 || i + more > text.size()) continue;
        char32_t character = more == 0 ? lead : lead & (0x3F >> more);
        for (int k = 0; k < more; ++k)
            character = character << 6 | (text[i++] & 0x3F);
        characters.push_back(character);
    }
    return characters;
}

} // namespace

Font BakeFont(const Font& font) {
    Face face(font);
    std::set<char32_t> characters = {MISSING_GLYPH};
    for (int character = font.first; character <= font.last; ++character)
        characters.insert(character);
    for (char32_t character : Characters(font.moreCharacters))
        characters.insert(character);
    std::erase_if(characters, [&](char32_t character) { return !face.Has(character); });

    Font baked = font;
    if (baked.faceName.empty()) baked.faceName = face.Name();
    baked.glyphs.clear();
    for (char32_t character : characters) {
        Glyph glyph = face.Draw(character);
        if (face.HasKerning())
            for (char32_t before : characters)
                if (const int distance = face.Kerning(before, character); distance != 0)
                    glyph.kerning.emplace_back(before, distance);
        baked.glyphs.push_back(std::move(glyph));
    }
    // Texts in frames are lowered by what a line is higher than this, and a line is as high as its tallest
    // glyph: they are to begin where all other text does.
    baked.ascender = 0;
    for (const Glyph& glyph : baked.glyphs)
        baked.ascender = std::max(baked.ascender, glyph.picture.height);
    return baked;
}

} // namespace packer
