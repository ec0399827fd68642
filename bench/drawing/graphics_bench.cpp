// What drawing costs the engine itself, against a device that only counts, and what a frame of sprites costs
// on a real device, beside LÖVE where it is installed.
#include <SDL.h>
#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstdlib>
#include <string>

#include "bench_display.h"
#include "graphics/device/device.h"
#include "graphics/device/render_state.h"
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

// The scenes that games are made of; the peer's main.lua has the same.
enum Scene { SPRITES, TURNED_SPRITES, HEALTH_BARS, BLEND_CHANGES, WHOLE_PICTURES };
constexpr const char* SCENE_NAMES[] = {"sprites", "turned", "bars", "blends", "pictures"};

void DrawScene(Scene scene, int count, const std::vector<int>& pages, int wholePicture) {
    if (scene == SPRITES) return DrawSprites(pages, count);
    for (int i = 0; i < count; ++i) {
        const auto x = float(i * 37 % (WIDTH - 32)), y = float(i * 91 % (HEIGHT - 32));
        if (scene == WHOLE_PICTURES) {
            GR_Texture_DrawExt(wholePicture, 0, 0, 0, 0, 1, 1, 0, 0xFFFFFF, 1);
            continue;
        }
        if (scene == BLEND_CHANGES) GR_SetBlendPreset(i % 2);
        GR_Texture_DrawExt(pages[0], 0, 0, x, y, 1, 1, scene == TURNED_SPRITES ? float(i) : 0, 0xFFFFFF, 1);
        if (scene == HEALTH_BARS) GR_Draw_Rectangle(x, y, x + 30, y + 4, false);
    }
    GR_SetBlendPreset(0);
}

// Milliseconds, or 0 where LÖVE is not installed.
double MeasureLove(Scene scene, int count) {
    std::string command = std::string("SDL_VIDEODRIVER=offscreen SCENE=") + SCENE_NAMES[scene] +
                          " COUNT=" + std::to_string(count) + " love '" LOVE_SCENES_FOLDER "' 2>/dev/null";
    FILE* love = popen(command.c_str(), "r");
    char text[64] = "";
    if (love && !std::fgets(text, sizeof text, love)) text[0] = 0;
    if (love) pclose(love);
    return std::atof(text);
}

// A frame as games draw it: a scene into an off-screen picture, which is copied to the frame and from there
// to the window.
void FrameBesideLove(benchmark::State& state) {
    const auto scene = Scene(state.range(0));
    const auto count = int(state.range(1));
    SDL_SetHint(SDL_HINT_VIDEODRIVER, "offscreen");
    SDL_InitSubSystem(SDL_INIT_VIDEO);
    SDL_Window* window = SDL_CreateWindow("bench", 0, 0, WIDTH, HEIGHT, SDL_WINDOW_OPENGL);
    StartGraphics(Gpu_CreateOpenGL(), window);
    auto pages = MakePages(1);
    const std::vector<uint32_t> pixels(WIDTH * HEIGHT, 0xC0FFFFFF);
    const int wholePicture = GR_Texture_CreateFromMemory(WIDTH, HEIGHT, pixels.data(), pixels.size() * 4);
    TextureD3D* room = TextureD3D_Create(WIDTH, HEIGHT, 0, CREATE_TARGET | CREATE_DEPTH, TEXTURE_RGBA8);
    int64_t frames = 0;
    auto start = SDL_GetPerformanceCounter();
    for (auto _ : state) {
        BeginPicture(room);
        GR_Draw_Clear(0xFF000000);
        DrawScene(scene, count, pages, wholePicture);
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
    state.SetLabel(SCENE_NAMES[scene]);
    if (double love = MeasureLove(scene, count)) {
        state.counters["love_ms"] = love;
        state.counters["of_love"] = own / love;
    }
}
BENCHMARK(FrameBesideLove)
    ->Args({SPRITES, 0})
    ->Args({SPRITES, 1000})
    ->Args({SPRITES, 10000})
    ->Args({TURNED_SPRITES, 1000})
    ->Args({HEALTH_BARS, 2000})
    ->Args({BLEND_CHANGES, 2000})
    ->Args({WHOLE_PICTURES, 10})
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->MinTime(2);

} // namespace
