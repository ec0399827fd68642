#include "graphics/surfaces/surfaces.h"

#include <gmock/gmock.h>

#include "core/game_format.h"
#include "data/buffers/buffer_table.h"
#include "graphics/builtin_tables.h"
#include "graphics/images/bitmaps.h"
#include "graphics/textures/texture_pixels.h"
#include "graphics/textures/textures.h"
#include "support/call_builtin.h"
#include "support/drawing_test.h"

namespace {

double Call(std::string_view name, auto... numbers) {
    ScopedValue result = CallBuiltin(Surface_Builtins(), name, Real(double(numbers))...);
    return RValue_GetKind(result) == VALUE_REAL ? result.real : -1000;
}
std::string ErrorFrom(std::string_view name, auto... numbers) {
    return ErrorOf(Surface_Builtins(), name, Real(double(numbers))...);
}

constexpr uint32_t WHITE = 0xFFFFFF, RED = 0x0000FF, BLUE = 0xFF0000;

TEST_F(PictureDrawing, PixelsTravelBetweenSurfacesAndBuffers) {
    const int surface = GR_Surface_Create(2, 2);
    auto move = [&](const char* function, int buffer, int offset) {
        CallBuiltin(SurfaceBuffer_Builtins(), function, Real(buffer), Real(surface), Real(offset));
        return std::string(Buffer_Get(buffer)->data, Buffer_Get(buffer)->data + Buffer_Get(buffer)->usedSize);
    };
    const int source = Buffer_Create(17, buffer_fixed, 1);
    Buffer_WriteBytes(source, ".abcdefghijklmnop", 17);
    move("buffer_set_surface", source, 1);
    move("buffer_set_surface", source, 2); // a byte is missing
    EXPECT_EQ(move("buffer_get_surface", Buffer_Create(0, buffer_grow, 1), 0), "abcdefghijklmnop");
    EXPECT_EQ(move("buffer_get_surface", source, 2), ".aabcdefghjklmnop"); // only one row fits
    EXPECT_EQ(ErrorOf(SurfaceBuffer_Builtins(), "buffer_get_surface", Real(source), Real(99999), Real(0)),
              "surface does not exist 99999");
    Buffer_FreeAll();
}

TEST_F(PictureDrawing, WrittenPixelsStayWhenAnAntialiasedSurfaceIsDrawnInto) {
    Display_SetAntialias(4);
    ASSERT_EQ(GameDisplay.antialiasLevel, 4);
    const int surface = GR_Surface_Create(8, 8);
    const std::vector<uint32_t> blue(8 * 4, 0xFF000000 | BLUE);
    GR_Texture_WritePixels(blue.data(), GR_Texture_GetTexture(GR_Surface_GetTexture(surface)), 0, 4, 8, 4);
    GR_Surface_SetTarget(0, surface);
    GR_Draw_RectangleColour(0, 0, 3, 7, RED, RED, RED, RED, false);
    GR_Surface_ResetTarget();
    EXPECT_EQ(Call("surface_getpixel", surface, 1, 6), RED);
    EXPECT_EQ(Call("surface_getpixel", surface, 6, 6), BLUE);
}

TEST_F(PictureDrawing, ASurfaceIsScrolledByCopyingItOntoItself) {
    for (int samples : {0, 4}) {
        Display_SetAntialias(samples);
        const int surface = GR_Surface_Create(8, 8);
        GR_Surface_SetTarget(0, surface);
        GR_Draw_ClearAlpha(0, 0);
        GR_Draw_RectangleColour(0, 0, 3, 3, RED, RED, BLUE, BLUE, false);
        GR_Surface_ResetTarget();
        const auto pixel = [=](int x, int y) { return Call("surface_getpixel_ext", surface, x, y); };
        const double first = pixel(1, 0), third = pixel(1, 2);
        ASSERT_NE(first, third);
        Call("surface_copy", surface, 2, 1, surface);
        EXPECT_EQ(pixel(1, 0), first) << "not copied over";
        EXPECT_EQ(pixel(3, 1), first);
        EXPECT_EQ(pixel(3, 3), third);
        EXPECT_EQ(pixel(7, 7), 0);
        Call("surface_copy_part", surface, 0, 6, surface, 2, 1, 4, 1);
        EXPECT_EQ(pixel(3, 6), first);
        EXPECT_EQ(pixel(3, 7), 0);
    }
}

TEST_F(PictureDrawing, SurfacesAreDrawnIntoAndOntoEachOther) {
    GR_Draw_Clear(0xFF303030);
    // A face, drawn into a surface of its own.
    int face = GR_Surface_Create(32, 24);
    ASSERT_TRUE(GR_Surface_SetTarget(0, face));
    GR_Draw_ClearAlpha(0x204060, 0.5f);
    GR_Draw_SetColour(0x40FFFF);
    GR_Draw_Circle(15, 11, 9, false);
    GR_Draw_SetColour(0);
    GR_Draw_Rectangle(11, 7, 12, 9, false);
    GR_Draw_Rectangle(18, 7, 19, 9, false);
    GR_Draw_Line(11, 15, 19, 15);

    // While that is the target, another one is filled with copies of an earlier picture.
    int dots = GR_Surface_Create(8, 8), page = GR_Surface_Create(60, 40);
    ASSERT_TRUE(GR_Surface_SetTarget(0, dots));
    GR_Draw_Clear(0xFF800000);
    GR_Draw_PointColour(2, 2, WHITE);
    GR_Draw_PointColour(6, 6, RED);
    ASSERT_TRUE(GR_Surface_ResetTarget());
    GR_Surface_Draw(dots, 0, 0); // the face's corner: the target is the right one again
    ASSERT_TRUE(GR_Surface_ResetTarget());

    ASSERT_TRUE(GR_Surface_SetTarget(0, page));
    GR_Surface_DrawTiled(dots, 3, 3, 1, 1, true, true, 0, 0, 60, 40, WHITE, 1);
    GR_Surface_DrawExt(face, 10, 30, 1, 1, 20, WHITE, 1);
    ASSERT_TRUE(GR_Surface_ResetTarget());

    GR_Surface_Draw(page, 2, 2);
    GR_Surface_DrawStretched(face, 66, 2, 64, 24, WHITE, 1);
    GR_Surface_DrawPart(face, 8, 4, 16, 8, 66, 30, 2, 2, WHITE, 1);
    GR_Surface_DrawGeneral(face, 0, 0, 32, 24, 102, 30, 1, 1, 0, WHITE, RED, BLUE, WHITE, 1);

    // Copies replace what was there, alpha included, and do not care for the game's blending.
    int copy = GR_Surface_Create(40, 30);
    ASSERT_TRUE(GR_Surface_SetTarget(0, copy));
    GR_Draw_Clear(0xFF00A000);
    ASSERT_TRUE(GR_Surface_ResetTarget());
    Call("surface_copy", copy, 4, 3, face);
    Call("surface_copy_part", copy, 30, 20, face, 8, 4, 12, 12);
    GR_Surface_Draw(copy, 2, 50);
    EXPECT_TRUE(MatchesStored(TakePicture(), "surfaces"));

    EXPECT_EQ(Call("surface_getpixel_ext", copy, 5, 15), 0x7F204060) << "the copied clear colour";
    EXPECT_EQ(Call("surface_getpixel", copy, 5, 15), 0x204060);
    EXPECT_EQ(Call("surface_getpixel_ext", copy, -1, 0), 0);
}

TEST_F(PictureDrawing, PixelsOutsideOfASurfaceAreClear) {
    int surface = GR_Surface_Create(2, 2);
    const uint32_t pixels[] = {0xFF000001, 0xFF000002, 0xFF000003, 0xFF000004};
    TextureD3D* texture = GR_Texture_GetTexture(GR_Surface_GetTexture(surface));
    GR_Texture_WritePixels(pixels, texture, 0, 0, 2, 2);
    auto grabbed = CBitmap32::Load(GR_Surface_GrabPixels(surface, -2, -1, 4, 4).get(), false, false, true);
    EXPECT_THAT(grabbed.GetData(), testing::ElementsAre(0, 0, 0, 0, 0, 0, 0xFF000001, 0xFF000002, 0, 0,
                                                        0xFF000003, 0xFF000004, 0, 0, 0, 0));
    EXPECT_EQ(GR_Texture_ReadPixels(texture, 5, 5, 2, 2), nullptr);
    EXPECT_EQ(GR_Texture_ReadPixels(texture, 0, 0, 2000000000, 2000000000), nullptr);

    const uint32_t wide[] = {5, 6, 7, 8};
    GR_Texture_WritePixels(wide, texture, -3, 1, 4, 1); // only the last one lies inside
    EXPECT_EQ(GR_Texture_ReadPixels(texture, 0, 1, 1, 1)[0], 8);
    EXPECT_EQ(GR_Texture_ReadPixels(texture, 1, 1, 1, 1)[0], 0xFF000004);
}

class SurfaceStack : public RecordedDrawing {
  protected:
    void SetUp() override {
        RecordedDrawing::SetUp();
        first = GR_Surface_Create(10, 10);
        second = GR_Surface_Create(20, 10);
    }
    void TearDown() override {
        LayersEnabled = false;
        GR_Surface_FreeAll();
        NewSurfacesHaveDepth = true;
        RecordedDrawing::TearDown();
    }
    int first = -1, second = -1;
};

TEST_F(SurfaceStack, IdsAreNeverUsedAgain) {
    EXPECT_EQ(second, first + 1);
    EXPECT_EQ(Call("surface_create", 5, 5), first + 2);
    Call("surface_free", second);
    EXPECT_EQ(Call("surface_exists", second), 0);
    EXPECT_EQ(Call("surface_get_width", second), -1);
    EXPECT_EQ(Call("surface_create", 5, 5), first + 3);
    EXPECT_EQ(Surface_LiveCount(), 3);
    EXPECT_EQ(Call("surface_resize", first, 30, 40), 1);
    EXPECT_EQ(Call("surface_get_width", first), 30);
    EXPECT_EQ(Call("surface_get_height", first), 40);
}

TEST_F(SurfaceStack, ResetBringsBackWhereDrawingWent) {
    GR_SetViewport(10, 20, 300, 200);
    GR_Set2DView(100, 50, 300, 200, 30);
    CullingDisabled = true;
    const Matrix view = GR_GetMatrix(MATRIX_VIEW);
    GR_Draw_Point(1, 1);
    auto before = TakeDraws();

    ASSERT_TRUE(GR_Surface_SetTarget(0, first));
    ASSERT_TRUE(GR_Surface_SetTarget(1, second));
    EXPECT_EQ(CurrentViewport, (GpuRect{0, 0, 10, 10}));
    EXPECT_EQ(GR_Surface_GetTarget(), first);
    EXPECT_EQ(GR_Surface_GetTargetExt(1), second);
    ASSERT_TRUE(GR_Surface_SetTarget(0, second));
    EXPECT_EQ(CurrentViewport, (GpuRect{0, 0, 20, 10}));
    ASSERT_TRUE(GR_Surface_ResetTarget());
    EXPECT_EQ(GR_Surface_GetTarget(), first);
    ASSERT_TRUE(GR_Surface_ResetTarget());

    EXPECT_EQ(GR_Surface_GetTargetExt(1), -1);
    EXPECT_EQ(CurrentViewport, (GpuRect{10, 20, 300, 200}));
    EXPECT_EQ(GR_GetMatrix(MATRIX_VIEW), view);
    EXPECT_TRUE(CullingDisabled);
    GR_Draw_Point(1, 1);
    EXPECT_EQ(TakeDraws()[0].targets, before[0].targets);
    CullingDisabled = false;
}

TEST_F(SurfaceStack, AResetUndoesOnlyItsOwnSet) {
    GR_Surface_SetTarget(0, first);
    GR_Draw_Point(1, 1);
    const auto before = TakeDraws();
    GR_Surface_SetTarget(0, first);
    GR_Surface_SetTarget(1, second);
    GR_Surface_ResetTarget();
    GR_Draw_Point(1, 1);
    EXPECT_EQ(TakeDraws()[0].targets, before[0].targets);
}

TEST_F(SurfaceStack, MisuseIsToldAndDoesNoHarm) {
    EXPECT_EQ(ErrorFrom("surface_reset_target"),
              "Unbalanced surface stack. you are trying to pop a surface that has not been set.");
    EXPECT_EQ(ErrorFrom("surface_set_target", 12345), "Trying to set a surface target that does not exist.");
    EXPECT_EQ(ErrorFrom("draw_surface", 12345, 0, 0), "Trying to use non-existing surface.");
    EXPECT_EQ(ErrorFrom("surface_copy", first, 0, 0, 12345), "Trying to use non-existing surface.");
    EXPECT_EQ(ErrorFrom("surface_create", 0, 5),
              "Can't create a surface with either a width or height with a value less than or equal to zero");
    EXPECT_EQ(ErrorFrom("surface_resize", first, 9000, 100), "Invalid surface dimensions");
    EXPECT_EQ(ErrorFrom("draw_surface_tiled", 12345, 0, 0), "no error") << "there is no room";

    Call("surface_set_target", first);
    EXPECT_EQ(ErrorFrom("surface_free", first),
              "Surface in use via surface_set_target(). It can not be freed until it has been removed from "
              "the surface stack.");
    EXPECT_EQ(ErrorFrom("surface_resize", first, 5, 5),
              "Surface in use via surface_set_target(). It can not be resized until it has been removed from "
              "the surface stack.");
    // The same target again needs no new set, so the stack itself is the limit.
    for (int i = 1; i < 17; ++i)
        EXPECT_EQ(Call("surface_set_target", first), 1);
    EXPECT_EQ(ErrorFrom("surface_set_target", first),
              "Surface stack is full - ensure surface_reset_target() is called for each "
              "surface_set_target().");
    while (GR_Surface_StackDepth() > 0)
        Call("surface_reset_target");
    EXPECT_EQ(GR_Surface_GetTarget(), -1);

    // Changing targets runs out of sets first. A refused copy leaves nothing on the stack.
    for (int i = 0; i < 8; ++i)
        EXPECT_EQ(Call("surface_set_target", i % 2 ? first : second), 1);
    const char* full = "surface stack is full - ensure surface_reset_target() is called for each "
                       "surface_set_target().";
    EXPECT_EQ(ErrorFrom("surface_copy", second, 0, 0, first), full);
    EXPECT_EQ(GR_Surface_StackDepth(), 8);
    EXPECT_EQ(GR_Surface_GetTarget(), first);
    EXPECT_EQ(ErrorFrom("surface_set_target", second), full);
    EXPECT_EQ(Call("surface_reset_target"), 1) << "takes off what the refused call has left";
    EXPECT_EQ(GR_Surface_GetTarget(), first);
}

TEST_F(SurfaceStack, AllVanishWithTheDevice) {
    GR_Surface_SetTarget(0, first);
    GR_Surface_SetTarget(2, second);
    ApplicationSurface.surface = first;
    recorder->LoseDevice();
    NextFrame();
    EXPECT_EQ(Surface_LiveCount(), 0);
    EXPECT_EQ(GR_Surface_StackDepth(), 0);
    EXPECT_EQ(GR_Surface_GetTargetExt(2), -1);
    EXPECT_EQ(ApplicationSurface.surface, NO_APPLICATION_SURFACE);
    EXPECT_GT(GR_Surface_Create(5, 5), second);
}

TEST_F(SurfaceStack, TheApplicationSurfaceChangesSizeBetweenFrames) {
    ApplicationSurface.surface = first;
    EXPECT_EQ(Call("surface_resize", first, 100, 50), 1);
    EXPECT_TRUE(ApplicationSurface.resizePending);
    EXPECT_EQ(ApplicationSurface.pendingWidth, 100);
    EXPECT_EQ(GR_Surface_Get(first)->width, 10);
    Call("surface_free", first);
    EXPECT_TRUE(GR_Surface_Exists(first));
    GR_Surface_Free(first, true);
    EXPECT_FALSE(GR_Surface_Exists(first));
    ApplicationSurface = {};
}

} // namespace
