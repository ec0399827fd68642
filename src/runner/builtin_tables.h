// The functions that this folder offers to game code.
#pragma once

#include "script/builtin_row.h"

BuiltinTable GameControl_Builtins(); // the game's end and speed, and the collector
BuiltinTable CommandLine_Builtins(); // parameter_*
