#include "value/objects/variable_cells.h"

#include "core/memory_manager.h"

namespace {

constinit CBucket Pool(sizeof(RValue), 1 << 20, false);

// Cells that came back, chained through their payloads. They are not given back to the pool, which would have
// to look for their page each time.
RValue* Returned = nullptr;
int ReturnedCount = 0;

} // namespace

RValue* VarSlotPool_Alloc() {
    if (!Returned) return static_cast<RValue*>(Pool.Alloc());
    RValue* cell = Returned;
    Returned = static_cast<RValue*>(cell->pointer);
    __builtin_prefetch(Returned, 1);
    --ReturnedCount;
    return cell;
}

void VarSlotPool_Return(RValue* cell) { VarSlotPool_ReturnChain(cell, cell, 1); }

void VarSlotPool_ReturnChain(RValue* first, RValue* last, int count) {
#ifdef ZORVANE_BLOCK_POOLS
    last->pointer = Returned;
    Returned = first;
    ReturnedCount += count;
#else
    last->pointer = nullptr;
    while (first) {
        auto* next = static_cast<RValue*>(first->pointer);
        MemoryManager_Free(first);
        first = next;
    }
#endif
}

int64_t VarSlotPool_FreeBytes() {
    return (int64_t(Pool.FreeCount()) + ReturnedCount) * static_cast<int64_t>(sizeof(RValue));
}
