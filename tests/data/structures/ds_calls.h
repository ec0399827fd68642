// Calls the functions of data structures as game code does: Call("ds_list_add", list, 1, "two").
#pragma once

#include <gmock/gmock.h>
#include <string>
#include <vector>

#include "data/builtin_tables.h"
#include "data/structures/ds_tables.h"
#include "support/call_builtin.h"

inline ScopedValue Value(const char* text) { return ScopedValue(text); }
inline ScopedValue Value(const RValue& value) { return ScopedValue::CopyOf(value); }
inline ScopedValue Value(double number) { return Real(number); }

inline BuiltinTable TableOf(std::string_view name) {
    return name.starts_with("ds_list")  ? DsList_Builtins()
           : name.starts_with("ds_map") ? DsMap_Builtins()
           : name.starts_with("buffer") ? Buffer_Builtins()
                                        : DsTable_Builtins();
}

template<class... Arguments> ScopedValue Call(std::string_view name, const Arguments&... arguments) {
    return CallBuiltin(TableOf(name), name, Value(arguments)...);
}
template<class... Arguments> double Number(std::string_view name, const Arguments&... arguments) {
    ScopedValue result = Call(name, arguments...);
    EXPECT_TRUE(result.kind == VALUE_REAL || result.kind == VALUE_BOOL) << RValue_KindName(result);
    return result.real;
}
template<class... Arguments> std::string ErrorOfCall(std::string_view name, const Arguments&... arguments) {
    return ErrorOf(TableOf(name), name, Value(arguments)...);
}

// What a value looks like: 5, "text", or the name of its kind.
inline std::string Shown(const RValue& value) {
    switch (value.kind) {
    case VALUE_REAL:
        return std::to_string(value.real).substr(0, std::to_string(value.real).find('.'));
    case VALUE_STRING:
        return '"' + std::string(RValue_GetText(value)) + '"';
    default:
        return RValue_KindName(value);
    }
}

inline std::string Shown(const ScopedValue& value) { return Shown(static_cast<const RValue&>(value)); }

// The values of a list, as game code sees them.
inline std::string Values(int list) {
    std::string all;
    for (int i = 0; i < Number("ds_list_size", list); ++i)
        all += (i ? " " : "") + Shown(Call("ds_list_find_value", list, i));
    return all;
}

inline bool Exists(int index, DsKind kind) { return Number("ds_exists", index, kind) == 1; }

// Every test begins and ends without any data structures.
class DataStructures : public testing::Test {
  protected:
    ~DataStructures() override {
        DS_FreeAll();
        DS_SetPrecision(1e-8);
    }
};
