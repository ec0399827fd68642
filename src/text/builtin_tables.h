// The functions that this folder offers to game code.
#pragma once

#include "script/builtin_row.h"

BuiltinTable Font_Builtins(); // font_*
BuiltinTable Text_Builtins(); // draw_text*, string_width*, string_height*, and the font and alignment
