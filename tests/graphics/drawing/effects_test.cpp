// Pictures of what the states do to pixels.
#include "graphics/builtin_tables.h"
#include "graphics/surfaces/surfaces.h"
#include "graphics/textures/textures.h"
#include "graphics/view/lights.h"
#include "support/call_builtin.h"
#include "support/drawing_test.h"

namespace {

template<typename... Arguments> void Gpu(const char* name, Arguments... given) {
    CallBuiltin(GpuState_Builtins(), name, Real(given)...);
}

// Half transparent at the left, opaque at the right, over stripes of black, grey and a colour.
void DrawBlended(float x, float y) {
    RenderStates.PushState();
    Gpu("gpu_set_blendmode", 0);
    for (int stripe = 0; stripe < 3; ++stripe) {
        constexpr uint32_t COLOURS[] = {0, 0x808080, 0x2060C0};
        uint32_t colour = COLOURS[stripe];
        float top = y + float(stripe) * 6;
        GR_Draw_RectangleColour(x, top, x + 30, top + 5, colour, colour, colour, colour, false);
    }
    RenderStates.PopState();
    GR_Draw_PrimitiveBegin(TRIANGLE_STRIP, -1);
    GR_Draw_VertexColour(x + 3, y + 1, 0x40C0FF, 0.3f);
    GR_Draw_VertexColour(x + 28, y + 1, 0x40C0FF, 1);
    GR_Draw_VertexColour(x + 3, y + 17, 0x40C0FF, 0.3f);
    GR_Draw_VertexColour(x + 28, y + 17, 0x40C0FF, 1);
    GR_Draw_PrimitiveEnd();
}

TEST_F(PictureDrawing, BlendModes) {
    for (int mode = 0; mode < 4; ++mode) {
        Gpu("gpu_set_blendmode", mode);
        DrawBlended(float(4 + mode * 38), 4);
    }
    struct Factors {
        int source, destination;
    };
    constexpr Factors FACTORS[] = {{2, 1}, {1, 3}, {9, 5}, {10, 2}, {5, 7}, {4, 2}, {2, 2}, {11, 6}};
    for (int i = 0; i < 8; ++i) {
        Gpu("gpu_set_blendmode_ext", FACTORS[i].source, FACTORS[i].destination);
        DrawBlended(float(4 + i % 4 * 38), float(28 + i / 4 * 24));
    }
    Gpu("gpu_set_blendmode", 0);
    Gpu("gpu_set_colourwriteenable", 1, 0, 1, 1);
    DrawBlended(4, 76);
    Gpu("gpu_set_colourwriteenable", 1, 1, 1, 1);
    Gpu("gpu_set_blendenable", 0);
    DrawBlended(42, 76);
    Gpu("gpu_set_blendenable", 1);
    Gpu("gpu_set_alphatestenable", 1);
    Gpu("gpu_set_alphatestref", 160);
    DrawBlended(80, 76);
    Gpu("gpu_set_alphatestenable", 0);
    // The depth grows to the right, into the fog.
    Gpu("gpu_set_fog", 1, 0x60FF60, 16000, 16100);
    GR_Draw_PrimitiveBegin(TRIANGLE_STRIP, -1);
    for (int corner = 0; corner < 4; ++corner) {
        GR_SetDepth(corner % 2 ? 100 : 0);
        GR_Draw_VertexColour(float(118 + corner % 2 * 30), float(76 + corner / 2 * 17), 0x3030FF, 1);
    }
    GR_Draw_PrimitiveEnd();
    Gpu("gpu_set_fog", 0, 0, 0, 0);
    GR_SetDepth(0);
    GR_SetViewport(10, 102, 50, 12);
    GR_Clear(0xFF2080E0, 1, 0, CLEAR_COLOUR);
    EXPECT_TRUE(MatchesStored(TakePicture(), "blend_modes"));
}

TEST_F(PictureDrawing, WhatWasDrawnBeforeAClearHidesNothing) {
    Gpu("gpu_set_ztestenable", 1);
    for (float depth : {0.0f, 100.0f}) { // the second rectangle lies behind the first
        GR_Draw_Clear(0xFF000000);
        GR_SetDepth(depth);
        GR_Draw_Rectangle(0, 0, 20, 20, false);
    }
    Gpu("gpu_set_ztestenable", 0);
    GR_SetDepth(0);
    EXPECT_EQ(TakePicture().At(10, 10), 0xFFFFFFFF);
}

TEST_F(PictureDrawing, CopiesWhatStaysTheSame) {
    TextureD3D* picture = TextureD3D_Create(60, 40, 0, CREATE_TARGET, TEXTURE_RGBA8);
    ASSERT_TRUE(GR_D3D_PushRenderTargets());
    GR_D3D_SetRenderTarget(0, picture);
    GR_SetViewport(0, 0, 60, 40);
    GR_Set2DView(0, 0, 60, 40, 0);
    GR_Draw_Clear(0x40FF0000);
    GR_Draw_RectangleColour(2, 3, 20, 10, 0x0000FF, 0x00FF00, 0xFFFFFF, 0, false);
    GR_D3D_PopRenderTargets();
    EXPECT_TRUE(GR_D3D_CopyToTarget(picture, 100, 80));
    EXPECT_FALSE(GR_D3D_CopyToTarget(picture, 101, 80)) << "does not fit";
    Picture screen = TakePicture(), copied(60, 40);
    ASSERT_TRUE(
        GR_Device()->ReadTexture(picture->gpu->texture, {0, 0, 60, 40}, copied.pixels.data(), 60 * 4));
    EXPECT_EQ(screen.At(99, 80), 0xFF000000);
    EXPECT_EQ(copied.At(0, 39), 0x40FF0000u);
    EXPECT_LT(Pixel_Distance(copied.At(2, 3), 0xFF0000FF), 20);
    for (int y = 0; y < 40; ++y)
        for (int x = 0; x < 60; ++x)
            ASSERT_EQ(screen.At(100 + x, 80 + y), copied.At(x, y)) << x << ", " << y;
    TextureD3D_Free(picture);
}

TEST_F(PictureDrawing, SurfacesAreCopiedOnlyWhereDrawingThemWouldGiveTheSame) {
    const int surface = GR_Surface_Create(60, 40);
    EXPECT_TRUE(GR_Surface_CopyToView(surface, 100, 80));
    EXPECT_FALSE(GR_Surface_CopyToView(surface, 101, 80)) << "does not fit";
    Gpu("gpu_set_colourwriteenable", 1, 0, 1, 1);
    EXPECT_FALSE(GR_Surface_CopyToView(surface, 0, 0));
    Gpu("gpu_set_colourwriteenable", 1, 1, 1, 1);
    struct View {
        float x, width, angle;
    };
    for (View view : {View{1, WIDTH, 0}, {0, WIDTH + 1, 0}, {0, WIDTH, 5}}) {
        GR_Set2DView(view.x, 0, view.width, HEIGHT, view.angle);
        EXPECT_FALSE(GR_Surface_CopyToView(surface, 0, 0)) << view.x << ", " << view.width;
    }
    GR_Set2DView(0, 0, WIDTH, HEIGHT, 0);
    EXPECT_TRUE(GR_Surface_CopyToView(surface, 0, 0));
}

TEST_F(PictureDrawing, LitSurfacesAndTheirTextures) {
    const uint32_t checks[] = {0xFFFFFFFF, 0xFF808080, 0xFF808080, 0xFFFFFFFF};
    TextureD3D* texture = GR_Texture_GetTexture(GR_Texture_CreateFromMemory(2, 2, checks, sizeof checks));
    auto light = [](const char* name, auto... given) { CallBuiltin(Light_Builtins(), name, Real(given)...); };
    // A hill of 12 x 9 tiles, seen from above.
    auto drawHill = [&](float left, float top) {
        auto height = [](float x, float y) {
            return -30 * std::cos((x - 36) / 36) * std::cos((y - 27) / 27);
        };
        for (int tile = 0; tile < 12 * 9; ++tile) {
            LitVertex corners[4];
            for (int corner = 0; corner < 4; ++corner) {
                float x = float(tile % 12 + corner % 2) * 6, y = float(tile / 12 + corner / 2) * 6;
                Vector3 normal = Vector_Normalise(
                    {height(x + 1, y) - height(x - 1, y), height(x, y + 1) - height(x, y - 1), -2});
                corners[corner] = {left + x, top + y,    height(x, y),      normal.x,         normal.y,
                                   normal.z, 0xFFFFFFFF, float(corner % 2), float(corner / 2)};
            }
            auto room = static_cast<LitVertex*>(VertexBuilder_Alloc(TRIANGLE_LIST, texture, FORMAT_LIT, 6));
            for (int index : {0, 1, 2, 1, 3, 2})
                *room++ = corners[index];
        }
    };
    drawHill(4, 3);
    light("draw_set_lighting", 1);
    light("draw_light_define_ambient", 0x402020);
    light("draw_light_define_direction", 0, 1, 1, 1, 0x80C0FF);
    light("draw_light_enable", 0, 1);
    drawHill(84, 3);
    light("draw_light_enable", 0, 0);
    light("draw_light_define_point", 1, 40, 90, -60, 50, 0x40FF40);
    light("draw_light_enable", 1, 1);
    drawHill(4, 62);
    light("draw_light_enable", 0, 1);
    RenderStates.SetRenderState(RS_FILL_MODE, 1);
    drawHill(84, 62);
    RenderStates.SetRenderState(RS_FILL_MODE, 3);
    light("draw_set_lighting", 0);
    light("draw_light_enable", 0, 0);
    light("draw_light_enable", 1, 0);
    EXPECT_TRUE(MatchesStored(TakePicture(), "lights"));
}

} // namespace
