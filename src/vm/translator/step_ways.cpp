// Some steps have a shorter way through the interpreter's loop than others of their kind, above all those
// that can do the work of the next step along with their own. Only their label changes: a way that meets
// something unusual goes back to that of the kind, and the next step stays for whoever jumps to it.
#include <algorithm>
#include <span>

#include "core/check.h"
#include "vm/frame.h"
#include "vm/translator/translator.h"

namespace {

using enum VMStepKind;

// Most loops end in "while i is less than the length".
bool IsLoopBound(const VMStep& length, const VMStep& jump) {
    return (length.kind == ARRAY_LENGTH || length.kind == LIST_SIZE) && jump.kind == JUMP_LESS &&
           jump.c == length.a && jump.b != length.a && jump.flags & VMSTEP_FREES_C;
}

// i++, i -= 2 and their like. `extra` becomes what they add.
bool MakeCount(VMStep& step) {
    if ((step.kind != ADD_NUMBER_LOCAL && step.kind != SUB_NUMBER_LOCAL) || step.a != step.b) return false;
    const double added = step.kind == ADD_NUMBER_LOCAL ? step.number : -step.number;
    step.extra = Real_ToInt32(added);
    return step.extra == added && step.extra != 0;
}

VMStepKind WayOfCount(const VMStep& count, const VMStep& next) {
    constexpr std::pair<VMStepKind, VMStepKind> BEFORE_JUMPS[] = {
        {JUMP_LESS, COUNT_THEN_LESS},
        {JUMP_LESS_NUMBER, COUNT_THEN_LESS_NUMBER},
        {JUMP_LESS_EQUAL, COUNT_THEN_LESS_EQUAL},
        {JUMP_LESS_EQUAL_NUMBER, COUNT_THEN_LESS_EQUAL_NUMBER},
        {JUMP_GREATER_EQUAL, COUNT_THEN_GREATER_EQUAL},
        {JUMP_GREATER_EQUAL_NUMBER, COUNT_THEN_GREATER_EQUAL_NUMBER},
        {JUMP_GREATER, COUNT_THEN_GREATER},
        {JUMP_GREATER_NUMBER, COUNT_THEN_GREATER_NUMBER},
    };
    for (const auto& [jump, way] : BEFORE_JUMPS)
        if (next.kind == jump && next.b == count.a) return way;
    return COUNT;
}

// Variables that are read only for what the next step does with them.
constexpr struct {
    VMStepKind read, next, onLeft, onRight;
} READINGS[] = {
    {GET_SELF_MEMBER, JUMP_LESS_NUMBER, SELF_MEMBER_LESS},
    {GET_SELF_MEMBER, JUMP_LESS_EQUAL_NUMBER, SELF_MEMBER_LESS_EQUAL},
    {GET_SELF_MEMBER, JUMP_EQUAL_NUMBER, SELF_MEMBER_EQUAL},
    {GET_SELF_MEMBER, JUMP_NOT_EQUAL_NUMBER, SELF_MEMBER_NOT_EQUAL},
    {GET_SELF_MEMBER, JUMP_GREATER_EQUAL_NUMBER, SELF_MEMBER_GREATER_EQUAL},
    {GET_SELF_MEMBER, JUMP_GREATER_NUMBER, SELF_MEMBER_GREATER},
    {GET_SELF_MEMBER, JUMP_TRUTH, SELF_MEMBER_TRUTH},
    {GET_SELF_MEMBER, ADD, SELF_MEMBER_PLUS, PLUS_SELF_MEMBER},
    {GET_SELF_MEMBER, SUB, SELF_MEMBER_MINUS, MINUS_SELF_MEMBER},
    {GET_SELF_MEMBER, MUL, SELF_MEMBER_TIMES, TIMES_SELF_MEMBER},
    {GET_MEMBER, ADD, MEMBER_PLUS, PLUS_MEMBER},
    {GET_MEMBER, SUB, MEMBER_MINUS, MINUS_MEMBER},
    {GET_MEMBER, MUL, MEMBER_TIMES, TIMES_MEMBER},
};
// Those that get the result back.
constexpr struct {
    VMStepKind read, change, write, way;
} CHANGES[] = {
    {GET_SELF_MEMBER, ADD_NUMBER, SET_SELF_MEMBER, ADD_TO_SELF_MEMBER},
    {GET_SELF_MEMBER, SUB_NUMBER, SET_SELF_MEMBER, SUB_FROM_SELF_MEMBER},
    {GET_SELF_MEMBER, MUL_NUMBER, SET_SELF_MEMBER, MUL_SELF_MEMBER},
    {GET_GLOBAL, ADD_NUMBER, SET_GLOBAL, ADD_TO_GLOBAL},
    {GET_GLOBAL, SUB_NUMBER, SET_GLOBAL, SUB_FROM_GLOBAL},
};

VMStepKind WayOfReading(std::span<const VMStep> steps) {
    const VMStep &read = steps[0], &next = steps[1];
    const bool onLeft = next.b == read.a && next.flags & VMSTEP_FREES_B,
               onRight = next.c == read.a && next.flags & VMSTEP_FREES_C;
    if (onLeft == onRight || next.b == next.c) return read.kind; // it is needed again
    // Behind each operator stands the one whose result goes into a variable.
    const auto operation =
        static_cast<VMStepKind>(static_cast<int>(next.kind) - ((next.flags & VMSTEP_TO_LOCAL) != 0));
    for (const auto& [first, second, wayOnLeft, wayOnRight] : READINGS)
        if (read.kind == first && operation == second) return onLeft ? wayOnLeft : wayOnRight;
    if (steps.size() < 3) return read.kind;
    const VMStep& write = steps[2];
    if (write.a != next.a || !(write.flags & VMSTEP_FREES_A) || write.extra != read.extra) return read.kind;
    for (const auto& [first, second, third, way] : CHANGES)
        if (read.kind == first && next.kind == second && write.kind == third) return way;
    return read.kind;
}

// For the first of these steps.
VMStepKind ChooseWay(std::span<VMStep> steps) {
    VMStep& step = steps[0];
    if (steps.size() < 2) return step.kind;
    const VMStep& next = steps[1];
    if (IsLoopBound(step, next)) return step.kind == ARRAY_LENGTH ? ARRAY_BOUND : LIST_BOUND;
    if (MakeCount(step)) {
        if (steps.size() > 2 && IsLoopBound(next, steps[2]) && steps[2].b == step.a)
            return next.kind == ARRAY_LENGTH ? COUNT_THEN_ARRAY_BOUND : COUNT_THEN_LIST_BOUND;
        return WayOfCount(step, next);
    }
    if (step.kind >= GET_MEMBER && step.kind <= GET_GLOBAL) return WayOfReading(steps);
    if (step.kind == MAP_GET && VM_IsText(step.builtin->arguments[1].constant)) return MAP_GET_FIELD;
    if (step.kind == ADD_LOCAL && step.a == step.b) return ADD_IN_PLACE;
    if (step.kind == COUNT_DOWN && next.kind == JUMP_POSITIVE && step.a == step.b && next.b == step.a &&
        next.flags & VMSTEP_WAITS_FOR_TRUE)
        return REPEAT;
    if (step.kind == LOAD && next.kind == RETURN && next.b == step.a) return RETURN_CONSTANT;
    const bool loadsIndex = step.kind == LOAD && step.extra == VALUE_INT32 && next.c == step.a;
    if (loadsIndex && next.kind == GET_ELEMENT && next.b != step.a) return GET_FIXED_ELEMENT;
    return step.kind;
}

// Compilers begin a function by copying its arguments into the locals that bear their names.
int CountParameterCopies(std::span<const VMStep> steps) {
    int count = 0;
    for (const VMStep& step : steps) {
        if (step.kind != COPY_LOCAL || step.a != (-1 - count) * 2 || step.b != (VM_RECORD_SLOTS + count) * 2)
            break;
        ++count;
    }
    return count;
}

// Some flags share a bit. Those of them that mean something for this kind of step.
[[maybe_unused]] uint8_t SharedFlagsOf(VMStepKind kind) {
    constexpr uint8_t OF_NUMBERS = VMSTEP_NUMBER_ON_LEFT | VMSTEP_WIDE_NUMBER;
    if (kind == GENERAL) return UINT8_MAX; // its handler knows
    if (kind >= ADD && kind <= BINARY_NUMBER) return VMSTEP_KINDS_DECIDE | OF_NUMBERS;
    if (kind >= JUMP_LESS_NUMBER && kind <= JUMP_GREATER_NUMBER) return VMSTEP_WAITS_FOR_TRUE | OF_NUMBERS;
    if (kind >= JUMP_BOOL && kind <= JUMP_COMPARED) return VMSTEP_WAITS_FOR_TRUE;
    if (kind == RETURN) return VMSTEP_KEEPS_RESULT;
    return VM_IsQuickCall(kind) ? VMSTEP_IS_STATEMENT : 0;
}

[[maybe_unused]] bool HasMeaninglessFlags(const VMStep& step) {
    constexpr uint8_t SHARED = VMSTEP_WAITS_FOR_TRUE | VMSTEP_NUMBER_ON_LEFT | VMSTEP_WIDE_NUMBER;
    return step.flags & SHARED & ~SharedFlagsOf(step.kind);
}

} // namespace

void VM_ChooseWays(std::span<VMStep> steps, bool returnsToStart) {
    CHECK_RULE(std::ranges::none_of(steps, HasMeaninglessFlags), "a step has the flags of its kind");
    for (size_t index = 0; index < steps.size(); ++index)
        steps[index].label = VM_LabelOf(ChooseWay(steps.subspan(index)));
    if (const int copies = returnsToStart ? 0 : CountParameterCopies(steps)) {
        steps[0].label = VM_LabelOf(TAKE_PARAMETERS);
        steps[0].extra = copies;
    }
}
