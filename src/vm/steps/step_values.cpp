// The careful form of the loop's quick steps on values: operands of any kind, and variables that may have no
// value.
#include <algorithm>
#include <cmath>
#include <optional>

#include "script/errors.h"
#include "value/comparison.h"
#include "vm/frame.h"
#include "vm/operators/operators.h"
#include "vm/run.h"
#include "vm/steps/step_handlers.h"

namespace {

void FreeOperands(VMCallRecord& record, const VMStep* step) {
    if (step->flags & VMSTEP_FREES_C) VM_Drop(record.Slot(step->c));
    if (step->flags & VMSTEP_FREES_B) VM_Drop(record.Slot(step->b));
}

// Puts a result into a, after the operands have gone: it may take the place of one of them.
void Finish(VMCallRecord& record, const VMStep* step, const RValue& result) {
    FreeOperands(record, step);
    VM_PutResult(record, step, result);
}

bool HasNumber(const VMStep* step) {
    using enum VMStepKind;
    const VMStepKind kind = step->kind;
    if (kind >= ADD && kind < BINARY) return (static_cast<int>(kind) - static_cast<int>(ADD)) & 2;
    return kind == BINARY_NUMBER || kind == COUNT_DOWN ||
           (kind >= JUMP_LESS_NUMBER && kind <= JUMP_GREATER_NUMBER);
}

bool HasText(const VMStep* step) {
    return step->kind == VMStepKind::JUMP_EQUAL_TEXT || step->kind == VMStepKind::JUMP_NOT_EQUAL_TEXT;
}

// The operands in the order in which the instruction names them.
struct Operands {
    Operands(VMCallRecord& record, const VMStep* step) {
        left = &record.Slot(step->b);
        right = &record.Slot(step->c);
        if (HasText(step)) right = &(constant = RValue::String(step->text));
        if (!HasNumber(step)) return;
        const bool onLeft = step->flags & VMSTEP_NUMBER_ON_LEFT;
        const VMInstruction instruction{step->word};
        const int type = onLeft ? instruction.SecondType() : instruction.FirstType();
        constant = type == VMTYPE_INT32               ? RValue::Int32(static_cast<int32_t>(step->number))
                   : step->flags & VMSTEP_WIDE_NUMBER ? RValue::Int64(static_cast<int64_t>(step->number))
                                                      : RValue::Real(step->number);
        if (onLeft) right = left;
        (onLeft ? left : right) = &constant;
    }

    RValue constant;
    const RValue* left;
    const RValue* right;
};

// A text that nobody will read again in its short form grows where it stands.
RValue JoinTexts(const VMStep* step, RefString* left, RefString* right) {
    const bool leftEnds =
        step->flags & VMSTEP_FREES_B || (step->flags & VMSTEP_TO_LOCAL && step->a == step->b);
    if (!leftEnds || !left || !right || !left->TryAppend(*right))
        return RValue::String(RefString_Concat(left, right));
    left->AddRef();
    return RValue::String(left);
}

} // namespace

[[gnu::flatten]] const VMStep* VM_BinaryStep(VMExecFrame& frame, const VMStep* step) {
    VM_CheckReads(frame, step);
    VMCallRecord& record = *frame.record;
    const Operands operands(record, step);
    const RValue &left = *operands.left, &right = *operands.right;
    const VMInstruction instruction{step->word};
    const int opcode = instruction.Opcode();
    if (VM_AreTextOperands(instruction, left, right) && opcode == VMOP_ADD && instruction.Mode() == 0)
        Finish(record, step, JoinTexts(step, left.string, right.string));
    else
        Finish(record, step,
               opcode <= VMOP_SUB ? VM_Arithmetic(step->word, left, right)
                                  : VM_Bitwise(step->word, left, right));
    return step + 1;
}

const VMStep* VM_UnaryStep(VMExecFrame& frame, const VMStep* step) {
    VM_CheckReads(frame, step);
    VMCallRecord& record = *frame.record;
    const int opcode = VMInstruction{step->word}.Opcode();
    const auto compute = opcode == VMOP_CONV ? VM_Convert : opcode == VMOP_NEG ? VM_Negate : VM_Not;
    Finish(record, step, compute(step->word, record.Slot(step->b)));
    return step + 1;
}

// --- comparisons ------------------------------------------------------------------------------------------

namespace {

bool Compare(VMExecFrame& frame, const VMStep* step) {
    VM_CheckReads(frame, step);
    VMCallRecord& record = *frame.record;
    const Operands operands(record, step);
    const bool holds = VM_Compare(step->word, *operands.left, *operands.right);
    FreeOperands(record, step);
    return holds;
}

const VMStep* Jump(const VMStep* step, bool holds) {
    return step + (holds == ((step->flags & VMSTEP_WAITS_FOR_TRUE) != 0) ? step->extra : 1);
}

// For two variables; nothing where one would have to be converted.
std::optional<bool> AreEqual(const RValue& left, const RValue& right) {
    constexpr uint32_t REALS = 1u << VALUE_REAL | 1u << VALUE_BOOL;
    if (VM_IsOneOf(left, REALS) && VM_IsOneOf(right, REALS)) {
        const double difference = left.real - right.real;
        if (std::isnan(difference)) return std::nullopt;
        return std::fabs(difference) <= Math_Epsilon;
    }
    if (left.kind == right.kind) {
        if (left.kind == VALUE_OBJECT || left.kind == VALUE_ARRAY) return left.pointer == right.pointer;
        if (left.kind == VALUE_UNDEFINED && left.int32 == right.int32) return true;
        return std::nullopt;
    }
    constexpr uint32_t DEFINED = REALS | value_detail::REFERENCES;
    if (right.kind == VALUE_UNDEFINED && VM_IsOneOf(left, DEFINED)) return false;
    return std::nullopt;
}

} // namespace

const VMStep* VM_CompareStep(VMExecFrame& frame, const VMStep* step) {
    VMCallRecord& record = *frame.record;
    const bool asksForEquality =
        step->kind == VMStepKind::COMPARE_REALS && (step->extra == 0b010 || step->extra == 0b101);
    if (asksForEquality && VM_IsText(record.Slot(step->b)) && VM_IsText(record.Slot(step->c))) {
        const bool equal = record.Slot(step->b).string->ReadsAs(*record.Slot(step->c).string);
        Finish(record, step, RValue::Bool(equal == (step->extra == 0b010)));
        return step + 1;
    }
    const bool holds = Compare(frame, step);
    record.Slot(step->a) = RValue::Bool(holds);
    return step + 1;
}

[[gnu::flatten, gnu::noinline]] const VMStep* VM_JumpComparedStep(VMExecFrame& frame, const VMStep* step) {
    return Jump(step, Compare(frame, step));
}

const VMStep* VM_QuickJumpEqualStep(VMExecFrame& frame, const VMStep* step) {
    VMCallRecord& record = *frame.record;
    const std::optional<bool> equal = AreEqual(record.Slot(step->b), record.Slot(step->c));
    if (!equal) return VM_JumpComparedStep(frame, step);
    FreeOperands(record, step);
    return step + (*equal == (step->kind == VMStepKind::JUMP_EQUAL) ? step->extra : 1);
}

const VMStep* VM_JumpTruthStep(VMExecFrame& frame, const VMStep* step) {
    VM_CheckReads(frame, step);
    const RValue truth = VM_Convert(step->word, frame.record->Slot(step->b));
    FreeOperands(*frame.record, step);
    return Jump(step, truth.real != 0);
}

// --- copies -----------------------------------------------------------------------------------------------

const VMStep* VM_CopyStep(VMExecFrame& frame, const VMStep* step) {
    VM_CheckReads(frame, step);
    VMCallRecord& record = *frame.record;
    RValue value = record.Slot(step->b);
    RValue_AddRef(value);
    VM_PutResult(record, step, value);
    return step + 1;
}

const VMStep* VM_DiscardUnsetStep(VMExecFrame& frame, const VMStep* step) {
    Exception_ThrowReferenceError("DoPopNull : Could not find variable");
    return step + 1;
}

// Two blocks of values on top of the stack change places. The deepest value stands in a.
const VMStep* VM_RotateStep(VMExecFrame& frame, const VMStep* step) {
    const int upper = static_cast<int>(step->word), lower = step->extra;
    RValue* top = &frame.record->Slot(step->a) - (upper + lower - 1);
    std::rotate(top, top + upper, top + upper + lower);
    return step + 1;
}

const VMStep* VM_CheckVariableStep(VMExecFrame& frame, const VMStep* step) {
    if (frame.record->Slot(step->b).kind == VALUE_UNSET)
        VM_ReportUnset(frame, frame.record->function->OriginOf(step).position);
    return step + 1;
}

// What a compiler would not write. The error is the instruction's own, and comes when it runs.
const VMStep* VM_UnhandledStep(VMExecFrame& frame, const VMStep* step) {
    const DecodedCode& code = *frame.record->function->code;
    const int position = frame.record->function->OriginOf(step).position;
    if (const char* damage = code.DamageAt(position)) {
        VM_ReportDamage({damage, position});
        throw VMCodeEnded{};
    }
    const VMInstruction instruction = code.At(position);
    switch (instruction.Opcode()) {
    case VMOP_CONV:
        VM_Error("DoConv :: Execution Error");
    case VMOP_POP:
    case VMOP_POP_KEY: {
        const int form = instruction.FirstType();
        const bool isForm = form == VMTYPE_INT32 || form == VMTYPE_VARIABLE;
        VM_Error(isForm ? "Pop :: Execution Engine" : "Pop :: Execution Error - Instruction malformed");
    }
    case VMOP_DUP:
        Error_Raise("Argument type %d currently unhandled by DoDup swap mode", instruction.word >> 16 & 0xFF);
        return step + 1;
    case VMOP_BREAK:
        VM_Error("Unhandled break instruction %08x", instruction.Short());
    default:
        VM_Error("DoCall :: Execution Engine type error");
    }
}

const VMStep* VM_DamageStep(VMExecFrame& frame, const VMStep* step) {
    const VMFunction& function = *frame.record->function;
    VM_ReportDamage({function.damages[step->extra], function.OriginOf(step).position});
    throw VMCodeEnded{};
}
