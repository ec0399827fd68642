// For built-in functions whose arguments are plain numbers and switches: the parameters of a routine say how
// each argument is read, and what it answers becomes a real.
#pragma once

#include <tuple>
#include <type_traits>
#include <utility>

#include "script/builtin_row.h"
#include "value/arguments.h"

template<class Kind> Kind Arg_Get(const RValue* args, int index) {
    if constexpr (std::is_same_v<Kind, bool>)
        return Arg_GetBool(args, index);
    else if constexpr (std::is_same_v<Kind, float>)
        return Arg_GetFloat(args, index);
    else if constexpr (std::is_same_v<Kind, uint32_t>)
        return Arg_GetUint32(args, index);
    else
        return static_cast<Kind>(Arg_GetInt32(args, index));
}

// From the argument `first` on, in their order, so that the first wrong one is reported.
template<class... Kinds> std::tuple<Kinds...> Args_Get(const RValue* args, int first) {
    return [&]<size_t... Index>(std::index_sequence<Index...>) {
        return std::tuple<Kinds...>{Arg_Get<Kinds>(args, first + int(Index))...};
    }
    (std::index_sequence_for<Kinds...>());
}

// A routine without an answer leaves the result alone.
template<class Routine, class Values>
void Builtin_Apply(RValue& result, Routine routine, const Values& values) {
    if constexpr (std::is_void_v<decltype(std::apply(routine, values))>)
        std::apply(routine, values);
    else
        result = RValue::Real(std::apply(routine, values));
}

template<class Answer, class... Kinds>
void Builtin_Call(RValue& result, Answer (*routine)(Kinds...), const RValue* args) {
    Builtin_Apply(result, routine, Args_Get<Kinds...>(args, 0));
}

// The row of a routine whose parameters are the arguments.
template<auto Routine> void Builtin_Plain(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    Builtin_Call(result, Routine, args);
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
