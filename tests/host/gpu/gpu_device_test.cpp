#include <gmock/gmock.h>

#include "support/gpu_recorder.h"
#include "support/offscreen_window.h"
#include "support/picture_compare.h"

namespace {

constexpr int SIZE = 16;
constexpr uint32_t WHITE = 0xFFFFFFFF, RED = 0xFF0000FF, GREEN = 0xFF00FF00, BLUE = 0xFFFF0000;

struct Vertex {
    float x, y;
    uint32_t colour = WHITE;
    float u = 0, v = 0;
    float z = 0;
};

// The little that a picture needs: the textured program, a buffer for vertices, and constants that make x and
// y pixels from the upper left.
class Painter {
  public:
    explicit Painter(GpuDevice& device) : device(device) {
        std::string problem;
        GpuShader vertex = Compile(GpuStage::vertex, problem), pixel = Compile(GpuStage::pixel, problem);
        program = device.CreateProgram(vertex, pixel, &problem);
        EXPECT_EQ(problem, "");
        const GpuInputElement elements[] = {{"POSITION", 0, GpuElementType::float3, 12},
                                            {"COLOR", 0, GpuElementType::unormByte4, 8},
                                            {"TEXCOORD", 0, GpuElementType::float2, 0}};
        layout = device.CreateInputLayout(program, elements);
        vertices = device.CreateBuffer(GpuBufferKind::vertex, 4096, true);
        white = MakeTexture(1, 1, {WHITE});

        float matrices[48] = {};
        for (int i : {0, 5, 10, 15, 16, 21, 26, 31, 42, 47})
            matrices[i] = 1;
        matrices[32] = 2.0f / SIZE;
        matrices[37] = -2.0f / SIZE;
        matrices[44] = -1;
        matrices[45] = 1;
        SetConstants(GpuStage::vertex, 0, matrices, sizeof matrices);
        const int none[8] = {};
        SetConstants(GpuStage::vertex, 1, none, 16);
        SetConstants(GpuStage::pixel, 0, none, 32);
    }

    GpuTexture MakeTexture(int width, int height, const std::vector<uint32_t>& pixels) {
        GpuTexture texture = device.CreateTexture({.width = width, .height = height});
        device.WriteTexture(texture, 0, {0, 0, width, height}, pixels.data(), width * 4);
        return texture;
    }
    GpuTexture MakeTarget(int samples = 1) {
        return device.CreateTexture({.width = SIZE, .height = SIZE, .samples = samples, .target = true});
    }

    // `none` begins a picture in the back buffer.
    void Begin(GpuTexture target, GpuTexture depth = GpuTexture::none) {
        device.SetTargets({.colour = {target}, .depth = depth});
        device.SetViewport({0, 0, SIZE, SIZE});
        device.SetScissor({0, 0, SIZE, SIZE});
        device.ClearColour(0, {0, 0, 0, 1});
        device.ClearDepthStencil(1, 0);
    }
    void Draw(GpuTopology topology, const std::vector<Vertex>& shape, GpuTexture texture = GpuTexture::none) {
        struct Stored {
            float u, v;
            uint32_t colour;
            float x, y, z;
        };
        size_t bytes = shape.size() * sizeof(Stored);
        void* memory = device.MapBuffer(vertices, used, bytes, used ? GpuMap::noOverwrite : GpuMap::discard);
        auto out = static_cast<Stored*>(memory);
        for (const Vertex& vertex : shape)
            *out++ = {vertex.u, vertex.v, vertex.colour, vertex.x, vertex.y, vertex.z};
        device.UnmapBuffer(vertices);
        device.SetTexture(0, texture == GpuTexture::none ? white : texture);
        device.SetProgram(program);
        device.SetInputLayout(layout);
        device.SetVertexBuffer(vertices, sizeof(Stored), used);
        device.Draw(topology, int(shape.size()));
        used += bytes;
    }
    void DrawQuad(float left, float top, float right, float bottom, uint32_t colour,
                  GpuTexture texture = GpuTexture::none, float z = 0) {
        Draw(GpuTopology::TRIANGLE_STRIP,
             {{left, top, colour, 0, 0, z},
              {right, top, colour, 1, 0, z},
              {left, bottom, colour, 0, 1, z},
              {right, bottom, colour, 1, 1, z}},
             texture);
    }
    Picture Read(GpuTexture target) {
        Picture picture(SIZE, SIZE);
        EXPECT_TRUE(device.ReadTexture(target, {0, 0, SIZE, SIZE}, picture.pixels.data(), SIZE * 4));
        return picture;
    }

    GpuDevice& device;
    GpuProgram program;
    GpuInputLayout layout;
    GpuTexture white;

  private:
    GpuShader Compile(GpuStage stage, std::string& problem) {
        return device.CreateShader(
            stage, Gpu_BuiltinShaderSource(GpuBuiltinShader::textured, stage, SHADER_FOG), &problem);
    }
    void SetConstants(GpuStage stage, int slot, const void* data, size_t size) {
        GpuBuffer buffer = device.CreateBuffer(GpuBufferKind::constant, size, false);
        device.UpdateBuffer(buffer, data, size);
        device.SetConstants(stage, slot, buffer);
    }
    GpuBuffer vertices;
    size_t used = 0;
};

// Dots for black, letters for the plain colours, "?" for all else.
std::string Letters(const Picture& picture) {
    std::string text;
    for (int y = 0; y < picture.height; ++y) {
        for (int x = 0; x < picture.width; ++x) {
            uint32_t colour = picture.At(x, y) & 0xFFFFFF;
            text += colour == 0          ? '.'
                    : colour == 0xFFFFFF ? '#'
                    : colour == 0x0000FF ? 'r'
                    : colour == 0x00FF00 ? 'g'
                    : colour == 0xFF0000 ? 'b'
                                         : '?';
        }
        text += '\n';
    }
    return text;
}

class GpuDrawing : public testing::Test {
  protected:
    void SetUp() override { ASSERT_TRUE(device->Open(window.window, SIZE, SIZE)); }
    OffscreenWindow window{SIZE, SIZE};
    std::unique_ptr<GpuDevice> device = Gpu_CreateOpenGL();
};

// A picture with the upper left corner of everything told apart: a textured quad, a triangle that only the
// stencil lets through, and a half transparent strip over both.
void PaintScene(Painter& painter) {
    GpuDevice& device = painter.device;
    GpuTexture corners = painter.MakeTexture(2, 2, {RED, GREEN, BLUE, WHITE});
    painter.DrawQuad(1, 1, 7, 5, WHITE, corners);

    GpuDepthStencilState mark{.stencilTest = true, .pass = GpuStencilAction::replace, .reference = 1};
    device.SetDepthStencilState(mark);
    device.SetBlendState({.writeMask = 0});
    painter.DrawQuad(8, 8, 16, 12, WHITE);
    device.SetDepthStencilState({.stencilTest = true, .stencilCompare = GpuCompare::equal, .reference = 1});
    device.SetBlendState({});
    painter.Draw(GpuTopology::triangles, {{4, 4, GREEN}, {16, 4, GREEN}, {16, 16, GREEN}});
    device.SetDepthStencilState({});

    device.SetBlendState({.enabled = true,
                          .source = GpuBlendFactor::sourceAlpha,
                          .destination = GpuBlendFactor::inverseSourceAlpha,
                          .sourceAlpha = GpuBlendFactor::one,
                          .destinationAlpha = GpuBlendFactor::one});
    painter.DrawQuad(0, 3, 16, 4, 0x80000000 | 0xFFFFFF);
    device.SetBlendState({});
}

TEST_F(GpuDrawing, PutsTheSamePictureIntoATextureAndTheBackBuffer) {
    Painter painter(*device);
    GpuTexture target = painter.MakeTarget();
    GpuTexture depth = device->CreateTexture(
        {.width = SIZE, .height = SIZE, .format = GpuFormat::depth24Stencil8, .target = true});
    for (bool backBuffer : {false, true}) {
        painter.Begin(backBuffer ? GpuTexture::none : target, backBuffer ? GpuTexture::none : depth);
        PaintScene(painter);
        Picture picture = painter.Read(backBuffer ? GpuTexture::none : target);
        EXPECT_EQ(Letters(picture), "................\n"
                                    ".rrrggg.........\n"
                                    ".rrrggg.........\n"
                                    "????###?????????\n"
                                    ".bbb###.........\n"
                                    "................\n"
                                    "................\n"
                                    "................\n"
                                    "........gggggggg\n"
                                    ".........ggggggg\n"
                                    "..........gggggg\n"
                                    "...........ggggg\n"
                                    "................\n"
                                    "................\n"
                                    "................\n"
                                    "................\n")
            << (backBuffer ? "in the back buffer" : "in a texture");
        EXPECT_LE(Pixel_Distance(picture.At(0, 3), 0xFF808080), 1);
        EXPECT_LE(Pixel_Distance(picture.At(1, 3), 0xFFFF8080), 1);
    }

    GpuRecorder recorder;
    ASSERT_TRUE(recorder.Open(nullptr, SIZE, SIZE));
    Painter recorded(recorder);
    GpuTexture recordedTarget = recorded.MakeTarget();
    for (GpuTexture into : {recordedTarget, GpuTexture::none}) {
        recorder.ClearRecord();
        recorded.Begin(into);
        PaintScene(recorded);
        ASSERT_EQ(recorder.draws.size(), 4u);
        EXPECT_EQ(recorder.draws[0].topology, GpuTopology::TRIANGLE_STRIP);
        EXPECT_EQ(recorder.draws[1].blend.writeMask, 0);
        EXPECT_EQ(recorder.draws[2].depthStencil.stencilCompare, GpuCompare::equal);
        EXPECT_EQ(recorder.draws[2].vertexCount, 3);
        EXPECT_TRUE(recorder.draws[3].blend.enabled);
        EXPECT_EQ(recorder.draws[3].targets.colour[0], into);
    }
    EXPECT_THAT(recorder.mistakes, testing::IsEmpty());
}

// Games place lines, points and sprites on whole and half pixels, where drivers are free to choose a side.
TEST_F(GpuDrawing, EdgesThroughPixelCentresBelongToTheUpperLeft) {
    Painter painter(*device);
    GpuTexture target = painter.MakeTarget();
    GpuTexture rows = painter.MakeTexture(1, 4, {RED, GREEN, BLUE, WHITE});
    painter.Begin(target);
    painter.Draw(GpuTopology::points, {{1, 1}, {3.5f, 1.5f}});
    painter.Draw(GpuTopology::lines, {{6, 1}, {12, 1}, {14, 1}, {14, 6}});
    painter.DrawQuad(1.5f, 4.5f, 5.5f, 8.5f, WHITE, rows);
    painter.Draw(GpuTopology::LINE_STRIP, {{8, 9}, {13, 9}, {13, 14}, {8, 14}, {8, 9}});
    EXPECT_EQ(Letters(painter.Read(target)), "#.....######....\n"
                                             "...#.........#..\n"
                                             ".............#..\n"
                                             ".............#..\n"
                                             ".rrrr........#..\n"
                                             ".gggg........#..\n"
                                             ".bbbb...........\n"
                                             ".####...........\n"
                                             "........#####...\n"
                                             ".......#....#...\n"
                                             ".......#....#...\n"
                                             ".......#....#...\n"
                                             ".......#....#...\n"
                                             ".......######...\n"
                                             "................\n"
                                             "................\n");
}

TEST_F(GpuDrawing, ClockwiseTrianglesAreFrontFaces) {
    Painter painter(*device);
    GpuTexture target = painter.MakeTarget();
    for (GpuTexture into : {target, GpuTexture::none}) {
        painter.Begin(into);
        for (GpuCull cull : {GpuCull::back, GpuCull::front}) {
            device->SetRasterState({.cull = cull});
            uint32_t colour = cull == GpuCull::back ? GREEN : RED;
            painter.Draw(GpuTopology::triangles, {{0, 0, colour}, {4, 0, colour}, {4, 4, colour}});
        }
        EXPECT_EQ(painter.Read(into).At(3, 1), GREEN);
        device->SetRasterState({});
    }
}

TEST_F(GpuDrawing, DepthRunsFromZeroToOneAndClearsIgnoreMasks) {
    Painter painter(*device);
    GpuTexture target = painter.MakeTarget();
    GpuTexture depth = device->CreateTexture(
        {.width = SIZE, .height = SIZE, .format = GpuFormat::depth24Stencil8, .target = true});
    painter.Begin(target, depth);
    device->SetDepthStencilState({.depthTest = true, .depthWrite = true, .depthCompare = GpuCompare::less});
    painter.DrawQuad(0, 0, 8, 8, GREEN, GpuTexture::none, 0.25f);
    painter.DrawQuad(0, 0, 16, 16, RED, GpuTexture::none, 0.5f);
    painter.DrawQuad(0, 0, 16, 16, BLUE, GpuTexture::none, -0.5f); // before the near plane
    Picture picture = painter.Read(target);
    EXPECT_EQ(picture.At(2, 2), GREEN);
    EXPECT_EQ(picture.At(12, 12), RED);

    device->SetDepthStencilState({.depthTest = true, .depthWrite = false, .writeMask = 0});
    device->SetBlendState({.writeMask = 0});
    device->SetScissor({0, 0, 1, 1});
    device->ClearColour(0, {0, 0, 1, 1});
    device->ClearDepthStencil(1, 0);
    device->SetScissor({0, 0, SIZE, SIZE});
    device->SetBlendState({});
    painter.DrawQuad(0, 0, 8, 8, WHITE, GpuTexture::none, 0.9f);
    picture = painter.Read(target);
    EXPECT_EQ(picture.At(2, 2), WHITE);
    EXPECT_EQ(picture.At(12, 12), BLUE);
}

TEST_F(GpuDrawing, SamplesSmoothAndRepeatedTexturesAndTheirLevels) {
    Painter painter(*device);
    GpuTexture target = painter.MakeTarget();
    GpuTexture texture = device->CreateTexture({.width = 2, .height = 1, .levels = 2});
    const uint32_t halves[] = {0xFF000000, WHITE}, whole[] = {GREEN};
    device->WriteTexture(texture, 0, {0, 0, 2, 1}, halves, 8);
    device->WriteTexture(texture, 1, {0, 0, 1, 1}, whole, 4);

    painter.Begin(target);
    device->SetSamplerState(0, {.clampU = false});
    auto strip = [](float top, float uEnd) {
        return std::vector<Vertex>{{0, top, WHITE, 0, 0},
                                   {16, top, WHITE, uEnd, 0},
                                   {0, top + 2, WHITE, 0, 1},
                                   {16, top + 2, WHITE, uEnd, 1}};
    };
    painter.Draw(GpuTopology::TRIANGLE_STRIP, strip(0, 2), texture);
    device->SetSamplerState(0, {.linearMin = true, .linearMag = true});
    painter.Draw(GpuTopology::TRIANGLE_STRIP, strip(2, 1), texture);
    device->SetSamplerState(0, {.lowestLod = 1});
    painter.Draw(GpuTopology::TRIANGLE_STRIP, strip(4, 1), texture);
    Picture picture = painter.Read(target);
    EXPECT_EQ(Letters(picture).substr(0, 16), "....####....####");
    int middle = int(picture.At(8, 2) & 255);
    EXPECT_GT(middle, 120);
    EXPECT_LT(middle, 160);
    EXPECT_EQ(picture.At(8, 4), GREEN);
}

TEST_F(GpuDrawing, CopiesWritesAndReadsPartsOfTextures) {
    Painter painter(*device);
    GpuTexture target = painter.MakeTarget();
    painter.Begin(target);
    const uint32_t block[] = {RED, GREEN, 0, BLUE, WHITE, 0}; // two pixels a row, three apart
    device->WriteTexture(target, 0, {3, 4, 2, 2}, block, 12);
    uint32_t read[4] = {};
    ASSERT_TRUE(device->ReadTexture(target, {3, 4, 2, 2}, read, 8));
    EXPECT_THAT(read, testing::ElementsAre(RED, GREEN, BLUE, WHITE));
    EXPECT_FALSE(device->ReadTexture(target, {15, 15, 2, 2}, read, 8));

    GpuTexture other = painter.MakeTarget();
    device->Blit(other, {0, 0, 4, 4}, target, {3, 4, 2, 2}, false);
    device->Blit(GpuTexture::none, {0, 0, SIZE, SIZE}, other, {0, 0, SIZE, SIZE}, false);
    for (GpuTexture place : {other, GpuTexture::none})
        EXPECT_EQ(Letters(painter.Read(place)).substr(0, 17 * 4), "rrgg............\n"
                                                                  "rrgg............\n"
                                                                  "bb##............\n"
                                                                  "bb##............\n");

    GpuTexture small = device->CreateTexture({.width = 1, .height = 1, .format = GpuFormat::rgb565});
    const uint16_t redPixel = 0xF800;
    device->WriteTexture(small, 0, {0, 0, 1, 1}, &redPixel, 2);
    ASSERT_TRUE(device->ReadTexture(small, {0, 0, 1, 1}, read, 4));
    EXPECT_EQ(read[0], RED);
}

TEST_F(GpuDrawing, ResolvesSmoothEdgesFromMultisampledTargets) {
    if (!device->SupportsSamples(GpuFormat::rgba8, 4))
        GTEST_SKIP() << "this driver has no targets with 4 samples";
    Painter painter(*device);
    GpuTexture smooth = painter.MakeTarget(4), plain = painter.MakeTarget();
    painter.Begin(smooth);
    painter.DrawQuad(0, 0, 8.5f, 16, WHITE);
    device->ResolveTexture(plain, smooth);
    Picture picture = painter.Read(plain);
    EXPECT_EQ(picture.At(7, 7), WHITE);
    EXPECT_EQ(picture.At(9, 7), 0xFF000000);
    EXPECT_LE(Pixel_Distance(picture.At(8, 7), 0xFF808080), 1);
    EXPECT_FALSE(device->SupportsSamples(GpuFormat::rgba8, 3));

    // Lines and points are as thin and bright there as anywhere.
    const auto drawInto = [&](GpuTexture target) {
        painter.Begin(target);
        painter.Draw(GpuTopology::lines, {{1, 2}, {14, 7}, {3.5f, 10.5f}, {12.5f, 10.5f}});
        painter.Draw(GpuTopology::points, {{5.5f, 13.5f}});
    };
    drawInto(smooth);
    device->ResolveTexture(plain, smooth);
    picture = painter.Read(plain);
    drawInto(plain);
    EXPECT_EQ(Letters(picture), Letters(painter.Read(plain)));
}

TEST_F(GpuDrawing, DrawsIntoSeveralTargetsAtOnce) {
    Painter painter(*device);
    std::string source =
        "#version 450 core\nlayout(location = 0) out vec4 first;\nlayout(location = 1) out vec4 second;"
        "\nvoid main() { first = vec4(1, 0, 0, 1); second = vec4(0, 1, 0, 1); }\n";
    std::string vertexSource = Gpu_BuiltinShaderSource(GpuBuiltinShader::textured, GpuStage::vertex, 0);
    painter.program = device->CreateProgram(device->CreateShader(GpuStage::vertex, vertexSource),
                                            device->CreateShader(GpuStage::pixel, source));
    GpuTexture first = painter.MakeTarget(), second = painter.MakeTarget();
    painter.Begin(first);
    device->SetTargets({.colour = {first, second}});
    painter.DrawQuad(0, 0, 16, 16, WHITE);
    EXPECT_EQ(painter.Read(first).At(5, 5), RED);
    EXPECT_EQ(painter.Read(second).At(5, 5), GREEN);
}

TEST_F(GpuDrawing, TellsWhyAShaderFailsAndRefusesWhatCannotWork) {
    std::string problem;
    EXPECT_EQ(
        device->CreateShader(GpuStage::pixel, "#version 450 core\nvoid main() { nonsense(); }", &problem),
        GpuShader::none);
    EXPECT_THAT(problem, testing::HasSubstr("nonsense"));
    Painter painter(*device);
    const GpuInputElement positionOnly[] = {{"POSITION", 0, GpuElementType::float3, 0}};
    EXPECT_EQ(device->CreateInputLayout(painter.program, positionOnly), GpuInputLayout::none);
    EXPECT_EQ(device->CreateTexture({.width = 1 << 20, .height = 1}), GpuTexture::none);
    EXPECT_TRUE(Gpu_Failed(device->LastResult()));
}

TEST(GpuRecorder, PlaysALostDeviceAndNoticesStaleObjects) {
    GpuRecorder recorder;
    ASSERT_TRUE(recorder.Open(nullptr, SIZE, SIZE));
    GpuTexture before = recorder.CreateTexture({.width = 4, .height = 4});
    EXPECT_EQ(recorder.Present(1), GpuResult::ok);
    recorder.LoseDevice();
    EXPECT_EQ(recorder.Present(1), GpuResult::lost);
    EXPECT_EQ(recorder.CreateTexture({.width = 4, .height = 4}), GpuTexture::none);

    ASSERT_TRUE(recorder.Open(nullptr, SIZE, SIZE));
    EXPECT_NE(recorder.CreateTexture({.width = 4, .height = 4}), before);
    EXPECT_THAT(recorder.mistakes, testing::IsEmpty());
    recorder.SetTexture(0, before);
    EXPECT_THAT(recorder.mistakes, testing::SizeIs(1));
}

} // namespace
