// Effects: structs that filter the picture of a room's layers. Rooms say when, see
// room/effects/layer_effects.h.
#pragma once

#include "value/rvalue.h"

// The struct behind an effect, which has its methods and parameters; null for any other value.
WZObjectBase* FX_GetHostOfStruct(const RValue& effect);
// Does nothing when the struct has no such method.
void FX_CallStructMethod(WZObjectBase* host, const char* method, int argc, RValue* args);
