#include <gmock/gmock.h>

#include "core/game_format.h"
#include "graphics/builtin_tables.h"
#include "graphics/surfaces/surfaces.h"
#include "graphics/window/window_services.h"
#include "support/call_builtin.h"
#include "support/drawing_test.h"

namespace {

template<typename... Numbers> ScopedValue Draw(const char* function, Numbers... numbers) {
    return CallBuiltin(Draw_Builtins(), function, Real(double(numbers))...);
}

// The same picture as that of the primitives themselves: game code gives them everything in its own order.
TEST_F(PictureDrawing, GameCodeDrawsEveryPrimitive) {
    auto colours = [](int i) {
        constexpr uint32_t WHEEL[] = {0x4040FF, 0x40FFFF, 0x40FF40, 0xFFFF40, 0xFF4040, 0xFF40FF};
        return WHEEL[i % 6];
    };
    Draw("draw_point", 2, 2);
    Draw("draw_point_colour", 4, 2, colours(0));
    Draw("draw_line", 2, 5, 12, 5);
    Draw("draw_line_color", 2, 7, 12, 17, colours(0), colours(2));
    Draw("draw_line_width", 18, 5, 30, 15, 3);
    Draw("draw_line_width_colour", 34, 16, 46, 4, 5, colours(3), colours(5));
    Draw("draw_rectangle", 50, 2, 60, 8, 0.4); // not quite true
    Draw("draw_rectangle", 50, 11, 60, 17, 1);
    Draw("draw_rectangle_colour", 64, 2, 80, 17, colours(0), colours(1), colours(2), colours(3), 0);
    Draw("draw_triangle", 84, 2, 100, 2, 84, 17, 0);
    Draw("draw_triangle", 104, 17, 120, 17, 120, 2, 0.4); // anything above 0 will do
    Draw("draw_triangle_color", 124, 2, 140, 2, 132, 17, colours(0), colours(2), colours(4), 0);

    Draw("draw_roundrect", 2, 24, 30, 44, 0);
    Draw("draw_roundrect_ext", 34, 24, 62, 44, 16, 10, 0.4);
    Draw("draw_roundrect_colour_ext", 66, 24, 94, 44, 40, 40, 0xFFFFFF, colours(4), 0);
    Draw("draw_circle", 110, 34, 10, 0);
    Draw("draw_circle", 134, 34, 10, 1);
    Draw("draw_circle_colour", 12, 60, 10, 0xFFFFFF, colours(0), 0);
    Draw("draw_ellipse", 26, 50, 56, 70, 0);
    Draw("draw_ellipse_color", 60, 50, 90, 70, colours(1), colours(4), 1);
    Draw("draw_arrow", 96, 70, 120, 52, 12);
    Draw("draw_set_color", 0xC0C0C0);
    Draw("draw_button", 126, 50, 156, 60, 1);
    Draw("draw_button", 126, 63, 156, 73, 0);
    const HealthbarColours bar = {0x303030, 0x0000FF, 0x00FFFF,
                                  0x00FF00}; // game code cannot choose the third
    for (int direction = 0; direction < 4; ++direction)
        GR_Draw_Healthbar(float(2 + 38 * direction), 78, float(36 + 38 * direction), 86,
                          float(20 + direction * 25), bar, direction, true, direction % 2 == 0);

    Draw("draw_set_alpha", 0.5);
    for (int kind = POINT_LIST; kind <= TRIANGLE_FAN; ++kind) {
        const int left = 2 + (kind - 1) * 26;
        Draw("draw_primitive_begin", kind);
        Draw("draw_vertex", left, 114);
        Draw("draw_vertex_colour", left + 4, 94, colours(0), 1);
        Draw("draw_vertex_color", left + 11, 114, colours(2), 1);
        Draw("draw_vertex_colour", left + 16, 94, colours(4), 1);
        Draw("draw_vertex", left + 21, 114);
        Draw("draw_vertex", left + 22, 94);
        Draw("draw_primitive_end");
    }
    EXPECT_TRUE(MatchesStored(TakePicture(), "primitives"));
}

TEST_F(RecordedDrawing, HealthbarsTakeTheColourBetweenTheirEnds) {
    Draw("draw_healthbar", 10, 20, 110, 30, 45, 0x303030, 0x0000FF, 0x00FF00, 1, 1, 0);
    const auto drawn = TakeDraws();
    GR_Draw_Healthbar(10, 20, 110, 30, 45, {0x303030, 0x0000FF, 0x008080, 0x00FF00}, 1, true, false);
    const auto expected = TakeDraws();
    ASSERT_EQ(drawn.size(), expected.size());
    for (size_t i = 0; i < drawn.size(); ++i)
        EXPECT_EQ(drawn[i].vertices, expected[i].vertices);
}

TEST_F(PictureDrawing, GameCodeReadsWhatItDrew) {
    Draw("draw_set_alpha", 0);
    Draw("draw_clear", 0x0000FF); // all of it, whatever the alpha
    VertexBuilder_Flush();
    EXPECT_EQ(Draw("draw_getpixel_ext", 3, 4).real, 0xFF0000FF);
    EXPECT_EQ(Draw("draw_getpixel", 3, 4).real, 0x0000FF);

    // Through the view that is being drawn.
    Draw("draw_set_alpha", 1);
    Draw("draw_rectangle_colour", 100, 50, 110, 60, 0xFF0000, 0xFF0000, 0xFF0000, 0xFF0000, 0);
    VertexBuilder_Flush();
    Window_SetViewPort(1, {.inUse = true,
                           .portX = 100,
                           .portY = 50,
                           .portWidth = 10,
                           .portHeight = 10,
                           .view = {1000, 1000, 10, 10, 0}});
    CurrentViewNumber = 1;
    EXPECT_EQ(Draw("draw_getpixel", 1005, 1005).real, 0xFF0000);
    CurrentViewNumber = 0;
    Window_ClearViewPort(1);

    // From the surface that is drawn into, as rooms are.
    GR_Surface_SetTarget(0, GR_Surface_Create(8, 8));
    Draw("draw_clear", 0x00FF00);
    EXPECT_EQ(Draw("draw_getpixel", 3, 4).real, 0x00FF00);
    GR_Surface_ResetTarget();
    EXPECT_EQ(Draw("draw_getpixel", 3, 4).real, 0x0000FF);
}

TEST(DrawBuiltins, TheDrawColourAndAlpha) {
    Draw("draw_set_colour", 0x12345678);
    Draw("draw_set_alpha", 0.4);
    EXPECT_EQ(Draw("draw_get_colour").real, 0x345678);
    EXPECT_NEAR(Draw("draw_get_alpha").real, 0.4, 1e-6);
}

} // namespace
