// What collisions expect of the floors above.
#pragma once

#include <cstdint>

// --- runner: the header of the data file

extern uint64_t g_HeaderFeatureMask;
