// The functions that this folder offers to game code.
#pragma once

#include "script/builtin_row.h"

BuiltinTable BufferAsync_Builtins(); // buffer_save_async, buffer_load_async, buffer_async_group_*
BuiltinTable Http_Builtins();
BuiltinTable Network_Builtins();
