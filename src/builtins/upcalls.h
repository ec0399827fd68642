// What the language's own library expects of the floors above it.
#pragma once

#include <cstdint>
#include <vector>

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
