// The built-in variables of all folders, behind the names in their one fixed order.
#pragma once

#include <vector>

#include "script/builtin_variables.h"

std::vector<BuiltinVariableTable> Variable_Tables();
// Once, before a game is loaded: code that is loaded asks for their ids.
void Variable_RegisterBuiltIns();
