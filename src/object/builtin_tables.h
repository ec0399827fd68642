// The functions and variables that this folder offers to game code.
#pragma once

#include "script/builtin_row.h"
#include "script/builtin_variables.h"

BuiltinTable Instance_Builtins();
BuiltinTable Object_Builtins();
BuiltinTable Event_Builtins(); // and alarms
BuiltinTable Timeline_Builtins();
BuiltinTable TimeSource_Builtins();
BuiltinVariableTable Instance_Variables();
BuiltinVariableTable GameState_Variables(); // and what else belongs to the game as a whole
