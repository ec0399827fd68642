// What the core expects of the floors above it.
#pragma once

#include <cstdint>

// --- value ---

// Bytes in variable cells that nobody uses.
int64_t VarSlotPool_FreeBytes();
