// What every line of a compiled game pays for: a call of a built-in function by id, and access to an
// instance's variable by id.
#include <benchmark/benchmark.h>

#include "core/memory_manager.h"
#include "script/builtin_functions.h"
#include "script/methods.h"
#include "script/variables.h"
#include "value/scoped_value.h"

namespace {

void Clamp(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(std::max(args[1].real, std::min(args[0].real, args[2].real)));
}

void CallBuiltinById(benchmark::State& state) {
    Function_Add("clamp", Clamp, 3);
    int id;
    Code_Function_Find("clamp", id);
    RValue values[] = {RValue::Real(5), RValue::Real(0), RValue::Real(3)};
    RValue* args[] = {&values[0], &values[1], &values[2]};
    ScopedValue result;
    for (auto _ : state)
        benchmark::DoNotOptimize(Function_CallBuiltin(nullptr, nullptr, result, 3, id, args));
    Function_FreeAll();
}
BENCHMARK(CallBuiltinById);

// An instance with as many variables as a busy game object has.
struct Player {
    Player() {
        MemoryManager_Init();
        Struct_NewValue(object);
        for (const char* name :
             {"vspd", "acceleration", "maxspd", "lives_left", "target", "timer", "state", "score"})
            Variable_SetValue(object.object, id = Code_Variable_FindAlloc(name), WHOLE_VALUE,
                              RValue::Real(1));
    }
    ScopedValue object;
    int id = 0;
};

void WriteVariableById(benchmark::State& state) {
    Player player;
    double number = 0;
    for (auto _ : state)
        Variable_SetValue(player.object.object, player.id, WHOLE_VALUE, RValue::Real(++number));
}
BENCHMARK(WriteVariableById);

void ReadVariableById(benchmark::State& state) {
    Player player;
    ScopedValue out;
    for (auto _ : state) {
        Variable_GetValue(player.object.object, player.id, WHOLE_VALUE, out);
        benchmark::DoNotOptimize(out);
    }
}
BENCHMARK(ReadVariableById);

} // namespace
