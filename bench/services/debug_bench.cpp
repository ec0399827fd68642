// What it costs a game to be measured or debugged: frames of instances that each call a script and a
// function.
#include <benchmark/benchmark.h>

#include "debug/link/link.h"
#include "debug/overlay.h"
#include "debug/profiler.h"
#include "support/played_game.h"

namespace {

enum Tool { NOTHING, OVERLAY, PROFILER, DEBUGGER };

packer::GameBuilder Crowd(int count) {
    packer::GameBuilder game{.debugInformation = true};
    game.scripts = {{"wander", "push.v argument0\ncall.i sin 1\npush.v argument0\nadd.v.v\nret.v"}};
    game.objects = {{.name = "obj", .events = {{"Step", "push.v self.x\ncall.i wander 1\npop.v.v self.y"}}}};
    game.rooms = {{.name = "room", .layers = {{.name = "Instances"}}}};
    game.rooms[0].layers[0].instances.assign(count, {"obj"});
    return game;
}

template<Tool With> void Frames(benchmark::State& state) {
    const StartedGame game(Crowd(static_cast<int>(state.range(0)))); // on the real clock, which they read
    FrameLimiting = false;
    if (With == OVERLAY) DebugOverlayFlags = OVERLAY_BARS;
    Profiler::SetEnabled(With == PROFILER);
    DebugLink.connected = With == DEBUGGER; // code is traced from then on
    for (auto _ : state)
        Run_Frame();
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(Frames<NOTHING>)->Arg(1000)->Arg(10000)->Unit(benchmark::kMicrosecond);
BENCHMARK(Frames<OVERLAY>)->Arg(1000)->Unit(benchmark::kMicrosecond);
BENCHMARK(Frames<PROFILER>)->Arg(1000)->Arg(10000)->Unit(benchmark::kMicrosecond);
BENCHMARK(Frames<DEBUGGER>)->Arg(1000)->Arg(10000)->Unit(benchmark::kMicrosecond);

} // namespace
