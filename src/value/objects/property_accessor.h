// Property accessors: script objects that stand in a variable or element and run native routines when it is
// read or written. Engine structs that game code can see (sequences, curves, nine-slices ...) are made of
// them.
#pragma once

#include "value/rvalue.h"

class CInstance;

// `args` points to pointers to the values. Getters and setters are given the array index behind the last
// argument they count, as a VALUE_INT64: WHOLE_VALUE when the property was not indexed.
using CompiledRoutine = void (*)(CInstance* self, CInstance* other, RValue& result, int argc, RValue** args);

// Without a target, the routines are called for the object that is being read or written. Without a setter
// the property is read-only.
WZObjectBase* Property_Create(WZObjectBase* target, CompiledRoutine getter, CompiledRoutine setter);

// False when the property could not be read or written, which was reported.
bool Property_Get(WZObjectBase* accessor, WZObjectBase* self, int index, RValue& result);
bool Property_Set(WZObjectBase* accessor, WZObjectBase* self, int index, const RValue& value);
