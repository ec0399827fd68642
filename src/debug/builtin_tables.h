// The functions that this folder offers to game code.
#pragma once

#include "script/builtin_row.h"

BuiltinTable Debug_Builtins();
