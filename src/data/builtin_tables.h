// The functions that this folder offers to game code.
#pragma once

#include "script/builtin_row.h"

BuiltinTable DsTable_Builtins(); // for all kinds of data structures
BuiltinTable DsList_Builtins();
BuiltinTable DsMap_Builtins();
BuiltinTable Buffer_Builtins();
