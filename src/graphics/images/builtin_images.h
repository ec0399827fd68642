// Pictures that the program itself brings along: the particles' shapes, the debug overlay's letters, the
// splash and the page of the built-in font. tools/builtin_images draws them while the program is built.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

class TextureD3D;

enum BuiltinImage : int {
    BUILTIN_FIRST_SHAPE = 1, // fourteen, in the order of the particles' shapes
    BUILTIN_LAST_SHAPE = 14,
    BUILTIN_DEBUG_LETTERS = 15,
    BUILTIN_GLOW = 16,
    BUILTIN_SPLASH = 17,
};
constexpr int BUILTIN_IMAGE_COUNT = 18;

// A new record, which the caller frees or adds to the texture table. Null outside the table.
TextureD3D* BuiltinImage_Decode(int index);
std::span<const uint8_t> BuiltinImage_GetBlock(int index); // see image_blocks.h; empty outside the table

// Where the debug overlay's letters lie on their picture. The width is also the distance to the next one.
struct DebugGlyph {
    uint8_t x = 0, y = 0, width = 0, height = 0;
};
constexpr int FIRST_DEBUG_GLYPH = 32, LAST_DEBUG_GLYPH = 136; // character codes as in Windows-1252
DebugGlyph BuiltinImage_GetDebugGlyph(int character);         // empty outside that range

// The page of the built-in font, an encoded picture, with its letters sorted by character.
struct BuiltinFontGlyph {
    int16_t character, x, y, width, height;
    int16_t shift;  // to the next letter
    int16_t offset; // of the picture from the pen
};
struct BuiltinFontPage {
    const char* faceName = "";
    int size = 0; // points
    bool bold = false;
    std::span<const uint8_t> block;
    std::span<const BuiltinFontGlyph> glyphs;
};
BuiltinFontPage BuiltinImage_GetFontPage();
