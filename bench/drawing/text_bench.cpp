// What text costs the engine itself, on a device that only counts: a line as games show their score and their
// dialogues, and a page of text that is wrapped anew in every frame.
#include <benchmark/benchmark.h>

#include <string>

#include "bench_display.h"
#include "core/game_format.h"
#include "graphics/device/device.h"
#include "graphics/drawing/primitives.h"
#include "graphics/view/view.h"
#include "support/gpu_recorder.h"
#include "text/fonts.h"
#include "text/text_drawing.h"

namespace {

std::string Prose(size_t length) {
    std::string text;
    while (text.size() < length)
        text += "The ball is served from the middle of the court. ";
    text.resize(length);
    return text;
}

class TextBench : public benchmark::Fixture {
  public:
    void SetUp(benchmark::State&) override {
        auto device = std::make_unique<GpuRecorder>();
        device->recording = false;
        StartDisplay(std::move(device), nullptr, 640, 480, 0);
        Start_Frame();
        LayersEnabled = true;
        Font_Init();
    }
    void TearDown(benchmark::State&) override {
        Text_Free();
        Font_Free();
        GR_Shutdown();
    }
};

// Every iteration is a frame of 10,000 characters. The argument: the program's own font, or a font file with
// six thousand glyphs.
void DrawFrames(benchmark::State& state, size_t length, const LineRules& rules) {
    if (state.range(0)) Text_SetFont(Font_Add("DejaVuSans.ttf", {}));
    const std::string text = Prose(length);
    const size_t texts = 10000 / length;
    for (auto _ : state) {
        for (size_t i = 0; i < texts; ++i)
            Text_Draw(10, 10, text.c_str(), rules);
        End_Frame(true);
        Start_Frame();
    }
    state.SetItemsProcessed(state.iterations() * int64_t(texts));
}

BENCHMARK_DEFINE_F(TextBench, Lines)(benchmark::State& state) { DrawFrames(state, 100, {}); }
BENCHMARK_REGISTER_F(TextBench, Lines)->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond);

BENCHMARK_DEFINE_F(TextBench, WrappedPages)(benchmark::State& state) {
    DrawFrames(state, 1000, {.width = 600});
}
BENCHMARK_REGISTER_F(TextBench, WrappedPages)->Arg(0)->Arg(1)->Unit(benchmark::kMicrosecond);

BENCHMARK_DEFINE_F(TextBench, OpenFontFile)(benchmark::State& state) {
    for (auto _ : state)
        Font_Add("DejaVuSans.ttf", {});
}
BENCHMARK_REGISTER_F(TextBench, OpenFontFile)->Unit(benchmark::kMillisecond);

} // namespace
