// Small blocks from the engine's pools, with the C library's malloc beside them in the same run.
#include <cstdlib>
#include <random>
#include <vector>

#include <benchmark/benchmark.h>

#include "core/memory_manager.h"

namespace {

struct Malloc {
    static void* Take(size_t size) { return std::malloc(size); }
    static void GiveBack(void* block) { std::free(block); }
};
struct Pools {
    Pools() { MemoryManager_Init(); }
    static void* Take(size_t size) { return MemoryManager_Alloc(size, false); }
    static void GiveBack(void* block) { MemoryManager_Free(block); }
};

// What a call of a script does: a few blocks that are gone at once.
template<class Allocator> void TakeAndGiveBack(benchmark::State& state) {
    Allocator allocator;
    for (auto _ : state) {
        void* block = allocator.Take(48);
        benchmark::DoNotOptimize(block);
        allocator.GiveBack(block);
    }
}

// What a frame does: a thousand blocks of all sizes, which are dropped together.
template<class Allocator> void FrameOfBlocks(benchmark::State& state) {
    Allocator allocator;
    std::vector<char*> blocks(1000);
    for (auto _ : state) {
        for (int i = 0; i < 1000; ++i) {
            blocks[i] = static_cast<char*>(allocator.Take(16 + i * 37 % 200));
            *blocks[i] = 1;
        }
        for (char* block : blocks)
            allocator.GiveBack(block);
    }
    state.SetItemsProcessed(state.iterations() * 1000);
}

// What a long game does: blocks of all ages among each other, all over the memory.
template<class Allocator> void ReplaceAnyOf20000(benchmark::State& state) {
    Allocator allocator;
    std::mt19937 random(1);
    std::vector<uint32_t> choices(65536);
    for (uint32_t& choice : choices)
        choice = random();
    std::vector<char*> blocks(20000);
    for (char*& block : blocks)
        block = static_cast<char*>(allocator.Take(16 + random() % 200));
    size_t step = 0;
    for (auto _ : state) {
        const uint32_t choice = choices[step++ % choices.size()];
        char*& block = blocks[choice % blocks.size()];
        allocator.GiveBack(block);
        block = static_cast<char*>(allocator.Take(16 + (choice >> 16) % 200));
        *block = 1;
    }
    for (char* block : blocks)
        allocator.GiveBack(block);
}

BENCHMARK(TakeAndGiveBack<Malloc>);
BENCHMARK(TakeAndGiveBack<Pools>);
BENCHMARK(FrameOfBlocks<Malloc>);
BENCHMARK(FrameOfBlocks<Pools>);
BENCHMARK(ReplaceAnyOf20000<Malloc>);
BENCHMARK(ReplaceAnyOf20000<Pools>);

} // namespace
