// The functions and variables that this folder offers to game code.
#pragma once

#include "script/builtin_row.h"
#include "script/builtin_variables.h"

BuiltinTable Keyboard_Builtins();
BuiltinTable Mouse_Builtins();
BuiltinTable Gamepad_Builtins();
BuiltinTable Gesture_Builtins();
BuiltinTable VirtualKey_Builtins();
BuiltinTable InputPlayback_Builtins();
BuiltinVariableTable Input_Variables();

// On-screen keyboards and the like, which a desktop lacks. Games call their functions everywhere.
inline void Input_ForOtherMachines(RValue&, CInstance*, CInstance*, int, RValue*) {}
