// What game code would be told: the message of the runtime error that a call raises.
#pragma once

#include <string>

#include "script/errors.h"

template<class Call> std::string ErrorOf(Call call) {
    try {
        call();
    } catch (const WZZVLException& error) {
        return error.what();
    }
    return "no error";
}
