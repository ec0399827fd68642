// The interpreter's loop. Each step names the place in here that runs it, so going on is one jump. What is
// common is done on the spot; everything else is handed to the step's handler, which answers where to go on.
#include <cmath>
#include <cstring>
#ifdef __SSE2__
#include <emmintrin.h>
#endif

#include "core/memory_manager.h"
#include "core/profiler_marks.h"
#include "script/code.h"
#include "script/variables.h"
#include "value/comparison.h"
#include "value/conversions.h"
#include "value/ref_array.h"
#include "vm/decoded_code.h"
#include "vm/frame.h"
#include "vm/steps/step_handlers.h"
#include "vm/upcalls.h"

namespace {

constexpr uint32_t BRANCHES_PER_PUMP = 4096;

// Kinds as bits by the low five bits of the kind word, as RValue's own tests take them.
constexpr uint32_t COUNTED = 1u << VALUE_STRING | 1u << VALUE_ARRAY | 1u << VALUE_PTR;
constexpr uint32_t PLAIN_TO_COPY = ~(COUNTED | 1u << (VALUE_UNSET & 31));
constexpr uint32_t PLAIN_TO_STORE = PLAIN_TO_COPY & ~(1u << VALUE_OBJECT); // the collector need not know

inline bool IsOneOf(const RValue& value, uint32_t kinds) { return kinds >> (value.kind & 31) & 1; }
inline void PutReal(RValue& place, double number) { place = RValue::Real(number); }

// Towards zero; a negative number for what fits in no integer, NaN included.
inline int64_t Truncated(double number) {
#ifdef __SSE2__
    return _mm_cvttsd_si64(_mm_set_sd(number)); // the instruction has a result for every number
#else
    return Real_ToInt64(number);
#endif
}

inline int64_t WholeOrZero(const RValue& value) {
    const int64_t whole = Truncated(value.real);
    return value.kind == VALUE_REAL && static_cast<double>(whole) == value.real ? whole : 0;
}

// Negative for what is no number.
inline int64_t ArrayIndex(const RValue& index) {
    return index.kind == VALUE_REAL ? Truncated(index.real) : index.kind == VALUE_INT32 ? index.int32 : -1;
}

// A cell of the object's own that can be used as it stands: set, and no property with a getter.
inline RValue* PlainCell(const WZObjectBase* object, const VMStep* step) {
    const VariableMap* variables = object && !object->slots ? object->Variables() : nullptr;
    const VariableMap::Entry* entry = variables ? variables->FindAgain(step->extra, step->place) : nullptr;
    return entry && IsOneOf(*entry->value, PLAIN_TO_STORE) ? entry->value : nullptr;
}

inline WZObjectBase* ObjectIn(const RValue& value) {
    return value.kind == VALUE_OBJECT ? value.object : nullptr;
}

const void* const* Labels = nullptr;
uint32_t BranchCount = 0; // over all runs, since many short loops keep the window waiting as well

} // namespace

// The compiler must not merge the jumps at the end of the steps, since each predicts its own successors, nor
// the halves of a value.
#if defined(__GNUC__) && !defined(__clang__)
#define KEEP_STEPS_APART __attribute__((optimize("no-gcse", "no-crossjumping", "no-tree-slp-vectorize")))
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
    uint32_t branches = BranchCount;
    const struct Counted {
        const uint32_t& branches;
        ~Counted() { BranchCount = branches; } // exceptions leave as well
    } counted{branches};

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

jump_by_handler : {
    const VMStep* jump = step;
    RECORD->step = jump;
    step = jump->kind == VMStepKind::JUMP_TRUTH ? VM_JumpTruthStep(frame, jump)
                                                : VM_JumpComparedStep(frame, jump);
    slots = frame.record->Slots();
    const bool jumped = step != jump + 1 && step != &VM_StopStep;
    if (!jumped || ++branches % BRANCHES_PER_PUMP != 0) goto * step->label;
}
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
    RValue& place = SLOT(a);
    place.int64 = step->payload;
    place.flags = 0;
    place.kind = static_cast<uint32_t>(step->extra);
    NEXT;
}
L_LOAD_LOCAL : {
    RValue& place = SLOT(a);
    if (IsOneOf(place, COUNTED)) HAND_TO(VM_StoreStep);
    place.int64 = step->payload;
    place.flags = 0;
    place.kind = static_cast<uint32_t>(step->extra);
    NEXT;
}
L_COPY : {
    const RValue& source = SLOT(b);
    if (!IsOneOf(source, PLAIN_TO_COPY)) HAND_TO(VM_StoreStep);
    VM_CopyValue(SLOT(a), source);
    NEXT;
}
L_COPY_LOCAL : {
    const RValue& source = SLOT(b);
    if (!IsOneOf(source, PLAIN_TO_COPY) || IsOneOf(SLOT(a), COUNTED)) HAND_TO(VM_StoreStep);
    VM_CopyValue(SLOT(a), source);
    NEXT;
}
L_MOVE_LOCAL : {
    const RValue& source = SLOT(b);
    if (IsOneOf(source, 1u << VALUE_ARRAY) || IsOneOf(SLOT(a), COUNTED)) HAND_TO(VM_StoreStep);
    VM_CopyValue(SLOT(a), source);
    NEXT;
}
L_DISCARD:
    if (!IsOneOf(SLOT(b), PLAIN_TO_COPY)) HAND_TO(VM_DiscardStep);
    NEXT;

    // --- arithmetic on reals; everything else goes to the operators ---

#define ARITHMETIC(NAME, EXPRESSION)                                                                         \
    L_##NAME : {                                                                                             \
        const RValue &left = SLOT(b), &right = SLOT(c);                                                      \
        if ((left.kind | right.kind) != VALUE_REAL) HAND_TO(VM_BinaryStep);                                  \
        const double l = left.real, r = right.real;                                                          \
        PutReal(SLOT(a), EXPRESSION);                                                                        \
        NEXT;                                                                                                \
    }                                                                                                        \
    L_##NAME##_LOCAL : {                                                                                     \
        const RValue &left = SLOT(b), &right = SLOT(c);                                                      \
        if ((left.kind | right.kind) != VALUE_REAL || IsOneOf(SLOT(a), COUNTED)) HAND_TO(VM_BinaryStep);     \
        const double l = left.real, r = right.real;                                                          \
        PutReal(SLOT(a), EXPRESSION);                                                                        \
        NEXT;                                                                                                \
    }                                                                                                        \
    L_##NAME##_NUMBER : {                                                                                    \
        const RValue& left = SLOT(b);                                                                        \
        if (left.kind != VALUE_REAL) HAND_TO(VM_BinaryStep);                                                 \
        const double l = left.real, r = step->number;                                                        \
        PutReal(SLOT(a), EXPRESSION);                                                                        \
        NEXT;                                                                                                \
    }                                                                                                        \
    L_##NAME##_NUMBER_LOCAL : {                                                                              \
        const RValue& left = SLOT(b);                                                                        \
        if (left.kind != VALUE_REAL || IsOneOf(SLOT(a), COUNTED)) HAND_TO(VM_BinaryStep);                    \
        const double l = left.real, r = step->number;                                                        \
        PutReal(SLOT(a), EXPRESSION);                                                                        \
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
        const RValue& left = SLOT(b);                                                                        \
        const int64_t l = Truncated(left.real), r = RIGHT;                                                   \
        const bool small = l > 0 && l <= INT32_MAX && r > 0 && r <= INT32_MAX;                               \
        if (left.kind != VALUE_REAL || !small || static_cast<double>(l) != left.real)                        \
            HAND_TO(VM_BinaryStep);                                                                          \
        if (INTO_LOCAL && IsOneOf(SLOT(a), COUNTED)) HAND_TO(VM_BinaryStep);                                 \
        PutReal(SLOT(a), static_cast<int32_t>(l) % static_cast<int32_t>(r));                                 \
        NEXT;                                                                                                \
    }
    REMAINDER(MOD, WholeOrZero(SLOT(c)), false)
    REMAINDER(MOD_LOCAL, WholeOrZero(SLOT(c)), true)
    REMAINDER(MOD_NUMBER, step->extra, false)
    REMAINDER(MOD_NUMBER_LOCAL, step->extra, true)
#undef REMAINDER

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
    const RValue& truth = SLOT(b);
    const bool holds = truth.kind == VALUE_INT32 ? truth.int32 != 0 : truth.real != 0;
    if (holds == ((step->flags & VMSTEP_WAITS_FOR_TRUE) != 0)) JUMP_AWAY;
    NEXT;
}
L_JUMP_TRUTH : {
    const RValue& value = SLOT(b);
    if (value.kind != VALUE_REAL && value.kind != VALUE_BOOL) goto jump_by_handler;
    if ((value.real > 0.5) == ((step->flags & VMSTEP_WAITS_FOR_TRUE) != 0)) JUMP_AWAY;
    NEXT;
}

// The translator has turned jumps that wait for "false" round. A NaN has rules of its own, see
// comparison.cpp.
#define COMPARISON(NAME, CONDITION)                                                                          \
    L_JUMP_##NAME : {                                                                                        \
        const RValue &left = SLOT(b), &right = SLOT(c);                                                      \
        const double difference = left.real - right.real, tolerance = Math_Epsilon;                          \
        if ((left.kind | right.kind) != VALUE_REAL || std::isnan(difference)) goto jump_by_handler;          \
        if (CONDITION) JUMP_AWAY;                                                                            \
        NEXT;                                                                                                \
    }                                                                                                        \
    L_JUMP_##NAME##_NUMBER : {                                                                               \
        const RValue& left = SLOT(b);                                                                        \
        const double difference = left.real - step->number, tolerance = Math_Epsilon;                        \
        if (left.kind != VALUE_REAL || std::isnan(difference)) goto jump_by_handler;                         \
        if (CONDITION) JUMP_AWAY;                                                                            \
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
    goto jump_by_handler;

    // --- calls ---

L_CALL_SCRIPT : {
    const VMCallSite& site = *step->site;
    RValue* arguments = &SLOT(a) + 1 - step->extra;
    VMFunction* function = site.function;
    if (site.generation != VM_CodeGeneration || !site.plain || ProfilerEnabled) HAND_TO(VM_CallScriptStep);
    auto* record = reinterpret_cast<VMCallRecord*>(arguments) - 1;
    if (record->Slots() - function->slotCount < VM_Stack.low) HAND_TO(VM_CallScriptStep);

    RECORD->step = step;
    record->marker = VM_CALL_MARKER;
    record->argumentCount = step->extra;
    record->arguments = arguments;
    record->caller = RECORD;
    record->function = function;
    record->self = RECORD->self;
    record->other = RECORD->other;
    record->entry = site.entry;
    record->extras = nullptr;
    VM_ArgumentArea = arguments;
    VM_ArgumentCount = step->extra;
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
    const RValue result = SLOT(b);
    if (!caller || record->extras || result.kind == VALUE_UNSET || ProfilerEnabled) HAND_TO(VM_ReturnStep);
    SLOT(b).kind = VALUE_UNDEFINED; // the result leaves, whatever slot it stood in
    for (int local = step->extra; local > 0; --local)
        RValue_Free(slots[-local]);
    for (int argument = record->argumentCount; argument > 0; --argument)
        RValue_Free(record->arguments[argument - 1]);
    VM_ArgumentArea = caller->arguments;
    VM_ArgumentCount = caller->argumentCount;
    CurrentArrayOwner = reinterpret_cast<int64_t>(caller->self);
    frame.record = caller;
    slots = caller->Slots();
    step = caller->step;
    SLOT(a) = result;
    NEXT;
}

    // --- array elements and variables of objects ---

L_GET_ELEMENT : {
    const RValue &container = SLOT(b), &index = SLOT(c);
    if (container.kind != VALUE_ARRAY || (step->flags & VMSTEP_FREES_B)) HAND_TO(VM_GetElementStep);
    const RefDynamicArrayOfRValue* array = container.array;
    const auto place = static_cast<uint64_t>(ArrayIndex(index));
    if (!array || array->owner == 0 || place >= static_cast<uint32_t>(array->length))
        HAND_TO(VM_GetElementStep);
    const RValue& element = array->items[place];
    if (!IsOneOf(element, PLAIN_TO_STORE)) HAND_TO(VM_GetElementStep);
    VM_CopyValue(SLOT(a), element);
    NEXT;
}
L_SET_ELEMENT : {
    const RValue &container = SLOT(b), &index = SLOT(c), &value = SLOT(a);
    if (container.kind != VALUE_ARRAY) HAND_TO(VM_SetElementStep);
    const RefDynamicArrayOfRValue* array = container.array;
    const bool mayWrite = array && array->owner != 0 && array->arrayFlags == 0 &&
                          (array->owner == CurrentArrayOwner || array->refCount == 1);
    const auto place = static_cast<uint64_t>(ArrayIndex(index));
    if (!mayWrite || place >= static_cast<uint32_t>(array->length)) HAND_TO(VM_SetElementStep);
    RValue& element = array->items[place];
    if (!IsOneOf(element, PLAIN_TO_STORE) || !IsOneOf(value, PLAIN_TO_STORE)) HAND_TO(VM_SetElementStep);
    VM_CopyValue(element, value);
    NEXT;
}
#define GET_MEMBER(NAME, OBJECT)                                                                             \
    L_##NAME : {                                                                                             \
        const RValue* cell = PlainCell(OBJECT, step);                                                        \
        if (!cell) HAND_TO(VM_GetMemberStep);                                                                \
        VM_CopyValue(SLOT(a), *cell);                                                                        \
        NEXT;                                                                                                \
    }
// A variable keeps its attributes, whatever is written into it.
#define SET_MEMBER(NAME, OBJECT)                                                                             \
    L_##NAME : {                                                                                             \
        const RValue& value = SLOT(a);                                                                       \
        RValue* cell = PlainCell(OBJECT, step);                                                              \
        if (!cell || !IsOneOf(value, PLAIN_TO_STORE) || VariableWriteGuard > 0) HAND_TO(VM_SetMemberStep);   \
        cell->int64 = value.int64;                                                                           \
        cell->kind = value.kind;                                                                             \
        NEXT;                                                                                                \
    }
    GET_MEMBER(GET_MEMBER, ObjectIn(SLOT(b)))
    GET_MEMBER(GET_SELF_MEMBER, RECORD->self)
    GET_MEMBER(GET_GLOBAL, GlobalObject)
    SET_MEMBER(SET_MEMBER, ObjectIn(SLOT(b)))
    SET_MEMBER(SET_SELF_MEMBER, RECORD->self)
    SET_MEMBER(SET_GLOBAL, GlobalObject)
#undef GET_MEMBER
#undef SET_MEMBER
L_SET_OWNER:
    CurrentArrayOwner = step->b ? SLOT(b).int32 : step->payload;
    NEXT;
#undef RECORD
#undef SLOT
#undef NEXT
#undef JUMP_AWAY
#undef HAND_TO
}

void VM_CountBranch() {
    if (++BranchCount % BRANCHES_PER_PUMP == 0) Runner_ProcessMessages();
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
