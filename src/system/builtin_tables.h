// The functions that this folder offers to game code.
#pragma once

#include <string_view>

#include "script/builtin_row.h"

BuiltinTable Dialog_Builtins();
BuiltinTable Extension_Builtins();
BuiltinTable Window_Builtins();
BuiltinTable Display_Builtins();
BuiltinTable Machine_Builtins();
BuiltinTable Url_Builtins();
BuiltinTable Digest_Builtins();
BuiltinTable Service_Builtins();
BuiltinTable Video_Builtins();

// What stands behind a function of consoles, phones and their shops; null for a name of no such family.
BuiltinRoutine OtherPlatform_FindRoutine(std::string_view name);
