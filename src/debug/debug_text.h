// Small letters and plain rectangles for the overlay and the sound's tables, in pixels of the window. They
// need the drawing state of GR_PushOverlayState. Colours are whole words, with the alpha on top.
#pragma once

#include <cstdint>

extern float DebugText_LineHeight; // 0 until the letters are there
void DebugText_FreeFont();

// Answers how wide it has become.
int32_t DebugText_Draw(float x, float y, float scaleX, float scaleY, uint32_t colour, const char* text,
                       int32_t mostCharacters);
int32_t DebugText_Width(const char* text, int32_t mostCharacters);

void DebugText_Printf(int32_t x, int32_t y, uint32_t colour, const char* format, ...)
    __attribute__((format(printf, 4, 5)));
void DebugText_PrintfCentred(int32_t y, int32_t width, uint32_t colour, const char* format, ...)
    __attribute__((format(printf, 4, 5)));
int32_t DebugText_PrintfOutlined(int32_t x, int32_t y, uint32_t outlineColour, uint32_t colour,
                                 const char* format, ...) __attribute__((format(printf, 5, 6)));

void DebugDraw_Rect(int32_t x, int32_t y, int32_t width, int32_t height, uint32_t colour);
