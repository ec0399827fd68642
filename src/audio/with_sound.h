// The row of a function about sound, see PlainRoutine.
#pragma once

#include "audio/audio.h"
#include "script/builtin_parameters.h"

// When sound is switched off, not even the arguments are read, and the result stays as it was.
template<auto Function>
void WithSound(RValue& result, CInstance* self, CInstance* other, int argc, RValue* args) {
    if (!AudioSwitchedOff) PlainRoutine<Function>(result, self, other, argc, args);
}
