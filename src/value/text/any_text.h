// A parameter of a built-in function that takes any value, as string() shows it. A plain text parameter would
// refuse arrays and undefined.
#pragma once

#include <string>

#include "value/text/text_form.h"

struct AnyText : std::string {
    static AnyText FromArgument(const RValue* args, int index) {
        AnyText text;
        RValue_AppendAsText(text, args[index]);
        return text;
    }
};
