#include "graphics/drawing/textured_quads.h"

#include <bit>
#include <map>

#include <gmock/gmock.h>

#include "graphics/loaded_pictures.h"
#include "graphics/textures/page_coordinates.h"
#include "graphics/textures/textures.h"
#include "support/drawing_test.h"

namespace {

// An arrow to the right in a frame, so that every turn, cut and mirror shows.
packer::Picture Arrow() {
    packer::Picture picture(16, 12, 0xFF604020);
    for (int x = 0; x < 16; ++x)
        for (int y = 0; y < 12; ++y) {
            if (x == 0 || x == 15) picture.At(x, y) = 0xFF00C0FF;
            if (y == 0 || y == 11) picture.At(x, y) = 0xFF40FF40;
            int fromMiddle = std::abs(2 * y - 11);
            if (x > 2 && x < 13 && fromMiddle < (x < 8 ? 4 : 2 * (13 - x))) picture.At(x, y) = 0xFFFFFFFF;
        }
    return picture;
}

// The same in the middle of a transparent picture: the page keeps only the arrow.
packer::Picture ArrowWithMargin() {
    packer::Picture picture(24, 20), arrow = Arrow();
    for (int x = 0; x < 16; ++x)
        for (int y = 0; y < 12; ++y)
            picture.At(x + 3, y + 5) = arrow.At(x, y);
    return picture;
}

int MakeTexture(const packer::Picture& picture) {
    return GR_Texture_CreateFromMemory(picture.width, picture.height, picture.pixels.data(),
                                       picture.pixels.size() * 4);
}

constexpr uint32_t WHITE = 0xFFFFFF, RED = 0x0000FF, GREEN = 0x00FF00, BLUE = 0xFF0000, YELLOW = 0x00FFFF;

TEST_F(PictureDrawing, QuadsPlainTurnedCutAndStretched) {
    GR_Draw_Clear(0xFF303030);
    int texture = MakeTexture(Arrow());
    EXPECT_TRUE(GR_Texture_Draw(texture, 2, 2));
    EXPECT_TRUE(GR_Texture_DrawExt(texture, 8, 6, 34, 10, 1, 1, 0.5f, YELLOW, 1));
    EXPECT_TRUE(GR_Texture_DrawExt(texture, 0, 0, 66, 2, -1, 1.5f, 0, WHITE, 0.5f));
    EXPECT_TRUE(GR_Texture_DrawPart(texture, 8, 0, 8, 6, 72, 2, 2, 2, 0, WHITE, 1));
    EXPECT_TRUE(GR_Texture_DrawPart(texture, 0, 0, 16, 6, 94, 18, 1, 1, 1.5707964f, WHITE, 1));
    EXPECT_TRUE(
        GR_Texture_DrawGeneral(texture, 0, 0, 16, 12, 106, 2, 2, 1.5f, 0, RED, GREEN, BLUE, YELLOW, 1));

    LoadedPictures pictures({{"arrow", ArrowWithMargin()}});
    const TPageEntry* arrow = pictures["arrow"];
    ASSERT_NE(arrow, nullptr);
    auto frame = [](float x, float y, float width, float height) {
        GR_Draw_Rectangle(x, y, x + width - 1, y + height - 1, true); // where the untrimmed picture lies
    };
    GR_Draw_SetColour(0x808080);
    frame(2, 24, 24, 20);
    EXPECT_TRUE(GR_TPE_Draw(arrow, 2, 24));
    frame(30, 24, 48, 40);
    EXPECT_TRUE(GR_TPE_DrawExt(arrow, 0, 0, 30, 24, 2, 2, 0, WHITE, 1));
    EXPECT_TRUE(GR_TPE_DrawExt(arrow, 12, 10, 92, 36, 1, 1, -0.7853982f, WHITE, 1));
    EXPECT_TRUE(GR_TPE_DrawPos(arrow, 108, 28, 124, 24, 126, 46, 110, 40, GREEN, 1));
    // Parts that reach into the margin on both sides, and one that is all margin.
    frame(2, 70, 12, 10);
    EXPECT_TRUE(GR_TPE_DrawPart(arrow, 0, 0, 12, 10, 2, 70, 1, 1, 0, WHITE, 1));
    frame(20, 70, 24, 20);
    EXPECT_TRUE(GR_TPE_DrawPart(arrow, 12, 10, 12, 10, 20, 70, 2, 2, 0, WHITE, 1));
    EXPECT_TRUE(GR_TPE_DrawPart(arrow, 0, 0, 3, 20, 50, 70, 2, 2, 0, WHITE, 1));
    EXPECT_TRUE(GR_TPE_DrawPart(arrow, 0, 0, 24, 20, 60, 100, 1, 1, 1.5707964f, WHITE, 1));
    frame(90, 70, 36, 20);
    EXPECT_TRUE(GR_TPE_DrawGeneral(arrow, 0, 0, 24, 20, 90, 70, 1.5f, 1, 0, WHITE, RED, WHITE, BLUE, 1));
    EXPECT_TRUE(GR_TPE_DrawGeneral(arrow, 3, 5, 8, 12, 140, 70, 1, 1, 0.4f, RED, RED, GREEN, GREEN, 0.8f));
    EXPECT_TRUE(MatchesStored(TakePicture(), "quads"));
}

TEST_F(PictureDrawing, TiledQuads) {
    int texture = MakeTexture(Arrow());
    LoadedPictures pictures({{"arrow", ArrowWithMargin()}});
    auto view = [](int x, int y, int width, int height) {
        GR_SetViewport(x, y, width, height);
        GR_Set2DView(100, 50, float(width), float(height), 0); // tiles must fill it wherever it is
    };
    view(0, 0, 76, 56);
    GR_TPE_DrawTiled(pictures["arrow"], 0, 0, 7, 3, 1, 1, true, true, WHITE, 1);
    view(80, 0, 80, 56);
    GR_TPE_DrawTiled(pictures["arrow"], 0, 0, 7, 60, 1, 1.5f, true, false, YELLOW, 1);
    view(0, 60, 76, 60);
    GR_Texture_DrawTiled(texture, 0, 0, 7, 3, 1, 1, true, true, 100, 50, 70, 50, RED, 1);
    view(80, 60, 80, 60);
    GR_Texture_DrawTiled(texture, 0, 0, 110, 3, 1.5f, 1, false, true, 100, 50, 80, 60, WHITE, 0.5f);
    EXPECT_TRUE(MatchesStored(TakePicture(), "tiles"));
}

TEST_F(PictureDrawing, MirroredTilesFillTheViewToo) {
    const int texture = MakeTexture(Arrow());
    LoadedPictures pictures({{"arrow", ArrowWithMargin()}});
    const TPageEntry* arrow = pictures["arrow"];
    const auto tiledAsByHand = [&](int width, int height, auto drawTiled, auto drawOne) {
        GR_Draw_Clear(0xFF000000);
        drawTiled();
        const Picture tiled = TakePicture();
        GR_Draw_Clear(0xFF000000);
        for (int x = 7 - width; x < WIDTH + width; x += width)
            for (int y = 3 - height; y < HEIGHT + height; y += height)
                drawOne(float(x), float(y));
        return tiled.pixels == TakePicture().pixels;
    };
    EXPECT_TRUE(tiledAsByHand(
        24, 40, [&] { GR_TPE_DrawTiled(arrow, 5, 5, 7, 3, -1, -2, true, true, WHITE, 1); },
        [&](float x, float y) { GR_TPE_DrawExt(arrow, 0, 0, x, y, -1, -2, 0, WHITE, 1); }));
    EXPECT_TRUE(tiledAsByHand(
        16, 24,
        [&] { GR_Texture_DrawTiled(texture, 0, 0, 7, 3, -1, -2, true, true, 0, 0, WIDTH, HEIGHT, WHITE, 1); },
        [&](float x, float y) { GR_Texture_DrawExt(texture, 0, 0, x, y, -1, -2, 0, WHITE, 1); }));
}

// Some packers keep large pictures at half their size.
TEST_F(PictureDrawing, WhatIsStoredSmallerLooksTheSameInEveryWay) {
    LoadedPictures pictures({{"arrow", Arrow()}, {"other", Arrow()}});
    const OwnedPageEntry entry = TexturePage_NewEntry();
    *entry = *pictures["arrow"];
    entry->targetWidth = entry->fullWidth = 32;
    entry->targetHeight = entry->fullHeight = 24;
    const auto pictureOf = [](auto draw) {
        GR_Draw_Clear(0xFF000000);
        draw();
        return TakePicture().pixels;
    };
    const auto whole = pictureOf([&] { GR_TPE_Draw(entry.get(), 10, 20); });
    EXPECT_TRUE(whole == pictureOf([&] {
                    for (float left : {0.0f, 16.0f})
                        GR_TPE_DrawGeneral(entry.get(), left, 0, 16, 24, 10 + left, 20, 1, 1, 0, WHITE, WHITE,
                                           WHITE, WHITE, 1);
                }));
    EXPECT_TRUE(whole == pictureOf([&] {
                    GR_Draw_PrimitiveBegin(TRIANGLE_STRIP, reinterpret_cast<intptr_t>(entry.get()));
                    for (float v : {0.0f, 1.0f})
                        for (float u : {0.0f, 1.0f})
                            GR_Draw_VertexTexture(10 + u * 32, 20 + v * 24, u, v);
                    GR_Draw_PrimitiveEnd();
                }));
    const TextureEntry& page = *GR_Texture_GetEntry(entry->texture);
    const auto uvs = TexturePage_GetUVs(reinterpret_cast<intptr_t>(entry.get()));
    EXPECT_FLOAT_EQ(float(uvs[2] - uvs[0]), 16 * page.texelWidth);
    EXPECT_FLOAT_EQ(float(uvs[3] - uvs[1]), 12 * page.texelHeight);
}

struct QuadCorner {
    float x, y;
    bool operator==(const QuadCorner&) const = default;
};
std::vector<QuadCorner> CornersOf(const std::vector<GpuRecordedDraw>& draws) {
    std::vector<QuadCorner> corners;
    for (const GpuRecordedDraw& draw : draws)
        for (const TexturedVertex& vertex : draw.As<TexturedVertex>())
            corners.push_back({vertex.x, vertex.y});
    return corners;
}

TEST_F(RecordedDrawing, QuadsAreRefusedOrCutAsCallersExpect) {
    LoadedPictures pictures({{"arrow", ArrowWithMargin()}});
    const TPageEntry* arrow = pictures["arrow"];
    TPageEntry lost = *arrow, empty = *arrow;
    lost.texture = 4000;
    empty.fullWidth = 0;

    EXPECT_FALSE(GR_Texture_Draw(-1, 0, 0));
    EXPECT_FALSE(GR_TPE_Draw(nullptr, 0, 0));
    EXPECT_FALSE(GR_TPE_DrawExt(&lost, 0, 0, 0, 0, 1, 1, 0, WHITE, 1));
    EXPECT_FALSE(GR_TPE_DrawTiled(arrow, 0, 0, 0, 0, 0, 1, true, true, WHITE, 1));
    EXPECT_FALSE(GR_TPE_DrawTiled(&empty, 0, 0, 0, 0, 1, 1, true, true, WHITE, 1));
    EXPECT_FALSE(
        GR_Texture_DrawTiled(arrow->texture, 0, 0, 0, 0, 0.001f, 1, true, true, 0, 0, 9, 9, WHITE, 1));
    EXPECT_TRUE(GR_TPE_DrawPart(arrow, 0, 0, 3, 20, 0, 0, 1, 1, 0, WHITE, 1)) << "all margin";
    EXPECT_TRUE(TakeDraws().empty());

    // The smallest angle that turns a picture differs.
    constexpr float ANGLE = 0.0005f;
    GR_TPE_DrawPart(arrow, 3, 5, 16, 12, 0, 0, 1000, 1, ANGLE, WHITE, 1);
    EXPECT_EQ(CornersOf(TakeDraws())[1].y, 0);
    GR_TPE_DrawGeneral(arrow, 3, 5, 16, 12, 0, 0, 1000, 1, ANGLE, WHITE, WHITE, WHITE, WHITE, 1);
    EXPECT_NEAR(CornersOf(TakeDraws())[1].y, -8, 0.1);
}

TEST_F(RecordedDrawing, CornerNumbersFollowTheCorners) {
    LoadedPictures pictures({{"arrow", Arrow()}});
    const TPageEntry* arrow = pictures["arrow"];
    CornerIdsEnabled = true;
    GR_TPE_DrawPart(arrow, 0, 0, 16, 12, 0, 0, 1, 1, 0, WHITE, 1);
    GR_TPE_DrawGeneral(arrow, 0, 0, 16, 12, 0, 0, 1, 1, 0, WHITE, WHITE, WHITE, WHITE, 1);
    CornerIdsEnabled = false;
    for (const GpuRecordedDraw& draw : TakeDraws())
        for (const TexturedVertex& vertex : draw.As<TexturedVertex>()) {
            uint32_t corner = (vertex.colour & 1) | (vertex.colour >> 15 & 2);
            EXPECT_EQ(corner, vertex.y == 0 ? (vertex.x == 0 ? 0 : 1) : (vertex.x == 0 ? 3 : 2));
        }
}

// A window of an everyday size: in a tiny one, all positions come out exact.
using LargePictureDrawing = PictureDrawingOfSize<640, 480>;

TEST_F(LargePictureDrawing, EachTexelShowsOnceWhereverThePictureStands) {
    packer::Picture page(64, 64);
    for (uint32_t at = 0; at < page.pixels.size(); ++at)
        page.pixels[at] = 0xFF800000 | at;
    const int texture = MakeTexture(page);
    for (float part : {0.5f, 0.499f, 0.501f, 0.503f, 0.25f})
        for (float mirror : {1.0f, -1.0f}) {
            GR_Draw_Clear(0xFF000000);
            int copies = 0;
            for (int y = 20; y < HEIGHT - 20; y += 23)
                for (int x = 20; x < WIDTH - 20; x += 29, ++copies)
                    GR_Texture_DrawPart(texture, 7, 9, 10, 10, float(x) + part, float(y) + part, mirror,
                                        mirror, 0, WHITE, 1);
            std::map<uint32_t, int> shown;
            for (uint32_t pixel : TakePicture().pixels)
                if (pixel != 0xFF000000) ++shown[pixel];
            EXPECT_EQ(shown.size(), 100u) << part << " " << mirror;
            EXPECT_THAT(shown, testing::Each(testing::Pair(testing::_, copies))) << part << " " << mirror;
        }
}

// Pictures between whole pixels are kept to their own texels by their corners where the processor draws, and
// by the shader in a view with perspective.
TEST_F(LargePictureDrawing, ATraceOfPerspectiveChangesNoTexel) {
    packer::Picture page(64, 64);
    for (uint32_t at = 0; at < page.pixels.size(); ++at)
        page.pixels[at] = 0xFF000000 | at * 2654435761u >> 8;
    const int texture = MakeTexture(page);
    const auto draw = [&](float viewAngle, float perspective) {
        GR_Set2DView(0, 0, WIDTH, HEIGHT, viewAngle);
        GR_Draw_Clear(0xFF000000);
        Matrix projection = GR_GetMatrix(MATRIX_PROJECTION);
        projection[3] = perspective;
        GR_SetMatrix(MATRIX_PROJECTION, projection);
        for (int i = 0; i < 96; ++i) {
            const float scale = float(1 + i % 3), angle = i % 4 ? 0 : float(i / 4) * 1.5707964f;
            GR_Texture_DrawPart(texture, 7, 9, 10, 10, float(i % 12 * 50) + 30.5f, float(i / 12 * 50) + 40.5f,
                                i % 5 ? scale : -scale, i % 7 ? scale : -scale, angle, WHITE, 1);
        }
        return TakePicture();
    };
    for (float viewAngle : {0.0f, 90.0f, 180.0f})
        EXPECT_TRUE(draw(viewAngle, 0).pixels == draw(viewAngle, 1e-30f).pixels) << viewAngle;
}

// Each is white in an empty border, as packers leave it.
TEST_F(LargePictureDrawing, PicturesSideBySideLeaveNothingOpen) {
    packer::Picture page(32, 32);
    for (int y = 8; y < 24; ++y)
        std::fill_n(&page.At(8, y), 16, 0xFFFFFFFF);
    const int texture = MakeTexture(page);
    const auto countOpen = [&](float zoom, float angle, float shift, float perspective) {
        GR_Set2DView(0, 0, WIDTH / zoom, HEIGHT / zoom, angle);
        Matrix projection = GR_GetMatrix(MATRIX_PROJECTION);
        projection[3] = perspective; // then the shader keeps them to their texels, or else their corners do
        GR_SetMatrix(MATRIX_PROJECTION, projection);
        GR_Draw_Clear(0xFF000000);
        for (float x = -160; x < 800 / zoom; x += 16)
            for (float y = -160; y < 640 / zoom; y += 16)
                GR_Texture_DrawPart(texture, 8, 8, 16, 16, x - shift, y - shift, 1, 1, 0, WHITE, 1);
        return std::ranges::count(TakePicture().pixels, 0xFF000000);
    };
    for (float perspective : {0.0f, 1e-30f}) {
        for (int step = 0; step < 40; ++step)
            EXPECT_EQ(countOpen(step % 2 ? 2.998f : 4.7f, 0, float(step) * 0.37f, perspective), 0) << step;
        for (float angle : {10.0f, 33.0f})
            EXPECT_LT(countOpen(1, angle, 0, perspective), 20) << angle;
    }
}

TEST_F(LargePictureDrawing, TheAlphaTestDropsWhatEqualsTheReference) {
    packer::Picture ramp(256, 1);
    for (uint32_t alpha = 0; alpha < 256; ++alpha)
        ramp.pixels[alpha] = alpha << 24 | WHITE;
    const int texture = MakeTexture(ramp);
    RenderStates.PushState();
    RenderStates.SetRenderState(RS_BLEND, 0);
    RenderStates.SetRenderState(RS_ALPHA_TEST, 1);
    for (int reference = 0; reference < 255; ++reference) {
        RenderStates.SetRenderState(RS_ALPHA_REFERENCE, reference);
        GR_Texture_Draw(texture, 0, float(reference));
    }
    const Picture picture = TakePicture();
    RenderStates.PopState();
    for (int reference = 0; reference < 255; ++reference) {
        EXPECT_EQ(picture.At(reference, reference) & WHITE, 0u) << reference;
        EXPECT_EQ(picture.At(reference + 1, reference) & WHITE, WHITE) << reference;
    }
}

TEST_F(LargePictureDrawing, LaterChangesReachTheSmallLevels) {
    const int texture = MakeTexture(packer::Picture(64, 64, 0xFF000000 | RED));
    const auto drawSmall = [&] {
        GR_Texture_DrawExt(texture, 0, 0, 0, 0, 0.25f, 0.25f, 0, WHITE, 1);
        return TakePicture().At(8, 8) & WHITE;
    };
    RenderStates.PushState();
    RenderStates.SetSamplerState(0, SS_MIP_ENABLE, 1);
    RenderStates.SetSamplerState(0, SS_HIGHEST_MIP, std::bit_cast<int>(16.0f));
    EXPECT_EQ(drawSmall(), RED);
    TextureD3D* record = GR_Texture_GetTexture(texture);
    ASSERT_TRUE(record->gpu->hasMips);
    TextureD3D_Upload(record, 64, 64, packer::Picture(64, 64, 0xFF000000 | GREEN).pixels.data());
    EXPECT_EQ(drawSmall(), GREEN);
    RenderStates.PopState();
}

TEST_F(RecordedDrawing, TilesFillWhatIsSeenHoweverLargeTheRoom) {
    GR_Set2DView(5000, 7000, 640, 480, 0);
    const int texture = MakeTexture(packer::Picture(8, 8, WHITE));
    EXPECT_TRUE(GR_Texture_DrawTiled(texture, 20, 0, 3, 0, 1, 1, true, true, 0, 0, 12000, 12000, WHITE, 1));
    const std::vector<QuadCorner> corners = CornersOf(TakeDraws());
    ASSERT_FALSE(corners.empty());
    EXPECT_EQ(corners.front(), (QuadCorner{4991, 6992}));
    EXPECT_EQ(corners[corners.size() - 3], (QuadCorner{5647, 7488}));

    recorder->recording = false;
    GR_SetViewport(0, 0, 2560, 1440);
    GR_Set2DView(0, 0, 2560, 1440, 0);
    LoadedPictures pictures({{"dot", packer::Picture(1, 1, 0xFFFFFFFF)}});
    EXPECT_TRUE(GR_TPE_DrawTiled(pictures["dot"], 0, 0, 0, 0, 1, 1, true, true, WHITE, 1));
    EXPECT_FALSE(GR_TPE_DrawTiled(pictures["dot"], 0, 0, 0, 0, 0.1f, 0.1f, true, true, WHITE, 1));
}

} // namespace
