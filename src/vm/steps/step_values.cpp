// The careful form of the loop's quick steps on values: operands of any kind, and variables that may have no
// value.
#include <algorithm>

#include "script/errors.h"
#include "value/ref_array.h"
#include "vm/frame.h"
#include "vm/operators/operators.h"
#include "vm/run.h"
#include "vm/steps/step_handlers.h"

namespace {

void FreeOperands(VMCallRecord& record, const VMStep* step) {
    if (step->flags & VMSTEP_FREES_C) RValue_Free(record.Slot(step->c));
    if (step->flags & VMSTEP_FREES_B) RValue_Free(record.Slot(step->b));
}

// Puts a result into a, after the operands have gone: it may take the place of one of them.
void Finish(VMCallRecord& record, const VMStep* step, const RValue& result) {
    FreeOperands(record, step);
    RValue& place = record.Slot(step->a);
    const RValue before = place;
    place = result;
    if (step->flags & VMSTEP_TO_LOCAL) RValue_Free(const_cast<RValue&>(before));
}

bool HasNumber(const VMStep* step) {
    switch (step->kind) {
    case VMStepKind::ADD_NUMBER:
    case VMStepKind::ADD_NUMBER_LOCAL:
    case VMStepKind::SUB_NUMBER:
    case VMStepKind::SUB_NUMBER_LOCAL:
    case VMStepKind::MUL_NUMBER:
    case VMStepKind::MUL_NUMBER_LOCAL:
    case VMStepKind::DIV_NUMBER:
    case VMStepKind::DIV_NUMBER_LOCAL:
    case VMStepKind::MOD_NUMBER:
    case VMStepKind::MOD_NUMBER_LOCAL:
    case VMStepKind::BINARY_NUMBER:
    case VMStepKind::JUMP_LESS_NUMBER:
    case VMStepKind::JUMP_LESS_EQUAL_NUMBER:
    case VMStepKind::JUMP_EQUAL_NUMBER:
    case VMStepKind::JUMP_NOT_EQUAL_NUMBER:
    case VMStepKind::JUMP_GREATER_EQUAL_NUMBER:
    case VMStepKind::JUMP_GREATER_NUMBER:
        return true;
    default:
        return false;
    }
}

// The operands in the order in which the instruction names them.
struct Operands {
    Operands(VMCallRecord& record, const VMStep* step) {
        left = &record.Slot(step->b);
        right = &record.Slot(step->c);
        if (!HasNumber(step)) return;
        const bool onLeft = step->flags & VMSTEP_NUMBER_ON_LEFT;
        const VMInstruction instruction{step->word};
        const bool isWhole = (onLeft ? instruction.SecondType() : instruction.FirstType()) == VMTYPE_INT32;
        number = isWhole ? RValue::Int32(static_cast<int32_t>(step->number)) : RValue::Real(step->number);
        if (onLeft) right = left;
        (onLeft ? left : right) = &number;
    }

    RValue number;
    const RValue* left;
    const RValue* right;
};

} // namespace

const VMStep* VM_BinaryStep(VMExecFrame& frame, const VMStep* step) {
    VM_CheckReads(frame, step);
    VMCallRecord& record = *frame.record;
    const Operands operands(record, step);
    const int opcode = VMInstruction{step->word}.Opcode();
    const bool isArithmetic = opcode <= VMOP_SUB;
    RValue result = RValue::Undefined();
    const bool done = isArithmetic ? VM_Arithmetic(step->word, *operands.left, *operands.right, result)
                                   : VM_Bitwise(step->word, *operands.left, *operands.right, result);
    if (!done) return &VM_StopStep;
    Finish(record, step, result);
    return step + 1;
}

const VMStep* VM_UnaryStep(VMExecFrame& frame, const VMStep* step) {
    VM_CheckReads(frame, step);
    VMCallRecord& record = *frame.record;
    const RValue& operand = record.Slot(step->b);
    const int opcode = VMInstruction{step->word}.Opcode();
    RValue result = RValue::Undefined();
    const bool done = opcode == VMOP_CONV  ? VM_Convert(step->word, operand, result)
                      : opcode == VMOP_NEG ? VM_Negate(step->word, operand, result)
                                           : VM_Not(step->word, operand, result);
    if (!done) return &VM_StopStep;
    Finish(record, step, result);
    return step + 1;
}

// --- comparisons ------------------------------------------------------------------------------------------

namespace {

// False when an exception is on its way.
bool Compare(VMExecFrame& frame, const VMStep* step, bool& holds) {
    VM_CheckReads(frame, step);
    VMCallRecord& record = *frame.record;
    const Operands operands(record, step);
    if (!VM_Compare(step->word, *operands.left, *operands.right, holds)) return false;
    FreeOperands(record, step);
    return true;
}

const VMStep* Jump(const VMStep* step, bool holds) {
    return step + (holds == ((step->flags & VMSTEP_WAITS_FOR_TRUE) != 0) ? step->extra : 1);
}

} // namespace

const VMStep* VM_CompareStep(VMExecFrame& frame, const VMStep* step) {
    bool holds;
    if (!Compare(frame, step, holds)) return &VM_StopStep;
    frame.record->Slot(step->a) = RValue::Bool(holds);
    return step + 1;
}

const VMStep* VM_JumpComparedStep(VMExecFrame& frame, const VMStep* step) {
    bool holds;
    return Compare(frame, step, holds) ? Jump(step, holds) : &VM_StopStep;
}

const VMStep* VM_JumpTruthStep(VMExecFrame& frame, const VMStep* step) {
    VM_CheckReads(frame, step);
    RValue truth = RValue::Undefined();
    VM_Convert(step->word, frame.record->Slot(step->b), truth);
    FreeOperands(*frame.record, step);
    return Jump(step, truth.real != 0);
}

// --- loads, copies and moves ------------------------------------------------------------------------------

const VMStep* VM_StoreStep(VMExecFrame& frame, const VMStep* step) {
    VM_CheckReads(frame, step);
    VMCallRecord& record = *frame.record;
    RValue value = record.Slot(step->b);
    if (step->kind == VMStepKind::LOAD_LOCAL) {
        value.int64 = step->payload;
        value.flags = 0;
        value.kind = static_cast<uint32_t>(step->extra);
    } else if (step->kind == VMStepKind::MOVE_LOCAL) {
        if (RValue_GetKind(value) == VALUE_ARRAY && value.array) value.array->SetOwnerIfNone();
    } else {
        RValue_AddRef(value);
    }
    RValue& place = record.Slot(step->a);
    RValue before = place;
    place = value;
    if (step->flags & VMSTEP_TO_LOCAL) RValue_Free(before);
    return step + 1;
}

const VMStep* VM_DiscardStep(VMExecFrame& frame, const VMStep* step) {
    RValue& value = frame.record->Slot(step->b);
    if (value.kind == VALUE_UNSET) {
        Exception_ThrowReferenceError("DoPopNull : Could not find variable");
        if (ExceptionInFlight.unwinding) return &VM_StopStep;
    }
    RValue_Free(value);
    return step + 1;
}

const VMStep* VM_LoadStringStep(VMExecFrame& frame, const VMStep* step) {
    RValue_CopyConstruct(frame.record->Slot(step->a), frame.record->function->strings[step->extra]);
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
    const VMInstruction instruction =
        frame.record->function->code->At(frame.record->function->OriginOf(step).position);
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
