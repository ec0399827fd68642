// The interpreter's loop. Each step names the place in here that runs it, so going on is one jump. What is
// common is done on the spot; everything else is handed to the step's handler, which answers where to go on.
#include <bit>
#include <cmath>

#include "core/profiler_marks.h"
#include "script/code.h"
#include "value/comparison.h"
#include "vm/decoded_code.h"
#include "vm/frame.h"
#include "vm/operators/operators.h"
#include "vm/steps/quick_calls.h"
#include "vm/steps/quick_variables.h"
#include "vm/steps/step_handlers.h"
#include "vm/upcalls.h"

namespace {

constexpr uint32_t BRANCHES_PER_PUMP = 4096;

inline void PutReal(RValue& place, double number) { place = RValue::Real(number); }
inline double FromBits(uint64_t bits) { return static_cast<double>(static_cast<int64_t>(bits)); }
inline int ShiftCount(double number) { return Real_ToInt64(number) & 63; }

// Most remainders are taken of whole numbers, which the processor divides much faster.
inline bool HaveWholeRemainder(double left, double right) {
    const int64_t l = Real_ToInt64(left), r = Real_ToInt64(right);
    const bool isWhole =
        std::bit_cast<int64_t>(static_cast<double>(l)) == std::bit_cast<int64_t>(left); // no -0
    return l >= 0 && r > 0 && isWhole && static_cast<double>(r) == right;
}
inline double WholeRemainder(double left, double right) {
    const uint64_t l = Real_ToInt64(left), r = Real_ToInt64(right);
    return (l | r) >> 32 ? FromBits(l % r) : static_cast<uint32_t>(l) % static_cast<uint32_t>(r);
}

inline WZObjectBase* ObjectIn(const RValue& value) {
    return value.kind == VALUE_OBJECT ? value.object : nullptr;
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

    // --- arithmetic on reals; everything else goes to the operators ---

#define OPERATOR_STEP(NAME, KINDS, RIGHT, INTO_LOCAL, APPLIES, EXPRESSION)                                   \
    L_##NAME : {                                                                                             \
        const double l = SLOT(b).real, r = RIGHT;                                                            \
        if ((KINDS) != VALUE_REAL || !(APPLIES) || (INTO_LOCAL && VM_IsOneOf(SLOT(a), VM_COUNTED)))          \
            goto L_BINARY;                                                                                   \
        PutReal(SLOT(a), EXPRESSION);                                                                        \
        NEXT;                                                                                                \
    }
#define OPERATOR(NAME, ...)                                                                                  \
    OPERATOR_STEP(NAME, SLOT(b).kind | SLOT(c).kind, SLOT(c).real, false, __VA_ARGS__)                       \
    OPERATOR_STEP(NAME##_LOCAL, SLOT(b).kind | SLOT(c).kind, SLOT(c).real, true, __VA_ARGS__)                \
    OPERATOR_STEP(NAME##_NUMBER, SLOT(b).kind, step->number, false, __VA_ARGS__)                             \
    OPERATOR_STEP(NAME##_NUMBER_LOCAL, SLOT(b).kind, step->number, true, __VA_ARGS__)
    OPERATOR(ADD, true, l + r)
    OPERATOR(SUB, true, l - r)
    OPERATOR(MUL, true, l * r)
    OPERATOR(DIV, true, l / r)
    OPERATOR(MOD, HaveWholeRemainder(l, r), WholeRemainder(l, r))
    OPERATOR(QUOTIENT, Real_ToInt64(r) > 0, FromBits(Real_ToInt64(l) / Real_ToInt64(r)))
    OPERATOR(AND, true, FromBits(Real_ToInt64(l) & Real_ToInt64(r)))
    OPERATOR(OR, true, FromBits(Real_ToInt64(l) | Real_ToInt64(r)))
    OPERATOR(XOR, true, FromBits(Real_ToInt64(l) ^ Real_ToInt64(r)))
    OPERATOR(SHIFT_LEFT, true, FromBits(static_cast<uint64_t>(Real_ToInt64(l)) << ShiftCount(r)))
    OPERATOR(SHIFT_RIGHT, true, FromBits(Real_ToInt64(l) >> ShiftCount(r)))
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
L_TO_INTEGER:
    if (SLOT(b).kind != VALUE_REAL) goto L_UNARY;
    SLOT(a) = {{.int64 = static_cast<uint32_t>(Real_ToInt32(SLOT(b).real))}, 0, VALUE_INT32};
    NEXT;
L_NEGATE:
    if (SLOT(b).kind != VALUE_REAL) goto L_UNARY;
    PutReal(SLOT(a), -SLOT(b).real);
    NEXT;
L_UNARY:
    HAND_TO(VM_UnaryStep);
L_COMPARE_REALS : {
    const double difference = SLOT(b).real - SLOT(c).real, tolerance = Math_Epsilon;
    if ((SLOT(b).kind | SLOT(c).kind) != VALUE_REAL || std::isnan(difference)) goto L_COMPARE;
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
    if (SLOT(b).kind != VALUE_REAL && SLOT(b).kind != VALUE_BOOL) JUMP_BY(VM_JumpTruthStep);
    JUMP_IF((SLOT(b).real > 0.5) == HAS(WAITS_FOR_TRUE));
L_JUMP_POSITIVE:
    if (SLOT(b).kind != VALUE_INT32) JUMP_BY(VM_JumpTruthStep);
    JUMP_IF((SLOT(b).int32 > 0) == HAS(WAITS_FOR_TRUE));

// The translator has turned jumps that wait for "false" round. A NaN has rules of its own, see
// comparison.cpp.
#define COMPARISON(NAME, CONDITION, OTHER_KINDS)                                                             \
    L_JUMP_##NAME : {                                                                                        \
        const RValue &left = SLOT(b), &right = SLOT(c);                                                      \
        if ((left.kind | right.kind) != VALUE_REAL) goto OTHER_KINDS;                                        \
        const double difference = left.real - right.real, tolerance = Math_Epsilon;                          \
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
    COMPARISON(EQUAL, std::fabs(difference) <= tolerance, jump_on_equality)
    COMPARISON(NOT_EQUAL, std::fabs(difference) > tolerance, jump_on_equality)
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

#define ENTER(record)                                                                                        \
    do {                                                                                                     \
        slots = (record)->Slots();                                                                           \
        step = step->site->firstStep;                                                                        \
        goto * step->label;                                                                                  \
    } while (0)
L_CALL_SCRIPT : {
    const VMCallSite& site = *step->site;
    if (site.generation != VM_CodeGeneration || ProfilerEnabled) HAND_TO(VM_CallScriptStep);
    RECORD->step = step;
    VMCallRecord* callee =
        VM_EnterQuickly(frame, site, RECORD->self, RECORD->other, &SLOT(a) + 1 - step->extra, step->extra);
    if (!callee) HAND_TO(VM_CallScriptStep);
    if (!site.plain) VM_InheritStatics(*callee);
    ENTER(callee);
}
L_CALL_VALUE : {
    if (ProfilerEnabled || frame.traced) HAND_TO(VM_CallValueStep);
    RECORD->step = step;
    VMCallRecord* callee = VM_EnterValue(frame, *RECORD, *step->site, &SLOT(b), step->extra);
    if (!callee) HAND_TO(VM_CallValueStep);
    ENTER(callee);
}
#undef ENTER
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
// Arguments that the form does not have are whatever is at hand.
#define CALL_QUICK(COUNT)                                                                                    \
    L_CALL_QUICK_##COUNT : {                                                                                 \
        if (ProfilerEnabled) goto L_CALL_BUILTIN;                                                            \
        const VMBuiltinSite& site = *step->builtin;                                                          \
        const auto given = [&](int index) -> RValue& {                                                       \
            return index < COUNT ? site.places[index].In(slots) : *slots;                                    \
        };                                                                                                   \
        RECORD->step = step; /* memory can run out */                                                        \
        const RValue result = site.quick(given(0), given(1), given(2), given(3));                            \
        if (result.kind == VALUE_UNSET) goto L_CALL_BUILTIN;                                                 \
        if (HAS(FREES_B))                                                                                    \
            for (const int16_t* taken = step->builtin->taken; *taken; ++taken)                               \
                VM_Drop(RECORD->Slot(*taken));                                                               \
        if (!HAS(IS_STATEMENT) || VM_IsOneOf(result, VM_COUNTED)) ANSWER(result);                            \
        ++step;                                                                                              \
        NEXT;                                                                                                \
    }
    CALL_QUICK(1)
    CALL_QUICK(2)
    CALL_QUICK(3)
    CALL_QUICK(4)
#undef CALL_QUICK
L_ARRAY_LENGTH : {
    if (!VM_IsArray(SLOT(b)) || ProfilerEnabled) goto L_CALL_BUILTIN;
    const RValue length = RValue::Real(SLOT(b).array->length);
    if (HAS(FREES_B)) VM_Drop(SLOT(b));
    ANSWER(length);
}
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
        const RValue* cell = FIND(OBJECT, step->extra, step);                                                \
        if (!cell || !VM_ShareStored(*cell)) HAND_TO(VM_QuickGetMemberStep);                                 \
        ANSWER(*cell);                                                                                       \
    }
#define SET_MEMBER(NAME, OBJECT)                                                                             \
    L_##NAME : {                                                                                             \
        WZObjectBase* object = OBJECT;                                                                       \
        RValue* cell = VariableWriteGuard > 0 ? nullptr : VM_OwnCell(object, step->extra, step);             \
        if (!cell || !VM_SetCell(object, *cell, SLOT(a), HAS(FREES_A))) HAND_TO(VM_QuickSetMemberStep);      \
        NEXT;                                                                                                \
    }
    GET_MEMBER(GET_MEMBER, ObjectIn(SLOT(b)), VM_OwnOrInheritedCell)
    GET_MEMBER(GET_SELF_MEMBER, RECORD->self, VM_OwnOrInheritedCell)
    GET_MEMBER(GET_OTHER_MEMBER, RECORD->other, VM_OwnCell)
    GET_MEMBER(GET_GLOBAL, GlobalObject, VM_OwnCell)
    GET_MEMBER(GET_STATIC, VM_StaticsOf(*RECORD), VM_OwnCell)
    SET_MEMBER(SET_MEMBER, ObjectIn(SLOT(b)))
    SET_MEMBER(SET_OTHER_MEMBER, RECORD->other)
    SET_MEMBER(SET_GLOBAL, GlobalObject)
    SET_MEMBER(SET_STATIC, VM_StaticsOf(*RECORD))
#undef GET_MEMBER
#undef SET_MEMBER
L_SET_SELF_MEMBER : { // which is how constructors and Create events make variables
    WZObjectBase* self = RECORD->self;
    if (!self || self->slots || VariableWriteGuard > 0) HAND_TO(VM_SetMemberStep);
    if (RValue* cell = VM_FindCell(self->variables, step->extra, step)) {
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
