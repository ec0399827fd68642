// The current draw colour and the shapes drawn in it: points, lines, rectangles, circles and what game code
// builds vertex by vertex. Shapes only write into the batch. A script colour given to a shape takes the draw
// alpha.
#pragma once

#include <array>
#include <cstdint>

#include "graphics/colours.h"

// --- the draw colour ---
extern uint32_t DefaultDrawColour; // what a game starts with; its options may set another
void GR_Draw_SetColour(uint32_t colour);
void GR_Draw_SetAlpha(float alpha);
void GR_Draw_SetColourWord(uint32_t word); // colour and alpha at once
uint32_t GR_Draw_GetColour();              // with the alpha byte
float GR_Draw_GetAlpha();                  // 0 to 1

// --- clears ---
void GR_Draw_Clear(uint32_t word);
void GR_Draw_ClearAlpha(uint32_t colour, float alpha);

// --- shapes ---
void GR_Draw_Point(float x, float y);
void GR_Draw_PointColour(float x, float y, uint32_t colour);
void GR_Draw_Line(float x1, float y1, float x2, float y2);
void GR_Draw_LineColour(float x1, float y1, float x2, float y2, uint32_t colour1, uint32_t colour2);
void GR_Draw_LineWidth(float x1, float y1, float x2, float y2, float width);
void GR_Draw_LineWidthColour(float x1, float y1, float x2, float y2, float width, uint32_t colour1,
                             uint32_t colour2);
void GR_Draw_Rectangle(float x1, float y1, float x2, float y2, bool outline);
// The colours go clockwise from the upper left corner.
void GR_Draw_RectangleColour(float x1, float y1, float x2, float y2, uint32_t colour1, uint32_t colour2,
                             uint32_t colour3, uint32_t colour4, bool outline);
// Corner sizes are whole ellipse widths and heights.
void GR_Draw_RoundRect(float x1, float y1, float x2, float y2, float cornerWidth, float cornerHeight,
                       bool outline);
void GR_Draw_RoundRectColour(float x1, float y1, float x2, float y2, float cornerWidth, float cornerHeight,
                             uint32_t centre, uint32_t edge, bool outline);
void GR_Draw_RoundRectRaw(float x1, float y1, float x2, float y2, float cornerWidth, float cornerHeight,
                          uint32_t centreWord, uint32_t edgeWord, bool outline);
void GR_Draw_Triangle(float x1, float y1, float x2, float y2, float x3, float y3, bool outline);
void GR_Draw_TriangleColour(float x1, float y1, float x2, float y2, float x3, float y3, uint32_t colour1,
                            uint32_t colour2, uint32_t colour3, bool outline);
void GR_Draw_Circle(float x, float y, float radius, bool outline);
void GR_Draw_CircleColour(float x, float y, float radius, uint32_t centre, uint32_t edge, bool outline);
void GR_Draw_Ellipse(float x1, float y1, float x2, float y2, bool outline);
void GR_Draw_EllipseColour(float x1, float y1, float x2, float y2, uint32_t centre, uint32_t edge,
                           bool outline);
void GR_Draw_EllipseRaw(float x1, float y1, float x2, float y2, uint32_t centreWord, uint32_t edgeWord,
                        bool outline);
void GR_Draw_Arrow(float x1, float y1, float x2, float y2, float size);
void GR_Draw_Button(float x1, float y1, float x2, float y2, bool up);

struct HealthbarColours {
    uint32_t back = 0, empty = 0, half = 0, full = 0;
};
// Grows from the left (0), the right (1), the top (2) or the bottom (3). `amount` is in percent.
void GR_Draw_Healthbar(float x1, float y1, float x2, float y2, float amount, const HealthbarColours& colours,
                       int direction, bool showBack, bool showBorder);

// --- circles ---
void GR_Draw_InitCircleTable();
void GR_Draw_SetCirclePrecision(int segments); // becomes a multiple of 4 from 4 to 64
int GR_Draw_GetCirclePrecision();

// --- shapes of game code, vertex by vertex ---
// `texture` is a texture id, a texture-page entry's handle, or -1.
void GR_Draw_PrimitiveBegin(int kind, int64_t texture);
void GR_Draw_Vertex(float x, float y);
void GR_Draw_VertexColour(float x, float y, uint32_t colour, float alpha);
void GR_Draw_VertexTexture(float x, float y, float u, float v);
void GR_Draw_VertexTextureColour(float x, float y, float u, float v, uint32_t colour, float alpha);
void GR_Draw_PrimitiveEnd();

// --- the corners of textured quads ---
// Makes shaders see which corner a vertex is, in the lowest bits of red and blue.
extern bool CornerIdsEnabled;
std::array<uint32_t, 4> GR_GetCornerColours(uint32_t colour, float alpha);
std::array<uint32_t, 4> GR_AddCornerIds(std::array<uint32_t, 4> words); // unchanged while that is off
