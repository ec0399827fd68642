// Frames that games put together from sprites and plain shapes in turn: what each draw costs counts here, and
// that shapes share theirs with the sprites.
#include <SDL.h>
#include <benchmark/benchmark.h>

#include <vector>

#include "bench_display.h"
#include "core/game_format.h"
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
int page = 0;

void Sprite(float x, float y, float scale) {
    GR_Texture_DrawExt(page, 0, 0, x, y, scale, scale, 0, 0xFFFFFF, 1);
}

void Bar(float x, float y, int) {
    Sprite(x, y, 0.5f);
    GR_Draw_Rectangle(x, y, x + 15, y + 3, false);
}

void FramedBar(float x, float y, int i) {
    const HealthbarColours colours{.back = 0, .empty = 0xFF, .half = 0x8080, .full = 0xFF00};
    Sprite(x, y, 0.5f);
    GR_Draw_Healthbar(x, y, x + 15, y + 3, float(i % 100 + 1), colours, 0, true, true);
}

// A debugging view, with the area of every instance.
void BoxedSprite(float x, float y, int) {
    Sprite(x, y, 0.5f);
    GR_Draw_Rectangle(x, y, x + 15, y + 15, true);
}

void Bullet(float x, float y, int) {
    GR_Draw_CircleColour(x, y, 4, 0xFFFFFF, 0xFF, false);
    Sprite(x, y, 0.25f);
}

// A map of small squares, or the fog over it.
void Cell(float x, float y, int i) {
    GR_Draw_SetColour(uint32_t(i) * 2654435761u);
    GR_Draw_Rectangle(x, y, x + 7, y + 7, false);
}

void Marks(float x, float y, int i) {
    GR_Draw_Point(x, y);
    if (i % 10 == 0) GR_Draw_Line(x, y, x + 20, y + 10);
}

// Twenty letters on a panel.
void Label(float x, float y, int) {
    GR_Draw_RoundRect(x, y, x + 100, y + 10, 10, 10, false);
    for (int letter = 0; letter < 20; ++letter)
        Sprite(x + float(letter * 5), y, 0.125f);
}

void Fade(float, float, int) {
    GR_Draw_SetAlpha(0.5f);
    GR_Draw_Rectangle(0, 0, WIDTH, HEIGHT, false);
}

struct Scene {
    const char* name;
    int count;
    void (*draw)(float x, float y, int i);
};
constexpr Scene SCENES[] = {{"bars", 2000, Bar},          {"framed_bars", 500, FramedBar},
                            {"boxes", 1000, BoxedSprite}, {"bullets", 2000, Bullet},
                            {"cells", 5000, Cell},        {"marks", 2000, Marks},
                            {"labels", 100, Label},       {"fade", 1, Fade}};

void DrawFrame(const Scene& scene) {
    Start_Frame();
    GR_SetViewport(0, 0, WIDTH, HEIGHT);
    GR_Set2DView(0, 0, WIDTH, HEIGHT, 0);
    GR_Draw_Clear(0xFF000000);
    for (int i = 0; i < scene.count; ++i)
        scene.draw(float(i * 37 % (WIDTH - 100)), float(i * 91 % (HEIGHT - 32)), i);
    GR_Draw_SetColourWord(0xFFFFFFFF);
    End_Frame(true);
}

void Measure(benchmark::State& state, std::unique_ptr<GpuDevice> device, SDL_Window* window) {
    const Scene& scene = SCENES[state.range(0)];
    StartDisplay(std::move(device), window, WIDTH, HEIGHT, HEADER_INTERPOLATE);
    GR_Draw_SetColourWord(0xFFFFFFFF);
    const std::vector<uint32_t> pixels(32 * 32, 0xC0FFFFFF);
    page = GR_Texture_CreateFromMemory(32, 32, pixels.data(), pixels.size() * 4);
    DrawFrame(scene); // compiles the shaders
    for (auto _ : state)
        DrawFrame(scene);
    state.counters["draws"] = GR_FrameCounters.drawCalls;
    state.SetLabel(scene.name);
    GR_Shutdown();
    GR_UseDevice(nullptr);
}

void ShapesOnRecorder(benchmark::State& state) {
    auto device = std::make_unique<GpuRecorder>();
    device->recording = false;
    Measure(state, std::move(device), nullptr);
}
BENCHMARK(ShapesOnRecorder)->DenseRange(0, std::size(SCENES) - 1)->Unit(benchmark::kMicrosecond);

void Shapes(benchmark::State& state) {
    SDL_SetHint(SDL_HINT_VIDEODRIVER, "offscreen");
    SDL_InitSubSystem(SDL_INIT_VIDEO);
    SDL_Window* window = SDL_CreateWindow("bench", 0, 0, WIDTH, HEIGHT, SDL_WINDOW_OPENGL);
    Measure(state, Gpu_CreateOpenGL(), window);
    SDL_DestroyWindow(window);
    SDL_QuitSubSystem(SDL_INIT_VIDEO);
}
BENCHMARK(Shapes)->DenseRange(0, std::size(SCENES) - 1)->Unit(benchmark::kMillisecond);

} // namespace
