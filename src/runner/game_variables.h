// The built-in variables that tell about the game's data file, the program that runs it, and how fast it
// does.
#pragma once

#include "script/builtin_variables.h"

BuiltinVariableTable Game_Variables();

// Where the game's data file lies, once that is known. The first call counts.
void Variable_InitWorkingDirectory(const char* gameFile);
