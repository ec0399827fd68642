// The interpreter's loop. Each step names the place in here that runs it, so going on is one jump. What is
// common is done on the spot; everything else is handed to the step's handler, which answers where to go on.
#include <cmath>

#include "script/code.h"
#include "value/comparison.h"
#include "vm/decoded_code.h"
#include "vm/frame.h"
#include "vm/steps/quick_calls.h"
#include "vm/steps/quick_containers.h"
#include "vm/steps/quick_numbers.h"
#include "vm/steps/quick_variables.h"
#include "vm/steps/shortcuts.h"
#include "vm/steps/step_handlers.h"
#include "vm/upcalls.h"

namespace {

constexpr uint32_t BRANCHES_PER_PUMP = 4096;

inline WZObjectBase* ObjectIn(const RValue& value) {
    return value.kind == VALUE_OBJECT ? value.object : nullptr;
}
// The same, or the instance whose id the value is.
inline WZObjectBase* OwnerIn(const RValue& value) {
    if (value.kind == VALUE_OBJECT) [[likely]]
        return value.object;
    return value.kind == VALUE_REAL ? Instance_LiveById(Real_ToInt32(value.real)) : nullptr;
}

[[gnu::noinline]] RValue CallWithMany(const VMBuiltinSite& site, const RValue* slots) {
    RValue row[MOST_QUICK_NUMBERS];
    RValue* place = row;
    for (const VMBuiltinSite::Argument& argument : site.arguments)
        VM_CopyValue(*place++, argument.place.In(slots));
    return site.quick(row[0], row[1], row[2], row[3]);
}

inline const RValue* ElementBehind(const RValue& reference) {
    return reference.kind == VALUE_ELEMENT_REFERENCE ? VM_ReferencedElement(reference) : nullptr;
}
inline bool Grows(const VMStep* step) { return static_cast<uint32_t>(step->extra) & VMREF_NO_INDEX; }

const void* const* Labels = nullptr;
// Over all runs, since many short loops keep the window waiting as well.
uint32_t BranchesUntilPump = BRANCHES_PER_PUMP;

} // namespace

// The compiler must not merge the jumps at the end of the steps, since each predicts its own successors.
#if defined(__GNUC__) && !defined(__clang__)
#define KEEP_STEPS_APART __attribute__((flatten, optimize("no-gcse", "no-crossjumping")))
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
    // What a step has found so far, for the label that it goes on to.
    WZObjectBase* owner;
    RValue* variable;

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
// For ways that do more with a variable than read it. Whenever it is not what they are for, they go on at one
// of the labels that only read it.
#define FIND_VARIABLE(OWNER, OTHERWISE)                                                                      \
    do {                                                                                                     \
        owner = OWNER;                                                                                       \
        if (!owner || owner->slots) [[unlikely]]                                                             \
            goto read_member;                                                                                \
        variable = owner->variables.FindAgain(step->extra, step->place);                                     \
        if (!variable) [[unlikely]]                                                                          \
            goto OTHERWISE;                                                                                  \
    } while (0)

    goto * step->label;

pump:
    BranchesUntilPump = BRANCHES_PER_PUMP;
    RECORD->step = step;
    VM_ServeWindow();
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
L_TAKE_PARAMETERS : { // into locals that hold nothing yet
    RValue *argument = slots + VM_RECORD_SLOTS, *local = slots - 1;
    for (const VMStep* end = step + step->extra; step != end; ++step, ++argument, --local) {
        if (!VM_Share(*argument)) [[unlikely]]
            goto L_COPY_LOCAL;
        VM_CopyValue(*local, *argument);
    }
    goto * step->label;
}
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
        VM_PutReal(SLOT(a), EXPRESSION);                                                                     \
        NEXT;                                                                                                \
    }
#define OPERATOR(NAME, SLOTS_OF_OTHER_KINDS, NUMBER_AND_OTHER_KIND, ...)                                     \
    OPERATOR_STEP(NAME, SLOT(b).kind | SLOT(c).kind, SLOT(c).real, false, SLOTS_OF_OTHER_KINDS, __VA_ARGS__) \
    OPERATOR_STEP(NAME##_LOCAL, SLOT(b).kind | SLOT(c).kind, SLOT(c).real, true, SLOTS_OF_OTHER_KINDS,       \
                  __VA_ARGS__)                                                                               \
    OPERATOR_STEP(NAME##_NUMBER, SLOT(b).kind, step->number, false, NUMBER_AND_OTHER_KIND, __VA_ARGS__)      \
    OPERATOR_STEP(NAME##_NUMBER_LOCAL, SLOT(b).kind, step->number, true, NUMBER_AND_OTHER_KIND, __VA_ARGS__)
// Beside a real, these take an integer for one too.
#define MIXING_OPERATOR(NAME, SLOTS_OF_OTHER_KINDS, NUMBER_AND_OTHER_KIND, APPLIES, EXPRESSION)              \
    OPERATOR(NAME, NAME##_of_slots, NAME##_with_number, APPLIES, EXPRESSION)                                 \
    NAME##_of_slots : {                                                                                      \
        double l, r;                                                                                         \
        if (!HAS(KINDS_DECIDE) || !VM_AreMixedNumbers(SLOT(b), SLOT(c), l, r) || !(APPLIES))                 \
            goto SLOTS_OF_OTHER_KINDS;                                                                       \
        ANSWER(RValue::Real(EXPRESSION));                                                                    \
    }                                                                                                        \
    NAME##_with_number : {                                                                                   \
        double l, r = step->number;                                                                          \
        if (!HAS(KINDS_DECIDE) || !Quick_GetNumber(SLOT(b), l) || !(APPLIES)) goto NUMBER_AND_OTHER_KIND;    \
        ANSWER(RValue::Real(EXPRESSION));                                                                    \
    }
// Two integers give an integer. Those of 64 bits come first, as enumerations and flags are such.
#define BY_RULE(NAME, RULE)                                                                                  \
    NAME##_by_rule : {                                                                                       \
        VMOperand l = VM_Wide(SLOT(b).int64), r = VM_Wide(SLOT(c).int64);                                    \
        if (HAS(KINDS_DECIDE) && SLOT(b).kind == VALUE_INT64 && SLOT(c).kind == VALUE_INT64) ANSWER(RULE);   \
        if (!VM_AreNumbers(step, SLOT(b), SLOT(c), l, r)) goto L_BINARY;                                     \
        ANSWER(RULE);                                                                                        \
    }                                                                                                        \
    NAME##_number_by_rule : {                                                                                \
        VMOperand l = VM_Wide(SLOT(b).int64), r = VM_Wide(Real_ToInt64(step->number));                       \
        if (SLOT(b).kind == VALUE_INT64 && HAS(WIDE_NUMBER)) ANSWER(RULE);                                   \
        if (!VM_AreNumbers(step, SLOT(b), VM_NumberOf(step), l, r)) goto L_BINARY;                           \
        ANSWER(RULE);                                                                                        \
    }
#define OPERATOR_OF_NUMBERS(NAME, EXPRESSION, RULE)                                                          \
    MIXING_OPERATOR(NAME, NAME##_by_rule, NAME##_number_by_rule, true, EXPRESSION)                           \
    BY_RULE(NAME, RULE)
#define SHIFT(NAME, OPCODE)                                                                                  \
    OPERATOR(NAME, NAME##_by_rule, NAME##_number_by_rule, true,                                              \
             VM_FromBits(VM_Shifted(OPCODE, Real_ToInt64(l), Real_ToInt64(r))))                              \
    BY_RULE(NAME, VM_ShiftedBits(OPCODE, false, l, r))
    OPERATOR_OF_NUMBERS(ADD, l + r, VM_SumOrProduct(VMOP_ADD, l, r))
    OPERATOR_OF_NUMBERS(SUB, l - r, VM_SumOrProduct(VMOP_SUB, l, r))
    OPERATOR_OF_NUMBERS(MUL, l * r, VM_SumOrProduct(VMOP_MUL, l, r))
    OPERATOR_OF_NUMBERS(AND, VM_FromBits(Real_ToInt64(l) & Real_ToInt64(r)), VM_CombinedBits(VMOP_AND, l, r))
    OPERATOR_OF_NUMBERS(OR, VM_FromBits(Real_ToInt64(l) | Real_ToInt64(r)), VM_CombinedBits(VMOP_OR, l, r))
    OPERATOR_OF_NUMBERS(XOR, VM_FromBits(Real_ToInt64(l) ^ Real_ToInt64(r)), VM_CombinedBits(VMOP_XOR, l, r))
    SHIFT(SHIFT_LEFT, VMOP_SHL)
    SHIFT(SHIFT_RIGHT, VMOP_SHR)
    MIXING_OPERATOR(DIV, L_BINARY, L_BINARY, true, l / r)
    MIXING_OPERATOR(MOD, L_BINARY, L_BINARY, VM_IsPlainRemainder(l, r), VM_PlainRemainder(l, r))
    OPERATOR(QUOTIENT, L_BINARY, L_BINARY, Real_ToInt64(r) > 0,
             VM_FromBits(Real_ToInt64(l) / Real_ToInt64(r)))
#undef SHIFT
#undef OPERATOR_OF_NUMBERS
#undef BY_RULE
#undef MIXING_OPERATOR
#undef OPERATOR
#undef OPERATOR_STEP

L_ADD_IN_PLACE:
    if ((SLOT(b).kind | SLOT(c).kind) != VALUE_REAL) [[unlikely]]
        goto ADD_of_slots;
    VM_PutReal(SLOT(b), SLOT(b).real + SLOT(c).real);
    NEXT;
#define COUNT_INTO(counter)                                                                                  \
    if (SLOT(b).kind != VALUE_REAL) [[unlikely]]                                                             \
        goto count_of_other_kind;                                                                            \
    const double counter = SLOT(b).real + step->extra;                                                       \
    VM_PutReal(SLOT(b), counter)
L_COUNT : {
    COUNT_INTO(counter);
    NEXT;
}
count_of_other_kind:
    if (step->kind == VMStepKind::ADD_NUMBER_LOCAL) goto ADD_with_number;
    goto SUB_with_number;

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
    VM_PutReal(SLOT(a), -SLOT(b).real);
    NEXT;
L_NOT:
    if (SLOT(b).kind != VALUE_BOOL) goto L_UNARY;
    ANSWER(RValue::Bool(static_cast<int32_t>(Real_ToInt64(SLOT(b).real)) == 0));
L_UNARY:
    if (step->word == VM_ConversionWord(VMTYPE_VARIABLE, VMTYPE_BOOL) && VM_IsRealOrBool(SLOT(b)))
        ANSWER(RValue::Bool(SLOT(b).real > 0.5));
    if (step->word == VM_ConversionWord(VMTYPE_BOOL, VMTYPE_VARIABLE)) { // joined conditions as a value
        if (SLOT(b).kind == VALUE_INT32) ANSWER(RValue::Bool(SLOT(b).int32 != 0));
        if (SLOT(b).kind == VALUE_BOOL) ANSWER(RValue::Bool(SLOT(b).real != 0));
    }
    HAND_TO(VM_UnaryStep);
L_COMPARE_REALS : {
    double difference;
    if (!VM_FindDifference(SLOT(b), SLOT(c), difference) || std::isnan(difference)) goto L_COMPARE;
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
L_REPEAT : {
    if (SLOT(b).kind != VALUE_INT32) goto L_BINARY;
    const uint32_t left = static_cast<uint32_t>(SLOT(b).int32) - static_cast<uint32_t>(step->extra);
    SLOT(b).int64 = left;
    ++step;
    JUMP_IF(static_cast<int32_t>(left) > 0);
}
L_JUMP_POSITIVE:
    if (SLOT(b).kind != VALUE_INT32) JUMP_BY(VM_JumpTruthStep);
    JUMP_IF((SLOT(b).int32 > 0) == HAS(WAITS_FOR_TRUE));

// The translator has turned jumps that wait for "false" round. A NaN has rules of its own, see
// comparison.cpp.
#define DECIDE(LEFT, RIGHT, CONDITION, NAN)                                                                  \
    do {                                                                                                     \
        const double difference = (LEFT) - (RIGHT), tolerance = Math_Epsilon;                                \
        if (CONDITION) JUMP_AWAY;                                                                            \
        if (std::isnan(difference)) [[unlikely]]                                                             \
            goto NAN;                                                                                        \
        NEXT;                                                                                                \
    } while (0)
#define COMPARISON(NAME, CONDITION, TEXTS, OTHER_KINDS)                                                      \
    L_JUMP_##NAME : {                                                                                        \
        double left = SLOT(b).real, right = SLOT(c).real;                                                    \
        if ((SLOT(b).kind | SLOT(c).kind) != VALUE_REAL) [[unlikely]] {                                      \
            if (SLOT(b).kind == VALUE_STRING) goto TEXTS;                                                    \
            if (!Quick_GetNumber(SLOT(b), left) || !Quick_GetNumber(SLOT(c), right)) goto OTHER_KINDS;       \
        }                                                                                                    \
        DECIDE(left, right, CONDITION, L_JUMP_COMPARED);                                                     \
    }                                                                                                        \
    L_JUMP_##NAME##_NUMBER : {                                                                               \
        double left;                                                                                         \
        if (!Quick_GetNumber(SLOT(b), left)) goto L_JUMP_COMPARED;                                           \
        DECIDE(left, step->number, CONDITION, L_JUMP_COMPARED);                                              \
    }                                                                                                        \
    L_SELF_MEMBER_##NAME : {                                                                                 \
        FIND_VARIABLE(RECORD->self, read_inherited);                                                         \
        double left;                                                                                         \
        if (!VM_GetNumber(*variable, left)) [[unlikely]]                                                     \
            goto read_variable;                                                                              \
        ++step;                                                                                              \
        DECIDE(left, step->number, CONDITION, read_nan);                                                     \
    }
#define ORDER(NAME, CONDITION)                                                                               \
    COMPARISON(NAME, CONDITION, L_JUMP_COMPARED, L_JUMP_COMPARED)                                            \
    L_COUNT_THEN_##NAME : {                                                                                  \
        COUNT_INTO(counter);                                                                                 \
        ++step;                                                                                              \
        if (SLOT(c).kind != VALUE_REAL) [[unlikely]]                                                         \
            goto L_JUMP_##NAME;                                                                              \
        DECIDE(counter, SLOT(c).real, CONDITION, L_JUMP_COMPARED);                                           \
    }                                                                                                        \
    L_COUNT_THEN_##NAME##_NUMBER : {                                                                         \
        COUNT_INTO(counter);                                                                                 \
        ++step;                                                                                              \
        DECIDE(counter, step->number, CONDITION, L_JUMP_COMPARED);                                           \
    }
    ORDER(LESS, difference < -tolerance)
    ORDER(LESS_EQUAL, difference <= tolerance)
    ORDER(GREATER_EQUAL, difference >= -tolerance)
    ORDER(GREATER, difference > tolerance)
    COMPARISON(EQUAL, std::fabs(difference) <= tolerance, jump_on_equal_texts, jump_on_equality)
    COMPARISON(NOT_EQUAL, std::fabs(difference) > tolerance, jump_on_equal_texts, jump_on_equality)
#undef ORDER
#undef COMPARISON
#undef DECIDE
L_SELF_MEMBER_TRUTH:
    FIND_VARIABLE(RECORD->self, read_inherited);
    if (!VM_IsRealOrBool(*variable)) goto read_variable;
    ++step;
    JUMP_IF((variable->real > 0.5) == HAS(WAITS_FOR_TRUE));
L_JUMP_EQUAL_TEXT:
L_JUMP_NOT_EQUAL_TEXT : {
    if (!VM_IsText(SLOT(b))) goto L_JUMP_COMPARED;
    const bool equal = SLOT(b).string->ReadsAs(*step->text);
    if (HAS(FREES_B)) SLOT(b).string->Release();
    JUMP_IF(equal == (step->kind == VMStepKind::JUMP_EQUAL_TEXT));
}
jump_on_equal_texts : {
    if (!SLOT(b).string || !VM_IsText(SLOT(c))) goto jump_on_equality;
    const bool equal = SLOT(b).string->ReadsAs(*SLOT(c).string);
    if (HAS(FREES_C)) SLOT(c).string->Release();
    if (HAS(FREES_B)) SLOT(b).string->Release();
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
    step += table.distances[VM_ByCounting(place)];
    if (--BranchesUntilPump == 0) goto pump;
    goto * step->label;
}
L_JUMP_COMPARED:
    JUMP_BY(VM_JumpComparedStep);

    // --- calls ---

L_CALL_SCRIPT : {
    const VMCallTarget& target = step->site->target;
    if (target.generation != VM_CodeGeneration) HAND_TO(VM_CallScriptStep);
    RECORD->step = step;
    VMCallRecord* callee = VM_EnterQuickly(frame, target, RECORD->self, RECORD->other, &SLOT(b), step->extra);
    if (!callee) HAND_TO(VM_CallScriptStep);
    if (target.isConstructor) VM_InheritStatics(*callee);
    slots = callee->Slots();
    step = target.firstStep;
    goto * step->label;
}
L_CALL_VALUE : {
    RValue* values = &SLOT(b); // the callee, the self that it is called for, and the arguments
    if (VM_IsOneOf(values[1], VM_COUNTED)) HAND_TO(VM_CallValueStep);
    WZObjectBase* self = ObjectIn(values[1]);
    const VMCallTarget* target = VM_TargetOfValue(values[0], self);
    if (!target || !self || target->isConstructor) HAND_TO(VM_CallValueStep);
    target = VM_AsLastTime(target, step->lastTarget);
    RECORD->step = step;
    VMCallRecord* callee = VM_EnterQuickly(frame, *target, self, RECORD->other, values + 2, step->extra);
    if (!callee) HAND_TO(VM_CallValueStep);
    slots = callee->Slots();
    step = target->firstStep;
    goto * step->label;
}
L_CALL_SHORTCUT:
    HAND_TO(step->builtin->shortcut);
#define RETURN_WITH(result)                                                                                  \
    do {                                                                                                     \
        VMCallRecord* record = RECORD;                                                                       \
        VM_DropAll(&SLOT(c), slots);                                                                         \
        if (!record->caller) return VM_FinishRun(frame, result, HAS(KEEPS_RESULT));                          \
        if (record->outer) {                                                                                 \
            step = VM_ReturnToBuiltin(frame, result, HAS(KEEPS_RESULT));                                     \
            slots = frame.record->Slots();                                                                   \
            goto * step->label;                                                                              \
        }                                                                                                    \
        VM_DropAll(slots + VM_RECORD_SLOTS, slots + VM_RECORD_SLOTS + record->argumentCount);                \
        VMCallRecord* caller = record->caller;                                                               \
        VM_MakeInnermost(frame, *caller);                                                                    \
        slots = caller->Slots();                                                                             \
        step = caller->step;                                                                                 \
        VM_CopyValue(SLOT(a), result);                                                                       \
        NEXT;                                                                                                \
    } while (0)
L_RETURN : {
    if (RECORD->extras) HAND_TO(VM_ReturnStep);
    RValue result;
    VM_CopyValue(result, SLOT(b));
    SLOT(b).kind = VALUE_UNDEFINED; // the result leaves, whatever slot it stood in
    RETURN_WITH(result);
}
L_RETURN_CONSTANT : {
    if (RECORD->extras) goto L_LOAD;
    const RValue result = {{.int64 = step->payload}, 0, static_cast<uint32_t>(step->extra)};
    ++step;
    RETURN_WITH(result);
}
#undef RETURN_WITH
#define STRUCTURE VM_AsLastTime(VM_NumberIn(SLOT(b)), step->lastNumber)
#define GIVEN(index) step->builtin->places[index].In(slots)
#define QUICK_CALL(NAME, RESULT, OTHERWISE)                                                                  \
    L_##NAME : {                                                                                             \
        RECORD->step = step; /* memory can run out */                                                        \
        const RValue result = RESULT;                                                                        \
        if (result.kind == VALUE_UNSET) [[unlikely]]                                                         \
            goto L_##OTHERWISE;                                                                              \
        if (HAS(FREES_B)) [[unlikely]]                                                                       \
            for (const int16_t* taken = step->builtin->taken; *taken; ++taken)                               \
                VM_Drop(RECORD->Slot(*taken));                                                               \
        if (!HAS(IS_STATEMENT) || VM_IsOneOf(result, VM_COUNTED)) [[likely]]                                 \
            ANSWER(result);                                                                                  \
        ++step;                                                                                              \
        NEXT;                                                                                                \
    }
    // Arguments that the form does not have are whatever is at hand.
    QUICK_CALL(CALL_QUICK_1, step->builtin->quick(GIVEN(0), *slots, *slots, *slots), CALL_BUILTIN)
    QUICK_CALL(CALL_QUICK_2, step->builtin->quick(GIVEN(0), GIVEN(1), *slots, *slots), CALL_BUILTIN)
    QUICK_CALL(CALL_QUICK_3, step->builtin->quick(GIVEN(0), GIVEN(1), GIVEN(2), *slots), CALL_BUILTIN)
    QUICK_CALL(CALL_QUICK_4, step->builtin->quick(GIVEN(0), GIVEN(1), GIVEN(2), GIVEN(3)), CALL_BUILTIN)
    QUICK_CALL(CALL_QUICK_MANY, CallWithMany(*step->builtin, slots), CALL_BUILTIN)
    // These have their first argument in b.
    QUICK_CALL(ARRAY_GET, VM_CopyOfStored(VM_Element(SLOT(b), GIVEN(1))), CALL_QUICK_2)
    QUICK_CALL(ARRAY_SET, VM_SetArrayValue(SLOT(b), GIVEN(1), GIVEN(2)), CALL_QUICK_3)
    QUICK_CALL(MAP_GET, VM_MapValue(SLOT(b), GIVEN(1)), CALL_QUICK_2)
    QUICK_CALL(MAP_SET, VM_SetMapValue(SLOT(b), GIVEN(1), GIVEN(2)), CALL_QUICK_3)
    QUICK_CALL(MAP_HAS, VM_MapHas(SLOT(b), GIVEN(1)), CALL_QUICK_2)
    QUICK_CALL(STRUCT_GET, VM_CopyOfStored(VM_NamedCell(SLOT(b), GIVEN(1))), CALL_QUICK_2)
    QUICK_CALL(STRUCT_SET, VM_SetStructValue(SLOT(b), GIVEN(1), GIVEN(2)), CALL_QUICK_3)
    QUICK_CALL(IS_UNDEFINED, RValue::Real(SLOT(b).kind == VALUE_UNDEFINED), CALL_QUICK_1)
L_MAP_GET_FIELD : {
    RValue value;
    if (!VM_ReadMapField(SLOT(b), *step->builtin->arguments[1].constant.string, value)) [[unlikely]]
        goto L_MAP_GET;
    ANSWER(value);
}
// The same for calls that are given nothing but numbers, which nobody has to let go of. The second is in c.
#define READ_CELL(NAME, CELL, OTHERWISE)                                                                     \
    L_##NAME : {                                                                                             \
        const RValue* cell = CELL;                                                                           \
        if (!cell) [[unlikely]]                                                                              \
            goto L_##OTHERWISE;                                                                              \
        if (RValue_GetKind(*cell) == VALUE_REAL) [[likely]]                                                  \
            ANSWER(RValue::Real(cell->real));                                                                \
        const RValue result = VM_CopyOfCell(cell);                                                           \
        if (result.kind == VALUE_UNSET) [[unlikely]]                                                         \
            goto L_##OTHERWISE;                                                                              \
        ANSWER(result);                                                                                      \
    }
    READ_CELL(LIST_GET, VM_ListCell(DsLists.Get(STRUCTURE), SLOT(c)), CALL_QUICK_2)
    READ_CELL(GRID_GET, VM_GridCell(DsGrids.Get(STRUCTURE), SLOT(c), GIVEN(2)), CALL_QUICK_3)
// The value that is written may be the one reference that the call takes.
#define WRITE_CELL(NAME, TABLE, CELL, VALUE, OTHERWISE)                                                      \
    L_##NAME : {                                                                                             \
        const auto* structure = TABLE.Get(STRUCTURE);                                                        \
        RValue* cell = CELL;                                                                                 \
        if (!cell || !HAS(IS_STATEMENT)) [[unlikely]]                                                        \
            goto L_##OTHERWISE;                                                                              \
        if (!VM_OverwriteCell(*structure, *cell, VALUE)) [[unlikely]]                                        \
            goto L_##OTHERWISE;                                                                              \
        if (HAS(FREES_B)) VM_Drop(VALUE);                                                                    \
        ++step;                                                                                              \
        NEXT;                                                                                                \
    }
    WRITE_CELL(LIST_SET, DsLists, VM_ListCell(structure, SLOT(c)), GIVEN(2), CALL_QUICK_3)
    WRITE_CELL(GRID_SET, DsGrids, VM_GridCell(structure, SLOT(c), GIVEN(2)), GIVEN(3), CALL_QUICK_4)
// A loop that goes on needs neither the length in its slot nor the step that compares it.
#define LENGTH_STEPS(NAME, BOUND, MEASURE)                                                                   \
    L_##NAME : {                                                                                             \
        MEASURE;                                                                                             \
        ANSWER(RValue::Real(length));                                                                        \
    }                                                                                                        \
    L_##BOUND : {                                                                                            \
        MEASURE;                                                                                             \
        const RValue& counter = RECORD->Slot(step[1].b);                                                     \
        if (counter.kind != VALUE_REAL || !(length - counter.real > Math_Epsilon))                           \
            ANSWER(RValue::Real(length));                                                                    \
        ++step;                                                                                              \
        JUMP_AWAY;                                                                                           \
    }                                                                                                        \
    L_COUNT_THEN_##BOUND : {                                                                                 \
        COUNT_INTO(counter);                                                                                 \
        ++step;                                                                                              \
        MEASURE;                                                                                             \
        if (!(length - counter > Math_Epsilon)) ANSWER(RValue::Real(length));                                \
        ++step;                                                                                              \
        JUMP_AWAY;                                                                                           \
    }
#define MEASURE_ARRAY                                                                                        \
    if (!VM_IsArray(SLOT(b))) [[unlikely]]                                                                   \
        goto L_CALL_QUICK_1;                                                                                 \
    const double length = SLOT(b).array->length;                                                             \
    if (HAS(FREES_B)) VM_Drop(SLOT(b))
#define MEASURE_LIST                                                                                         \
    const CDS_List* list = DsLists.Get(STRUCTURE);                                                           \
    if (!list) [[unlikely]]                                                                                  \
        goto L_CALL_QUICK_1;                                                                                 \
    const double length = list->Size()
    LENGTH_STEPS(ARRAY_LENGTH, ARRAY_BOUND, MEASURE_ARRAY)
    LENGTH_STEPS(LIST_SIZE, LIST_BOUND, MEASURE_LIST)
#undef MEASURE_LIST
#undef MEASURE_ARRAY
#undef LENGTH_STEPS
#undef COUNT_INTO
#undef READ_CELL
#undef WRITE_CELL
#undef QUICK_CALL
#undef GIVEN
#undef STRUCTURE
L_CALL_THIS:
    ANSWER(RValue::Object(RECORD->self));
L_CALL_BUILTIN:
    HAND_TO(VM_CallBuiltinStep);

    // --- array elements ---

#define GET_ELEMENT(INDEX)                                                                                   \
    do {                                                                                                     \
        const RValue* element = VM_Element(SLOT(b), INDEX);                                                  \
        if (!element || !VM_ShareStored(*element)) [[unlikely]]                                              \
            HAND_TO(VM_GetElementStep);                                                                      \
        if (HAS(FREES_B)) SLOT(b).array->Release();                                                          \
        ANSWER(*element);                                                                                    \
    } while (0)
L_GET_ELEMENT:
    GET_ELEMENT(SLOT(c));
L_GET_FIXED_ELEMENT:
    VM_PutValue(SLOT(a), step->payload, 0, VALUE_INT32); // a[i] += 1 will need the index again
    ++step;
    GET_ELEMENT(RValue::Int32(static_cast<int32_t>(step[-1].payload)));
#undef GET_ELEMENT
L_SET_ELEMENT:
    if (!VM_SetElement(SLOT(b), SLOT(c), SLOT(a), HAS(FREES_A))) HAND_TO(VM_SetElementStep);
    NEXT;
L_REFER_TO_ELEMENT:
    if (!VM_ReferToInner(SLOT(b), SLOT(c), Grows(step), SLOT(a))) HAND_TO(VM_ReferToElementStep);
    NEXT;
L_DESCEND : {
    const RValue* inner = ElementBehind(SLOT(b));
    if (!inner || !VM_ReferToInner(*inner, SLOT(c), false, SLOT(a))) HAND_TO(VM_DescendStep);
    NEXT;
}
L_SET_REFERENCED_ELEMENT : {
    const RValue* inner = ElementBehind(SLOT(b));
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
            owner = object;                                                                                  \
            goto read_builtin;                                                                               \
        }                                                                                                    \
        HAND_TO(VM_QuickGetMemberStep);                                                                      \
    }
#define SET_MEMBER(NAME, OBJECT)                                                                             \
    L_##NAME : {                                                                                             \
        WZObjectBase* object = OBJECT;                                                                       \
        RValue* cell = VariableWriteGuard > 0 ? nullptr : VM_OwnCell(object, step->extra, step);             \
        if (cell) [[likely]] {                                                                               \
            if (VM_SetCell(object, *cell, SLOT(a), HAS(FREES_A))) NEXT;                                      \
        } else if (VM_IsBuiltIn(object, step->extra) && VariableWriteGuard <= 0) {                           \
            RECORD->step = step;                                                                             \
            if (VM_SetBuiltin(object, step->extra, SLOT(a))) NEXT;                                           \
        }                                                                                                    \
        HAND_TO(VM_QuickSetMemberStep);                                                                      \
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

#define CHANGE_VARIABLE(NAME, OWNER, SIGN, OTHERWISE)                                                        \
    L_##NAME : {                                                                                             \
        FIND_VARIABLE(OWNER, OTHERWISE);                                                                     \
        if (variable->kind != VALUE_REAL || VariableWriteGuard > 0) [[unlikely]]                             \
            goto read_variable;                                                                              \
        variable->real = variable->real SIGN step[1].number;                                                 \
        step += 3;                                                                                           \
        goto * step->label;                                                                                  \
    }
    CHANGE_VARIABLE(ADD_TO_SELF_MEMBER, RECORD->self, +, read_inherited)
    CHANGE_VARIABLE(SUB_FROM_SELF_MEMBER, RECORD->self, -, read_inherited)
    CHANGE_VARIABLE(MUL_SELF_MEMBER, RECORD->self, *, read_inherited)
    CHANGE_VARIABLE(ADD_TO_GLOBAL, GlobalObject, +, read_member)
    CHANGE_VARIABLE(SUB_FROM_GLOBAL, GlobalObject, -, read_member)
#undef CHANGE_VARIABLE
#define CALCULATE(NAME, OWNER, LEFT, SIGN, RIGHT)                                                            \
    L_##NAME : {                                                                                             \
        FIND_VARIABLE(OWNER, read_inherited);                                                                \
        const RValue &left = LEFT, &right = RIGHT;                                                           \
        if ((left.kind | right.kind) != VALUE_REAL) [[unlikely]]                                             \
            goto read_variable;                                                                              \
        RValue& result = RECORD->Slot(step[1].a);                                                            \
        if (step[1].flags & VMSTEP_TO_LOCAL && VM_IsOneOf(result, VM_COUNTED)) [[unlikely]]                  \
            goto read_variable;                                                                              \
        VM_PutReal(result, left.real SIGN right.real);                                                       \
        step += 2;                                                                                           \
        goto * step->label;                                                                                  \
    }
#define CALCULATIONS(NAME, OWNER)                                                                            \
    CALCULATE(NAME##_PLUS, OWNER, *variable, +, RECORD->Slot(step[1].c))                                     \
    CALCULATE(NAME##_MINUS, OWNER, *variable, -, RECORD->Slot(step[1].c))                                    \
    CALCULATE(NAME##_TIMES, OWNER, *variable, *, RECORD->Slot(step[1].c))                                    \
    CALCULATE(PLUS_##NAME, OWNER, RECORD->Slot(step[1].b), +, *variable)                                     \
    CALCULATE(MINUS_##NAME, OWNER, RECORD->Slot(step[1].b), -, *variable)                                    \
    CALCULATE(TIMES_##NAME, OWNER, RECORD->Slot(step[1].b), *, *variable)
    CALCULATIONS(MEMBER, OwnerIn(SLOT(b)))
    CALCULATIONS(SELF_MEMBER, RECORD->self)
#undef CALCULATIONS
#undef CALCULATE
read_inherited:
    if (VM_IsBuiltIn(owner, step->extra)) goto read_builtin;
    variable = VM_InheritedCell(owner, step->extra, step);
    if (!variable) goto read_member;
read_variable:
    if (VM_ShareStored(*variable)) ANSWER(*variable);
read_member:
    HAND_TO(VM_QuickGetMemberStep);
read_builtin:
    RECORD->step = step;
    if (RValue value; VM_GetBuiltin(owner, step->extra, value)) ANSWER(value);
    HAND_TO(VM_GetMemberStep);
read_nan: // which the comparison looks at by itself
    --step;
    goto read_variable;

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
#undef FIND_VARIABLE
}

void VM_CountBranch() {
    if (--BranchesUntilPump > 0) return;
    BranchesUntilPump = BRANCHES_PER_PUMP;
    VM_ServeWindow();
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
