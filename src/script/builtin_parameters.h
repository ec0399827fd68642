// Turns a plain C++ function into a routine that game code can call, so that a table of built-ins can name
// the function itself: {"point_distance", PlainRoutine<PointDistance>, 4}. The types of the parameters choose
// how the arguments are read. Numbers and truth values are answered as reals, texts as strings.
#pragma once

#include <string_view>
#include <tuple>
#include <type_traits>
#include <utility>

#include "script/builtin_row.h"
#include "value/arguments.h"

template<class Kind> Kind Arg_Get(const RValue* args, int index) {
    if constexpr (std::is_same_v<Kind, bool>)
        return Arg_GetBool(args, index);
    else if constexpr (std::is_same_v<Kind, double>)
        return Arg_GetReal(args, index);
    else if constexpr (std::is_same_v<Kind, float>)
        return Arg_GetFloat(args, index);
    else if constexpr (std::is_same_v<Kind, uint32_t>)
        return Arg_GetUint32(args, index);
    else if constexpr (std::is_same_v<Kind, int64_t>)
        return Arg_GetInt64(args, index);
    else if constexpr (std::is_same_v<Kind, std::string_view>)
        return Arg_GetText(args, index);
    else if constexpr (std::is_class_v<Kind>)
        return Kind::FromArgument(args, index);
    else
        return static_cast<Kind>(Arg_GetInt32(args, index));
}

// Colours are read as signed numbers, whose bits then count.
inline uint32_t Arg_GetColour(const RValue* args, int index) {
    return static_cast<uint32_t>(Arg_GetInt32(args, index));
}

// From the argument `first` on, in their order, so that the first wrong one is reported.
template<class... Kinds> std::tuple<Kinds...> Args_Get(const RValue* args, int first) {
    return [&]<size_t... Index>(std::index_sequence<Index...>) {
        return std::tuple<Kinds...>{Arg_Get<Kinds>(args, first + int(Index))...};
    }
    (std::index_sequence_for<Kinds...>());
}

inline RValue Builtin_ToValue(double number) { return RValue::Real(number); }
inline RValue Builtin_ToValue(std::string_view text) {
    const bool fits = text.size() < INT16_MAX || RefString_CanHold(static_cast<int64_t>(text.size()));
    return RValue::String(RefString_Share(fits ? text : ""));
}
inline RValue Builtin_ToValue(RefString* text) { return RValue::String(text); } // takes it over

// A routine without an answer leaves the result alone.
template<class Routine, class Values>
void Builtin_Apply(RValue& result, Routine routine, const Values& values) {
    if constexpr (std::is_void_v<decltype(std::apply(routine, values))>)
        std::apply(routine, values);
    else
        result = Builtin_ToValue(std::apply(routine, values));
}

template<class Answer, class... Kinds>
void Builtin_Call(RValue& result, Answer (*routine)(Kinds...), const RValue* args) {
    Builtin_Apply(result, routine, Args_Get<std::remove_cvref_t<Kinds>...>(args, 0));
}

// The row of a routine whose parameters are the arguments.
template<auto Routine> void PlainRoutine(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    Builtin_Call(result, +Routine, args);
}

// For functions that have nothing to do on this machine.
template<int Number> void Builtin_Answer(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Real(Number);
}

// For a routine that works on something. `find` answers that, or null, and is asked after the arguments were
// read, which may have run game code.
template<class Answer, class Subject, class... Kinds, class Find>
void Builtin_CallOn(RValue& result, Answer (*routine)(Subject&, Kinds...), const RValue* args, int first,
                    Find find) {
    const std::tuple<Kinds...> values = Args_Get<Kinds...>(args, first);
    if (Subject* subject = find())
        Builtin_Apply(
            result, [&](Kinds... value) { return routine(*subject, value...); }, values);
}
