#include "graphics/images/builtin_images.h"

#include "graphics/images/builtin_image_data.h"
#include "graphics/images/image_blocks.h"

std::span<const uint8_t> BuiltinImage_GetBlock(int index) {
    return index >= 0 && index < BUILTIN_IMAGE_COUNT ? BuiltinImageBlocks[index] : std::span<const uint8_t>();
}

TextureD3D* BuiltinImage_Decode(int index) {
    std::span<const uint8_t> block = BuiltinImage_GetBlock(index);
    return Texture_Decode(block.data(), block.size(), true, "built-in image " + std::to_string(index));
}

DebugGlyph BuiltinImage_GetDebugGlyph(int character) {
    if (character < FIRST_DEBUG_GLYPH || character > LAST_DEBUG_GLYPH) return {};
    return BuiltinDebugGlyphs[character - FIRST_DEBUG_GLYPH];
}

BuiltinFontPage BuiltinImage_GetFontPage() {
    return {.faceName = "DejaVu Sans Mono",
            .size = 11,
            .bold = true,
            .block = BuiltinFontBlock,
            .glyphs = BuiltinFontGlyphs};
}
