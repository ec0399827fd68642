// The interpreter's loop. Each step names the place in here that runs it, so going on is one jump. What is
// common is done on the spot; everything else is handed to the step's handler, which answers where to go on.
#include <cmath>

#include "core/memory_manager.h"
#include "core/profiler_marks.h"
#include "core/upcalls.h"
#include "script/code.h"
#include "script/variables.h"
#include "value/comparison.h"
#include "value/conversions.h"
#include "value/ref_array.h"
#include "vm/decoded_code.h"
#include "vm/frame.h"
#include "vm/step_handlers.h"

namespace {

constexpr uint32_t BRANCHES_PER_PUMP = 4096;

// Kinds as bits by the low five bits of the kind word, as RValue's own tests take them.
constexpr uint32_t COUNTED = 1u << VALUE_STRING | 1u << VALUE_ARRAY | 1u << VALUE_PTR;
constexpr uint32_t PLAIN_TO_COPY = ~(COUNTED | 1u << (VALUE_UNSET & 31));

inline bool IsOneOf(const RValue& value, uint32_t kinds) { return kinds >> (value.kind & 31) & 1; }
inline void PutReal(RValue& place, double number) { place = RValue::Real(number); }

// A cell of the object's own that can be read as it stands: set, and no property with a getter.
inline const RValue* PlainCell(const WZObjectBase* object, int id) {
    const RValue* cell = object->slots ? nullptr : object->FindVar(id);
    return cell && IsOneOf(*cell, PLAIN_TO_COPY & ~(1u << VALUE_OBJECT)) ? cell : nullptr;
}

const void* const* Labels = nullptr;

} // namespace

// The compiler must not merge the jumps at the end of the steps: each predicts its own successors.
__attribute__((optimize("no-gcse", "no-crossjumping"))) void VM_RunSteps(VMExecFrame& frame,
                                                                         const VMStep* step) {
#define VM_STEP_LABEL(name) &&L_##name,
    static const void* const LABELS[] = {VM_STEP_KINDS(VM_STEP_LABEL)};
#undef VM_STEP_LABEL
    if (!step) {
        Labels = LABELS;
        return;
    }

    RValue* slots = frame.record->Slots();
    uint32_t branches = 0;

#define RECORD (reinterpret_cast<VMCallRecord*>(slots))
#define NEXT                                                                                                 \
    do {                                                                                                     \
        ++step;                                                                                              \
        goto * step->label;                                                                                  \
    } while (0)
#define JUMP_AWAY                                                                                            \
    do {                                                                                                     \
        step += step->extra;                                                                                 \
        if (__builtin_expect(++branches % BRANCHES_PER_PUMP == 0, 0)) goto pump;                             \
        goto * step->label;                                                                                  \
    } while (0)
#define HAND_TO(handler)                                                                                     \
    do {                                                                                                     \
        RECORD->step = step;                                                                                 \
        step = handler(frame, step);                                                                         \
        slots = frame.record->Slots();                                                                       \
        goto * step->label;                                                                                  \
    } while (0)

    goto * step->label;

pump:
    RECORD->step = step;
    Runner_ProcessMessages();
    goto * step->label;

L_GENERAL:
    HAND_TO(step->handler);
L_STOP:
    return;

    // --- values ---

L_LOAD : {
    RValue& place = slots[step->a];
    place.int64 = step->payload;
    place.flags = 0;
    place.kind = static_cast<uint32_t>(step->extra);
    NEXT;
}
L_LOAD_LOCAL : {
    RValue& place = slots[step->a];
    if (IsOneOf(place, COUNTED)) HAND_TO(VM_StoreStep);
    place.int64 = step->payload;
    place.flags = 0;
    place.kind = static_cast<uint32_t>(step->extra);
    NEXT;
}
L_COPY : {
    const RValue& source = slots[step->b];
    if (!IsOneOf(source, PLAIN_TO_COPY)) HAND_TO(VM_StoreStep);
    slots[step->a] = source;
    NEXT;
}
L_COPY_LOCAL : {
    const RValue& source = slots[step->b];
    if (!IsOneOf(source, PLAIN_TO_COPY) || IsOneOf(slots[step->a], COUNTED)) HAND_TO(VM_StoreStep);
    slots[step->a] = source;
    NEXT;
}
L_MOVE_LOCAL : {
    const RValue& source = slots[step->b];
    if (IsOneOf(source, 1u << VALUE_ARRAY) || IsOneOf(slots[step->a], COUNTED)) HAND_TO(VM_StoreStep);
    slots[step->a] = source;
    NEXT;
}
L_DISCARD:
    if (!IsOneOf(slots[step->b], PLAIN_TO_COPY)) HAND_TO(VM_DiscardStep);
    NEXT;

    // --- arithmetic on reals; everything else goes to the operators ---

#define ARITHMETIC(NAME, EXPRESSION)                                                                         \
    L_##NAME : {                                                                                             \
        const RValue &left = slots[step->b], &right = slots[step->c];                                        \
        if ((left.kind | right.kind) != VALUE_REAL) HAND_TO(VM_BinaryStep);                                  \
        const double l = left.real, r = right.real;                                                          \
        PutReal(slots[step->a], EXPRESSION);                                                                 \
        NEXT;                                                                                                \
    }                                                                                                        \
    L_##NAME##_LOCAL : {                                                                                     \
        const RValue &left = slots[step->b], &right = slots[step->c];                                        \
        if ((left.kind | right.kind) != VALUE_REAL || IsOneOf(slots[step->a], COUNTED))                      \
            HAND_TO(VM_BinaryStep);                                                                          \
        const double l = left.real, r = right.real;                                                          \
        PutReal(slots[step->a], EXPRESSION);                                                                 \
        NEXT;                                                                                                \
    }                                                                                                        \
    L_##NAME##_NUMBER : {                                                                                    \
        const RValue& left = slots[step->b];                                                                 \
        if (left.kind != VALUE_REAL) HAND_TO(VM_BinaryStep);                                                 \
        const double l = left.real, r = step->number;                                                        \
        PutReal(slots[step->a], EXPRESSION);                                                                 \
        NEXT;                                                                                                \
    }                                                                                                        \
    L_##NAME##_NUMBER_LOCAL : {                                                                              \
        const RValue& left = slots[step->b];                                                                 \
        if (left.kind != VALUE_REAL || IsOneOf(slots[step->a], COUNTED)) HAND_TO(VM_BinaryStep);             \
        const double l = left.real, r = step->number;                                                        \
        PutReal(slots[step->a], EXPRESSION);                                                                 \
        NEXT;                                                                                                \
    }
    ARITHMETIC(ADD, l + r)
    ARITHMETIC(SUB, l - r)
    ARITHMETIC(MUL, l * r)
    ARITHMETIC(DIV, l / r)
#undef ARITHMETIC

    // Most remainders are taken of small whole numbers, which the processor divides much faster.
#define REMAINDER(NAME, RIGHT, INTO_LOCAL)                                                                   \
    L_##NAME : {                                                                                             \
        const RValue& left = slots[step->b];                                                                 \
        const double l = left.real, r = RIGHT;                                                               \
        if (left.kind != VALUE_REAL || !(l > 0 && l < 0x1p31 && r >= 1 && r < 0x1p31))                       \
            HAND_TO(VM_BinaryStep);                                                                          \
        const auto wholeLeft = static_cast<int32_t>(l), wholeRight = static_cast<int32_t>(r);                \
        if (wholeLeft != l || wholeRight != r) HAND_TO(VM_BinaryStep);                                       \
        if (INTO_LOCAL && IsOneOf(slots[step->a], COUNTED)) HAND_TO(VM_BinaryStep);                          \
        PutReal(slots[step->a], wholeLeft % wholeRight);                                                     \
        NEXT;                                                                                                \
    }
#define RIGHT_SLOT (slots[step->c].kind == VALUE_REAL ? slots[step->c].real : 0)
    REMAINDER(MOD, RIGHT_SLOT, false)
    REMAINDER(MOD_LOCAL, RIGHT_SLOT, true)
    REMAINDER(MOD_NUMBER, step->number, false)
    REMAINDER(MOD_NUMBER_LOCAL, step->number, true)
#undef REMAINDER
#undef RIGHT_SLOT

L_BINARY:
L_BINARY_NUMBER:
    HAND_TO(VM_BinaryStep);
L_UNARY:
    HAND_TO(VM_UnaryStep);
L_COMPARE:
    HAND_TO(VM_CompareStep);

    // --- jumps ---

L_JUMP:
    JUMP_AWAY;
L_JUMP_BOOL : {
    const RValue& truth = slots[step->b];
    const bool holds = truth.kind == VALUE_INT32 ? truth.int32 != 0 : truth.real != 0;
    if (holds == ((step->flags & VMSTEP_WAITS_FOR_TRUE) != 0)) JUMP_AWAY;
    NEXT;
}
L_JUMP_TRUTH : {
    const RValue& value = slots[step->b];
    if (value.kind != VALUE_REAL && value.kind != VALUE_BOOL) HAND_TO(VM_JumpTruthStep);
    if ((value.real > 0.5) == ((step->flags & VMSTEP_WAITS_FOR_TRUE) != 0)) JUMP_AWAY;
    NEXT;
}

// A NaN among the operands makes no comparison true but has rules of its own, see comparison.cpp.
#define COMPARISON(NAME, CONDITION)                                                                          \
    L_JUMP_##NAME : {                                                                                        \
        const RValue &left = slots[step->b], &right = slots[step->c];                                        \
        if ((left.kind | right.kind) != VALUE_REAL) HAND_TO(VM_JumpComparedStep);                            \
        const double difference = left.real - right.real, tolerance = Math_Epsilon;                          \
        if (std::isnan(difference)) HAND_TO(VM_JumpComparedStep);                                            \
        if ((CONDITION) == ((step->flags & VMSTEP_WAITS_FOR_TRUE) != 0)) JUMP_AWAY;                          \
        NEXT;                                                                                                \
    }                                                                                                        \
    L_JUMP_##NAME##_NUMBER : {                                                                               \
        const RValue& left = slots[step->b];                                                                 \
        if (left.kind != VALUE_REAL) HAND_TO(VM_JumpComparedStep);                                           \
        const double difference = left.real - step->number, tolerance = Math_Epsilon;                        \
        if (std::isnan(difference)) HAND_TO(VM_JumpComparedStep);                                            \
        if ((CONDITION) == ((step->flags & VMSTEP_WAITS_FOR_TRUE) != 0)) JUMP_AWAY;                          \
        NEXT;                                                                                                \
    }
    COMPARISON(LESS, difference < -tolerance)
    COMPARISON(LESS_EQUAL, difference <= tolerance)
    COMPARISON(EQUAL, std::fabs(difference) <= tolerance)
    COMPARISON(NOT_EQUAL, std::fabs(difference) > tolerance)
    COMPARISON(GREATER_EQUAL, difference >= -tolerance)
    COMPARISON(GREATER, difference > tolerance)
#undef COMPARISON
L_JUMP_COMPARED:
    HAND_TO(VM_JumpComparedStep);

    // --- calls ---

L_CALL_SCRIPT : {
    const VMCallSite& site = *step->site;
    RValue* arguments = &slots[step->a] + 1 - step->c;
    VMFunction* function = site.function;
    if (site.generation != VM_CodeGeneration || !site.plain || ProfilerEnabled) HAND_TO(VM_CallScriptStep);
    auto* record = reinterpret_cast<VMCallRecord*>(arguments) - 1;
    if (record->Slots() - function->slotCount < VM_Stack.low) HAND_TO(VM_CallScriptStep);

    RECORD->step = step;
    record->marker = VM_CALL_MARKER;
    record->argumentCount = step->c;
    record->arguments = arguments;
    record->caller = RECORD;
    record->function = function;
    record->self = RECORD->self;
    record->other = RECORD->other;
    record->entry = site.entry;
    record->extras = nullptr;
    VM_ArgumentArea = arguments;
    VM_ArgumentCount = step->c;
    CurrentArrayOwner = reinterpret_cast<int64_t>(record->self);
    frame.record = record;
    slots = record->Slots();
    for (int local = function->localCount; local > 0; --local)
        slots[-local].kind = VALUE_UNSET;
    step = function->steps.data();
    goto * step->label;
}
L_CALL_BUILTIN:
    HAND_TO(VM_CallBuiltinStep);
L_RETURN : {
    VMCallRecord* record = RECORD;
    VMCallRecord* caller = record->caller;
    const RValue result = slots[step->b];
    if (!caller || record->extras || result.kind == VALUE_UNSET || ProfilerEnabled) HAND_TO(VM_ReturnStep);
    slots[step->b].kind = VALUE_UNDEFINED; // the result leaves, whatever slot it stood in
    for (int local = step->c; local > 0; --local)
        RValue_Free(slots[-local]);
    for (int argument = record->argumentCount; argument > 0; --argument)
        RValue_Free(record->arguments[argument - 1]);
    VM_ArgumentArea = caller->arguments;
    VM_ArgumentCount = caller->argumentCount;
    CurrentArrayOwner = reinterpret_cast<int64_t>(caller->self);
    frame.record = caller;
    slots = caller->Slots();
    step = caller->step;
    slots[step->a] = result;
    NEXT;
}

    // --- array elements and variables of objects ---

L_GET_ELEMENT : {
    const RValue &container = slots[step->b], &index = slots[step->c];
    if (container.kind != VALUE_ARRAY || index.kind != VALUE_REAL || (step->flags & VMSTEP_FREES_B))
        HAND_TO(VM_GetElementStep);
    const RefDynamicArrayOfRValue* array = container.array;
    // Written so that a NaN fails as well.
    if (!array || array->owner == 0 || !(index.real >= 0 && index.real < array->length))
        HAND_TO(VM_GetElementStep);
    const RValue& element = array->items[static_cast<int32_t>(index.real)];
    if (!IsOneOf(element, PLAIN_TO_COPY & ~(1u << VALUE_OBJECT))) HAND_TO(VM_GetElementStep);
    slots[step->a] = element;
    NEXT;
}
L_SET_ELEMENT : {
    const RValue &container = slots[step->b], &index = slots[step->c], &value = slots[step->a];
    if (container.kind != VALUE_ARRAY || index.kind != VALUE_REAL) HAND_TO(VM_SetElementStep);
    const RefDynamicArrayOfRValue* array = container.array;
    const bool mayWrite = array && array->owner != 0 && array->arrayFlags == 0 &&
                          (array->owner == CurrentArrayOwner || array->refCount == 1);
    if (!mayWrite || !(index.real >= 0 && index.real < array->length)) HAND_TO(VM_SetElementStep);
    RValue& element = array->items[static_cast<int32_t>(index.real)];
    constexpr uint32_t PLAIN = PLAIN_TO_COPY & ~(1u << VALUE_OBJECT);
    if (!IsOneOf(element, PLAIN) || !IsOneOf(value, PLAIN)) HAND_TO(VM_SetElementStep);
    element = value;
    NEXT;
}
L_GET_MEMBER : {
    const RValue& target = slots[step->b];
    if (target.kind != VALUE_OBJECT || !target.object) HAND_TO(VM_GetMemberStep);
    const RValue* cell = PlainCell(target.object, step->extra);
    if (!cell) HAND_TO(VM_GetMemberStep);
    slots[step->a] = *cell;
    NEXT;
}
L_GET_SELF_MEMBER : {
    const WZObjectBase* self = RECORD->self;
    const RValue* cell = self ? PlainCell(self, step->extra) : nullptr;
    if (!cell) HAND_TO(VM_GetMemberStep);
    slots[step->a] = *cell;
    NEXT;
}
L_GET_GLOBAL : {
    const RValue* cell = GlobalObject ? PlainCell(GlobalObject, step->extra) : nullptr;
    if (!cell) HAND_TO(VM_GetMemberStep);
    slots[step->a] = *cell;
    NEXT;
}
L_SET_OWNER:
    CurrentArrayOwner = step->b ? slots[step->b].int32 : step->payload;
    NEXT;
#undef RECORD
#undef NEXT
#undef JUMP_AWAY
#undef HAND_TO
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
