#include "graphics/drawing/primitives.h"

#include <algorithm>
#include <cmath>

#include "core/start_value.h"
#include "graphics/device/device.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/shaders/shaders.h"
#include "graphics/view/view.h"

uint32_t DefaultDrawColour = 0xFFFFFFFF;
bool CornerIdsEnabled = false;

namespace {

uint32_t drawColour = 0xFF000000; // its top byte is the draw alpha
const StartValue DrawingAtStart(DefaultDrawColour, CornerIdsEnabled, drawColour);

// Points and lines on a whole coordinate light the pixel before it, so they are moved on to the next one.
constexpr float OFFSET = 1;

constexpr int MOST_SEGMENTS = 64;
int segments = 24;
struct CirclePoint {
    float x, y;
};
CirclePoint circle[MOST_SEGMENTS + 1]; // the last one is the first again

uint32_t WithDrawAlpha(uint32_t colour) { return (drawColour & 0xFF000000) | (colour & 0xFFFFFF); }

// Takes a shape's vertices one after the other, as many as it was made for. The game's own shaders get them
// in the format that each shape has always had, with a white texture.
class Shape {
  public:
    Shape(int kind, int count, VertexFormatId formatForShaders, float area = 0) {
        if (!Shader_IsBound()) {
            textured = VertexBuilder_AllocShape(kind, count, area);
            return;
        }
        void* room = VertexBuilder_Alloc(kind, GR_GetDefaultTexture(), formatForShaders, count);
        u = 0;
        if (formatForShaders == FORMAT_COLOUR)
            coloured = static_cast<ColourVertex*>(room);
        else
            textured = static_cast<TexturedVertex*>(room);
    }
    void Add(float x, float y, uint32_t word) {
        if (textured)
            *textured++ = {u, 0, word, x, y, GR_Depth};
        else
            *coloured++ = {x, y, GR_Depth, word};
    }

  private:
    TexturedVertex* textured = nullptr;
    ColourVertex* coloured = nullptr;
    float u = GPU_NO_TEXTURE;
};

// As lines do, an outline lies left of its area and above it. A little behind the whole coordinate, its other
// sides lie around the area as well.
float PastWhole(float edge) { return edge == std::floor(edge) ? edge + 0.01f : edge; }

} // namespace

// --- the draw colour --------------------------------------------------------------------------------------

void GR_Draw_SetColour(uint32_t colour) { drawColour = WithDrawAlpha(colour); }
void GR_Draw_SetAlpha(float alpha) { drawColour = Colour_PackAlpha(drawColour, Colour_AlphaToByte(alpha)); }
void GR_Draw_SetColourWord(uint32_t word) { drawColour = word; }
uint32_t GR_Draw_GetColour() { return drawColour; }
float GR_Draw_GetAlpha() { return float(drawColour >> 24) / 255.0f; }

// --- clears -----------------------------------------------------------------------------------------------

void GR_Draw_Clear(uint32_t word) {
    VertexBuilder_Flush();
    GR_Clear(word, 1, 0, CLEAR_ALL);
}

void GR_Draw_ClearAlpha(uint32_t colour, float alpha) {
    GR_Draw_Clear(colour | Colour_AlphaToByte(alpha) << 24);
}

// --- points and lines -------------------------------------------------------------------------------------

void GR_Draw_Point(float x, float y) { GR_Draw_PointColour(x, y, drawColour); }

void GR_Draw_PointColour(float x, float y, uint32_t colour) {
    Shape(POINT_LIST, 1, FORMAT_COLOUR).Add(x + OFFSET, y + OFFSET, WithDrawAlpha(colour));
}

void GR_Draw_Line(float x1, float y1, float x2, float y2) {
    GR_Draw_LineColour(x1, y1, x2, y2, drawColour, drawColour);
}

void GR_Draw_LineColour(float x1, float y1, float x2, float y2, uint32_t colour1, uint32_t colour2) {
    Shape line(LINE_LIST, 2, FORMAT_COLOUR);
    line.Add(x1 + OFFSET, y1 + OFFSET, WithDrawAlpha(colour1));
    line.Add(x2 + OFFSET, y2 + OFFSET, WithDrawAlpha(colour2));
}

void GR_Draw_LineWidth(float x1, float y1, float x2, float y2, float width) {
    GR_Draw_LineWidthColour(x1, y1, x2, y2, width, drawColour, drawColour);
}

void GR_Draw_LineWidthColour(float x1, float y1, float x2, float y2, float width, uint32_t colour1,
                             uint32_t colour2) {
    float length = std::hypot(x2 - x1, y2 - y1);
    if (length == 0) return;
    float acrossX = (x2 - x1) * (width / 2) / length, acrossY = (y2 - y1) * (width / 2) / length;
    float startX = x1 + OFFSET, startY = y1 + OFFSET, endX = x2 + OFFSET, endY = y2 + OFFSET;
    uint32_t start = WithDrawAlpha(colour1), end = WithDrawAlpha(colour2);
    Shape line(TRIANGLE_FAN, 4, FORMAT_COLOUR, length * std::abs(width));
    line.Add(startX - acrossY, startY + acrossX, start);
    line.Add(endX - acrossY, endY + acrossX, end);
    line.Add(endX + acrossY, endY - acrossX, end);
    line.Add(startX + acrossY, startY - acrossX, start);
}

// --- rectangles -------------------------------------------------------------------------------------------

void GR_Draw_Rectangle(float x1, float y1, float x2, float y2, bool outline) {
    GR_Draw_RectangleColour(x1, y1, x2, y2, drawColour, drawColour, drawColour, drawColour, outline);
}

void GR_Draw_RectangleColour(float x1, float y1, float x2, float y2, uint32_t colour1, uint32_t colour2,
                             uint32_t colour3, uint32_t colour4, bool outline) {
    // Only the second corner moves, whichever of the two is the lower right one.
    x2 += OFFSET;
    y2 += OFFSET;
    float left = std::min(x1, x2), right = PastWhole(std::max(x1, x2));
    float top = std::min(y1, y2), bottom = PastWhole(std::max(y1, y2));
    const auto addCorners = [&](Shape&& shape) {
        shape.Add(left, top, WithDrawAlpha(colour1));
        shape.Add(right, top, WithDrawAlpha(colour2));
        shape.Add(right, bottom, WithDrawAlpha(colour3));
        shape.Add(left, bottom, WithDrawAlpha(colour4));
        return shape;
    };
    const float area = (right - left) * (bottom - top);
    if (!outline) {
        addCorners({TRIANGLE_FAN, 4, FORMAT_TEXTURED, area});
        return;
    }
    addCorners({LINE_STRIP, 5, FORMAT_TEXTURED}).Add(left, top, WithDrawAlpha(colour1));
    addCorners({POINT_LIST, 4, FORMAT_TEXTURED}); // the lines leave out some of the corner pixels
}

void GR_Draw_RoundRect(float x1, float y1, float x2, float y2, float cornerWidth, float cornerHeight,
                       bool outline) {
    GR_Draw_RoundRectColour(x1, y1, x2, y2, cornerWidth, cornerHeight, drawColour, drawColour, outline);
}

void GR_Draw_RoundRectColour(float x1, float y1, float x2, float y2, float cornerWidth, float cornerHeight,
                             uint32_t centre, uint32_t edge, bool outline) {
    GR_Draw_RoundRectRaw(std::min(x1, x2), std::min(y1, y2), PastWhole(std::max(x1, x2)),
                         PastWhole(std::max(y1, y2)), cornerWidth, cornerHeight, WithDrawAlpha(centre),
                         WithDrawAlpha(edge), outline);
}

void GR_Draw_RoundRectRaw(float x1, float y1, float x2, float y2, float cornerWidth, float cornerHeight,
                          uint32_t centreWord, uint32_t edgeWord, bool outline) {
    float width = std::abs(x2 - x1), height = std::abs(y2 - y1);
    float radiusX = std::min(width, cornerWidth) / 2, radiusY = std::min(height, cornerHeight) / 2;
    float centreX = (x1 + x2) / 2 + OFFSET, centreY = (y1 + y2) / 2 + OFFSET;
    float innerX = width / 2 - radiusX,
          innerY = height / 2 - radiusY; // from the centre to those of the corners

    Shape shape(outline ? LINE_STRIP : TRIANGLE_FAN, segments + 6, FORMAT_TEXTURED,
                outline ? 0 : width * height);
    const auto addRim = [&](int corner, int i) {
        float x = centreX + (corner == 0 || corner == 3 ? innerX : -innerX);
        float y = centreY + (corner < 2 ? innerY : -innerY);
        shape.Add(x + radiusX * circle[i].x, y + radiusY * circle[i].y, edgeWord);
    };
    if (outline)
        addRim(0, 0);
    else
        shape.Add(centreX, centreY, centreWord);
    int quarter = segments / 4;
    for (int corner = 0; corner < 4; ++corner)
        for (int i = corner * quarter; i <= (corner + 1) * quarter; ++i)
            addRim(corner, i);
    addRim(0, 0);
}

// --- triangles --------------------------------------------------------------------------------------------

void GR_Draw_Triangle(float x1, float y1, float x2, float y2, float x3, float y3, bool outline) {
    GR_Draw_TriangleColour(x1, y1, x2, y2, x3, y3, drawColour, drawColour, drawColour, outline);
}

void GR_Draw_TriangleColour(float x1, float y1, float x2, float y2, float x3, float y3, uint32_t colour1,
                            uint32_t colour2, uint32_t colour3, bool outline) {
    const float area = std::abs((x2 - x1) * (y3 - y1) - (x3 - x1) * (y2 - y1)) / 2;
    Shape shape(outline ? LINE_STRIP : TRIANGLE_LIST, outline ? 4 : 3, FORMAT_TEXTURED, outline ? 0 : area);
    shape.Add(x1 + OFFSET, y1 + OFFSET, WithDrawAlpha(colour1));
    shape.Add(x2 + OFFSET, y2 + OFFSET, WithDrawAlpha(colour2));
    shape.Add(x3 + OFFSET, y3 + OFFSET, WithDrawAlpha(colour3));
    if (outline) shape.Add(x1 + OFFSET, y1 + OFFSET, WithDrawAlpha(colour1));
}

// --- circles ----------------------------------------------------------------------------------------------

void GR_Draw_InitCircleTable() { GR_Draw_SetCirclePrecision(24); }

void GR_Draw_SetCirclePrecision(int wanted) {
    segments = std::clamp(wanted, 4, MOST_SEGMENTS) / 4 * 4;
    for (int i = 0; i <= segments; ++i) {
        float angle = float(2 * i) * 3.1415927f / float(segments);
        circle[i] = {std::cos(angle), std::sin(angle)};
    }
}

int GR_Draw_GetCirclePrecision() { return segments; }

void GR_Draw_Circle(float x, float y, float radius, bool outline) {
    GR_Draw_Ellipse(x - radius, y - radius, x + radius, y + radius, outline);
}

void GR_Draw_CircleColour(float x, float y, float radius, uint32_t centre, uint32_t edge, bool outline) {
    GR_Draw_EllipseColour(x - radius, y - radius, x + radius, y + radius, centre, edge, outline);
}

void GR_Draw_Ellipse(float x1, float y1, float x2, float y2, bool outline) {
    GR_Draw_EllipseRaw(x1, y1, x2, y2, drawColour, drawColour, outline);
}

void GR_Draw_EllipseColour(float x1, float y1, float x2, float y2, uint32_t centre, uint32_t edge,
                           bool outline) {
    GR_Draw_EllipseRaw(x1, y1, x2, y2, WithDrawAlpha(centre), WithDrawAlpha(edge), outline);
}

void GR_Draw_EllipseRaw(float x1, float y1, float x2, float y2, uint32_t centreWord, uint32_t edgeWord,
                        bool outline) {
    float radiusX = std::abs(x1 - x2) / 2, radiusY = std::abs(y1 - y2) / 2;
    float centreX = (x1 + x2) / 2 + OFFSET, centreY = (y1 + y2) / 2 + OFFSET;
    // All triangles of a filled one begin in the centre.
    Shape shape(outline ? LINE_STRIP : TRIANGLE_FAN, outline ? segments + 1 : segments + 2, FORMAT_COLOUR,
                outline ? 0 : radiusX * radiusY * 4);
    if (!outline) shape.Add(centreX, centreY, centreWord);
    for (int i = 0; i <= segments; ++i)
        shape.Add(centreX + radiusX * circle[i].x, centreY + radiusY * circle[i].y, edgeWord);
}

// --- put together from others -----------------------------------------------------------------------------

void GR_Draw_Arrow(float x1, float y1, float x2, float y2, float size) {
    float length = std::hypot(x2 - x1, y2 - y1);
    if (length == 0) return;
    float head = std::min(length, size);
    float alongX = (x2 - x1) * head / length, alongY = (y2 - y1) * head / length;
    GR_Draw_Line(x1, y1, x2, y2);
    GR_Draw_Triangle(x2 - alongX - alongY / 3, y2 - alongY + alongX / 3, x2, y2, x2 - alongX + alongY / 3,
                     y2 - alongY - alongX / 3, false);
}

void GR_Draw_Button(float x1, float y1, float x2, float y2, bool up) {
    uint32_t light = up ? 0xFFFFFF : 0x808080, dark = up ? 0x808080 : 0xFFFFFF;
    GR_Draw_TriangleColour(x1, y1, x2, y1, x1, y2, light, light, light, false);
    GR_Draw_TriangleColour(x1, y2, x2, y1, x2, y2, dark, dark, dark, false);
    GR_Draw_Rectangle(x1 + 2, y1 + 2, x2 - 2, y2 - 2, false);
}

void GR_Draw_Healthbar(float x1, float y1, float x2, float y2, float amount, const HealthbarColours& colours,
                       int direction, bool showBack, bool showBorder) {
    auto bar = [&](uint32_t colour, bool outline) {
        GR_Draw_RectangleColour(x1, y1, x2, y2, colour, colour, colour, colour, outline);
    };
    if (showBack) {
        bar(colours.back, false);
        if (showBorder) bar(0, true);
    }
    float percent = std::clamp(amount, 0.0f, 100.0f);
    if (percent == 0) return;
    switch (direction) {
    case 1:
        x1 = x2 - (x2 - x1) * percent / 100;
        break;
    case 2:
        y2 = y1 + (y2 - y1) * percent / 100;
        break;
    case 3:
        y1 = y2 - (y2 - y1) * percent / 100;
        break;
    default:
        x2 = x1 + (x2 - x1) * percent / 100;
        break;
    }
    bar(percent > 50 ? Colour_Merge(colours.half, colours.full, (percent - 50) / 50)
                     : Colour_Merge(colours.empty, colours.half, percent / 50),
        false);
    if (showBorder) bar(0, true);
}

// --- the corners of textured quads ------------------------------------------------------------------------

std::array<uint32_t, 4> GR_AddCornerIds(std::array<uint32_t, 4> words) {
    if (!CornerIdsEnabled) return words;
    constexpr uint32_t LOWEST_RED = 1, LOWEST_BLUE = 0x10000;
    for (uint32_t corner = 0; corner < 4; ++corner)
        words[corner] = (words[corner] & ~(LOWEST_RED | LOWEST_BLUE)) | (corner & 1 ? LOWEST_RED : 0) |
                        (corner & 2 ? LOWEST_BLUE : 0);
    return words;
}

std::array<uint32_t, 4> GR_GetCornerColours(uint32_t colour, float alpha) {
    uint32_t word = Colour_PackAlpha(colour, Colour_AlphaToByte(alpha));
    return GR_AddCornerIds({word, word, word, word});
}
