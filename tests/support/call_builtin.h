// Calls built-in functions as game code does: CallBuiltin(Matrix_Builtins(), "matrix_get", {Real(0)}). A
// runtime error leaves as WZZVLException; ErrorOf gives its message.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <string_view>
#include <vector>

#include "script/builtin_row.h"
#include "script/errors.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"

inline ScopedValue Real(double number) { return ScopedValue::Owning(RValue::Real(number)); }

inline ScopedValue ArrayOf(const std::vector<double>& reals) {
    ScopedValue array;
    Array_CreateFromReals(array, int(reals.size()), reals.data());
    return array;
}

inline std::vector<double> RealsOf(const RValue& array) {
    std::vector<double> reals;
    if (RValue_GetKind(array) == VALUE_ARRAY && array.array)
        for (int i = 0; i < array.array->length; ++i)
            reals.push_back(array.array->items[i].real);
    return reals;
}

template<typename... Arguments>
ScopedValue CallBuiltin(BuiltinTable table, std::string_view name, const Arguments&... given) {
    ScopedValue result;
    RValue args[16];
    std::fill(std::begin(args), std::end(args), RValue::Undefined());
    int count = 0;
    ((args[count++] = given), ...);
    for (const BuiltinRow& row : table)
        if (name == row.name) {
            row.routine(result, nullptr, nullptr, count, args);
            return result;
        }
    ADD_FAILURE() << "no function " << name;
    return result;
}

template<typename... Arguments>
std::string ErrorOf(BuiltinTable table, std::string_view name, const Arguments&... given) {
    try {
        CallBuiltin(table, name, given...);
    } catch (const WZZVLException& error) {
        return error.what();
    }
    return "no error";
}
