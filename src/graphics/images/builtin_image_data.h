// The contents of the built-in pictures. tools/builtin_images draws them and writes the source file with them
// during the build.
#pragma once

#include "graphics/images/builtin_images.h"

extern const std::span<const uint8_t> BuiltinImageBlocks[BUILTIN_IMAGE_COUNT];
extern const DebugGlyph BuiltinDebugGlyphs[LAST_DEBUG_GLYPH - FIRST_DEBUG_GLYPH + 1];
extern const std::span<const uint8_t> BuiltinFontBlock;
extern const BuiltinFontGlyph BuiltinFontGlyphs[96];
