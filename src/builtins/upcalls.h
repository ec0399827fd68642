// What the language's own library expects of the floors above it.
#pragma once

#include <cstdint>
#include <vector>

#include "core/debug_event_kinds.h"

struct RValue;
class WZObjectBase;

// --- object: instances

// Everything that a target names (self, other, all, global, an object, an instance), without the instances
// that are destroyed, deactivated or about to be destroyed. `out` comes in empty.
void Instance_CollectOfTarget(WZObjectBase* self, WZObjectBase* other, int target,
                              std::vector<WZObjectBase*>& out);

WZObjectBase* Instance_FirstOfTarget(WZObjectBase* self, WZObjectBase* other, int target); // or null
WZObjectBase* Instance_ActiveById(int target); // null for those too, and for every other target
int Instance_Id(WZObjectBase* instance);

// --- debug: the debugger link and the overlay

void Debug_PostEvent(DebugEventKind kind, const char* format, ...) __attribute__((format(printf, 2, 3)));
constexpr uint32_t OVERLAY_FRAME_RATE = 2;
extern uint32_t DebugOverlayFlags; // what the overlay shows

// --- runner

// How many things of one kind exist.
struct ResourceCount {
    const char* label;  // as the log calls them
    const char* member; // how the members for game code begin, or null when there are none
    int live;
    int tableSize;
};
std::vector<ResourceCount> Run_CountResources();
