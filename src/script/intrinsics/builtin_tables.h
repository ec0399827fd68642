// The functions that this folder offers to game code.
#pragma once

#include "script/builtin_row.h"

BuiltinTable Intrinsic_Builtins(); // what the compiler calls for struct literals, new, try, throw ...
BuiltinTable Script_Builtins();
BuiltinTable Callstack_Builtins();

// exception_unhandled_handler, which stands in errors.cpp beside the handler.
void Exception_SetUnhandledHandler(RValue& result, CInstance* self, CInstance* other, int argc, RValue* args);
