// What drawing costs the engine itself: 100,000 quads a frame against a device that only counts. And what a
// frame costs on a real device, in a window that nobody sees.
#include <SDL.h>
#include <benchmark/benchmark.h>

#include "graphics/device.h"
#include "graphics/primitives.h"
#include "graphics/texture_objects.h"
#include "graphics/textures.h"
#include "graphics/vertex_batcher.h"
#include "graphics/view.h"
#include "host/gpu_recorder.h"

namespace {

void StartGraphics(std::unique_ptr<GpuDevice> device, SDL_Window* window, int width, int height) {
    GameDisplay = {};
    GameDisplay.firstPresent = false;
    GameDisplay.backBufferSize = {width, height};
    GamePacing = {};
    GamePacing.method = FrameTiming::sleep;
    GR_UseDevice(std::move(device));
    GR_Draw_InitCircleTable();
    GR_D3D_Setup(window, width, height, displayInterpolate);
    Start_Frame();
    GR_SetViewport(0, 0, width, height);
    GR_Set2DView(0, 0, float(width), float(height), 0);
}

void DrawQuad(TextureD3D* texture, float x, float y, float size) {
    auto out = static_cast<TexturedVertex*>(VertexBuilder_Alloc(triangleList, texture, formatTextured, 6));
    float right = x + size, bottom = y + size;
    out[0] = {0, 0, 0xFFFFFFFF, x, y, 0};
    out[1] = {1, 0, 0xFFFFFFFF, right, y, 0};
    out[2] = {1, 1, 0xFFFFFFFF, right, bottom, 0};
    out[3] = out[2];
    out[4] = {0, 1, 0xFFFFFFFF, x, bottom, 0};
    out[5] = out[0];
}

std::vector<TextureD3D*> MakePages(int count, int size) {
    std::vector<uint32_t> pixels(size_t(size) * size_t(size), 0xC0FFFFFF);
    std::vector<TextureD3D*> pages;
    for (int i = 0; i < count; i++)
        pages.push_back(
            GR_Texture_GetTexture(GR_Texture_CreateFromMemory(size, size, pixels.data(), pixels.size() * 4)));
    return pages;
}

// The argument says on how many pages the quads lie in turn.
void QuadsOnRecorder(benchmark::State& state) {
    constexpr int Quads = 100000;
    auto device = std::make_unique<GpuRecorder>();
    GpuRecorder* recorder = device.get();
    StartGraphics(std::move(device), nullptr, 640, 480);
    recorder->recording = false;
    auto pages = MakePages(int(state.range(0)), 4);
    for (auto _ : state) {
        recorder->ClearRecord();
        for (int i = 0; i < Quads; i++)
            DrawQuad(pages[size_t(i) % pages.size()], float(i % 640), float(i % 480), 16);
        End_Frame(true);
        Start_Frame();
    }
    state.counters["draws"] = double(recorder->drawCount);
    state.SetItemsProcessed(int64_t(state.iterations()) * Quads);
    GR_Shutdown();
}
BENCHMARK(QuadsOnRecorder)->Arg(1)->Arg(2)->Unit(benchmark::kMillisecond);

// A whole frame: clear, so many sprites of 32 x 32, and the copy to the window.
void FrameOnOpenGL(benchmark::State& state) {
    constexpr int Width = 1280, Height = 720;
    SDL_SetHint(SDL_HINT_VIDEODRIVER, "offscreen");
    SDL_InitSubSystem(SDL_INIT_VIDEO);
    SDL_Window* window = SDL_CreateWindow("bench", 0, 0, Width, Height, SDL_WINDOW_OPENGL);
    StartGraphics(Gpu_CreateOpenGL(), window, Width, Height);
    auto pages = MakePages(1, 32);
    for (auto _ : state) {
        GR_Draw_Clear(0xFF000000);
        for (int i = 0; i < state.range(0); i++)
            DrawQuad(pages[0], float(i * 37 % (Width - 32)), float(i * 91 % (Height - 32)), 32);
        End_Frame(true);
        Start_Frame();
    }
    GR_Shutdown();
    GR_UseDevice(nullptr);
    SDL_DestroyWindow(window);
    SDL_QuitSubSystem(SDL_INIT_VIDEO);
}
BENCHMARK(FrameOnOpenGL)->Arg(0)->Arg(1000)->Arg(10000)->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace
