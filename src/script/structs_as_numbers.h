// For built-in functions that take nothing but numbers and look up what some of them name. A struct's number
// comes from its valueOf, which is game code and could delete that, so all structs are asked beforehand. The
// table of built-ins says so: {"draw_sprite", StructsAsNumbers<draw_sprite>, 4}.
#pragma once

#include <span>

#include "script/builtin_row.h"
#include "value/objects/properties.h"

template<auto Routine>
void StructsAsNumbers(RValue& result, CInstance* self, CInstance* other, int argc, RValue* args) {
    for (RValue& value : std::span(args, size_t(argc))) {
        if (RValue_GetKind(value) != VALUE_OBJECT) [[likely]]
            continue;
        RValue number = RValue::Unset(); // which every getter refuses
        JS_ToNumber(number, value);
        value = number;
    }
    Routine(result, self, other, argc, args);
}
