// The functions that this folder offers to game code.
#pragma once

#include "script/builtin_row.h"

BuiltinTable Asset_Builtins();       // by name and by tag
BuiltinTable GameControl_Builtins(); // the game's end and speed, and the collector
BuiltinTable CommandLine_Builtins(); // parameter_*
