// What drawing costs the engine itself, against a device that only counts, and what a frame of sprites costs
// on a real device, beside LÖVE where it is installed.
#include <SDL.h>
#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstdlib>
#include <string>

#include "bench_display.h"
#include "graphics/device/device.h"
#include "graphics/drawing/primitives.h"
#include "graphics/drawing/textured_quads.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/textures/textures.h"
#include "graphics/view/view.h"
#include "support/gpu_recorder.h"

namespace {

constexpr int WIDTH = 1280, HEIGHT = 720;

void StartGraphics(std::unique_ptr<GpuDevice> device, SDL_Window* window) {
    StartDisplay(std::move(device), window, WIDTH, HEIGHT, DISPLAY_INTERPOLATE);
    GR_Draw_SetColourWord(0xFFFFFFFF);
}

void BeginPicture(TextureD3D* target) {
    Start_Frame();
    if (target) GR_D3D_SetRenderTarget(0, target);
    GR_SetViewport(0, 0, WIDTH, HEIGHT);
    GR_Set2DView(0, 0, WIDTH, HEIGHT, 0);
}

std::vector<int> MakePages(int count) {
    const std::vector<uint32_t> pixels(32 * 32, 0xC0FFFFFF);
    std::vector<int> pages;
    for (int i = 0; i < count; ++i)
        pages.push_back(GR_Texture_CreateFromMemory(32, 32, pixels.data(), pixels.size() * 4));
    return pages;
}

void DrawSprites(const std::vector<int>& pages, int count) {
    for (int i = 0; i < count; ++i)
        GR_Texture_DrawExt(pages[size_t(i) % pages.size()], 0, 0, float(i * 37 % (WIDTH - 32)),
                           float(i * 91 % (HEIGHT - 32)), 1, 1, 0, 0xFFFFFF, 1);
}

// The argument says on how many pages the quads lie in turn.
void QuadsOnRecorder(benchmark::State& state) {
    constexpr int QUADS = 100000;
    auto device = std::make_unique<GpuRecorder>();
    GpuRecorder* recorder = device.get();
    StartGraphics(std::move(device), nullptr);
    recorder->recording = false;
    auto pages = MakePages(int(state.range(0)));
    for (auto _ : state) {
        recorder->ClearRecord();
        BeginPicture(nullptr);
        DrawSprites(pages, QUADS);
        End_Frame(true);
    }
    state.counters["draws"] = double(recorder->drawCount);
    state.SetItemsProcessed(int64_t(state.iterations()) * QUADS);
    GR_Shutdown();
}
BENCHMARK(QuadsOnRecorder)->Arg(1)->Arg(2)->Unit(benchmark::kMillisecond);

// Milliseconds, or 0 where LÖVE is not installed.
double MeasureLove(int sprites) {
    std::string command = "SDL_VIDEODRIVER=offscreen SPRITES=" + std::to_string(sprites) +
                          " love '" LOVE_SPRITES_FOLDER "' 2>/dev/null";
    FILE* love = popen(command.c_str(), "r");
    char text[64] = "";
    if (love && !std::fgets(text, sizeof text, love)) text[0] = 0;
    if (love) pclose(love);
    return std::atof(text);
}

// A frame as games draw it: so many sprites of 32 x 32 into an off-screen picture, which is copied to the
// frame and from there to the window.
void FrameBesideLove(benchmark::State& state) {
    SDL_SetHint(SDL_HINT_VIDEODRIVER, "offscreen");
    SDL_InitSubSystem(SDL_INIT_VIDEO);
    SDL_Window* window = SDL_CreateWindow("bench", 0, 0, WIDTH, HEIGHT, SDL_WINDOW_OPENGL);
    StartGraphics(Gpu_CreateOpenGL(), window);
    auto pages = MakePages(1);
    TextureD3D* room = TextureD3D_Create(WIDTH, HEIGHT, 0, CREATE_TARGET | CREATE_DEPTH, TEXTURE_RGBA8);
    int64_t frames = 0;
    auto start = SDL_GetPerformanceCounter();
    for (auto _ : state) {
        BeginPicture(room);
        GR_Draw_Clear(0xFF000000);
        DrawSprites(pages, int(state.range(0)));
        GR_D3D_SetRenderTarget(0, GR_D3D_GetDisplayTarget());
        GR_D3D_CopyToTarget(room, 0, 0);
        End_Frame(true);
        ++frames;
    }
    double own = double(SDL_GetPerformanceCounter() - start) * 1000 / double(SDL_GetPerformanceFrequency()) /
                 double(frames);
    TextureD3D_Free(room);
    GR_Shutdown();
    GR_UseDevice(nullptr);
    SDL_DestroyWindow(window);
    SDL_QuitSubSystem(SDL_INIT_VIDEO);
    if (double love = MeasureLove(int(state.range(0)))) {
        state.counters["love_ms"] = love;
        state.counters["of_love"] = own / love;
    }
}
BENCHMARK(FrameBesideLove)
    ->Arg(0)
    ->Arg(1000)
    ->Arg(10000)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->MinTime(2);

} // namespace
