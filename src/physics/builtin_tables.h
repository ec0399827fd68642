// The functions and variables that this folder offers to game code.
#pragma once

#include "script/builtin_row.h"
#include "script/builtin_variables.h"

BuiltinTable Physics_Builtins(); // the world, fixtures and bodies
BuiltinTable Joint_Builtins();
BuiltinTable Liquid_Builtins();
BuiltinVariableTable Physics_Variables();
