#include "text/font_face.h"

#include <algorithm>
#include <cstdlib>
#include <ft2build.h>
#include FT_FREETYPE_H

#include "core/consoles.h"
#include "text/fonts.h"
#include "value/conversions.h"

namespace {

FT_Library Library = nullptr;

// FreeType counts in 64ths of a pixel.
int32_t WholePixels(FT_Pos length) { return static_cast<int32_t>((length + 63) >> 6); }

template<class... Values> bool Report(FT_Error error, const char* format, Values... values) {
    if (error) OutputConsole.Output(format, static_cast<unsigned>(error), error, values...);
    return error != 0;
}

// How opaque a pixel of the bitmap is. Grey may come in 2, 4 or 16 steps, and black and white in one bit.
uint8_t AlphaAt(const uint8_t* row, int32_t x, int bitsPerPixel) {
    if (bitsPerPixel == 8) return row[x];
    const int32_t bit = x * bitsPerPixel, highest = (1 << bitsPerPixel) - 1;
    const int32_t step = row[bit / 8] >> (8 - bitsPerPixel - bit % 8) & highest;
    return static_cast<uint8_t>(step * 255 / highest);
}

// 0 for kinds of pixels that are not drawn.
int BitsPerPixel(const FT_Bitmap& bitmap) {
    switch (bitmap.pixel_mode) {
    case FT_PIXEL_MODE_MONO:
        return 1;
    case FT_PIXEL_MODE_GRAY2:
        return 2;
    case FT_PIXEL_MODE_GRAY4:
        return 4;
    case FT_PIXEL_MODE_GRAY:
    case FT_PIXEL_MODE_LCD:
    case FT_PIXEL_MODE_LCD_V:
        return 8;
    default:
        return 0;
    }
}

} // namespace

void FontFaces_Start() {
    if (Library) return;
    if (const FT_Error error = FT_Init_FreeType(&Library)) {
        Library = nullptr;
        OutputConsole.Output("Error while initialising FreeType %d\n", error);
    }
}

void FontFaces_Stop() {
    if (Library) FT_Done_FreeType(Library);
    Library = nullptr;
}

// --- opening -----------------------------------------------------------------------------------------------

std::unique_ptr<FontFace> FontFace::Open(std::vector<uint8_t> file, const std::string& name, float points) {
    constexpr FT_UInt DOTS_PER_INCH = 96;
    std::unique_ptr<FontFace> opened(new FontFace(std::move(file)));
    const auto length = static_cast<FT_Long>(opened->file.size());
    FT_Face& face = opened->face;
    if (Report(FT_New_Memory_Face(Library, opened->file.data(), length, 0, &face),
               "FreeType :: error = %08x(%d) :: Unable to open font file %s\n", name.c_str()) ||
        Report(FT_Set_Char_Size(face, 0, Real_ToInt32(points * 64), DOTS_PER_INCH, DOTS_PER_INCH),
               "FreeType :: error = %08x(%d) :: Unable to set font pixel size\n") ||
        Report(FT_Select_Charmap(face, FT_ENCODING_UNICODE),
               "FreeType :: error = %08x(%d) :: Unable to select unicode font character map\n"))
        return nullptr;
    return opened;
}

FontFace::~FontFace() {
    if (face) FT_Done_Face(face);
}

std::vector<char32_t> FontFace::Characters() const {
    std::vector<char32_t> characters;
    FT_UInt glyph = 0;
    for (FT_ULong character = FT_Get_First_Char(face, &glyph); glyph;
         character = FT_Get_Next_Char(face, character, &glyph))
        characters.push_back(static_cast<char32_t>(character));
    return characters;
}

// --- sizes -------------------------------------------------------------------------------------------------

int32_t FontFace::LineHeight() const { return WholePixels(face->size->metrics.height); }
int32_t FontFace::WidestAdvance() const { return WholePixels(face->size->metrics.max_advance); }
int32_t FontFace::CellHeight() const { return WholePixels(face->size->metrics.height * 9 / 8); }

int32_t FontFace::GetAdvance(char32_t character) const {
    return FT_Load_Char(face, character, FT_LOAD_DEFAULT) ? 0 : WholePixels(face->glyph->metrics.horiAdvance);
}

void FontFace::Measure(FontGlyph& glyph) const {
    if (FT_Load_Char(face, glyph.character, FT_LOAD_DEFAULT)) return;
    const FT_Glyph_Metrics& metrics = face->glyph->metrics;
    glyph.width = WholePixels(metrics.width);
    glyph.height = WholePixels(face->size->metrics.ascender + metrics.height - metrics.horiBearingY);
    glyph.shift = WholePixels(metrics.horiAdvance);
    glyph.offset = WholePixels(metrics.horiBearingX);
}

bool FontFace::HasKerning() const { return FT_HAS_KERNING(face); }

bool FontFace::GetKerning(char32_t before, char32_t character, int32_t& amount) const {
    FT_Vector distance{};
    const FT_Error error = FT_Get_Kerning(face, FT_Get_Char_Index(face, before),
                                          FT_Get_Char_Index(face, character), FT_KERNING_DEFAULT, &distance);
    amount = WholePixels(distance.x);
    return !error && distance.x != 0;
}

// --- drawing -----------------------------------------------------------------------------------------------

void FontFace::Draw(FontGlyph& glyph, bool smooth, const GlyphCanvas& canvas) const {
    if (FT_Load_Char(face, glyph.character, FT_LOAD_DEFAULT) ||
        FT_Render_Glyph(face->glyph, smooth ? FT_RENDER_MODE_NORMAL : FT_RENDER_MODE_MONO))
        return;
    const FT_Glyph_Metrics& metrics = face->glyph->metrics;
    const FT_Bitmap& bitmap = face->glyph->bitmap;
    const int32_t fromEdge = WholePixels(face->size->metrics.ascender - metrics.horiBearingY);
    const int32_t top = std::max(0, fromEdge);
    // Without the part that is cut off: beyond the canvas other glyphs begin.
    glyph.width = std::min(static_cast<int32_t>(bitmap.width), canvas.width);
    glyph.height = std::min(top + static_cast<int32_t>(bitmap.rows), canvas.height);
    glyph.shift = WholePixels(metrics.horiAdvance);
    glyph.offset = WholePixels(metrics.horiBearingX);
    glyph.above = top - fromEdge;

    const int bits = BitsPerPixel(bitmap);
    for (int32_t y = top; bits && y < glyph.height; ++y) {
        const uint8_t* row = bitmap.buffer + ptrdiff_t(y - top) * bitmap.pitch;
        for (int32_t x = 0; x < glyph.width; ++x)
            canvas.pixels[ptrdiff_t(y) * canvas.rowLength + x] |= uint32_t(AlphaAt(row, x, bits)) << 24;
    }
}
