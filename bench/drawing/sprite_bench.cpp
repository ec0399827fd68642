// What sprites cost the engine itself: a frame full of them, drawn on a device that only counts, and masks
// that are looked through in vain.
#include <benchmark/benchmark.h>

#include "bench_display.h"
#include "graphics/device/device.h"
#include "graphics/drawing/primitives.h"
#include "graphics/view/view.h"
#include "sprite/sprite_drawing.h"
#include "support/gpu_recorder.h"

namespace {

void SetBitmap(CSprite& sprite, int size) {
    sprite.width = sprite.height = size;
    sprite.frameCount = 1;
    sprite.bitmaps.emplace_back(size, size, 0xFFFFFF);
    sprite.CreateTextures();
    sprite.CreateFrameEntries();
    sprite.ComputeBoundingBox();
}

// The argument is the angle.
void SpritesOnRecorder(benchmark::State& state) {
    constexpr int SPRITES = 100000;
    auto device = std::make_unique<GpuRecorder>();
    GpuRecorder* recorder = device.get();
    StartDisplay(std::move(device), nullptr, 640, 480, 0);
    Start_Frame();
    GR_SetViewport(0, 0, 640, 480);
    GR_Set2DView(0, 0, 640, 480, 0);
    recorder->recording = false;
    {
        CSprite sprite;
        SetBitmap(sprite, 16);
        for (auto _ : state) {
            for (int i = 0; i < SPRITES; ++i)
                SpriteDraw(&sprite, 0, float(i % 640), float(i % 480), 1, 1, float(state.range(0)), 0xFFFFFF,
                           1);
            End_Frame(true);
            Start_Frame();
        }
    }
    state.SetItemsProcessed(state.iterations() * SPRITES);
    GR_Shutdown();
}
BENCHMARK(SpritesOnRecorder)->Arg(0)->Arg(30)->Unit(benchmark::kMillisecond);

// Two masks of 64 x 64 pixels, one solid in its even columns and one in its odd ones, lie on top of each
// other. Turned, each covers a quarter of the pixels, and they still miss each other.
void MasksWithoutHit(benchmark::State& state) {
    constexpr int SIZE = 64;
    CSprite sprites[2];
    for (int i = 0; i < 2; ++i) {
        CSprite& sprite = sprites[i];
        sprite.width = sprite.height = SIZE;
        sprite.xOrigin = sprite.yOrigin = SIZE / 2;
        sprite.frameCount = 1;
        sprite.bbox = {0, 0, SIZE - 1, SIZE - 1};
        sprite.masks = {1, SIZE, SIZE, std::vector<uint8_t>(SIZE * SIZE)};
        for (size_t pixel = size_t(i); pixel < sprite.masks.pixels.size(); pixel += 2)
            sprite.masks.pixels[pixel] = 1;
    }
    const MaskPose pose{.box = {68, 68, 132, 132}, .x = 100, .y = 100, .angle = float(state.range(0))};
    if (sprites[0].PreciseCollision(pose, sprites[1], pose)) state.SkipWithError("they touch");
    for (auto _ : state)
        benchmark::DoNotOptimize(sprites[0].PreciseCollision(pose, sprites[1], pose));
}
BENCHMARK(MasksWithoutHit)->Arg(0)->Arg(30);

} // namespace
