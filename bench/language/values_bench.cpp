// What game code does most with its values: appending to arrays, building texts, reading elements and
// comparing.
#include <benchmark/benchmark.h>

#include <string>
#include <vector>

#include "core/memory_manager.h"
#include "value/comparison.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"

namespace {

constexpr int MILLION = 1'000'000;

void PushMillionElements(benchmark::State& state) {
    MemoryManager_Init();
    for (auto _ : state) {
        RefDynamicArrayOfRValue* array = RefDynamicArrayOfRValue_Create();
        for (int i = 0; i < MILLION; ++i)
            array->Push(RValue::Real(i));
        benchmark::DoNotOptimize(array->items);
        array->SetLength(0);
    }
    state.SetItemsProcessed(state.iterations() * MILLION);
}
BENCHMARK(PushMillionElements)->Unit(benchmark::kMillisecond);

// The peer: the C++ library's vector with elements of the same size.
void PushMillionElementsVector(benchmark::State& state) {
    for (auto _ : state) {
        std::vector<RValue> vector;
        for (int i = 0; i < MILLION; ++i)
            vector.push_back(RValue::Real(i));
        benchmark::DoNotOptimize(vector.data());
    }
    state.SetItemsProcessed(state.iterations() * MILLION);
}
BENCHMARK(PushMillionElementsVector)->Unit(benchmark::kMillisecond);

void SetMillionElementsByIndex(benchmark::State& state) {
    for (auto _ : state) {
        ScopedValue array;
        for (int i = 0; i < MILLION; ++i)
            Array_SetIndexed(array, RValue::Real(i), nullptr, i);
        benchmark::DoNotOptimize(array.array->items);
        array.array->SetLength(0);
    }
    state.SetItemsProcessed(state.iterations() * MILLION);
}
BENCHMARK(SetMillionElementsByIndex)->Unit(benchmark::kMillisecond);

// text = text + piece, as interpreted code does it: the old text is still held while the new one is made.
// With 2, text = text + piece + piece.
void BuildTextOfMillionPieces(benchmark::State& state) {
    MemoryManager_Init();
    ScopedValue piece("piece");
    const auto sum = [&piece](const ScopedValue& left) {
        return ScopedValue::Owning(RValue::String(RefString_Concat(left.string, piece.string)));
    };
    for (auto _ : state) {
        ScopedValue text("");
        for (int i = 0; i < MILLION; i += state.range(0))
            text = state.range(0) == 1 ? sum(text) : sum(sum(text));
        benchmark::DoNotOptimize(text.string->Text());
    }
    state.SetItemsProcessed(state.iterations() * MILLION);
}
BENCHMARK(BuildTextOfMillionPieces)->Arg(1)->Arg(2)->Unit(benchmark::kMillisecond);

void BuildTextOfMillionPiecesStdString(benchmark::State& state) {
    for (auto _ : state) {
        std::string text;
        for (int i = 0; i < MILLION; ++i)
            text += "piece";
        benchmark::DoNotOptimize(text.data());
    }
    state.SetItemsProcessed(state.iterations() * MILLION);
}
BENCHMARK(BuildTextOfMillionPiecesStdString)->Unit(benchmark::kMillisecond);

void CreateAndDropShortString(benchmark::State& state) {
    MemoryManager_Init();
    for (auto _ : state) {
        ScopedValue text("player_score");
        benchmark::DoNotOptimize(text.string);
    }
}
BENCHMARK(CreateAndDropShortString);

void ReadElement(benchmark::State& state) {
    ScopedValue array;
    for (int i = 0; i < 1024; ++i)
        Array_SetIndexed(array, RValue::Real(i), nullptr, i);
    ScopedValue element;
    int index = 0;
    for (auto _ : state) {
        Array_GetIndexed(element, array, nullptr, index++ & 1023);
        benchmark::DoNotOptimize(element.real);
    }
}
BENCHMARK(ReadElement);

void CompareReals(benchmark::State& state) {
    RValue left = RValue::Real(1);
    RValue right = RValue::Real(2);
    for (auto _ : state) {
        benchmark::DoNotOptimize(left);
        benchmark::DoNotOptimize(RValue_Compare(left, right, Math_Epsilon, false));
    }
}
BENCHMARK(CompareReals);

} // namespace
