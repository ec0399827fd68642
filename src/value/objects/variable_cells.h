// The cells in which script objects keep their variables. They come in blocks that never move, so compiled
// game code may hold on to a cell. Blocks are taken and given back by the main thread; the collector thread
// hands back whole chains of them through its GCFreeList.
#pragma once

#include <cstdint>
#include <utility>

#include "core/memory_manager.h"
#include "value/rvalue.h"

constexpr int CELLS_IN_BLOCK = 4; // one line of the processor's cache

namespace cells_detail {
// Blocks that came back, chained through the payloads of their first cells. They are not given back to the
// pool that they came from, which would have to look for their page each time.
inline RValue* Returned = nullptr;
inline int ReturnedCount = 0;
RValue* NewBlock();
} // namespace cells_detail

// A block with undefined contents: the caller fills each cell before anybody can read it.
inline RValue* VarSlotPool_Alloc() {
    using namespace cells_detail;
    RValue* block = Returned;
    if (!block) return NewBlock();
    Returned = static_cast<RValue*>(block->pointer);
    __builtin_prefetch(Returned, 1);
    --ReturnedCount;
    return block;
}

// Blocks that are chained in that way. Their cells must not hold references any more.
inline void VarSlotPool_ReturnChain(RValue* first, RValue* last, [[maybe_unused]] int count) {
#ifdef ZORVANE_BLOCK_POOLS
    last->pointer = std::exchange(cells_detail::Returned, first);
    cells_detail::ReturnedCount += count;
#else
    last->pointer = nullptr;
    while (first)
        MemoryManager_Free(std::exchange(first, static_cast<RValue*>(first->pointer)));
#endif
}
inline void VarSlotPool_Return(RValue* block) { VarSlotPool_ReturnChain(block, block, 1); }

// Bytes in blocks that nobody uses.
int64_t VarSlotPool_FreeBytes();
