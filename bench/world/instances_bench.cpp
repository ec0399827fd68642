// What a frame pays for each instance: an event, its creation and end, its built-in variables. The cost of
// one must not depend on how many others there are.
#include <benchmark/benchmark.h>

#include "bare_engine.h"
#include "core/memory_manager.h"
#include "object/events.h"
#include "object/instances/instance_services.h"
#include "object/objects.h"
#include "runner/registration/variable_tables.h"
#include "script/builtin_variables.h"
#include "script/link_record.h"
#include "script/variables.h"
#include "value/collector/collector.h"
#include "value/scoped_value.h"

namespace {

// A room full of instances of one object, which has an ancestor and a Step event.
struct World {
    explicit World(int64_t instances) {
        [[maybe_unused]] static const bool started = StartBareEngine();
        CurrentInstances = &room;
        const int parent = Object_Add();
        object = Object_Add();
        Object_SetParent(Object_Get(object), Object_Get(parent));
        std::unique_ptr<ObjectEvent> event(new ObjectEvent{std::make_unique<CCode>(0), object});
        Object_Get(object)->DefineEvent(EVENT_STEP, STEP_NORMAL, std::move(event));
        ObjectEventLists_Build();
        for (int64_t i = 0; i < instances; ++i)
            Instance_CreateAtDepth(object, 0, 0, 0);
    }
    ~World() {
        for (CInstance* instance : room.active)
            RemoveInstance(instance);
        GC_Collect();
        Object_Free();
        CurrentInstances = nullptr;
    }

    RoomInstances room;
    int object;
};

void StepEvent(benchmark::State& state) {
    World world(state.range(0));
    for (auto _ : state)
        EventPass().Perform(EVENT_STEP, STEP_NORMAL);
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(StepEvent)->Arg(1000)->Arg(10000)->Arg(100000)->Unit(benchmark::kMicrosecond);

// 5,000 in a frame, among so many others.
void CreateAndDestroy(benchmark::State& state) {
    constexpr int COUNT = 5000;
    World world(state.range(0));
    for (auto _ : state) {
        for (int i = 0; i < COUNT; ++i)
            Instance_CreateAtDepth(world.object, 0, 0, 0);
        const int first = LastInstanceID - COUNT;
        for (int i = 1; i <= COUNT; ++i)
            Instance_DestroyTarget(nullptr, nullptr, first + i, true, false);
        for (CInstance* instance : DeadInstances)
            RemoveInstance(instance);
        state.PauseTiming(); // the collector's work has a benchmark of its own
        GC_Collect();
        state.ResumeTiming();
    }
    state.SetItemsProcessed(state.iterations() * COUNT);
}
BENCHMARK(CreateAndDestroy)->Arg(1000)->Arg(100000)->Unit(benchmark::kMicrosecond);

// What loops over a crowd do: each turn asks how many there are, and for the next one.
void FindByNumber(benchmark::State& state, bool ofObject) {
    World world(state.range(0));
    const int target = ofObject ? world.object : TARGET_ALL;
    for (auto _ : state)
        for (int i = 0; i < Instance_Count(nullptr, nullptr, target); ++i) {
            benchmark::DoNotOptimize(Instance_FindLiving(nullptr, nullptr, target, i));
            benchmark::DoNotOptimize(Instance_GetNth(i));
        }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK_CAPTURE(FindByNumber, object, true)->Arg(1000)->Arg(100000)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(FindByNumber, all, false)->Arg(1000)->Arg(100000)->Unit(benchmark::kMicrosecond);

// Where a game lets everybody sleep and wakes those near the player, all in the same event.
void CountWhereAllHaveNoddedOff(benchmark::State& state) {
    World world(state.range(0));
    for (CInstance* instance : world.room.active) {
        instance->Deactivate();
        instance->Activate();
    }
    for (auto _ : state)
        benchmark::DoNotOptimize(Instance_Count(nullptr, nullptr, world.object));
}
BENCHMARK(CountWhereAllHaveNoddedOff)->Arg(1000)->Arg(100000);

void ReadVariable(benchmark::State& state, const char* name) {
    World world(1);
    const int id = Variable_BuiltIn_Find(name);
    RValue value;
    for (auto _ : state) {
        Variable_GetValue(world.room.active.First(), id, WHOLE_VALUE, value);
        benchmark::DoNotOptimize(value);
    }
}
void WriteVariable(benchmark::State& state, const char* name) {
    World world(1);
    const int id = Variable_BuiltIn_Find(name);
    double number = 0;
    for (auto _ : state)
        Variable_SetValue(world.room.active.First(), id, WHOLE_VALUE, RValue::Real(number = 1 - number));
}
BENCHMARK_CAPTURE(ReadVariable, x, "x");
BENCHMARK_CAPTURE(ReadVariable, speed, "speed");
BENCHMARK_CAPTURE(ReadVariable, direction, "direction");
BENCHMARK_CAPTURE(WriteVariable, x, "x");
BENCHMARK_CAPTURE(WriteVariable, speed, "speed");
BENCHMARK_CAPTURE(WriteVariable, direction, "direction");

} // namespace
