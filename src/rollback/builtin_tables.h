// The functions and variables that this folder offers to game code.
#pragma once

#include "script/builtin_row.h"
#include "script/builtin_variables.h"

BuiltinTable Rollback_Builtins();
BuiltinVariableTable Rollback_Variables();
