// Where script objects keep their variables: a map from variable id to a cell, an RValue of its own. Cells
// never move while the map grows, so compiled game code may hold on to them. They are taken and given back by
// the main thread; the collector thread hands back whole chains of them through its GCFreeList.
#pragma once

#include <cstdint>

#include "core/containers/robin_hood_map.h"
#include "value/rvalue.h"

using VariableMap = CRobinHoodMap<int32_t, RValue*>;

constexpr int SMALL_VARIABLE_MAP = 8; // what a map begins with, and the largest that an emptied object keeps

// A cell with undefined contents: the caller fills it before anybody can read it.
RValue* VarSlotPool_Alloc();
// The cell must not hold a reference any more.
void VarSlotPool_Return(RValue* cell);
// Cells that are chained through their payloads.
void VarSlotPool_ReturnChain(RValue* first, RValue* last, int count);
// Bytes in cells that nobody uses.
int64_t VarSlotPool_FreeBytes();
