#include "debug/debug_text.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <string_view>
#include <utility>

#include "graphics/drawing/vertex_batcher.h"
#include "graphics/images/builtin_images.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/upcalls.h"

float DebugText_LineHeight = 0;

namespace {

constexpr float FONT_WIDTH = 256, FONT_HEIGHT = 128;
constexpr int TAB_WIDTH = 64;
constexpr int32_t WHOLE_TEXT = INT32_MAX;

TextureD3D* Font = nullptr;

DebugGlyph GlyphOf(char character) { return BuiltinImage_GetDebugGlyph(static_cast<uint8_t>(character)); }

// What the font does not have leaves a gap.
int AdvanceOf(char character) { return GlyphOf(GlyphOf(character).width > 0 ? character : ' ').width; }

std::string_view FirstOf(const char* text, int32_t count) {
    return std::string_view(text).substr(0, static_cast<size_t>(std::max(count, 0)));
}

void DrawGlyph(DebugGlyph glyph, float left, float top, float right, float bottom, uint32_t colour) {
    constexpr float DEPTH = 0.7f;
    const float u1 = glyph.x / FONT_WIDTH, u2 = float(glyph.x + glyph.width) / FONT_WIDTH;
    const float v1 = glyph.y / FONT_HEIGHT, v2 = float(glyph.y + glyph.height) / FONT_HEIGHT;
    const TexturedVertex topLeft{u1, v1, colour, left, top, DEPTH};
    const TexturedVertex bottomRight{u2, v2, colour, right, bottom, DEPTH};
    const TexturedVertex vertices[] = {topLeft,     {u2, v1, colour, right, top, DEPTH},   bottomRight,
                                       bottomRight, {u1, v2, colour, left, bottom, DEPTH}, topLeft};
    std::memcpy(VertexBuilder_Alloc(TRIANGLE_LIST, DebugOverlay_FontTexture(), FORMAT_TEXTURED, 6), vertices,
                sizeof vertices);
}

struct Line {
    Line(const char* format, va_list values) { std::vsnprintf(text, sizeof text, format, values); }
    int32_t Draw(int32_t x, int32_t y, uint32_t colour) const {
        return DebugText_Draw(float(x), float(y), 1, 1, colour, text, WHOLE_TEXT);
    }

    char text[1024];
};

} // namespace

// Most games never show it.
TextureD3D* DebugOverlay_FontTexture() {
    if (Font) return Font;
    DebugText_LineHeight = float(GlyphOf('@').height + 2);
    return Font = BuiltinImage_Decode(BUILTIN_DEBUG_LETTERS);
}

void DebugText_FreeFont() { TextureD3D_Free(std::exchange(Font, nullptr)); }

int32_t DebugText_Draw(float x, float y, float scaleX, float scaleY, uint32_t colour, const char* text,
                       int32_t mostCharacters) {
    float pen = float(int(x));
    const float top = float(int(y));
    for (char character : FirstOf(text, mostCharacters)) {
        if (character == '\t') {
            pen = float(int((pen + TAB_WIDTH - 1) / TAB_WIDTH) * TAB_WIDTH);
            continue;
        }
        const DebugGlyph glyph = GlyphOf(character);
        const float next = pen + float(AdvanceOf(character)) * scaleX;
        if (character != ' ' && glyph.width > 0)
            DrawGlyph(glyph, pen, top, next, top + glyph.height * scaleY, colour);
        pen = next;
    }
    return static_cast<int32_t>(pen - x);
}

int32_t DebugText_Width(const char* text, int32_t mostCharacters) {
    int32_t width = 0;
    for (char character : FirstOf(text, mostCharacters))
        width += AdvanceOf(character);
    return width;
}

void DebugText_Printf(int32_t x, int32_t y, uint32_t colour, const char* format, ...) {
    va_list values;
    va_start(values, format);
    const Line line(format, values);
    va_end(values);
    line.Draw(x, y, colour);
}

void DebugText_PrintfCentred(int32_t y, int32_t width, uint32_t colour, const char* format, ...) {
    va_list values;
    va_start(values, format);
    const Line line(format, values);
    va_end(values);
    line.Draw((width + 1 - DebugText_Width(line.text, WHOLE_TEXT)) / 2, y, colour);
}

int32_t DebugText_PrintfOutlined(int32_t x, int32_t y, uint32_t outlineColour, uint32_t colour,
                                 const char* format, ...) {
    if (!format) return 0;
    va_list values;
    va_start(values, format);
    const Line line(format, values);
    va_end(values);
    for (int down : {-1, 1})
        for (int across : {-1, 1})
            line.Draw(x + across, y + down, outlineColour);
    return line.Draw(x, y, colour) + 2;
}

void DebugDraw_Rect(int32_t x, int32_t y, int32_t width, int32_t height, uint32_t colour) {
    const auto left = float(x), top = float(y), right = float(x + width), bottom = float(y + height);
    const ColourVertex vertices[] = {{left, bottom, 0, colour},
                                     {left, top, 0, colour},
                                     {right, bottom, 0, colour},
                                     {right, top, 0, colour}};
    std::memcpy(VertexBuilder_Alloc(TRIANGLE_STRIP, nullptr, FORMAT_COLOUR, 4), vertices, sizeof vertices);
}
