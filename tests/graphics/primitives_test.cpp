#include <gmock/gmock.h>

#include "support/drawing_test.h"

namespace {

TEST_F(PictureDrawing, EveryPrimitive) {
    auto colours = [](int i) {
        constexpr uint32_t wheel[] = {0x4040FF, 0x40FFFF, 0x40FF40, 0xFFFF40, 0xFF4040, 0xFF40FF};
        return wheel[i % 6];
    };
    // Whole coordinates throughout: each shape must cover exactly the pixels from the first to the second
    // corner.
    GR_Draw_Point(2, 2);
    GR_Draw_PointColour(4, 2, colours(0));
    GR_Draw_Line(2, 5, 12, 5);
    GR_Draw_LineColour(2, 7, 12, 17, colours(0), colours(2));
    GR_Draw_LineWidth(18, 5, 30, 15, 3);
    GR_Draw_LineWidthColour(34, 16, 46, 4, 5, colours(3), colours(5));
    GR_Draw_Rectangle(50, 2, 60, 8, false);
    GR_Draw_Rectangle(50, 11, 60, 17, true);
    GR_Draw_RectangleColour(64, 2, 80, 17, colours(0), colours(1), colours(2), colours(3), false);
    GR_Draw_Triangle(84, 2, 100, 2, 84, 17, false);
    GR_Draw_Triangle(104, 17, 120, 17, 120, 2, true);
    GR_Draw_TriangleColour(124, 2, 140, 2, 132, 17, colours(0), colours(2), colours(4), false);

    GR_Draw_RoundRect(2, 24, 30, 44, 10, 10, false);
    GR_Draw_RoundRect(34, 24, 62, 44, 16, 10, true);
    GR_Draw_RoundRectColour(66, 24, 94, 44, 40, 40, 0xFFFFFF, colours(4), false);
    GR_Draw_Circle(110, 34, 10, false);
    GR_Draw_Circle(134, 34, 10, true);
    GR_Draw_CircleColour(12, 60, 10, 0xFFFFFF, colours(0), false);
    GR_Draw_Ellipse(26, 50, 56, 70, false);
    GR_Draw_EllipseColour(60, 50, 90, 70, colours(1), colours(4), true);
    GR_Draw_Arrow(96, 70, 120, 52, 12);
    GR_Draw_SetColour(0xC0C0C0);
    GR_Draw_Button(126, 50, 156, 60, true);
    GR_Draw_Button(126, 63, 156, 73, false);

    HealthbarColours bar = {0x303030, 0x0000FF, 0x00FFFF, 0x00FF00};
    for (int direction = 0; direction < 4; direction++)
        GR_Draw_Healthbar(float(2 + 38 * direction), 78, float(36 + 38 * direction), 86,
                          float(20 + direction * 25), bar, direction, true, direction % 2 == 0);

    GR_Draw_SetAlpha(0.5f);
    for (int kind = pointList; kind <= triangleFan; kind++) {
        float left = float(2 + (kind - 1) * 26);
        GR_Draw_PrimitiveBegin(kind, -1);
        GR_Draw_Vertex(left, 114);
        GR_Draw_VertexColour(left + 4, 94, colours(0), 1);
        GR_Draw_VertexColour(left + 11, 114, colours(2), 1);
        GR_Draw_VertexColour(left + 16, 94, colours(4), 1);
        GR_Draw_Vertex(left + 21, 114);
        GR_Draw_Vertex(left + 22, 94);
        GR_Draw_PrimitiveEnd();
    }
    EXPECT_TRUE(MatchesStored(TakePicture(), "primitives"));
}

} // namespace
