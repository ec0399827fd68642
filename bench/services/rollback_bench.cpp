// What a session pays for each saved frame, and for going back eight of them, with a crowd of managed
// instances that move, change their depth, and hold a struct, an array and a method each.
#include <benchmark/benchmark.h>

#include "object/instances/instance_services.h"
#include "rollback/rollback.h"
#include "rollback/skirmish.h"
#include "rollback/state/room_state.h"
#include "runner/frame/update_stages.h"
#include "session/sync.h"
#include "support/played_game.h"
#include "value/collector/collector.h"

using namespace skirmish;

namespace {

packer::GameBuilder CrowdGame() {
    packer::GameBuilder game = Skirmish(Do("rollback_define_player", {-1}) + Do("rollback_start_game", {1}));
    const Code create = Set("self.player_id", 0) + "push.v self.x\npush.v self.y\n" +
                        Player().events[0].code.text + "pop.v.v self.y\npop.v.v self.x\n" +
                        Set("self.speed", 1);
    const Code step = Put("self.direction", Op(Get("self.direction"), "add", Number(7))) +
                      Put("self.depth", Op(Get("self.y"), "div", Number(-3)));
    game.objects[REFEREE].events.pop_back();
    game.objects[PLAYER].events = {
        {"Create", create}, {"Step", step}, {"Collision obj_player", Stir(Get("self.x"))}};
    return game;
}

struct Crowd {
    explicit Crowd(int64_t count) {
        for (int number = 0; number < count; ++number)
            Instance_CreateAtDepth(PLAYER, float(200 + number % 50 * 20), float(number / 50 * 20), 0);
        game.Frames(3);
        sync.SaveFrame();
    }

    PlayedGame game{CrowdGame()};
    Sync sync{{Rollback_GetListener()}};
};

void Save(benchmark::State& state) {
    Crowd crowd(state.range(0));
    for (auto _ : state)
        crowd.sync.SaveFrame();
    state.counters["bytes"] = double(crowd.sync.LastSavedFrame().state.size());
}

void Checksum(benchmark::State& state) {
    Crowd crowd(state.range(0));
    for (auto _ : state)
        benchmark::DoNotOptimize(StateChecksum(crowd.sync.LastSavedFrame().state));
}

// With the collection of what the load has replaced.
void Load(benchmark::State& state) {
    Crowd crowd(state.range(0));
    const SavedFrame saved = crowd.sync.LastSavedFrame();
    for (auto _ : state) {
        Rollback_GetListener().LoadState(saved.state, saved.extra);
        GC_CollectGenerations(-1);
    }
}

void ReplayEightFrames(benchmark::State& state) {
    Crowd crowd(state.range(0));
    for (auto _ : state) {
        const int start = crowd.sync.FrameCount();
        for (int frame = 0; frame < MAX_PREDICTION_FRAMES; ++frame) {
            RollbackState_ForgetHistory();
            Run_Update();
            crowd.sync.AdvanceFrame();
        }
        crowd.sync.LoadSavedFrame(start);
        GC_CollectGenerations(-1);
    }
}

BENCHMARK(Save)->Arg(500)->Arg(5000)->Unit(benchmark::kMillisecond);
BENCHMARK(Checksum)->Arg(500)->Arg(5000)->Unit(benchmark::kMillisecond);
BENCHMARK(Load)->Arg(500)->Arg(5000)->Unit(benchmark::kMillisecond);
BENCHMARK(ReplayEightFrames)->Arg(500)->Arg(5000)->Unit(benchmark::kMillisecond);

} // namespace
