// The functions and variables that this folder offers to game code.
#pragma once

#include "script/builtin_row.h"
#include "script/builtin_variables.h"

BuiltinTable Room_Builtins();
BuiltinTable Camera_Builtins(); // and views
BuiltinTable Layer_Builtins();
BuiltinTable LayerElement_Builtins(); // backgrounds, sprites, single tiles
BuiltinTable Tilemap_Builtins();
BuiltinTable LayerEffect_Builtins(); // fx_*, and the layer functions for them
BuiltinVariableTable Room_Variables();
