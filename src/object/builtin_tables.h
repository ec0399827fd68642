// The functions that this folder offers to game code.
#pragma once

#include "script/builtin_row.h"

BuiltinTable Instance_Builtins();
BuiltinTable Object_Builtins();
BuiltinTable Event_Builtins(); // and alarms
BuiltinTable Timeline_Builtins();
BuiltinTable TimeSource_Builtins();
