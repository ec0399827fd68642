// What the network folder expects of the floors above it.
#pragma once

// --- runner

// Runs an asynchronous event, 60 to 75, for every instance that has it. Does nothing for other numbers.
void Run_DispatchAsyncEvent(int kind);
