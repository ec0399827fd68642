// Turns a plain C++ function into a routine that game code can call, so that a table of built-ins can name
// the function itself: {"point_distance", PlainRoutine<PointDistance>, 4}. The types of the parameters choose
// how the arguments are read. Numbers and truth values are answered as reals, texts as strings.
#pragma once

#include <concepts>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <utility>

#include "script/builtin_row.h"
#include "value/arguments.h"

namespace plain_routine_detail {

template<class Type> Type Read(const RValue* args, int index) {
    if constexpr (std::same_as<Type, double>)
        return Arg_GetReal(args, index);
    else if constexpr (std::same_as<Type, float>)
        return Arg_GetFloat(args, index);
    else if constexpr (std::same_as<Type, int32_t>)
        return Arg_GetInt32(args, index);
    else if constexpr (std::same_as<Type, uint32_t>)
        return Arg_GetUint32(args, index);
    else if constexpr (std::same_as<Type, int64_t>)
        return Arg_GetInt64(args, index);
    else if constexpr (std::same_as<Type, std::string_view>)
        return Arg_GetString(args, index);
    else
        return Type::FromArgument(args, index);
}

inline RValue ToValue(double number) { return RValue::Real(number); }
inline RValue ToValue(std::string_view text) {
    const bool fits = RefString_CanHold(static_cast<int64_t>(text.size()));
    return RValue::String(RefString_Create(text.data(), fits ? static_cast<int>(text.size()) : 0));
}

template<class Answer, class... Parameters, size_t... Index>
void Call(RValue& result, Answer (*function)(Parameters...), [[maybe_unused]] const RValue* args,
          std::index_sequence<Index...>) {
    // The braces make the arguments be read from left to right, so that the first wrong one is reported.
    const std::tuple<std::remove_cvref_t<Parameters>...> values{
        Read<std::remove_cvref_t<Parameters>>(args, Index)...};
    if constexpr (std::is_void_v<Answer>)
        std::apply(function, values);
    else
        result = ToValue(std::apply(function, values));
}

template<class Answer, class... Parameters>
void Call(RValue& result, Answer (*function)(Parameters...), const RValue* args) {
    Call(result, function, args, std::index_sequence_for<Parameters...>());
}

} // namespace plain_routine_detail

template<auto Function> void PlainRoutine(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    plain_routine_detail::Call(result, +Function, args);
}
