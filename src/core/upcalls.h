// What the core expects of the floors above it.
#pragma once

#include <cstdint>

// --- runner ---

// Handles the window's waiting messages. Does nothing on other threads than the main thread.
void Runner_ProcessMessages();

// --- value ---

// Bytes in variable cells that nobody uses.
int64_t VarSlotPool_FreeBytes();
