#include "text/text_drawing.h"

#include <algorithm>
#include <cmath>
#include <memory>

#include "core/directions.h"
#include "core/game_format.h"
#include "core/profiler_marks.h"
#include "graphics/drawing/primitives.h"
#include "text/fonts.h"
#include "text/text_builtins.h"
#include "value/conversions.h"

namespace {

int32_t CurrentFont = -1;
int32_t HorizontalAlignment = ALIGN_START, VerticalAlignment = ALIGN_START;
std::unique_ptr<CFontZV> BuiltinFont;

CFontZV& Text_EnsureBuiltinFont() {
    if (!BuiltinFont) {
        BuiltinFont = std::make_unique<CFontZV>();
        LayersEnabled ? BuiltinFont->LoadBuiltin() : BuiltinFont->LoadDebugLetters();
    }
    return *BuiltinFont;
}

int32_t ToAlignment(int32_t value) {
    return value == ALIGN_MIDDLE || value == ALIGN_END ? value : ALIGN_START;
}

} // namespace

// --- what text is drawn with -------------------------------------------------------------------------------

void Text_SetFont(int32_t index) { CurrentFont = Font_Exists(index) ? index : -1; }
int32_t Text_GetFont() { return CurrentFont; }
void Text_SetHAlign(int32_t alignment) { HorizontalAlignment = ToAlignment(alignment); }
int32_t Text_GetHAlign() { return HorizontalAlignment; }
void Text_SetVAlign(int32_t alignment) { VerticalAlignment = ToAlignment(alignment); }
int32_t Text_GetVAlign() { return VerticalAlignment; }

void DirectCall_draw_set_font(int font) { Text_SetFont(font); }
void DirectCall_draw_set_halign(int alignment) { Text_SetHAlign(alignment); }

void Text_ResetState() {
    CurrentFont = -1;
    HorizontalAlignment = VerticalAlignment = ALIGN_START;
    GR_Draw_SetColour(DefaultDrawColour);
    GR_Draw_SetAlpha(1);
}

void Text_Free() {
    BuiltinFont.reset();
    Text_ResetState();
}

CFontZV& Text_SelectFont() {
    CFontZV* font = Font_Get(CurrentFont);
    return font ? *font : Text_EnsureBuiltinFont();
}

// --- drawing -----------------------------------------------------------------------------------------------

namespace {

struct SplitText {
    CFontZV& font = Text_SelectFont();
    TStringList list;
    int32_t separation;

    SplitText(const char* text, const LineRules& rules) {
        Text_SplitLines(font, text, rules.width, list);
        separation = rules.separation < 0 ? font.GetLineHeight() : rules.separation;
    }
    int64_t Height() const { return int64_t(separation) * int64_t(list.lines.size()); }
};

struct TextSection : OverlaySection {
    TextSection() : OverlaySection(0xFFFF00, "Text") {}
};

// Calls `draw` with the place of every line. Lines are moved by whole pixels, so that letters stay sharp.
template<class Draw> void PlaceLines(float x, float y, const SplitText& text, Draw draw) {
    if (VerticalAlignment == ALIGN_MIDDLE) y -= float(text.Height() / 2);
    if (VerticalAlignment == ALIGN_END) y -= float(text.Height());
    for (const TextLine& line : text.list.lines) {
        const int32_t width = HorizontalAlignment == ALIGN_START ? 0 : text.font.TextWidth(line.text, 0);
        if (*line.text)
            draw(x - float(HorizontalAlignment == ALIGN_MIDDLE ? width / 2 : width), y, line.text);
        y += float(text.separation);
    }
}

// The same in a direction of its own.
template<class Draw>
void PlaceLines(float x, float y, const SplitText& text, const TextTransform& transform, Draw draw) {
    const float angle = Degrees_ToRadians(transform.angle);
    const float sine = std::sin(angle), cosine = std::cos(angle);
    const float down = transform.yScale * float(text.separation);
    const float linesAbove = float(text.list.lines.size()) * (VerticalAlignment == ALIGN_MIDDLE ? 0.5f
                                                              : VerticalAlignment == ALIGN_END  ? 1
                                                                                                : 0);
    x -= linesAbove * sine * down;
    y -= linesAbove * cosine * down;
    for (const TextLine& line : text.list.lines) {
        if (*line.text) {
            const float width = HorizontalAlignment == ALIGN_START
                                    ? 0
                                    : float(text.font.TextWidth(line.text, 0)) * transform.xScale;
            const float back = HorizontalAlignment == ALIGN_MIDDLE ? width * 0.5f : width;
            draw(x - back * cosine, y + back * sine, line.text);
        }
        x += sine * down;
        y += cosine * down;
    }
}

} // namespace

void Text_Draw(float x, float y, const char* text, const LineRules& rules) {
    const TextSection section;
    const SplitText split(text, rules);
    PlaceLines(x, y, split, [&](float x, float y, const char32_t* line) {
        split.font.DrawLine(x, y, line, GR_Draw_GetColour(), GR_Draw_GetAlpha());
    });
}

void Text_DrawColour(float x, float y, const char* text, const LineRules& rules, const TextColours& colours) {
    const SplitText split(text, rules);
    PlaceLines(x, y, split, [&](float x, float y, const char32_t* line) {
        split.font.DrawLineColour(x, y, line, colours.corners, colours.alpha);
    });
}

void Text_DrawTransformed(float x, float y, const char* text, const LineRules& rules,
                          const TextTransform& transform) {
    const TextSection section;
    const SplitText split(text, rules);
    PlaceLines(x, y, split, transform, [&](float x, float y, const char32_t* line) {
        split.font.DrawLineTransformed(x, y, line, transform.xScale * split.font.scaleX,
                                       transform.yScale * split.font.scaleY, transform.angle,
                                       GR_Draw_GetColour(), GR_Draw_GetAlpha());
    });
}

void Text_DrawTransformedColour(float x, float y, const char* text, const LineRules& rules,
                                const TextTransform& transform, const TextColours& colours) {
    const SplitText split(text, rules);
    PlaceLines(x, y, split, transform, [&](float x, float y, const char32_t* line) {
        split.font.DrawLineTransformedColour(x, y, line, transform.xScale * split.font.scaleX,
                                             transform.yScale * split.font.scaleY, transform.angle,
                                             colours.corners, colours.alpha);
    });
}

// --- measuring ---------------------------------------------------------------------------------------------

int32_t Text_Width(const char* text, int32_t width) {
    const SplitText split(text, {.width = width});
    int32_t widest = 0;
    for (const TextLine& line : split.list.lines)
        widest = std::max(widest, split.font.TextWidth(line.text, 0));
    return widest;
}

int32_t Text_Height(const char* text, const LineRules& rules) {
    const SplitText split(text, rules);
    if (split.list.lines.empty()) return 0;
    return Real_ToInt32(double(split.font.GetLineHeight()) + double(split.Height() - split.separation));
}
