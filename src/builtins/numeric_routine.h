// Turns a plain function of numbers into a routine that game code can call, so that a table of built-ins can
// name the function itself: {"point_distance", NumericRoutine<PointDistance>, 4}. The types of the parameters
// choose how the arguments are read; the answer becomes a real.
#pragma once

#include <tuple>
#include <utility>

#include "script/builtin_row.h"
#include "value/arguments.h"

namespace numeric_routine_detail {

template<class Number> Number Read(const RValue* args, int index);
template<> inline double Read<double>(const RValue* args, int index) { return Arg_GetReal(args, index); }
template<> inline float Read<float>(const RValue* args, int index) { return Arg_GetFloat(args, index); }
template<> inline int32_t Read<int32_t>(const RValue* args, int index) { return Arg_GetInt32(args, index); }
template<> inline uint32_t Read<uint32_t>(const RValue* args, int index) {
    return Arg_GetUint32(args, index);
}
template<> inline int64_t Read<int64_t>(const RValue* args, int index) { return Arg_GetInt64(args, index); }

template<class Answer, class... Numbers, size_t... Index>
double Call(Answer (*function)(Numbers...), const RValue* args, std::index_sequence<Index...>) {
    // The braces make the arguments be read from left to right, so that the first wrong one is reported.
    return static_cast<double>(std::apply(function, std::tuple<Numbers...>{Read<Numbers>(args, Index)...}));
}
template<class Answer, class... Numbers> double Call(Answer (*function)(Numbers...), const RValue* args) {
    return Call(function, args, std::index_sequence_for<Numbers...>());
}

} // namespace numeric_routine_detail

template<auto Function> void NumericRoutine(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(numeric_routine_detail::Call(+Function, args));
}
