#include "value/objects/variable_cells.h"

namespace {

constinit CBucket Pool(CELLS_IN_BLOCK * sizeof(RValue), 1 << 20, false);

} // namespace

RValue* cells_detail::NewBlock() { return static_cast<RValue*>(Pool.Alloc()); }

int64_t VarSlotPool_FreeBytes() {
    return (int64_t{Pool.FreeCount()} + cells_detail::ReturnedCount) * Pool.BlockSize();
}
