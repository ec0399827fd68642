// What a game waits for while it loads: sounds that are decoded at its start, and texture pages that it asks
// for ahead of their use. Each on so many processors.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <fstream>
#include <sched.h>

#include "../drawing/bench_display.h"
#include "audio/audio.h"
#include "audio/mixer/al_context.h"
#include "audio/sounds.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/textures/textures.h"
#include "packer/image_blocks.h"
#include "support/gpu_recorder.h"

namespace {

class OnProcessors {
  public:
    explicit OnProcessors(int64_t count) {
        sched_getaffinity(0, sizeof before, &before);
        cpu_set_t now = before;
        for (int number = CPU_SETSIZE; CPU_COUNT(&now) > count;)
            CPU_CLR(--number, &now);
        sched_setaffinity(0, sizeof now, &now);
    }
    ~OnProcessors() { sched_setaffinity(0, sizeof before, &before); }

  private:
    cpu_set_t before;
};

// Of three seconds each, at 8,000 Hz.
void DecodeSounds(benchmark::State& state) {
    const OnProcessors processors(state.range(0));
    std::ifstream stream(SOUND_FILE, std::ios::binary);
    const std::vector<uint8_t> file{std::istreambuf_iterator<char>(stream), {}};
    WZOpenAL::WZOpenAL_Open();
    AudioEnabled = true;
    for (int number = 0; number < 600; ++number)
        Sounds.assets.emplace_back(std::make_unique<CSound>())->decodeOnLoad = true;
    for (auto _ : state) {
        state.PauseTiming();
        for (const auto& sound : Sounds.assets) {
            sound->Unload();
            sound->audioData = file;
        }
        state.ResumeTiming();
        Audio_Prepare();
    }
    Audio_Shutdown();
}
BENCHMARK(DecodeSounds)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->ArgName("processors")
    ->Arg(1)
    ->Arg(2)
    ->Arg(8);

// Ten of 2048 x 2048, as PNG, for a device that keeps their pixels.
void PrefetchPages(benchmark::State& state) {
    const OnProcessors processors(state.range(0));
    packer::Picture picture(2048, 2048);
    for (int y = 0; y < picture.height; ++y) // discs, shaded and a little uneven, as sprites are
        for (int x = 0; x < picture.width; ++x) {
            const int across = x % 128 - 64, down = y % 128 - 64;
            const uint32_t shade = uint32_t(x + 2 * y + x * y % 7) % 256;
            if (across * across + down * down < 3600) picture.At(x, y) = 0xFF000000 | shade * 0x010101;
        }
    const std::vector<uint8_t> block = EncodeImageBlock(picture, packer::ImageFormat::png);
    StartDisplay(std::make_unique<GpuRecorder>(), nullptr, 640, 480, 0);
    std::vector<TextureD3D*> pages;
    for (int page = 0; page < 10; ++page)
        pages.push_back(GR_Texture_GetTexture(
            GR_Texture_CreateFromTXTR(block.data(), block.size(), false, "page " + std::to_string(page))));
    for (auto _ : state) {
        state.PauseTiming();
        std::ranges::for_each(pages, TextureD3D_Flush);
        state.ResumeTiming();
        TextureD3D_PrefetchAll(pages);
    }
    GR_Shutdown();
    GR_UseDevice(nullptr);
}
BENCHMARK(PrefetchPages)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime()
    ->ArgName("processors")
    ->Arg(1)
    ->Arg(2)
    ->Arg(8);

} // namespace
