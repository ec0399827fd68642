#include <gmock/gmock.h>

#include "graphics/textures/textures.h"
#include "graphics/vertex_buffers/vertex_formats.h"
#include "support/drawing_test.h"

namespace {

using testing::ElementsAre;
using testing::SizeIs;

class Batcher : public RecordedDrawing {
  protected:
    void SetUp() override {
        RecordedDrawing::SetUp();
        const uint32_t pixel = 0xFF0000FF;
        other = GR_Texture_GetTexture(GR_Texture_CreateFromMemory(1, 1, &pixel, 4));
        white = GR_GetDefaultTexture();
    }
    // Vertices with consecutive numbers as their x.
    void Draw(int kind, int count, TextureD3D* texture, uint32_t format = FORMAT_TEXTURED) {
        auto room = static_cast<uint8_t*>(VertexBuilder_Alloc(kind, texture, format, count));
        std::memset(room, 0, size_t(count) * (format & 0xFF));
        if (format != FORMAT_TEXTURED) return;
        for (int i = 0; i < count; ++i)
            reinterpret_cast<TexturedVertex*>(room)[i] = {0, 0, 0xFFFFFFFF, float(next++), 0, 0};
    }
    static std::vector<int> Numbers(const GpuRecordedDraw& draw) {
        std::vector<int> numbers;
        for (const TexturedVertex& vertex : draw.As<TexturedVertex>())
            numbers.push_back(int(vertex.x));
        return numbers;
    }
    std::vector<int> DrawnCounts() {
        std::vector<int> counts;
        for (const GpuRecordedDraw& draw : TakeDraws())
            counts.push_back(draw.vertexCount);
        return counts;
    }
    TextureD3D *white, *other;
    int next = 0;
};

TEST_F(Batcher, EqualDrawsShareOneCall) {
    for (int i = 0; i < 3; ++i)
        Draw(TRIANGLE_LIST, 3, white);
    auto draws = TakeDraws();
    ASSERT_THAT(draws, SizeIs(1));
    EXPECT_EQ(draws[0].topology, GpuTopology::triangles);
    EXPECT_THAT(Numbers(draws[0]), ElementsAre(0, 1, 2, 3, 4, 5, 6, 7, 8));
}

TEST_F(Batcher, EveryDifferenceStartsANewDraw) {
    struct Case {
        const char* what;
        std::function<void()> change;
        std::vector<int> counts;
    };
    const Case cases[] = {
        {"texture", [&] { Draw(TRIANGLE_LIST, 3, other); }, {3, 3}},
        {"kind", [&] { Draw(LINE_LIST, 2, white); }, {3, 2}},
        {"format", [&] { Draw(TRIANGLE_LIST, 3, white, FORMAT_LIT); }, {3, 3}},
        {"strips never merge",
         [&] { Draw(TRIANGLE_STRIP, 4, white), Draw(TRIANGLE_STRIP, 4, white); },
         {3, 4, 4}},
        {"render state",
         [&] { RenderStates.SetRenderState(RS_BLEND, 0), Draw(TRIANGLE_LIST, 3, white); },
         {3, 3}},
        {"sampler",
         [&] { RenderStates.SetSamplerState(0, SS_MAG_FILTER, 1), Draw(TRIANGLE_LIST, 3, white); },
         {3, 3}},
        {"state set and put back",
         [&] {
             int before = RenderStates.GetRenderState(RS_CULL_MODE);
             RenderStates.SetRenderState(RS_CULL_MODE, 2);
             RenderStates.SetRenderState(RS_CULL_MODE, before);
             Draw(TRIANGLE_LIST, 3, white);
         },
         {6}},
        {"matrix",
         [&] { GR_SetMatrix(MATRIX_WORLD, IDENTITY_MATRIX), Draw(TRIANGLE_LIST, 3, white); },
         {3, 3}},
        {"viewport", [&] { GR_SetViewport(0, 0, 99, 99), Draw(TRIANGLE_LIST, 3, white); }, {3, 3}},
        {"render target", [&] { GR_D3D_SetRenderTarget(1, nullptr), Draw(TRIANGLE_LIST, 3, white); }, {3, 3}},
        {"clear",
         [&] { GR_Draw_Clear(0), Draw(TRIANGLE_LIST, 3, white); },
         {3, 4, 3}}, // part of the target: a fill
    };
    for (const Case& test : cases) {
        Draw(TRIANGLE_LIST, 3, white);
        test.change();
        EXPECT_EQ(DrawnCounts(), test.counts) << test.what;
    }
}

TEST_F(Batcher, SmallShapesShareTheDrawsOfPictures) {
    const auto shape = [](float area) { GR_Draw_Rectangle(0, 0, area / 10 - 1, 9, false); };
    const auto picture = [&] { Draw(TRIANGLE_LIST, 3, other); };
    struct Case {
        const char* what;
        std::function<void()> draw;
        std::vector<int> counts;
    };
    const Case cases[] = {
        {"in turn", [&] { shape(10), picture(), shape(10), picture(); }, {18}},
        {"two pictures", [&] { picture(), shape(10), Draw(TRIANGLE_LIST, 3, white); }, {9, 3}},
        {"a large one", [&] { picture(), shape(9000), picture(); }, {3, 6, 3}},
        {"many",
         [&] {
             picture();
             for (int i = 0; i < 6; ++i)
                 shape(900);
             picture();
         },
         {15, 24, 3}},
    };
    for (const Case& test : cases) {
        test.draw();
        EXPECT_EQ(DrawnCounts(), test.counts) << test.what;
    }
}

TEST_F(Batcher, AChangedStateHoldsForWhatIsDrawnAfterIt) {
    Draw(TRIANGLE_LIST, 3, white);
    RenderStates.SetRenderState(RS_SOURCE_BLEND, 2);
    Draw(TRIANGLE_LIST, 3, white);
    auto draws = TakeDraws();
    ASSERT_THAT(draws, SizeIs(2));
    EXPECT_EQ(draws[0].blend.source, GpuBlendFactor::sourceAlpha);
    EXPECT_EQ(draws[1].blend.source, GpuBlendFactor::one);
}

TEST_F(Batcher, FansBecomeTrianglesAndUnusedVerticesGoBack) {
    Draw(TRIANGLE_FAN, 5, white);
    Draw(TRIANGLE_FAN, 2, white); // no triangle
    Draw(TRIANGLE_LIST, 3, white);
    Draw(TRIANGLE_FAN, 3, white);
    auto draws = TakeDraws();
    ASSERT_THAT(draws, SizeIs(1));
    EXPECT_EQ(draws[0].topology, GpuTopology::triangles);
    EXPECT_THAT(Numbers(draws[0]), ElementsAre(0, 1, 2, 0, 2, 3, 0, 3, 4, 7, 8, 9, 10, 11, 12));

    next = 0;
    Draw(TRIANGLE_LIST, 12, white);
    VertexBuilder_ReturnVerts(9);
    next = 3;
    Draw(TRIANGLE_LIST, 3, white);
    draws = TakeDraws();
    ASSERT_THAT(draws, SizeIs(1));
    EXPECT_THAT(Numbers(draws[0]), ElementsAre(0, 1, 2, 3, 4, 5));
}

// The recorder itself notices a buffer that is given up in the frame that draws from it.
TEST_F(Batcher, ThousandsOfQuadsTakeFewBuffersThatComeBackInLaterFrames) {
    auto countBuffers = [&] {
        return std::count_if(recorder->calls.begin(), recorder->calls.end(),
                             [](const std::string& call) { return call.starts_with("create vertex"); });
    };
    auto drawFrame = [&] {
        for (int quad = 0; quad < 20000; ++quad)
            Draw(TRIANGLE_LIST, 6, quad % 1000 < 500 ? white : other);
        VertexBuilder_Flush();
        size_t draws = std::exchange(recorder->draws, {}).size();
        NextFrame();
        return draws;
    };
    EXPECT_EQ(drawFrame(), 40u);
    auto buffers = countBuffers();
    EXPECT_GE(buffers, 5); // 20,000 quads of 144 bytes
    for (int frame = 0; frame < 5; ++frame)
        drawFrame();
    EXPECT_LE(countBuffers(), buffers + 1);
}

TEST_F(Batcher, OneReservationBeyondTheLimitsIsDrawnWhole) {
    Draw(TRIANGLE_LIST, 60000, white);
    EXPECT_EQ(DrawnCounts(), std::vector<int>{60000});
}

TEST_F(Batcher, FormatsOfGameCodeFindTheBuiltInShaderThatFits) {
    auto make = [](std::vector<VertexFormatElement> elements, int stride) {
        auto format = std::make_unique<VertexFormat>();
        for (const VertexFormatElement& element : elements)
            format->usageMask |= 1u << element.usage;
        format->elements = std::move(elements);
        format->stride = stride;
        return VertexFormat_Add(std::move(format));
    };
    uint32_t coloured = make({{0, 5, USAGE_COLOUR, 1}, {4, 2, USAGE_POSITION, 2}}, 12);
    uint32_t strange = make({{0, 2, USAGE_POSITION, 1}, {8, 4, USAGE_TANGENT, 2}}, 24);
    Draw(TRIANGLE_LIST, 3, white, coloured);
    Draw(TRIANGLE_LIST, 3, white, coloured);
    Draw(TRIANGLE_LIST, 3, white, FORMAT_COLOUR);
    testing::internal::CaptureStdout();
    for (int i = 0; i < 2; ++i)
        Draw(LINE_LIST, 2, white, strange), VertexBuilder_Flush();
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "Draw failed due to invalid input layout\n");
    auto draws = TakeDraws();
    ASSERT_THAT(draws, SizeIs(2));
    EXPECT_EQ(draws[0].stride, 12);
    EXPECT_EQ(draws[0].program, draws[1].program);
    VertexFormat_FreeAll();
}

TEST_F(Batcher, ALostDeviceIsRebuiltInTheSameFrame) {
    auto drawScene = [&] {
        GR_Draw_Rectangle(1, 2, 30, 40, false);
        RenderStates.SetRenderState(RS_BLEND, 0);
        Draw(TRIANGLE_LIST, 3, other);
        RenderStates.SetRenderState(RS_BLEND, 1);
        next = 0;
        return TakeDraws();
    };
    auto before = drawScene();
    recorder->LoseDevice();
    int opened = recorder->openCount;
    NextFrame();
    EXPECT_EQ(recorder->openCount, opened + 1);
    EXPECT_TRUE(GR_HasDevice());

    GR_SetViewport(0, 0, 640, 480);
    auto after = drawScene();
    ASSERT_EQ(after.size(), before.size());
    for (size_t i = 0; i < before.size(); ++i) {
        EXPECT_EQ(after[i].vertices, before[i].vertices);
        EXPECT_EQ(after[i].blend, before[i].blend);
        EXPECT_EQ(after[i].raster, before[i].raster);
        EXPECT_EQ(after[i].depthStencil, before[i].depthStencil);
    }
    // Both pictures are on the new device, with their pixels.
    uint32_t pixel = 0;
    ASSERT_TRUE(recorder->ReadTexture(after[1].textures[0], {0, 0, 1, 1}, &pixel, 4));
    EXPECT_EQ(pixel, 0xFF0000FF);
}

} // namespace
