// The functions and variables that this folder offers to game code.
#pragma once

#include "object/variables/builtin_variables.h"
#include "script/builtin_row.h"

BuiltinTable Room_Builtins();
BuiltinTable Camera_Builtins(); // and views
BuiltinVariableTable Room_Variables();
