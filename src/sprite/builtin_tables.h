// The functions that this folder offers to game code.
#pragma once

#include "script/builtin_row.h"

BuiltinTable Sprite_Builtins();
BuiltinTable SpriteEditing_Builtins(); // adding, copying, deleting and saving
BuiltinTable NineSlice_Builtins();
BuiltinTable SpriteDrawing_Builtins(); // draw_sprite*, draw_self and the switches of sprite drawing
BuiltinTable Background_Builtins();
