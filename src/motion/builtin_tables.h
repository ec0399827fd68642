// The functions that this folder offers to game code.
#pragma once

#include "script/builtin_row.h"

BuiltinTable Path_Builtins();
BuiltinTable Motion_Builtins();
BuiltinTable Planning_Builtins();
