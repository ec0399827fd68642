// What text expects of the floors above it.
#pragma once

#include <cstdint>

// --- debug

// What happens in between shows in the debug overlay under this name, in a colour word.
void DebugOverlay_BeginSection(uint32_t colour, const char* name);
void DebugOverlay_EndSection();

// The two for a scope.
class OverlaySection {
  public:
    OverlaySection(uint32_t colour, const char* name) { DebugOverlay_BeginSection(colour, name); }
    ~OverlaySection() { DebugOverlay_EndSection(); }
    OverlaySection(const OverlaySection&) = delete;
    OverlaySection& operator=(const OverlaySection&) = delete;
};
