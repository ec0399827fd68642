// The functions and variables that this folder offers to game code.
#pragma once

#include "object/variables/builtin_variables.h"
#include "script/builtin_row.h"

BuiltinTable Rollback_Builtins();
BuiltinVariableTable Rollback_Variables();
