// Script objects: what a game pays for making structs that are dropped again while the collector runs, and
// for reading and writing a variable by its id.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <ctime>
#include <lua.hpp>

#include "core/memory_manager.h"
#include "script/methods.h"
#include "script/variables.h"
#include "value/collector/collector.h"
#include "value/collector/object_release.h"
#include "value/objects/properties.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"

namespace {

struct World {
    World() {
        MemoryManager_Init();
        Code_Variable_Init();
        GC_SetBirthGeneration(GC_OLDEST_GENERATION);
        GlobalObject = GlobalScope = WZObjectBase_Alloc(2, VALUE_UNSET, OBJECT_STRUCT, false);
        GlobalObject->AddObject("ObjectContainer", new GCObjectContainer, 0);
        GC_SetBirthGeneration(0);
        GC_StartThread();
    }
};
// What the thread itself has spent, in microseconds, so that a busy machine does not count.
double ThreadTime() {
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return time.tv_sec * 1e6 + time.tv_nsec * 1e-3;
}

World& TheWorld() {
    static World world;
    return world;
}

// Frames that make as many structs of three members as the range says, and drop all but one in a hundred,
// which live for a while. The counters tell how long the collector held up the frame.
void MakeAndDropStructs(benchmark::State& state) {
    TheWorld();
    constexpr int KEPT = 10000;
    const int members[] = {Code_Variable_FindAlloc("hp"), Code_Variable_FindAlloc("damage"),
                           Code_Variable_FindAlloc("name")};
    const RValue name = RValue::String("goblin");
    ScopedValue kept = ScopedValue::Owning(RValue::Array(RefDynamicArrayOfRValue_Create()));
    kept.array->SetLength(KEPT);
    GlobalObject->Add("kept", kept, PROPERTY_NORMAL);
    int made = 0;
    double longest = 0;
    double total = 0;
    for (auto _ : state) {
        for (int i = 0; i < state.range(0); ++i) {
            ScopedValue value;
            Struct_NewValue(value);
            Variable_SetValue(value.object, members[0], WHOLE_VALUE, RValue::Real(i));
            Variable_SetValue(value.object, members[1], WHOLE_VALUE, RValue::Real(1));
            Variable_SetValue(value.object, members[2], WHOLE_VALUE, name);
            if (++made % 100 == 0) Array_SetElement(kept, value, GlobalObject, made / 100 % KEPT);
        }
        const double start = ThreadTime();
        GC_CollectGenerations(-1);
        const double step = ThreadTime() - start;
        longest = std::max(longest, step);
        total += step;
        state.PauseTiming(); // the rest of the frame, in which the collector thread works
        GC_WaitForThread();
        state.ResumeTiming();
    }
    state.SetItemsProcessed(made);
    state.counters["longest step us"] = longest;
    state.counters["mean step us"] = total / state.iterations();
}
BENCHMARK(MakeAndDropStructs)->Arg(100)->Arg(1000)->Arg(10000);

// The same structs as tables of Lua, whose collector works while they are made.
void MakeAndDropLuaTables(benchmark::State& state) {
    lua_State* lua = luaL_newstate();
    luaL_dostring(lua, "local kept, made = {}, 0 "
                       "function frame(n) for i = 1, n do "
                       "  local t = {hp = i, damage = 1, name = 'goblin'} "
                       "  made = made + 1 "
                       "  if made % 100 == 0 then kept[made // 100 % 10000 + 1] = t end "
                       "end end");
    for (auto _ : state) {
        lua_getglobal(lua, "frame");
        lua_pushinteger(lua, state.range(0));
        lua_call(lua, 1, 0);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
    lua_close(lua);
}
BENCHMARK(MakeAndDropLuaTables)->Arg(1000);

void ReadVariableById(benchmark::State& state) {
    TheWorld();
    ScopedValue value;
    Struct_NewValue(value);
    for (const char* name : {"a", "b", "c", "d"})
        value.object->AddReal(name, 1, PROPERTY_NORMAL);
    const int id = Code_Variable_FindAlloc("c");
    double sum = 0;
    for (auto _ : state) {
        RValue out;
        Variable_GetValue(value.object, id, WHOLE_VALUE, out);
        benchmark::DoNotOptimize(sum += out.real);
    }
}
BENCHMARK(ReadVariableById);

void WriteVariableById(benchmark::State& state) {
    TheWorld();
    ScopedValue value;
    Struct_NewValue(value);
    for (const char* name : {"a", "b", "c", "d"})
        value.object->AddReal(name, 1, PROPERTY_NORMAL);
    const int id = Code_Variable_FindAlloc("c");
    double number = 0;
    for (auto _ : state)
        Variable_SetValue(value.object, id, WHOLE_VALUE, RValue::Real(++number));
}
BENCHMARK(WriteVariableById);

} // namespace
