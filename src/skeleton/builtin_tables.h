// The functions that this folder offers to game code.
#pragma once

#include "script/builtin_row.h"

BuiltinTable Skeleton_Builtins();        // skeleton_*
BuiltinTable SkeletonDrawing_Builtins(); // draw_skeleton*
