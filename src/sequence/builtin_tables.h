// The functions that this folder offers to game code.
#pragma once

#include "script/builtin_row.h"

BuiltinTable Sequence_Builtins();
BuiltinTable AnimCurve_Builtins();
BuiltinTable LayerSequence_Builtins();
