// How quickly a game starts, and how evenly it runs.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <map>

#include "core/consoles.h"
#include "core/time/timing.h"
#include "host/desktop/events.h"
#include "host/os/clock.h"
#include "object/instances/instance_services.h"
#include "object/time/time_sources.h"
#include "support/played_game.h"

namespace {

// 300 sprites, 100 objects and 20 rooms.
packer::GameBuilder MakeGame() {
    packer::GameBuilder game;
    for (int i = 0; i < 300; ++i) {
        packer::Picture picture(64, 64);
        for (uint32_t at = 0; at < picture.pixels.size(); ++at) // a shaded ball
            picture.pixels[at] = (at % 64 - 32) * (at % 64 - 32) + (at / 64 - 32) * (at / 64 - 32) < 900
                                     ? 0xFF000000 | (at / 256 * 0x040404 + i)
                                     : 0;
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
    void OutputArguments(const char* format, va_list arguments) override {
        char line[256];
        std::vsnprintf(line, sizeof line, format, arguments);
        for (const char* step : STEPS)
            if (std::string_view(line) == step) Begin(step);
    }
    void Begin(const std::string& next) {
        const int64_t now = Host_Microseconds();
        const double taken = static_cast<double>(now - began) / 1000;
        if (!step.empty())
            milliseconds[step] = std::min(milliseconds.try_emplace(step, taken).first->second, taken);
        step = next.substr(0, next.find('\n'));
        began = now;
    }
    std::map<std::string, double> milliseconds; // of the quickest run

  private:
    static constexpr const char* STEPS[] = {"Get Resolution\n", "Create Window\n", "Init Graphics\n",
                                            "IO Init\n",        "Start Frame\n",   "Do The Work\n",
                                            "PrepareGame()\n",  "Run_Start\n"};
    std::string step;
    int64_t began = 0;
};

// From the start of the program to the first frame, drawn with OpenGL, with the share of each step of the
// start-up log in milliseconds.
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
    for (const auto& [step, taken] : clock.milliseconds)
        state.counters[step] = taken;
}
BENCHMARK(StartToFirstFrame)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(10);

// Ten seconds of 60 frames each. The processor's time is that of a game which has nothing to do.
void PacedFrames(benchmark::State& state) {
    packer::GameBuilder game;
    game.rooms = {{.name = "room", .width = 32, .height = 24}};
    const StartedGame started(game);
    Timing_SetSchedulerResolution(FINEST_SCHEDULER_RESOLUTION);
    FrameLimiting = true;
    for (auto _ : state) {
        Run_Frame();
        Runner_ProcessMessages();
    }
    state.counters["frames a second"] =
        benchmark::Counter(double(state.iterations()), benchmark::Counter::kIsRate);
    Timing_SetSchedulerResolution(0);
}
BENCHMARK(PacedFrames)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(600);

// A crowd that walks up and down a room 2,000 high, drawn on a device that only counts.
packer::GameBuilder MakeWalkers(bool layers, bool sorted) {
    const std::string walk = "push.v self.y\npush.v self.pace\nadd.v.v\npush.i 2000\nadd.i.v\n"
                             "push.i 2000\nmod.i.v\npop.v.v self.y\n";
    const std::string sort = "push.v self.y\nneg.v\npop.v.v self.depth\n";
    const std::string pace = "push.v self.id\npush.i 5\nmod.i.v\npush.i 2\nsub.i.v\npop.v.v self.pace";
    packer::GameBuilder game{.layers = layers};
    game.sprites = {{.name = "spr", .frames = {packer::Picture(16, 16, 0xFFFFFFFF)}}};
    game.objects = {{.name = "obj",
                     .sprite = "spr",
                     .events = {{"Create", pace}, {"Step", sorted ? walk + sort : walk}}}};
    game.rooms = {{.name = "room", .width = 64, .height = 2000}};
    return game;
}

void WalkingCrowd(benchmark::State& state) {
    PlayedGame played(MakeWalkers(state.range(1), state.range(2)));
    for (int number = 0; number < state.range(0); ++number)
        Instance_CreateAtDepth(0, 0, float(number * 37 % 2000), 0);
    played.Frames(10);
    for (auto _ : state)
        played.Frames(1);
}
BENCHMARK(WalkingCrowd)
    ->Unit(benchmark::kMillisecond)
    ->ArgNames({"instances", "layers", "sorted"})
    ->ArgsProduct({{5000, 50000}, {1, 0}, {0, 1}});

void CreateAtMixedDepths(benchmark::State& state) {
    const PlayedGame played(MakeWalkers(true, false));
    for (auto _ : state)
        for (int number = 0; number < 20000; ++number)
            Instance_CreateAtDepth(0, 0, 0, number * 7919 % 20000);
}
BENCHMARK(CreateAtMixedDepths)->Unit(benchmark::kMillisecond)->Iterations(1);

void WaitingTimeSources(benchmark::State& state) {
    packer::GameBuilder game;
    const std::string create = "push.i function nothing\nconv.i.v\npush.i -1\nconv.i.v\ncall.i method 2\n"
                               "push.i 0\nconv.i.v\npush.i 1000000\nconv.i.v\npush.i 1\nconv.i.v\n"
                               "call.i time_source_create 4\ncall.i time_source_start 1\npopz.v";
    game.scripts = {{"nothing", "exit.i"}};
    game.objects = {{.name = "obj", .events = {{"Create", create}}}};
    game.rooms = {{.name = "room", .width = 32, .height = 24}};
    PlayedGame played(game);
    for (int number = 0; number < state.range(0); ++number)
        Instance_CreateAtDepth(0, 0, 0, 0);
    for (auto _ : state)
        TimeSources_Step(16'667);
    state.counters["sources"] = TimeSource_Count();
}
BENCHMARK(WaitingTimeSources)->Unit(benchmark::kMillisecond)->Arg(5000)->Arg(20000);

} // namespace
