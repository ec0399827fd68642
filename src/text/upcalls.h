// What text expects of the floors above it.
#pragma once

#include <cstdint>

// --- debug

// What is drawn in between shows in the debug overlay under this name, in a colour word.
void DebugOverlay_BeginSection(uint32_t colour, const char* name);
void DebugOverlay_EndSection();
