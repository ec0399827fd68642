// Lays a text out in a frame, as text tracks of sequences show it: in paragraphs, with space of its own
// between letters, lines and paragraphs, and stretched to the frame's width where that is wanted. The
// font is the current one, see text_drawing.h.
#pragma once

#include <cstdint>

#include "text/string_list.h"

enum FrameAlignment : int32_t { // across in the low byte, down in the next one
    FRAME_LEFT = 0,
    FRAME_CENTRE = 1,
    FRAME_RIGHT = 2,
    FRAME_JUSTIFY = 3,
    FRAME_TOP = 0x000,
    FRAME_MIDDLE = 0x100,
    FRAME_BOTTOM = 0x200,
};

struct TextFrame {
    int32_t width = -1, height = -1; // -1 when there is no frame
    int32_t alignment = FRAME_LEFT | FRAME_TOP;
    bool wrap = false; // at the frame's width
    float letterSpacing = 0;
    int32_t lineSpacing = 0, paragraphSpacing = 0;
    float xOrigin = 0, yOrigin = 0; // the point of the frame that stands on a pixel
};

struct TextSize {
    float width = 0, height = 0;
};

TextSize Text_LayoutElement(const char* text, TStringList& list, const TextFrame& frame);
// In the draw colour and alpha.
void Text_DrawElementLines(float x, float y, const TStringList& list, float letterSpacing);
