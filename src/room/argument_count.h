// The functions on cameras and layers count their arguments themselves, and name themselves when they
// complain.
#pragma once

#include "script/errors.h"

// False after a runtime error that reads "function() - complaint".
inline bool HasArguments(int argc, int wanted, const char* complaint = "wrong number of arguments") {
    if (argc == wanted) return true;
    Error_Raise("%s() - %s", Function_CurrentName(), complaint);
    return false;
}
