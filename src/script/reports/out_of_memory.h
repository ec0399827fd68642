// What happens when memory has run out. One request that is too large is a runtime error, which the game can
// catch. When there is no room even for that error, the process ends with a line in the log.
#pragma once

// For allocations that do not tell how much they asked for.
constexpr char ALLOCATION_FAILED[] = "Memory allocation failed\n";

// Returns only while errors are suppressed.
void Error_RaiseOutOfMemory(const char* message = ALLOCATION_FAILED);
[[noreturn]] void Error_EndOutOfMemory(const char* message = ALLOCATION_FAILED);
