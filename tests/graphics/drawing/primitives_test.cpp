#include <gmock/gmock.h>

#include "graphics/drawing/textured_quads.h"
#include "graphics/textures/textures.h"
#include "script/errors.h"
#include "support/drawing_test.h"

namespace {

TEST_F(PictureDrawing, EveryPrimitive) {
    auto colours = [](int i) {
        constexpr uint32_t WHEEL[] = {0x4040FF, 0x40FFFF, 0x40FF40, 0xFFFF40, 0xFF4040, 0xFF40FF};
        return WHEEL[i % 6];
    };
    // Whole coordinates throughout: lines and filled rectangles must cover exactly the pixels from the first
    // to the second corner. The outline of a rectangle lies around these.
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
    for (int direction = 0; direction < 4; ++direction)
        GR_Draw_Healthbar(float(2 + 38 * direction), 78, float(36 + 38 * direction), 86,
                          float(20 + direction * 25), bar, direction, true, direction % 2 == 0);

    GR_Draw_SetAlpha(0.5f);
    for (int kind = POINT_LIST; kind <= TRIANGLE_FAN; ++kind) {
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

TEST_F(RecordedDrawing, CornersFollowTheirRules) {
    struct Case {
        float x1, y1, x2, y2;
        float left, top, right, bottom;
    };
    for (const Case& test : {Case{10, 20, 30, 40, 10, 20, 31.01f, 41.01f},
                             {30, 40, 10, 20, 11, 21, 30.01f, 40.01f},
                             {10.5f, 20, 30.5f, 40.2f, 10.5f, 20, 31.5f, 41.2f}}) {
        GR_Draw_Rectangle(test.x1, test.y1, test.x2, test.y2, false);
        auto vertices = TakeDraws().at(0).As<TexturedVertex>();
        EXPECT_FLOAT_EQ(vertices[0].x, test.left);
        EXPECT_FLOAT_EQ(vertices[0].y, test.top);
        EXPECT_FLOAT_EQ(vertices[2].x, test.right);
        EXPECT_FLOAT_EQ(vertices[2].y, test.bottom);
    }
    GR_Draw_Line(1, 2, 3, 4);
    auto line = TakeDraws().at(0).As<TexturedVertex>();
    EXPECT_EQ(line[0].x, 2);
    EXPECT_EQ(line[1].y, 5);
    GR_Draw_LineWidth(5, 5, 5, 5, 3);
    GR_Draw_LineWidthColour(5, 5, 5, 5, 3, 0, 0);
    GR_Draw_Arrow(5, 5, 5, 5, 3);
    EXPECT_TRUE(TakeDraws().empty()) << "lines without a length";

    GR_Draw_Circle(50, 50, 10, false);
    auto circle = TakeDraws().at(0);
    EXPECT_EQ(circle.vertexCount, 3 * 24);
    EXPECT_EQ(circle.As<TexturedVertex>()[0].x, 51);
    for (auto [wanted, given] : {std::pair(5, 4), {66, 64}, {30, 28}, {0, 4}, {24, 24}}) {
        GR_Draw_SetCirclePrecision(wanted);
        EXPECT_EQ(GR_Draw_GetCirclePrecision(), given);
    }
}

// Small shapes and pictures in turn share their draws, and their textures too. Nobody may see that.
TEST_F(PictureDrawing, ShapesBetweenPicturesLookAsIfDrawnAlone) {
    const std::vector<uint32_t> pixels = {0xFF0000FF, 0x80FF8040, 0x00FFFFFF, 0xFF20C0E0};
    const int sprite = GR_Texture_CreateFromMemory(2, 2, pixels.data(), pixels.size() * 4);
    const auto draw = [&](bool alone) {
        GR_Draw_Clear(0xFF604020);
        for (int i = 0; i < 200; ++i) {
            const float x = float(i * 37 % 150), y = float(i * 23 % 110), size = float(i % 5 == 0 ? 60 : 9);
            const bool outline = i % 7 == 0;
            GR_Draw_SetColourWord(uint32_t(i) * 2654435761u | 0x40000000);
            if (i % 40 == 0) RenderStates.SetRenderState(RS_FOG, i / 40 % 2);
            if (i % 50 == 0) GR_SetBlendPreset(i / 50);
            if (i % 60 == 0) RenderStates.SetRenderState(RS_ALPHA_TEST, i / 60 % 2);
            GR_Texture_DrawExt(sprite, 0, 0, x, y, 5, 4, float(i), 0xFFFFFF, 0.75f);
            if (alone) VertexBuilder_Flush();
            switch (i % 6) {
            case 0:
                GR_Draw_Rectangle(x, y, x + size, y + 4, outline);
                break;
            case 1:
                GR_Draw_CircleColour(x, y, size / 2, 0xFFFFFF, 0xFF, outline);
                break;
            case 2:
                GR_Draw_Triangle(x, y, x + size, y + 2, x + 1, y + size, outline);
                break;
            case 3:
                GR_Draw_LineWidth(x, y, x + size, y + 7, 3);
                break;
            case 4:
                GR_Draw_RoundRect(x, y, x + size, y + size, 5, 5, outline);
                break;
            case 5:
                GR_Draw_Point(x, y);
                GR_Draw_Line(x, y, x + 9, y + 5);
                break;
            }
            if (alone) VertexBuilder_Flush();
        }
        return TakePicture();
    };
    const int before = GR_FrameCounters.drawCalls;
    const Picture together = draw(false);
    EXPECT_LT(GR_FrameCounters.drawCalls - before, 200);
    EXPECT_EQ(draw(true).pixels, together.pixels);
}

// A spare triangle without any area makes those vanish that stand upright, where the processor draws.
TEST_F(PictureDrawing, RectanglesCanBeTurnedByARightAngle) {
    Matrix turned = IDENTITY_MATRIX;
    turned[0] = turned[5] = 0;
    turned[1] = -1;
    turned[4] = 1;
    turned[13] = 40;
    GR_SetMatrix(MATRIX_WORLD, turned);
    GR_Draw_Rectangle(5, 7, 9, 10, false);
    VertexBuilder_Flush();
    GR_Draw_PrimitiveBegin(TRIANGLE_FAN, -1);
    for (const auto& [x, y] : {std::pair(15, 7), {20, 7}, {20, 11}, {15, 11}, {15, 7}})
        GR_Draw_Vertex(float(x), float(y));
    GR_Draw_PrimitiveEnd();
    const Picture picture = TakePicture();
    EXPECT_EQ(std::ranges::count(picture.pixels, 0xFFFFFFFF), 2 * 5 * 4);
}

TEST_F(RecordedDrawing, ShapesOfGameCodeTakeTexturesThatExist) {
    EXPECT_THROW(GR_Draw_PrimitiveBegin(TRIANGLE_LIST, 500), WZZVLException);
    EXPECT_THROW(GR_Draw_PrimitiveBegin(TRIANGLE_LIST, 0x7FFF12345678), WZZVLException);
    GR_Draw_PrimitiveBegin(TRIANGLE_LIST, GameDisplay.whiteTexture);
    GR_Draw_VertexTexture(1, 2, 0.5f, 0.25f);
    GR_Draw_Vertex(3, 4);
    GR_Draw_PrimitiveEnd(); // no triangle yet
    EXPECT_TRUE(TakeDraws().empty());
    for (int i = 2; i < 1100; ++i)
        GR_Draw_Vertex(5, 6);
    GR_Draw_PrimitiveEnd();
    auto draws = TakeDraws();
    EXPECT_EQ(draws.at(0).vertexCount, 1001);
    EXPECT_EQ(draws[0].As<TexturedVertex>()[0].v, 0.25f);
}

TEST_F(RecordedDrawing, SpareVerticesOfAListDoNotJoinTheNextShape) {
    for (int count : {3, 4, 3}) {
        GR_Draw_PrimitiveBegin(TRIANGLE_LIST, -1);
        for (int i = 0; i < count; ++i)
            GR_Draw_Vertex(5, 6);
        GR_Draw_PrimitiveEnd();
    }
    const auto draws = TakeDraws();
    ASSERT_EQ(draws.size(), 2u);
    EXPECT_EQ(draws[0].vertexCount, 7);
    EXPECT_EQ(draws[1].vertexCount, 3);
}

TEST_F(RecordedDrawing, AShapeOutlivesThePictureThatItBeganWith) {
    OwnedPageEntry entry = TexturePage_NewEntry();
    entry->texture = int16_t(GameDisplay.whiteTexture);
    entry->sourceWidth = 4;
    GR_Draw_PrimitiveBegin(POINT_LIST, reinterpret_cast<intptr_t>(entry.get()));
    *entry = {};
    entry.reset();
    GR_Draw_VertexTexture(0, 0, 0.5f, 0);
    GR_Draw_PrimitiveEnd();
    EXPECT_EQ(TakeDraws().at(0).As<TexturedVertex>()[0].u, 2);
}

TEST(Colours, KeepAlphaApartAndConvert) {
    GR_Draw_SetColourWord(0xFFFFFFFF);
    GR_Draw_SetAlpha(0.5f);
    GR_Draw_SetColour(0x0000FF);
    EXPECT_EQ(GR_Draw_GetColour(), 0x7F0000FFu);
    GR_Draw_SetAlpha(2);
    EXPECT_EQ(GR_Draw_GetColour(), 0xFF0000FFu);

    EXPECT_EQ(Colour_Merge(0x000000, 0xFF8001, 0.5f), 0x804000u); // halves go to the even number
    for (uint32_t colour : {0x0000FFu, 0x00FF00u, 0xFF0000u, 0x808080u, 0x3366CCu, 0xCC6633u, 0xFF00FFu, 0u})
        EXPECT_EQ(Colour_HSVToRGB(Colour_ToHSV(colour)), colour);
    EXPECT_EQ(Colour_ToHSV(0xFF0000).hue, 170);

    CornerIdsEnabled = true;
    EXPECT_THAT(GR_GetCornerColours(0xFFFFFF, 1),
                testing::ElementsAre(0xFFFEFFFE, 0xFFFEFFFF, 0xFFFFFFFE, 0xFFFFFFFF));
    CornerIdsEnabled = false;
    EXPECT_THAT(GR_GetCornerColours(0x123456, 0.5f), testing::Each(0x7F123456));
}

} // namespace
