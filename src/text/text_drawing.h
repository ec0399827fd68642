// Draws and measures text with the font and the alignment that game code has set. A text breaks where it says
// so, and at spaces where a width is given; what a game is told of its size is what is drawn.
#pragma once

#include <array>
#include <cstdint>

#include "text/string_list.h"

class CFontZV;

enum TextAlignment : int32_t {
    ALIGN_START = 0, // left, top
    ALIGN_MIDDLE = 1,
    ALIGN_END = 2, // right, bottom
};

// --- what text is drawn with ---
void Text_SetFont(int32_t index); // -1, or what names no font, for the program's own
int32_t Text_GetFont();
void Text_SetHAlign(int32_t alignment);
int32_t Text_GetHAlign();
void Text_SetVAlign(int32_t alignment);
int32_t Text_GetVAlign();
void Text_ResetState(); // when a game ends; the draw colour and alpha too
void Text_Free();

// The font that counts right now, for whoever draws lines by themselves. Not to be kept: game code may delete
// fonts at any time.
CFontZV& Text_SelectFont();

// --- drawing ---

// How lines follow each other. -1 for the font's own line height, and for no limit of the width.
struct LineRules {
    int32_t separation = -1;
    int32_t width = -1;
};
struct TextTransform {
    float xScale = 1, yScale = 1;
    float angle = 0; // degrees, counter-clockwise
};
// 0xBBGGRR, clockwise from the upper left of every line.
struct TextColours {
    std::array<uint32_t, 4> corners = {0xFFFFFF, 0xFFFFFF, 0xFFFFFF, 0xFFFFFF};
    float alpha = 1;
};

// In the draw colour and alpha.
void Text_Draw(float x, float y, const char* text, const LineRules& rules = {});
void Text_DrawTransformed(float x, float y, const char* text, const LineRules& rules,
                          const TextTransform& transform);
// In colours of its own.
void Text_DrawColour(float x, float y, const char* text, const LineRules& rules, const TextColours& colours);
void Text_DrawTransformedColour(float x, float y, const char* text, const LineRules& rules,
                                const TextTransform& transform, const TextColours& colours);

// --- measuring ---
int32_t Text_Width(const char* text, int32_t width = -1);
int32_t Text_Height(const char* text, const LineRules& rules = {});

// The lines in which the font draws the text.
void Text_SplitLines(const CFontZV& font, const char* text, int32_t width, TStringList& list);
inline bool Text_IsLineBreak(char32_t character) { return character == U'\r' || character == U'\n'; }
bool Text_IsBreakSpace(char32_t character); // where a line may be wrapped; a zero counts
