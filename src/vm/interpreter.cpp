// The interpreter's loop. Each step names the place in here that runs it, so going on is one jump. What is
// common is done on the spot; everything else is handed to the step's handler, which answers where to go on.
#include <bit>
#include <cmath>

#include "core/profiler_marks.h"
#include "script/code.h"
#include "value/comparison.h"
#include "vm/decoded_code.h"
#include "vm/frame.h"
#include "vm/operators/numbers.h"
#include "vm/steps/quick_calls.h"
#include "vm/steps/quick_containers.h"
#include "vm/steps/quick_variables.h"
#include "vm/steps/step_handlers.h"
#include "vm/upcalls.h"

namespace {

constexpr uint32_t BRANCHES_PER_PUMP = 4096;

inline void PutReal(RValue& place, double number) { place = RValue::Real(number); }
inline double FromBits(uint64_t bits) { return static_cast<double>(static_cast<int64_t>(bits)); }

// Most remainders are taken of whole numbers, which the processor divides much faster. From 0 to 2^63 the
// bits of a real are in its order, which leaves out -0.
inline bool IsWholeFrom(double least, double number) {
    const auto bits = std::bit_cast<int64_t>(number);
    return bits >= std::bit_cast<int64_t>(least) &&
           std::bit_cast<int64_t>(static_cast<double>(Real_ToInt64(number))) == bits;
}
inline double WholeRemainder(double left, double right) {
    const uint64_t l = Real_ToInt64(left), r = Real_ToInt64(right);
    if ((l | r) >> 32) [[unlikely]]
        return FromBits(l % r);
    return static_cast<uint32_t>(l) % static_cast<uint32_t>(r);
}

// The operands of an operator step as numbers of any kind. One in the step counts as the right one: it stands
// on the left only where that makes no difference.
inline bool AreNumbers(const VMStep* step, const RValue& b, const RValue& c, VMOperand& left,
                       VMOperand& right) {
    const VMInstruction instruction{step->word};
    return step->flags & VMSTEP_NUMBER_ON_LEFT ? VM_AreNumberOperands(instruction, c, b, right, left)
                                               : VM_AreNumberOperands(instruction, b, c, left, right);
}

// The same where a variable holds a 64-bit integer, as enumerations and flags are, and meets another.
inline bool AreWideIntegers(const VMStep* step, const RValue& b, const RValue& c, VMOperand& left,
                            VMOperand& right) {
    const VMInstruction instruction{step->word};
    if (b.kind != VALUE_INT64 || instruction.SecondType() != VMTYPE_VARIABLE) return false;
    left = {.type = VMOperand::INT64, .whole = b.int64};
    right = {.type = VMOperand::INT64, .whole = c.int64};
    return c.kind == VALUE_INT64 &&
           (instruction.FirstType() == VMTYPE_VARIABLE || instruction.FirstType() == VMTYPE_INT64);
}
// The step's own number, if it was written as such an integer.
inline RValue WideIntegerIn(const VMStep* step) {
    const bool isWide = VMInstruction{step->word}.FirstType() == VMTYPE_INT64;
    return isWide && !(step->flags & VMSTEP_NUMBER_ON_LEFT) ? RValue::Int64(Real_ToInt64(step->number))
                                                            : RValue::Undefined();
}

inline bool FindDifference(const RValue& left, const RValue& right, double& difference) {
    double l = left.real, r = right.real;
    if ((left.kind | right.kind) != VALUE_REAL) [[unlikely]]
        if (!Quick_GetNumber(left, l) || !Quick_GetNumber(right, r)) return false;
    difference = l - r;
    return true;
}

inline WZObjectBase* ObjectIn(const RValue& value) {
    return value.kind == VALUE_OBJECT ? value.object : nullptr;
}
// The same, or the instance whose id the value is.
inline WZObjectBase* OwnerIn(const RValue& value) {
    if (value.kind == VALUE_OBJECT) [[likely]]
        return value.object;
    return value.kind == VALUE_REAL ? Instance_LiveById(Real_ToInt32(value.real)) : nullptr;
}

inline bool Grows(const VMStep* step) { return static_cast<uint32_t>(step->extra) & VMREF_NO_INDEX; }

const void* const* Labels = nullptr;
// Over all runs, since many short loops keep the window waiting as well.
uint32_t BranchesUntilPump = BRANCHES_PER_PUMP;

} // namespace

// The compiler must not merge the jumps at the end of the steps, since each predicts its own successors, nor
// the halves of a value.
#if defined(__GNUC__) && !defined(__clang__)
#define KEEP_STEPS_APART                                                                                     \
    __attribute__((flatten, optimize("no-gcse", "no-crossjumping", "no-tree-slp-vectorize")))
#else
#define KEEP_STEPS_APART
#endif

KEEP_STEPS_APART void VM_RunSteps(VMExecFrame& frame, const VMStep* step) {
#define VM_STEP_LABEL(name) &&L_##name,
    static const void* const LABELS[] = {VM_STEP_KINDS(VM_STEP_LABEL)};
#undef VM_STEP_LABEL
    if (!step) {
        Labels = LABELS;
        return;
    }

    RValue* slots = frame.record->Slots();

#define RECORD (reinterpret_cast<VMCallRecord*>(slots))
#define SLOT(which) RECORD->Slot(step->which)
#define NEXT                                                                                                 \
    do {                                                                                                     \
        ++step;                                                                                              \
        goto * step->label;                                                                                  \
    } while (0)
#define JUMP_AWAY                                                                                            \
    do {                                                                                                     \
        step += step->extra;                                                                                 \
        if (__builtin_expect(--BranchesUntilPump == 0, 0)) goto pump;                                        \
        goto * step->label;                                                                                  \
    } while (0)
#define HAND_TO(handler)                                                                                     \
    do {                                                                                                     \
        RECORD->step = step;                                                                                 \
        step = handler(frame, step);                                                                         \
        slots = frame.record->Slots();                                                                       \
        goto * step->label;                                                                                  \
    } while (0)
// The same for a jump, which may close a loop.
#define JUMP_BY(handler)                                                                                     \
    do {                                                                                                     \
        RECORD->step = step;                                                                                 \
        const VMStep* behind = step + 1;                                                                     \
        step = handler(frame, step);                                                                         \
        if (step != behind && --BranchesUntilPump == 0) goto pump;                                           \
        goto * step->label;                                                                                  \
    } while (0)
#define JUMP_IF(condition)                                                                                   \
    do {                                                                                                     \
        if (condition) JUMP_AWAY;                                                                            \
        NEXT;                                                                                                \
    } while (0)
#define HAS(flag) ((step->flags & VMSTEP_##flag) != 0)
#define ANSWER(value)                                                                                        \
    do {                                                                                                     \
        VM_PutResult(*RECORD, step, value);                                                                  \
        NEXT;                                                                                                \
    } while (0)

    goto * step->label;

pump:
    BranchesUntilPump = BRANCHES_PER_PUMP;
    RECORD->step = step;
    Runner_ProcessMessages();
    goto * step->label;

L_GENERAL:
    HAND_TO(step->handler);
L_STOP:
    return;

    // --- values ---

L_LOAD_LOCAL:
    VM_Drop(SLOT(a));
L_LOAD:
    VM_PutValue(SLOT(a), step->payload, 0, static_cast<uint32_t>(step->extra));
    NEXT;
L_LOAD_TEXT:
    step->text->AddRef();
    ANSWER(RValue::String(step->text));
L_COPY:
    if (!VM_Share(SLOT(b))) HAND_TO(VM_CopyStep);
    VM_CopyValue(SLOT(a), SLOT(b));
    NEXT;
L_COPY_LOCAL:
    if (!VM_Share(SLOT(b))) HAND_TO(VM_CopyStep);
    VM_Drop(SLOT(a));
    VM_CopyValue(SLOT(a), SLOT(b));
    NEXT;
L_MOVE_LOCAL:
    VM_ClaimArray(SLOT(b));
    VM_Drop(SLOT(a));
    VM_CopyValue(SLOT(a), SLOT(b));
    NEXT;
L_DISCARD:
    if (SLOT(b).kind == VALUE_UNSET) HAND_TO(VM_DiscardUnsetStep);
    VM_Drop(SLOT(b));
    NEXT;

    // --- arithmetic on reals, then on other numbers; everything else goes to the operators ---

#define OPERATOR_STEP(NAME, KINDS, RIGHT, INTO_LOCAL, OTHER_KINDS, APPLIES, EXPRESSION)                      \
    L_##NAME : {                                                                                             \
        const double l = SLOT(b).real, r = RIGHT;                                                            \
        if ((KINDS) != VALUE_REAL) [[unlikely]]                                                              \
            goto OTHER_KINDS;                                                                                \
        if (!(APPLIES) || (INTO_LOCAL && VM_IsOneOf(SLOT(a), VM_COUNTED))) [[unlikely]]                      \
            goto L_BINARY;                                                                                   \
        PutReal(SLOT(a), EXPRESSION);                                                                        \
        NEXT;                                                                                                \
    }
#define OPERATOR(NAME, SLOTS_OF_OTHER_KINDS, NUMBER_AND_OTHER_KIND, ...)                                     \
    OPERATOR_STEP(NAME, SLOT(b).kind | SLOT(c).kind, SLOT(c).real, false, SLOTS_OF_OTHER_KINDS, __VA_ARGS__) \
    OPERATOR_STEP(NAME##_LOCAL, SLOT(b).kind | SLOT(c).kind, SLOT(c).real, true, SLOTS_OF_OTHER_KINDS,       \
                  __VA_ARGS__)                                                                               \
    OPERATOR_STEP(NAME##_NUMBER, SLOT(b).kind, step->number, false, NUMBER_AND_OTHER_KIND, __VA_ARGS__)      \
    OPERATOR_STEP(NAME##_NUMBER_LOCAL, SLOT(b).kind, step->number, true, NUMBER_AND_OTHER_KIND, __VA_ARGS__)
#define OF_NUMBERS(LABEL, WIDE_RIGHT, RIGHT, RULE)                                                           \
    LABEL : {                                                                                                \
        VMOperand l, r;                                                                                      \
        if (AreWideIntegers(step, SLOT(b), WIDE_RIGHT, l, r)) ANSWER(RULE);                                  \
        if (!AreNumbers(step, SLOT(b), RIGHT, l, r)) goto L_BINARY;                                          \
        ANSWER(RULE);                                                                                        \
    }
#define OPERATOR_OF_NUMBERS(NAME, EXPRESSION, RULE)                                                          \
    OPERATOR(NAME, NAME##_of_slots, NAME##_with_number, true, EXPRESSION)                                    \
    OF_NUMBERS(NAME##_of_slots, SLOT(c), SLOT(c), RULE)                                                      \
    OF_NUMBERS(NAME##_with_number, WideIntegerIn(step), RValue::Real(step->number), RULE)
    OPERATOR_OF_NUMBERS(ADD, l + r, VM_SumOrProduct(VMOP_ADD, l, r))
    OPERATOR_OF_NUMBERS(SUB, l - r, VM_SumOrProduct(VMOP_SUB, l, r))
    OPERATOR_OF_NUMBERS(MUL, l * r, VM_SumOrProduct(VMOP_MUL, l, r))
    OPERATOR_OF_NUMBERS(AND, FromBits(Real_ToInt64(l) & Real_ToInt64(r)), VM_CombinedBits(VMOP_AND, l, r))
    OPERATOR_OF_NUMBERS(OR, FromBits(Real_ToInt64(l) | Real_ToInt64(r)), VM_CombinedBits(VMOP_OR, l, r))
    OPERATOR_OF_NUMBERS(XOR, FromBits(Real_ToInt64(l) ^ Real_ToInt64(r)), VM_CombinedBits(VMOP_XOR, l, r))
    OPERATOR_OF_NUMBERS(SHIFT_LEFT, FromBits(VM_Shifted(VMOP_SHL, Real_ToInt64(l), Real_ToInt64(r))),
                        VM_ShiftedBits(VMOP_SHL, false, l, r))
    OPERATOR_OF_NUMBERS(SHIFT_RIGHT, FromBits(VM_Shifted(VMOP_SHR, Real_ToInt64(l), Real_ToInt64(r))),
                        VM_ShiftedBits(VMOP_SHR, false, l, r))
    OPERATOR(DIV, L_BINARY, L_BINARY, true, l / r)
    OPERATOR(MOD, L_BINARY, L_BINARY, IsWholeFrom(0, l) && IsWholeFrom(1, r), WholeRemainder(l, r))
    OPERATOR(QUOTIENT, L_BINARY, L_BINARY, Real_ToInt64(r) > 0, FromBits(Real_ToInt64(l) / Real_ToInt64(r)))
#undef OPERATOR_OF_NUMBERS
#undef OF_NUMBERS
#undef OPERATOR
#undef OPERATOR_STEP

L_BINARY:
L_BINARY_NUMBER:
    HAND_TO(VM_BinaryStep);
L_COUNT_DOWN:
    if (SLOT(b).kind != VALUE_INT32) goto L_BINARY;
    SLOT(a) = {
        {.int64 = static_cast<uint32_t>(SLOT(b).int32) - static_cast<uint32_t>(step->extra)}, 0, VALUE_INT32};
    NEXT;
L_TO_INTEGER : {
    double number;
    if (!Quick_GetNumber(SLOT(b), number)) goto L_UNARY;
    SLOT(a) = {{.int64 = static_cast<uint32_t>(Real_ToInt32(number))}, 0, VALUE_INT32};
    NEXT;
}
L_NEGATE:
    if (SLOT(b).kind != VALUE_REAL) goto L_UNARY;
    PutReal(SLOT(a), -SLOT(b).real);
    NEXT;
L_UNARY:
    if (step->word == VM_ConversionWord(VMTYPE_BOOL, VMTYPE_VARIABLE)) { // joined conditions as a value
        if (SLOT(b).kind == VALUE_INT32) ANSWER(RValue::Bool(SLOT(b).int32 != 0));
        if (SLOT(b).kind == VALUE_BOOL) ANSWER(RValue::Bool(SLOT(b).real != 0));
    }
    HAND_TO(VM_UnaryStep);
L_COMPARE_REALS : {
    double difference;
    if (!FindDifference(SLOT(b), SLOT(c), difference) || std::isnan(difference)) goto L_COMPARE;
    const double tolerance = Math_Epsilon;
    const int order = (difference >= -tolerance) + (difference > tolerance);
    SLOT(a) = RValue::Bool(step->extra >> order & 1);
    NEXT;
}
L_COMPARE:
    HAND_TO(VM_CompareStep);
L_IS_NULLISH : {
    const uint32_t kind = RValue_GetKind(SLOT(b));
    SLOT(a) = RValue::Bool(kind == VALUE_UNDEFINED || (kind == VALUE_PTR && !SLOT(b).pointer));
    NEXT;
}
L_IS_STATIC_READY:
    if (!VM_OwnCell(VM_StaticsOf(*RECORD), STATICS_READY_VARIABLE, step)) HAND_TO(VM_IsStaticReadyStep);
    SLOT(a) = RValue::Bool(true);
    NEXT;

    // --- jumps ---

L_JUMP:
    JUMP_AWAY;
L_JUMP_BOOL:
    JUMP_IF((SLOT(b).kind == VALUE_INT32 ? SLOT(b).int32 != 0 : SLOT(b).real != 0) == HAS(WAITS_FOR_TRUE));
L_JUMP_TRUTH:
    if (SLOT(b).kind == VALUE_REAL || SLOT(b).kind == VALUE_BOOL) [[likely]]
        JUMP_IF((SLOT(b).real > 0.5) == HAS(WAITS_FOR_TRUE));
    if (double number; Quick_GetNumber(SLOT(b), number)) JUMP_IF((number > 0.5) == HAS(WAITS_FOR_TRUE));
    if (SLOT(b).kind == VALUE_OBJECT) JUMP_IF((SLOT(b).int64 > 0) == HAS(WAITS_FOR_TRUE));
    if (SLOT(b).kind == VALUE_UNDEFINED && SLOT(b).int64 == 0) JUMP_IF(!HAS(WAITS_FOR_TRUE));
    JUMP_BY(VM_JumpTruthStep);
L_JUMP_POSITIVE:
    if (SLOT(b).kind != VALUE_INT32) JUMP_BY(VM_JumpTruthStep);
    JUMP_IF((SLOT(b).int32 > 0) == HAS(WAITS_FOR_TRUE));

// The translator has turned jumps that wait for "false" round. A NaN has rules of its own, see
// comparison.cpp.
#define COMPARISON(NAME, CONDITION, OTHER_KINDS)                                                             \
    L_JUMP_##NAME : {                                                                                        \
        double difference;                                                                                   \
        if (!FindDifference(SLOT(b), SLOT(c), difference)) goto OTHER_KINDS;                                 \
        const double tolerance = Math_Epsilon;                                                               \
        if (std::isnan(difference)) goto L_JUMP_COMPARED;                                                    \
        JUMP_IF(CONDITION);                                                                                  \
    }                                                                                                        \
    L_JUMP_##NAME##_NUMBER : {                                                                               \
        double left;                                                                                         \
        if (!Quick_GetNumber(SLOT(b), left)) goto L_JUMP_COMPARED;                                           \
        const double difference = left - step->number, tolerance = Math_Epsilon;                             \
        if (std::isnan(difference)) goto L_JUMP_COMPARED;                                                    \
        JUMP_IF(CONDITION);                                                                                  \
    }
    COMPARISON(LESS, difference < -tolerance, L_JUMP_COMPARED)
    COMPARISON(LESS_EQUAL, difference <= tolerance, L_JUMP_COMPARED)
    COMPARISON(EQUAL, std::fabs(difference) <= tolerance, jump_on_equal_texts)
    COMPARISON(NOT_EQUAL, std::fabs(difference) > tolerance, jump_on_equal_texts)
    COMPARISON(GREATER_EQUAL, difference >= -tolerance, L_JUMP_COMPARED)
    COMPARISON(GREATER, difference > tolerance, L_JUMP_COMPARED)
#undef COMPARISON
L_JUMP_EQUAL_TEXT:
L_JUMP_NOT_EQUAL_TEXT : {
    if (SLOT(b).kind != VALUE_STRING) goto L_JUMP_COMPARED;
    const bool equal = VM_AreSameText(SLOT(b), step->text);
    if (HAS(FREES_B)) VM_Drop(SLOT(b));
    JUMP_IF(equal == (step->kind == VMStepKind::JUMP_EQUAL_TEXT));
}
jump_on_equal_texts : {
    if (SLOT(b).kind != VALUE_STRING || !VM_IsText(SLOT(c))) goto jump_on_equality;
    const bool equal = VM_AreSameText(SLOT(b), SLOT(c).string);
    if (HAS(FREES_C)) VM_Drop(SLOT(c));
    if (HAS(FREES_B)) VM_Drop(SLOT(b));
    JUMP_IF(equal == (step->kind == VMStepKind::JUMP_EQUAL));
}
jump_on_equality : { // first what walks along links ask
    const RValue &left = SLOT(b), &right = SLOT(c);
    const bool waitsForEqual = step->kind == VMStepKind::JUMP_EQUAL;
    if (right.kind == VALUE_UNDEFINED) {
        if (left.kind == VALUE_OBJECT || left.kind == VALUE_REAL) JUMP_IF(!waitsForEqual);
        if (left.kind == VALUE_UNDEFINED && left.int32 == right.int32) JUMP_IF(waitsForEqual);
    } else if (left.kind == VALUE_OBJECT && right.kind == VALUE_OBJECT) {
        JUMP_IF((left.object == right.object) == waitsForEqual);
    }
    JUMP_BY(VM_QuickJumpEqualStep);
}
L_JUMP_BY_TABLE : {
    const VMJumpTable& table = *step->table;
    double number;
    if (!Quick_GetNumber(SLOT(b), number) || !(Math_Epsilon >= 0 && Math_Epsilon < 1)) NEXT;
    const int32_t whole = Real_ToInt32(number);
    const auto place = static_cast<uint64_t>(int64_t{whole} - table.first);
    if (whole != number || place >= table.distances.size()) NEXT;
    step += table.distances[place];
    if (--BranchesUntilPump == 0) goto pump;
    goto * step->label;
}
L_JUMP_COMPARED:
    JUMP_BY(VM_JumpComparedStep);

    // --- calls ---

L_CALL_SCRIPT : {
    const VMCallTarget& target = step->site->target;
    if (target.generation != VM_CodeGeneration || ProfilerEnabled) HAND_TO(VM_CallScriptStep);
    RECORD->step = step;
    VMCallRecord* callee =
        VM_EnterQuickly(frame, target, RECORD->self, RECORD->other, &SLOT(a) + 1 - step->extra, step->extra);
    if (!callee) HAND_TO(VM_CallScriptStep);
    if (target.isConstructor) VM_InheritStatics(*callee);
    slots = callee->Slots();
    step = target.firstStep;
    goto * step->label;
}
L_CALL_VALUE : {
    RValue* values = &SLOT(b); // the callee, the self that it is called for, and the arguments
    if (ProfilerEnabled || frame.traced || VM_IsOneOf(values[1], VM_COUNTED)) HAND_TO(VM_CallValueStep);
    WZObjectBase* self = ObjectIn(values[1]);
    const VMCallTarget* target = VM_TargetOfValue(values[0], self);
    if (!target || !self || target->isConstructor) HAND_TO(VM_CallValueStep);
    RECORD->step = step;
    VMCallRecord* callee = VM_EnterQuickly(frame, *target, self, RECORD->other, values + 2, step->extra);
    if (!callee) HAND_TO(VM_CallValueStep);
    slots = callee->Slots();
    step = target->firstStep;
    goto * step->label;
}
L_CALL_SHORTCUT:
    if (ProfilerEnabled) goto L_CALL_BUILTIN;
    HAND_TO(step->builtin->shortcut);
L_RETURN : {
    VMCallRecord* record = RECORD;
    VMCallRecord* caller = record->caller;
    if (!caller || record->extras || record->outer || ProfilerEnabled) HAND_TO(VM_ReturnStep);
    RValue result;
    VM_CopyValue(result, SLOT(b));
    SLOT(b).kind = VALUE_UNDEFINED; // the result leaves, whatever slot it stood in
    for (int local = step->extra; local > 0; --local)
        VM_Drop(slots[-local]);
    for (int argument = record->argumentCount; argument > 0; --argument)
        VM_Drop(record->arguments[argument - 1]);
    VM_MakeInnermost(frame, *caller);
    slots = caller->Slots();
    step = caller->step;
    VM_CopyValue(SLOT(a), result);
    NEXT;
}
#define GIVEN(index) step->builtin->places[index].In(slots)
#define QUICK_CALL(NAME, RESULT, OTHERWISE)                                                                  \
    L_##NAME : {                                                                                             \
        if (ProfilerEnabled) [[unlikely]]                                                                    \
            goto L_CALL_BUILTIN;                                                                             \
        RECORD->step = step; /* memory can run out */                                                        \
        const RValue result = RESULT;                                                                        \
        if (result.kind == VALUE_UNSET) [[unlikely]]                                                         \
            goto L_##OTHERWISE;                                                                              \
        if (HAS(FREES_B))                                                                                    \
            for (const int16_t* taken = step->builtin->taken; *taken; ++taken)                               \
                VM_Drop(RECORD->Slot(*taken));                                                               \
        if (!HAS(IS_STATEMENT) || VM_IsOneOf(result, VM_COUNTED)) ANSWER(result);                            \
        ++step;                                                                                              \
        NEXT;                                                                                                \
    }
    // Arguments that the form does not have are whatever is at hand.
    QUICK_CALL(CALL_QUICK_1, step->builtin->quick(GIVEN(0), *slots, *slots, *slots), CALL_BUILTIN)
    QUICK_CALL(CALL_QUICK_2, step->builtin->quick(GIVEN(0), GIVEN(1), *slots, *slots), CALL_BUILTIN)
    QUICK_CALL(CALL_QUICK_3, step->builtin->quick(GIVEN(0), GIVEN(1), GIVEN(2), *slots), CALL_BUILTIN)
    QUICK_CALL(CALL_QUICK_4, step->builtin->quick(GIVEN(0), GIVEN(1), GIVEN(2), GIVEN(3)), CALL_BUILTIN)
    // These have their first argument in b.
    QUICK_CALL(MAP_GET, VM_MapValue(SLOT(b), GIVEN(1)), CALL_QUICK_2)
    QUICK_CALL(MAP_SET, VM_SetMapValue(SLOT(b), GIVEN(1), GIVEN(2)), CALL_QUICK_3)
    QUICK_CALL(MAP_HAS, VM_MapHas(SLOT(b), GIVEN(1)), CALL_QUICK_2)
    QUICK_CALL(IS_UNDEFINED, RValue::Real(SLOT(b).kind == VALUE_UNDEFINED), CALL_QUICK_1)
// The same for calls that are given nothing but numbers, which nobody has to let go of.
#define READ_CELL(NAME, CELL, OTHERWISE)                                                                     \
    L_##NAME : {                                                                                             \
        const RValue* cell = CELL;                                                                           \
        if (!cell || ProfilerEnabled) [[unlikely]]                                                           \
            goto L_##OTHERWISE;                                                                              \
        if (cell->kind == VALUE_REAL) ANSWER(RValue::Real(cell->real));                                      \
        const RValue result = VM_CopyOfCell(cell);                                                           \
        if (result.kind == VALUE_UNSET) [[unlikely]]                                                         \
            goto L_##OTHERWISE;                                                                              \
        ANSWER(result);                                                                                      \
    }
#define WRITE_CELL(NAME, CELL, VALUE, OTHERWISE)                                                             \
    L_##NAME : if (!HAS(IS_STATEMENT) || ProfilerEnabled || !VM_OverwriteCell(CELL, VALUE))                  \
                   [[unlikely]] goto L_##OTHERWISE;                                                          \
    ++step;                                                                                                  \
    NEXT;
    READ_CELL(LIST_GET, VM_ListCell(SLOT(b), GIVEN(1)), CALL_QUICK_2)
    READ_CELL(GRID_GET, VM_GridCell(SLOT(b), GIVEN(1), GIVEN(2)), CALL_QUICK_3)
    WRITE_CELL(LIST_SET, VM_ListCell(SLOT(b), GIVEN(1)), GIVEN(2), CALL_QUICK_3)
    WRITE_CELL(GRID_SET, VM_GridCell(SLOT(b), GIVEN(1), GIVEN(2)), GIVEN(3), CALL_QUICK_4)
// A loop that goes on needs neither the length in its slot nor the step that compares it.
#define ANSWER_LENGTH(length)                                                                                \
    do {                                                                                                     \
        const RValue& counter = RECORD->Slot(step[1].b);                                                     \
        if (HAS(IS_LOOP_BOUND) && counter.kind == VALUE_REAL && (length)-counter.real > Math_Epsilon) {      \
            ++step;                                                                                          \
            JUMP_AWAY;                                                                                       \
        }                                                                                                    \
        ANSWER(RValue::Real(length));                                                                        \
    } while (0)
L_ARRAY_LENGTH : {
    if (!VM_IsArray(SLOT(b)) || ProfilerEnabled) [[unlikely]]
        goto L_CALL_QUICK_1;
    const double length = SLOT(b).array->length;
    if (HAS(FREES_B)) VM_Drop(SLOT(b));
    ANSWER_LENGTH(length);
}
L_LIST_SIZE : {
    const CDS_List* list = DsLists.Get(VM_NumberIn(SLOT(b)));
    if (!list || ProfilerEnabled) [[unlikely]]
        goto L_CALL_QUICK_1;
    ANSWER_LENGTH(list->Size());
}
#undef ANSWER_LENGTH
#undef READ_CELL
#undef WRITE_CELL
#undef QUICK_CALL
#undef GIVEN
L_CALL_THIS:
    if (!ProfilerEnabled) ANSWER(RValue::Object(RECORD->self));
L_CALL_BUILTIN:
    HAND_TO(VM_CallBuiltinStep);

    // --- array elements ---

L_GET_ELEMENT : {
    const RValue* element = VM_Element(SLOT(b), SLOT(c));
    if (!element || !VM_ShareStored(*element)) HAND_TO(VM_GetElementStep);
    if (HAS(FREES_B)) SLOT(b).array->Release();
    ANSWER(*element);
}
L_SET_ELEMENT:
    if (!VM_SetElement(SLOT(b), SLOT(c), SLOT(a), HAS(FREES_A))) HAND_TO(VM_SetElementStep);
    NEXT;
L_REFER_TO_ELEMENT:
    if (!VM_ReferToInner(SLOT(b), SLOT(c), Grows(step), SLOT(a))) HAND_TO(VM_ReferToElementStep);
    NEXT;
L_SET_REFERENCED_ELEMENT : {
    const RValue* inner = SLOT(b).kind == VALUE_ELEMENT_REFERENCE ? VM_ReferencedElement(SLOT(b)) : nullptr;
    if (!inner || !VM_SetElement(*inner, SLOT(c), SLOT(a), HAS(FREES_A)))
        HAND_TO(VM_SetReferencedElementStep);
    NEXT;
}
L_GET_VARIABLE_ELEMENT : {
    const RValue* cell = VM_CellOfElementStep(*RECORD, step);
    const RValue* element = cell ? VM_Element(*cell, SLOT(b)) : nullptr;
    if (!element || !VM_ShareStored(*element)) HAND_TO(VM_ReadVariableStep);
    ANSWER(*element);
}
L_SET_VARIABLE_ELEMENT : {
    const RValue* cell = VariableWriteGuard > 0 ? nullptr : VM_CellOfElementStep(*RECORD, step);
    if (!cell || !VM_SetElement(*cell, SLOT(b), SLOT(a), HAS(FREES_A))) HAND_TO(VM_WriteVariableStep);
    NEXT;
}
L_REFER_TO_VARIABLE_ELEMENT : {
    const RValue* cell = VM_CellOfElementStep(*RECORD, step);
    if (!cell || !VM_ReferToInner(*cell, SLOT(b), Grows(step), SLOT(a))) HAND_TO(VM_ReferToVariableStep);
    NEXT;
}
L_SET_OWNER:
    CurrentArrayOwner = step->b ? SLOT(b).int32 : step->payload;
    NEXT;

    // --- variables of objects ---

#define GET_MEMBER(NAME, OBJECT, FIND)                                                                       \
    L_##NAME : {                                                                                             \
        WZObjectBase* object = OBJECT;                                                                       \
        if (const RValue* cell = FIND(object, step->extra, step)) [[likely]] {                               \
            if (VM_ShareStored(*cell)) ANSWER(*cell);                                                        \
        } else if (VM_IsBuiltIn(object, step->extra)) {                                                      \
            RECORD->step = step;                                                                             \
            if (RValue value; VM_GetBuiltin(object, step->extra, value)) ANSWER(value);                      \
            HAND_TO(VM_GetMemberStep);                                                                       \
        }                                                                                                    \
        HAND_TO(VM_QuickGetMemberStep);                                                                      \
    }
#define SET_MEMBER(NAME, OBJECT)                                                                             \
    L_##NAME : {                                                                                             \
        WZObjectBase* object = OBJECT;                                                                       \
        RValue* cell = VariableWriteGuard > 0 ? nullptr : VM_OwnCell(object, step->extra, step);             \
        if (!cell || !VM_SetCell(object, *cell, SLOT(a), HAS(FREES_A))) HAND_TO(VM_QuickSetMemberStep);      \
        NEXT;                                                                                                \
    }
    GET_MEMBER(GET_MEMBER, OwnerIn(SLOT(b)), VM_OwnOrInheritedCell)
    GET_MEMBER(GET_SELF_MEMBER, RECORD->self, VM_OwnOrInheritedCell)
    GET_MEMBER(GET_OTHER_MEMBER, RECORD->other, VM_OwnCell)
    GET_MEMBER(GET_GLOBAL, GlobalObject, VM_OwnCell)
    GET_MEMBER(GET_STATIC, VM_StaticsOf(*RECORD), VM_OwnCell)
    SET_MEMBER(SET_MEMBER, OwnerIn(SLOT(b)))
    SET_MEMBER(SET_OTHER_MEMBER, RECORD->other)
    SET_MEMBER(SET_GLOBAL, GlobalObject)
    SET_MEMBER(SET_STATIC, VM_StaticsOf(*RECORD))
#undef GET_MEMBER
#undef SET_MEMBER
L_SET_SELF_MEMBER : { // which is how constructors and Create events make variables
    WZObjectBase* self = RECORD->self;
    if (!self || self->slots || VariableWriteGuard > 0) HAND_TO(VM_SetMemberStep);
    if (RValue* cell = self->variables.FindAgain(step->extra, step->place)) {
        if (!VM_SetCell(self, *cell, SLOT(a), HAS(FREES_A))) HAND_TO(VM_SetMemberStep);
        NEXT;
    }
    RECORD->step = step; // memory can run out
    if (!VM_AddVariable(self, step->extra, SLOT(a), HAS(FREES_A))) HAND_TO(VM_SetMemberStep);
    NEXT;
}
L_GET_SELF_BUILTIN : {
    if (!VM_IsInstance(RECORD->self)) goto L_GET_SELF_MEMBER;
    RECORD->step = step;
    RValue value;
    if (!VM_GetBuiltin(RECORD->self, step->extra, value)) HAND_TO(VM_GetMemberStep);
    ANSWER(value);
}
L_SET_SELF_BUILTIN:
    if (!VM_IsInstance(RECORD->self)) goto L_SET_SELF_MEMBER;
    RECORD->step = step;
    if (VariableWriteGuard > 0 || !VM_SetBuiltin(RECORD->self, step->extra, SLOT(a)))
        HAND_TO(VM_SetMemberStep);
    NEXT;
L_GET_ARGUMENT : {
    const int64_t number = step->b ? VM_PlainIndex(SLOT(b)) : step->place;
    if (number < 0 || number > INT32_MAX) HAND_TO(VM_ReadVariableStep);
    if (number >= RECORD->argumentCount) ANSWER(RValue::Undefined());
    const RValue& argument = RECORD->arguments[number];
    if (!VM_ShareStored(argument)) HAND_TO(VM_ReadVariableStep);
    ANSWER(argument);
}
L_GET_ARGUMENT_COUNT:
    ANSWER(RValue::Real(RECORD->argumentCount));
L_GET_VARIABLE:
    HAND_TO(VM_QuickGetVariableStep);
L_SET_VARIABLE:
    HAND_TO(VM_QuickSetVariableStep);
#undef RECORD
#undef SLOT
#undef NEXT
#undef JUMP_AWAY
#undef HAND_TO
#undef JUMP_BY
#undef JUMP_IF
#undef HAS
#undef ANSWER
}

void VM_CountBranch() {
    if (--BranchesUntilPump > 0) return;
    BranchesUntilPump = BRANCHES_PER_PUMP;
    Runner_ProcessMessages();
}

const void* VM_LabelOf(VMStepKind kind) {
    if (!Labels) {
        VMExecFrame none;
        VM_RunSteps(none, nullptr);
    }
    return Labels[static_cast<int>(kind)];
}

namespace {

VMStep MakeStopStep() {
    VMStep stop{};
    stop.kind = VMStepKind::STOP;
    stop.label = VM_LabelOf(stop.kind);
    return stop;
}

} // namespace

const VMStep VM_StopStep = MakeStopStep();
