// Quick forms of the built-in functions that games call in their innermost loops. Most of what such a call
// costs is not the function's work but the preparation for what it hardly ever does: raise an error, run game
// code, or keep a text in the scratch area. A quick form looks at the arguments first, and runs the
// function's own routine only when none of that can happen. Otherwise the call is made in the usual way.
#pragma once

#include <span>
#include <string_view>

#include "script/builtin_row.h"
#include "value/rvalue.h"

constexpr int MOST_QUICK_ARGUMENTS = 4;

// The arguments are only lent. Answers a value of its own, or an unset one when it has done nothing.
using QuickRoutine = RValue (*)(const RValue& first, const RValue& second, const RValue& third,
                                const RValue& fourth);

struct QuickForm {
    BuiltinRoutine routine; // and not a name, behind which another one may be put
    int argumentCount;
    QuickRoutine quick;
};
using QuickFormTable = std::span<const QuickForm>;

// Whether the routine can be trusted with these arguments.
using QuickCondition = bool (*)(const RValue* args);

inline bool Quick_Always(const RValue*) { return true; }
// The first arguments are of these kinds.
template<ValueKind... Kinds> bool Quick_KindsAre(const RValue* args) {
    return ((args++->kind == Kinds) && ...);
}
template<int Count> bool Quick_AreReals(const RValue* args) {
    uint32_t kinds = VALUE_REAL;
    for (int index = 0; index < Count; ++index)
        kinds |= args[index].kind;
    return kinds == VALUE_REAL;
}

namespace quick_form_detail {

// Flattened, so that the compiler drops every way through the routine that the condition rules out.
template<BuiltinRoutine Routine, int Count, QuickCondition Allows>
[[gnu::flatten]] RValue Run(const RValue& first, const RValue& second, const RValue& third,
                            const RValue& fourth) {
    const RValue* given[] = {&first, &second, &third, &fourth};
    RValue args[Count];
    for (int index = 0; index < Count; ++index) { // field by field, as they have just been written
        args[index].int64 = given[index]->int64;
        args[index].flags = given[index]->flags;
        args[index].kind = given[index]->kind;
    }
    if (!Allows(args)) return RValue::Unset();
    RValue result = RValue::Undefined();
    Routine(result, nullptr, nullptr, Count, args);
    return result;
}

template<size_t Size> struct Name {
    constexpr Name(const char (&name)[Size]) {
        for (size_t index = 0; index < Size; ++index)
            text[index] = name[index];
    }
    char text[Size];
};

consteval BuiltinRoutine RoutineOf(BuiltinTable table, std::string_view name) {
    size_t index = 0;
    while (table[index].name != name) // a name that is not there does not compile
        ++index;
    return table[index].routine;
}

} // namespace quick_form_detail

// For a routine that looks neither at its caller nor at more than `Count` arguments.
template<BuiltinRoutine Routine, int Count, QuickCondition Allows>
constexpr QuickForm QUICK_ROUTINE = {Routine, Count, quick_form_detail::Run<Routine, Count, Allows>};
// The same for a function of a table.
template<const auto& Table, quick_form_detail::Name Name, int Count,
         QuickCondition Allows = Quick_AreReals<Count>>
constexpr QuickForm QUICK = QUICK_ROUTINE<quick_form_detail::RoutineOf(Table, Name.text), Count, Allows>;
