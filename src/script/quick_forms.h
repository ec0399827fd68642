// Quick forms of the built-in functions that games call in their innermost loops. Most of what such a call
// costs is not the function's work but the preparation for what it hardly ever does: raise an error, run game
// code, or keep a text in the scratch area. A quick form looks at the arguments first, and runs the
// function's own routine only when none of that can happen. Otherwise the call is made in the usual way.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <utility>

#include "script/builtin_row.h"
#include "value/rvalue.h"

constexpr int MOST_QUICK_ARGUMENTS = 4;
// A form may have more if all are numbers. They are then given in one row, which begins with the first.
constexpr int MOST_QUICK_NUMBERS = 10;

// The arguments are only lent. Answers a value of its own, or an unset one when it has done nothing.
using QuickRoutine = RValue (*)(const RValue& first, const RValue& second, const RValue& third,
                                const RValue& fourth);

// Functions whose commonest cases take less than the call of a quick form does. The interpreter's loop has
// these in it, as steps of their own (vm/interpreter.cpp, vm/steps/quick_containers.h): whoever changes such
// a function changes its step too.
// clang-format off
#define QUICK_STEPS(X)                                                        \
    X(ARRAY_LENGTH) X(LIST_SIZE)                                              \
    X(LIST_GET) X(LIST_SET) X(GRID_GET) X(GRID_SET) X(ARRAY_GET) X(ARRAY_SET) \
    X(MAP_GET) X(MAP_SET) X(MAP_HAS) X(STRUCT_GET) X(STRUCT_SET) X(IS_UNDEFINED)
// clang-format on

enum class QuickStep : uint8_t {
    NONE,
#define QUICK_STEP_NAME(name) name,
    QUICK_STEPS(QUICK_STEP_NAME)
#undef QUICK_STEP_NAME
};

struct QuickForm {
    BuiltinRoutine routine; // and not a name, behind which another one may be put
    // A letter for each argument that the form takes:
    //     n  a number of any kind, or a bool, for a routine that reads it as a number
    //     r  a real, for one that looks at the kind too
    //     t  a text
    //     v  any value
    std::string_view parameters;
    QuickRoutine quick;
    QuickStep step = QuickStep::NONE;

    bool MayHoldReference(size_t index) const { return parameters[index] != 'n' && parameters[index] != 'r'; }
};
using QuickFormTable = std::span<const QuickForm>;

// What else must hold of the arguments, where all numbers are reals by now.
using QuickCondition = bool (*)(const RValue* args);
inline bool Quick_Always(const RValue*) { return true; }

// For quick forms that are written by hand. False for what is no number, or too large to be the same as a
// real.
inline bool Quick_GetNumber(const RValue& given, double& number) {
    if (given.kind == VALUE_REAL) [[likely]] {
        number = given.real;
        return true;
    }
    const int64_t whole = given.kind == VALUE_INT32 ? given.int32 : given.int64;
    number = given.kind == VALUE_BOOL ? given.real : static_cast<double>(whole);
    return given.kind == VALUE_BOOL || given.kind == VALUE_INT32 ||
           (given.kind == VALUE_INT64 && whole == static_cast<int32_t>(whole));
}

namespace quick_form_detail {

template<size_t Size> struct Word {
    constexpr Word(const char (&word)[Size]) {
        for (size_t index = 0; index < Size; ++index)
            text[index] = word[index];
    }
    static constexpr size_t LENGTH = Size - 1;
    char text[Size];
};

// The kind is written as a constant wherever it is known, for the compiler to see.
template<char Letter> bool Accept(const RValue& given, RValue& argument) {
    if constexpr (Letter == 'n') {
        double number;
        const bool isNumber = Quick_GetNumber(given, number);
        argument = RValue::Real(number);
        return isNumber;
    } else if constexpr (Letter == 'r') {
        argument = {{.real = given.real}, given.flags, VALUE_REAL};
        return given.kind == VALUE_REAL;
    } else if constexpr (Letter == 't') {
        argument = {{.string = given.string}, given.flags, VALUE_STRING};
        return given.kind == VALUE_STRING && given.string;
    } else {
        static_assert(Letter == 'v');
        argument = {{.int64 = given.int64}, given.flags, given.kind}; // by fields, as they were just written
        return true;
    }
}

// Flattened, so that the compiler drops every way through the routine that the conditions rule out.
template<BuiltinRoutine Routine, Word Parameters, QuickCondition Allows>
[[gnu::flatten]] RValue Run(const RValue& first, const RValue& second, const RValue& third,
                            const RValue& fourth) {
    constexpr size_t COUNT = Parameters.LENGTH;
    constexpr bool IS_ROW = COUNT > MOST_QUICK_ARGUMENTS;
    static_assert(!IS_ROW ||
                  (COUNT <= MOST_QUICK_NUMBERS &&
                   std::string_view(Parameters.text).find_first_not_of('n') == std::string_view::npos));
    const RValue* given[] = {&first, &second, &third, &fourth};
    RValue args[COUNT];
    const auto acceptAll = [&]<size_t... Index>(std::index_sequence<Index...>) {
        return (Accept<Parameters.text[Index]>(IS_ROW ? (&first)[Index] : *given[Index % std::size(given)],
                                               args[Index]) &&
                ...);
    };
    if (!acceptAll(std::make_index_sequence<COUNT>()) || !Allows(args)) [[unlikely]]
        return RValue::Unset();
    RValue result = RValue::Undefined();
    Routine(result, nullptr, nullptr, COUNT, args);
    return result;
}

consteval BuiltinRoutine RoutineOf(BuiltinTable table, std::string_view name) {
    size_t index = 0;
    while (table[index].name != name) // a name that is not there does not compile
        ++index;
    return table[index].routine;
}

} // namespace quick_form_detail

// For a routine that looks neither at its caller nor at more arguments than these.
template<BuiltinRoutine Routine, quick_form_detail::Word Parameters, QuickCondition Allows = Quick_Always,
         QuickStep Step = QuickStep::NONE>
constexpr QuickForm QUICK_ROUTINE = {Routine, Parameters.text,
                                     quick_form_detail::Run<Routine, Parameters, Allows>, Step};
// The same for a function of a table.
template<const auto& Table, quick_form_detail::Word Name, quick_form_detail::Word Parameters,
         QuickCondition Allows = Quick_Always, QuickStep Step = QuickStep::NONE>
constexpr QuickForm QUICK =
    QUICK_ROUTINE<quick_form_detail::RoutineOf(Table, Name.text), Parameters, Allows, Step>;
