// What games do most with data structures and buffers, called by id as compiled games do. The C++ library's
// own containers stand beside them; they know one kind of value and need no number to be looked up.
#include <benchmark/benchmark.h>

#include <string>
#include <unordered_map>
#include <vector>

#include "core/memory_manager.h"
#include "data/buffers/buffer_table.h"
#include "data/builtin_tables.h"
#include "data/structures/ds_tables.h"
#include "script/builtin_functions.h"
#include "value/scoped_value.h"

namespace {

// The function table with this folder's functions in it.
struct DataFunctions {
    DataFunctions() {
        MemoryManager_Init();
        for (BuiltinTable table : {DsList_Builtins(), DsMap_Builtins(), Buffer_Builtins()})
            for (const BuiltinRow& row : table)
                Function_Add(row.name, row.routine, row.argumentCount);
    }
    ~DataFunctions() {
        DS_FreeAll();
        Buffer_FreeAll();
        Function_FreeAll();
    }
};

class Function {
  public:
    explicit Function(const char* name) { Code_Function_Find(name, id); }

    template<class... Arguments> RValue& operator()(Arguments&... arguments) {
        RValue* args[] = {&arguments..., nullptr};
        return Function_CallBuiltin(nullptr, nullptr, result, sizeof...(arguments), id, args);
    }

  private:
    int id;
    ScopedValue result;
};

constexpr int ENTRIES = 1000;

std::vector<std::string> Names() {
    std::vector<std::string> names;
    for (int i = 0; i < ENTRIES; ++i)
        names.push_back("player_name_" + std::to_string(i));
    return names;
}

std::vector<ScopedValue> TextKeys() {
    std::vector<ScopedValue> keys;
    for (const std::string& name : Names())
        keys.emplace_back(name.c_str());
    return keys;
}

std::vector<ScopedValue> NumberKeys() {
    std::vector<ScopedValue> keys;
    for (int i = 0; i < ENTRIES; ++i)
        keys.push_back(ScopedValue::Owning(RValue::Real(i)));
    return keys;
}

using MakeKeys = std::vector<ScopedValue> (*)();

void MapSet(benchmark::State& state, MakeKeys makeKeys) {
    DataFunctions functions;
    std::vector<ScopedValue> keys = makeKeys();
    Function create("ds_map_create"), set("ds_map_set");
    RValue map = create(), value = RValue::Real(1);
    for (auto _ : state)
        for (ScopedValue& key : keys)
            set(map, key, value);
    state.SetItemsProcessed(state.iterations() * ENTRIES);
}
BENCHMARK_CAPTURE(MapSet, texts, TextKeys);
BENCHMARK_CAPTURE(MapSet, numbers, NumberKeys);

void MapFind(benchmark::State& state, MakeKeys makeKeys) {
    DataFunctions functions;
    std::vector<ScopedValue> keys = makeKeys();
    Function create("ds_map_create"), set("ds_map_set"), find("ds_map_find_value");
    RValue map = create(), value = RValue::Real(1);
    for (ScopedValue& key : keys)
        set(map, key, value);
    for (auto _ : state)
        for (ScopedValue& key : keys)
            benchmark::DoNotOptimize(find(map, key));
    state.SetItemsProcessed(state.iterations() * ENTRIES);
}
BENCHMARK_CAPTURE(MapFind, texts, TextKeys);
BENCHMARK_CAPTURE(MapFind, numbers, NumberKeys);

void PeerMapSet(benchmark::State& state) {
    std::vector<std::string> names = Names();
    std::unordered_map<std::string, double> map;
    for (auto _ : state)
        for (const std::string& name : names)
            map[name] = 1;
    state.SetItemsProcessed(state.iterations() * ENTRIES);
}
BENCHMARK(PeerMapSet);

void PeerMapFind(benchmark::State& state) {
    std::unordered_map<std::string, double> map;
    std::vector<std::string> names = Names();
    for (const std::string& name : names)
        map[name] = 1;
    for (auto _ : state)
        for (const std::string& name : names)
            benchmark::DoNotOptimize(map.find(name));
    state.SetItemsProcessed(state.iterations() * ENTRIES);
}
BENCHMARK(PeerMapFind);

void ListAdd(benchmark::State& state) {
    DataFunctions functions;
    Function create("ds_list_create"), add("ds_list_add"), destroy("ds_list_destroy");
    RValue value = RValue::Real(1);
    for (auto _ : state) {
        RValue list = create();
        for (int i = 0; i < state.range(0); ++i)
            add(list, value);
        destroy(list);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(ListAdd)->Arg(1000)->Arg(1000000);

void PeerListAdd(benchmark::State& state) {
    for (auto _ : state) {
        std::vector<RValue> list;
        for (int i = 0; i < state.range(0); ++i)
            list.push_back(RValue::Real(1));
        benchmark::DoNotOptimize(list.data());
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(PeerListAdd)->Arg(1000)->Arg(1000000);

void BufferWriteAndRead(benchmark::State& state, const char* function, BufferType kind, BufferDataType type) {
    DataFunctions functions;
    Function call(function), seek("buffer_seek");
    RValue buffer = RValue::Real(Buffer_Create(ENTRIES * 8, kind, 1));
    RValue typeValue = RValue::Real(type), value = RValue::Real(1), start = RValue::Real(0);
    for (auto _ : state) {
        seek(buffer, start, start);
        for (int i = 0; i < ENTRIES; ++i)
            benchmark::DoNotOptimize(call(buffer, typeValue, value)); // reading ignores the value
    }
    state.SetItemsProcessed(state.iterations() * ENTRIES);
}
BENCHMARK_CAPTURE(BufferWriteAndRead, write_real, "buffer_write", buffer_grow, buffer_f64);
BENCHMARK_CAPTURE(BufferWriteAndRead, read_real, "buffer_read", buffer_grow, buffer_f64);
BENCHMARK_CAPTURE(BufferWriteAndRead, write_fast_byte, "buffer_write", buffer_fast, buffer_u8);
BENCHMARK_CAPTURE(BufferWriteAndRead, read_fast_byte, "buffer_read", buffer_fast, buffer_u8);

} // namespace
