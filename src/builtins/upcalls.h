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
int Variable_BuiltIn_Find(const char* name); // -1 when there is none
bool Variable_BuiltIn_IsPlain(int index); // a real of instances, read and written without errors or game code
bool Variable_BuiltIn_Get(WZObjectBase* self, int index, int arrayIndex, RValue& out);
bool Variable_BuiltIn_Set(WZObjectBase* self, int index, int arrayIndex, const RValue& value);
