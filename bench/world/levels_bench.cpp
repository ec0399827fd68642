// What games pay for asking a tilemap, for changes in a crowded room, and for saving and loading it.
#include <benchmark/benchmark.h>

#include "collision/collision_tree.h"
#include "data/save_stream.h"
#include "object/instances/instance_services.h"
#include "room/layers/layers.h"
#include "room/live_room.h"
#include "runner/frame/update_stages.h"
#include "runner/saves/eventful_game.h"
#include "runner/saves/saved_game.h"
#include "support/played_game.h"
#include "value/collector/collector.h"

namespace {

// A million rounds in one Step event; without `asks`, the loop alone.
void TilemapGetAtPixel(benchmark::State& state, bool asks) {
    using eventful::Number;
    const std::string question = "push.v self.y\npush.v self.left\n" + Number(7) +
                                 "and.v.v\npush.v self.map\ncall.i tilemap_get_at_pixel 3\npopz.v\n";
    const std::string step = "push.s \"Map\"\nconv.s.v\ncall.i layer_tilemap_get_id 1\npop.v.v self.map\n" +
                             eventful::Set("self.left", 1'000'000) + "again:\n" + (asks ? question : "") +
                             "push.v self.left\npush.i.e 1\nsub.i.v\npop.v.v self.left\npush.v "
                             "self.left\npush.i.e 0\nset.i.v >\nbt again";
    packer::GameBuilder game = eventful::EventfulGame(true);
    game.objects.push_back({.name = "obj_asker", .events = {{"Step", step}}});
    game.rooms[0].layers[0].instances = {{"obj_asker"}};
    game.rooms[0].layers[2].speedX = 0;
    PlayedGame played(game);
    for (auto _ : state)
        played.Frames(1);
}
BENCHMARK_CAPTURE(TilemapGetAtPixel, million, true)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(TilemapGetAtPixel, loop_alone, false)->Unit(benchmark::kMillisecond);

void Crowd(int64_t count) {
    for (int number = 0; number < count; ++number)
        Instance_CreateAtDepth(eventful::MOVER, float(number % 500 * 10), float(number / 500 * 10),
                               number % 50);
}

// 300 die among so many that can be asked for by place.
void DeathsInCrowd(benchmark::State& state) {
    constexpr int COUNT = 300;
    PlayedGame played(eventful::EventfulGame(true));
    Crowd(state.range(0));
    CollisionTree_TrackAll();
    for (auto _ : state) {
        state.PauseTiming();
        GC_Collect();
        Crowd(COUNT);
        CollisionTree_Flush();
        state.ResumeTiming();
        for (int i = 0; i < COUNT; ++i)
            Instance_DestroyTarget(nullptr, nullptr, LastInstanceID - i, false, true);
        Room_Current()->RemoveDeadInstances(false);
        CollisionTree_Flush();
    }
}
BENCHMARK(DeathsInCrowd)->Arg(1000)->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMicrosecond);

// What a pause does, and what games do in every frame that let all sleep who are far from the player. So many
// of a crowd fall asleep and so many wake.
void SleepAndWake(benchmark::State& state, bool all) {
    PlayedGame played(eventful::EventfulGame(true));
    RoomLayer& layer = *Layer_Create(*Room_Current(), 50, "Crowd");
    std::vector<CInstance*> crowd;
    for (int number = 0; number < state.range(0); ++number)
        crowd.push_back(Instance_CreateOnLayer(eventful::MOVER, 0, 0, layer.id));
    const size_t count = all ? crowd.size() : 10;
    size_t next = 0;
    const auto forNext = [&](void (CInstance::*change)()) {
        for (size_t i = 0; i < count; ++i)
            (crowd[next++ * 7919 % crowd.size()]->*change)();
    };
    for (auto _ : state) {
        forNext(&CInstance::Deactivate);
        UpdateActiveLists();
        next -= count;
        forNext(&CInstance::Activate);
        UpdateActiveLists();
    }
}
BENCHMARK_CAPTURE(SleepAndWake, all, true)->Arg(1000)->Arg(10'000)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(SleepAndWake, ten, false)->Arg(1000)->Arg(10'000)->Unit(benchmark::kMicrosecond);

// Each instance has a depth of its own, and with it a layer that has no name.
void FindLayerByName(benchmark::State& state) {
    PlayedGame played(eventful::EventfulGame(true));
    for (int number = 0; number < state.range(0); ++number)
        Instance_CreateAtDepth(eventful::MOVER, 0, 0, -number);
    Layer_Create(*Room_Current(), 1'000'000, "Effects");
    for (auto _ : state)
        benchmark::DoNotOptimize(Layer_FindByName(Room_Current(), "effects"));
}
BENCHMARK(FindLayerByName)->Arg(1000)->Arg(100'000);

void AddSpriteToLayer(benchmark::State& state) {
    PlayedGame played(eventful::EventfulGame(true));
    CRoom& room = *Room_Current();
    RoomLayer& layer = *Layer_Create(room, 50, "Crowd");
    for (int number = 0; number < state.range(0); ++number)
        Instance_CreateOnLayer(eventful::MOVER, 0, 0, layer.id);
    for (auto _ : state)
        Layer_AddElement(room, layer, std::make_unique<LayerSpriteElement>(), true);
}
BENCHMARK(AddSpriteToLayer)->Arg(1000)->Arg(100'000)->Iterations(10'000);

void SaveCrowd(benchmark::State& state) {
    PlayedGame played(eventful::EventfulGame(true));
    Crowd(state.range(0));
    for (auto _ : state) {
        SaveWriter writer;
        GameSave_Write(writer);
        state.counters["bytes"] = double(writer.Bytes().size());
    }
}
BENCHMARK(SaveCrowd)->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMillisecond);

void LoadCrowd(benchmark::State& state) {
    PlayedGame played(eventful::EventfulGame(true));
    Crowd(state.range(0));
    SaveWriter writer;
    GameSave_Write(writer);
    for (auto _ : state) {
        if (!GameSave_Load(writer.Bytes())) state.SkipWithError("the save is refused");
        state.PauseTiming();
        GC_CollectGenerations(GC_OLDEST_GENERATION);
        state.ResumeTiming();
    }
}
BENCHMARK(LoadCrowd)->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMillisecond)->Iterations(5);

} // namespace
