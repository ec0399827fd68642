// Calls built-in functions as game code does: CallBuiltin(Matrix_Builtins(), "matrix_get", {Real(0)}). A
// runtime error leaves as WZZVLException; ErrorOf gives its message.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <string_view>
#include <vector>

#include "script/builtin_row.h"
#include "support/runtime_error.h"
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

// Called by `self`, which is its own other. The arguments stay with the test.
inline ScopedValue CallBuiltinFor(CInstance* self, BuiltinTable table, std::string_view name,
                                  std::vector<RValue> arguments) {
    ScopedValue result;
    const int count = int(arguments.size());
    arguments.resize(16, RValue::Undefined());
    for (const BuiltinRow& row : table)
        if (name == row.name) {
            row.routine(result, self, self, count, arguments.data());
            return result;
        }
    ADD_FAILURE() << "no function " << name;
    return result;
}
template<typename... Arguments>
ScopedValue CallBuiltin(BuiltinTable table, std::string_view name, const Arguments&... given) {
    return CallBuiltinFor(nullptr, table, name, {given...});
}

template<typename... Arguments>
std::string ErrorOf(BuiltinTable table, std::string_view name, const Arguments&... given) {
    return ErrorOf([&] { CallBuiltin(table, name, given...); });
}
