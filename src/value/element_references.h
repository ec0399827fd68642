// Pointer values that stand for the place of another value. Game code can make a pointer of any number and
// keep one for ever, so a pointer is followed only when the engine can vouch for it.
#pragma once

#include "value/rvalue.h"

// For the engine and compiled game code, who use it up before the place can go away.
RValue Reference_To(RValue& place);
// For game code to keep. It leads to the array's element for as long as there is one at that index.
RValue Reference_ToElement(RefDynamicArrayOfRValue& array, int index);
// Null for anything but a reference whose place exists.
const RValue* Reference_Follow(const RValue& reference);

// Collector: after a sweep, and before the dead are freed.
void Reference_ForgetDead(bool (*isAlive)(const WZObjectBase*));

// For whoever writes into an array by the place where it stands: makes it one that the current owner may
// write, a copy if others hold it too. The container is what the place belongs to.
void Array_BecomeWritable(RValue& place, WZObjectBase* container);
