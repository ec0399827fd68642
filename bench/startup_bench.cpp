// From the start of the program to its first frame, with the share of each step of the start-up log, in
// milliseconds. The game has 300 sprites, 100 objects and 20 rooms; graphics draw with OpenGL.
#include <benchmark/benchmark.h>

#include <map>
#include <random>

#include "core/consoles.h"
#include "host/clock.h"
#include "support/played_game.h"

namespace {

packer::GameBuilder MakeGame() {
    packer::GameBuilder game;
    std::mt19937 random(1);
    for (int i = 0; i < 300; ++i) {
        packer::Picture picture(64, 64);
        for (uint32_t& pixel : picture.pixels)
            pixel = 0xFF000000 | (random() & 0x0F0F0F);
        game.sprites.push_back({.name = "spr" + std::to_string(i), .frames = {picture}});
    }
    for (int i = 0; i < 100; ++i)
        game.objects.push_back({.name = "obj" + std::to_string(i),
                                .sprite = "spr" + std::to_string(i),
                                .events = {{"Step", "push.v self.x\npop.v.v self.y"}}});
    for (int i = 0; i < 20; ++i) {
        packer::Layer layer{.name = "Instances"};
        for (int j = 0; j < 200; ++j)
            layer.instances.push_back({"obj" + std::to_string(j % 100), j * 3, j * 2});
        game.rooms.push_back({.name = "room" + std::to_string(i), .layers = {layer}});
    }
    return game;
}

// Notes when each line of the start-up log comes.
class StepClock final : public tagIConsole {
  public:
    void OutputArguments(const char* format, va_list) override {
        for (const char* step : STEPS)
            if (std::string_view(format) == step) Begin(step);
    }
    void Begin(const std::string& next) {
        const int64_t now = Host_Microseconds();
        if (!step.empty()) milliseconds[step] += static_cast<double>(now - began) / 1000;
        step = next.substr(0, next.find('\n'));
        began = now;
    }
    std::map<std::string, double> milliseconds;

  private:
    static constexpr const char* STEPS[] = {"Get Resolution\n", "Create Window\n", "Init Graphics\n",
                                            "IO Init\n",        "Start Frame\n",   "Do The Work\n",
                                            "PrepareGame()\n",  "Run_Start\n"};
    std::string step;
    int64_t began = 0;
};

void StartToFirstFrame(benchmark::State& state) {
    setenv("SDL_VIDEODRIVER", "offscreen", 0);
    const TemporaryFile file(MakeGame().Pack());
    StepClock clock;
    StartupConsole.HandTo(&clock);
    FrameLimiting = false;
    for (auto _ : state) {
        clock.Begin("1 window library");
        Host_Start(0, nullptr, "bench");
        clock.Begin("2 modules and file");
        Runner_ParseCommandLine({"bench", "-game", file.path});
        Runner_EarlyInit();
        if (!Runner_Init()) return state.SkipWithError("the game does not start");
        clock.Begin("First frame");
        Run_Frame();
        clock.Begin("");
        state.PauseTiming();
        Run_EndGame();
        Runner_Shutdown();
        Runner_ResetGlobals();
        Host_Stop();
        state.ResumeTiming();
    }
    StartupConsole.HandTo(nullptr);
    for (const auto& [step, sum] : clock.milliseconds)
        state.counters[step] = benchmark::Counter(sum, benchmark::Counter::kAvgIterations);
}
BENCHMARK(StartToFirstFrame)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(10);

} // namespace
