// Reading a struct as a number runs game code, its valueOf, which may delete the very thing that a built-in
// function has found by another argument. So before the function looks for anything, the structs among its
// numbers are read.
#pragma once

#include "script/builtin_row.h"
#include "value/objects/properties.h"

// For functions whose arguments from `first` on are numbers.
inline void Args_SettleNumbers(int argc, RValue* args, int first = 1) {
    for (int index = first; index < argc; ++index) {
        if (RValue_GetKind(args[index]) != VALUE_OBJECT) [[likely]]
            continue;
        RValue number = RValue::Unset(); // which every getter refuses
        JS_ToNumber(number, args[index]);
        args[index] = number;
    }
}

// The row of a routine that takes nothing but numbers.
template<auto Routine>
void StructsAsNumbers(RValue& result, CInstance* self, CInstance* other, int argc, RValue* args) {
    Args_SettleNumbers(argc, args, 0);
    Routine(result, self, other, argc, args);
}
