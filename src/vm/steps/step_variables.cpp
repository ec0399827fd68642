// The steps for variables, array elements and the small instructions around them.
#include "script/builtin_variables.h"
#include "script/errors.h"
#include "script/methods.h"
#include "script/variables.h"
#include "value/collector/collector.h"
#include "value/element_references.h"
#include "value/objects/properties.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"
#include "vm/operators/operators.h"
#include "vm/steps/step_handlers.h"
#include "vm/steps/variable_access.h"
#include "vm/upcalls.h"

namespace {

constexpr int HIGHEST_INDEX = 32000;

VMInstruction InstructionOf(const VMCallRecord& record, const VMStep* step) {
    const int position = record.function->OriginOf(step).position;
    return record.function->code->At(position);
}

// The number behind self in messages.
int KindForMessage(const VMAccess& access) {
    ScopedValue id;
    if (access.kind != VMKIND_SELF || !access.record.self ||
        access.record.self->objectKind != OBJECT_INSTANCE)
        return access.kind;
    Variable_BuiltIn_Get(access.record.self, Variable_BuiltIn_Find("id"), WHOLE_VALUE, id);
    return VM_ItemInt32(id);
}

[[noreturn]] void ReportRead(const VMAccess& access, bool isUnset) {
    if (isUnset && InstructionOf(access.record, access.step).Opcode() == VMOP_PUSH_GLOBAL)
        VM_Error("global variable name '%s' index (%d) not set before reading it.", access.Name(), access.id);
    if (isUnset)
        VM_Error("Variable %s.%s(%d, %d) not set before reading it.", access.OwnerName(), access.Name(),
                 access.id, access.index);
    if (IndexOutOfRange.set)
        VM_Error("Push :: Execution Error - Variable Index [%d] out of range [%d] - %d.%s(%d,%d)",
                 IndexOutOfRange.index, IndexOutOfRange.length, access.kind, access.Name(), access.id,
                 access.index);
    if (Variable_NoInstance)
        VM_Error("Unable to find any instance for object index '%d' name '%s'", access.kind,
                 Object_GetName(access.kind));
    VM_Error("Push :: Execution Error - Variable Get %d.%s(%d, %d)", KindForMessage(access), access.Name(),
             access.id, access.index);
}

void ForgetFaults() {
    LastReferencedArray = nullptr;
    IndexOutOfRange.set = false;
    Variable_NoInstance = false;
}

ScopedValue ReadOrReport(const VMAccess& access) {
    ForgetFaults();
    ScopedValue result;
    const bool read = VM_ReadVariable(access, result);
    if (!read || result.kind == VALUE_UNSET) ReportRead(access, result.kind == VALUE_UNSET);
    return result;
}

void WriteOrReport(const VMAccess& access, const RValue& value) {
    ForgetFaults();
    const bool written = VM_WriteVariable(access, value);
    if (IndexOutOfRange.set)
        VM_Error("Pop :: Execution Error - Variable Index [%d] out of range [%d] - %d.%s(%d,%d)",
                 IndexOutOfRange.index, IndexOutOfRange.length, access.kind, access.Name(), access.id,
                 access.index);
    if (!written) VM_ReportFailedWrite(access.id);
}

void FreeOperands(const VMAccess& access) {
    if (access.step->flags & VMSTEP_FREES_B) RValue_Free(access.record.Slot(access.step->b));
    if (!(access.step->flags & VMSTEP_FREES_C)) return;
    RValue_Free(access.record.Slot(access.step->c));
    if (access.kind == VMKIND_KEY) RValue_Free((&access.record.Slot(access.step->c))[1]);
}

} // namespace

const VMStep* VM_JumpOnValueKindStep(VMExecFrame& frame, const VMStep* step) {
    return step + (VM_ItemInt32(frame.record->Slot(step->b)) == VMKIND_VALUE ? step->extra : 1);
}

const VMStep* VM_ReadVariableStep(VMExecFrame& frame, const VMStep* step) {
    const VMAccess access(frame, step);
    ScopedValue result = ReadOrReport(access);
    FreeOperands(access);
    VM_PutResult(access.record, step, result.Take());
    return step + 1;
}

namespace {

// What the loop's quick steps ask for, in the form of an instruction: a whole variable of an object.
struct MemberAccess : VMAccess {
    MemberAccess(VMExecFrame& frame, const VMStep* step)
        : VMAccess(frame, step, static_cast<uint32_t>(step->extra) | VMREF_NO_INDEX) {
        target = &record.Slot(step->b);
    }
};

} // namespace

const VMStep* VM_GetMemberStep(VMExecFrame& frame, const VMStep* step) {
    VM_CheckReads(frame, step);
    const MemberAccess access(frame, step);
    ScopedValue result = ReadOrReport(access);
    FreeOperands(access);
    VM_PutResult(access.record, step, result.Take());
    return step + 1;
}

const VMStep* VM_SetMemberStep(VMExecFrame& frame, const VMStep* step) {
    const MemberAccess access(frame, step);
    const ScopedValue value = VM_TakeOperand(access.record, step->a, step->flags & VMSTEP_FREES_A);
    WriteOrReport(access, value);
    FreeOperands(access);
    return step + 1;
}

// push.l in a function that keeps its locals in a struct.
const VMStep* VM_ReadLocalStep(VMExecFrame& frame, const VMStep* step) {
    VMCallRecord& record = *frame.record;
    const WZObjectBase* locals = record.LocalsObject();
    const RValue* cell = locals ? locals->FindSlot(step->extra) : nullptr;
    if (!cell || cell->kind == VALUE_UNSET) VM_ReportUnset(frame, record.function->OriginOf(step).position);
    RValue_CopyConstruct(record.Slot(step->a), *cell);
    return step + 1;
}

const VMStep* VM_ReadBuiltinStep(VMExecFrame& frame, const VMStep* step) {
    VMCallRecord& record = *frame.record;
    const int id = step->extra, count = Variable_BuiltIn_Count();
    if (id >= count) VM_Error("DoPushBuiltin :: variable index is out of range %d max is %d", id, count);
    ScopedValue result = ScopedValue::Owning(RValue::Real(0));
    Variable_BuiltIn_Get(id < BuiltIn_InstanceVarCount ? record.self : nullptr, id, WHOLE_VALUE, result);
    record.Slot(step->a) = result.Take();
    return step + 1;
}

const VMStep* VM_WriteVariableStep(VMExecFrame& frame, const VMStep* step) {
    const VMAccess access(frame, step);
    ScopedValue value = VM_TakeOperand(access.record, step->a, step->flags & VMSTEP_FREES_A);
    const VMInstruction instruction = InstructionOf(access.record, step);
    const bool valueWasOnTop = instruction.FirstType() == VMTYPE_INT32;
    if (valueWasOnTop && access.WantsReference()) value.flags &= ~PROPERTY_CONFIGURABLE;

    WriteOrReport(access, value);
    FreeOperands(access);
    return step + 1;
}

// --- deleting ---------------------------------------------------------------------------------------------

namespace {

bool DeleteFromStruct(const VMAccess& access) {
    if (RValue_GetKind(*access.target) != VALUE_OBJECT || !access.target->object) return false;
    WZObjectBase* object = access.target->object;
    ScopedValue name;
    if (JS_ToString(name, *access.key) != JS_DONE) return false;
    return JS_DeleteProperty(object, RValue_GetText(name), false);
}

bool DeleteVariable(const VMAccess& access) {
    WZObjectBase* holder = nullptr;
    RValue* cell = nullptr;
    switch (access.kind) {
    case VMKIND_LOCAL:
        // Locals stay; the answer only tells whether this one holds undefined.
        cell = VM_FindLocal(access.record, access.id, holder);
        return cell && RValue_GetKind(*cell) == VALUE_UNDEFINED;
    case VMKIND_KEY:
        return DeleteFromStruct(access);
    case VMKIND_SCOPE_CHAIN:
        return Variable_DeleteScoped(access.id, access.index);
    case VMKIND_LOCALS_CHAIN:
        cell = VM_FindInLocalsChain(access.record, access.id, holder);
        if (!cell || !(cell->flags & PROPERTY_CONFIGURABLE)) return false;
        RValue_Free(*cell);
        cell->int64 = 0;
        cell->kind = VALUE_UNDEFINED;
        return true;
    default:
        return false; // nothing else can be deleted
    }
}

} // namespace

const VMStep* VM_DeleteVariableStep(VMExecFrame& frame, const VMStep* step) {
    const VMAccess access(frame, step);
    const bool hasTarget = access.kind == VMKIND_VALUE || access.kind == VMKIND_KEY;
    if (hasTarget && access.target->kind == VALUE_UNSET)
        Exception_ThrowReferenceError("Cannot find variable to delete");
    const bool deleted = DeleteVariable(access);
    FreeOperands(access);
    access.record.Slot(step->a) = RValue::Bool(deleted);
    return step + 1;
}

// --- array elements ---------------------------------------------------------------------------------------

namespace {

[[noreturn]] void ReportIndex(VMExecFrame& frame, const VMStep* step, const char* side) {
    const VMCallRecord& record = *frame.record;
    const int position = record.function->OriginOf(step).position;
    const int id = static_cast<int>(record.function->code->Operand(position) & VMREF_ID);
    const int index = IndexOutOfRange.index;
    VM_Error("%s :: Execution Error - Variable Index [%d] out of range [%d] - %d.%s(%d,%d)", side, index,
             IndexOutOfRange.length, record.function->code->At(position).Short(), Code_Variable_GetName(id),
             id, index);
}

void RaiseIndexFault() {
    Error_Raise("Variable Index [%d] out of range [%d]", IndexOutOfRange.index, IndexOutOfRange.length);
}

} // namespace

const VMStep* VM_GetElementStep(VMExecFrame& frame, const VMStep* step) {
    VM_CheckReads(frame, step);
    VMCallRecord& record = *frame.record;
    RValue& container = record.Slot(step->b);
    RValue* place = VM_IsReference(container) ? VM_ReferencedElement(container) : &container;
    ScopedValue result;
    ForgetFaults();
    const int index = VM_IndexOf(record.Slot(step->c));
    if (!place || !Array_GetIndexed(result, *place, nullptr, index)) {
        if (InstructionOf(record, step).Opcode() != VMOP_BREAK) ReportIndex(frame, step, "Push");
        RaiseIndexFault();
    }
    if (step->flags & VMSTEP_FREES_C) RValue_Free(record.Slot(step->c));
    if (step->flags & VMSTEP_FREES_B) RValue_Free(container);
    VM_PutResult(record, step, result.Take());
    return step + 1;
}

const VMStep* VM_SetElementStep(VMExecFrame& frame, const VMStep* step) {
    VM_CheckReads(frame, step);
    VMCallRecord& record = *frame.record;
    ForgetFaults();
    const int index = VM_IndexOf(record.Slot(step->c));
    Array_SetIndexed(record.Slot(step->b), record.Slot(step->a), nullptr, index);
    if (IndexOutOfRange.set) ReportIndex(frame, step, "Pop");
    if (step->flags & VMSTEP_FREES_C) RValue_Free(record.Slot(step->c));
    if (step->flags & VMSTEP_FREES_A) RValue_Free(record.Slot(step->a));
    return step + 1;
}

namespace {

// Engine routines answer a pointer to the element, which the next change of the array would leave dangling.
const VMStep* FinishReference(VMCallRecord& record, const VMStep* step, ScopedValue& result, int index) {
    if (RValue_GetKind(result) == VALUE_PTR && LastReferencedArray)
        static_cast<RValue&>(result) = VM_ReferTo(LastReferencedArray, index);
    record.Slot(step->a) = result.Take();
    return step + 1;
}

} // namespace

const VMStep* VM_ReferToVariableStep(VMExecFrame& frame, const VMStep* step) {
    const VMAccess access(frame, step);
    ScopedValue result;
    ForgetFaults();
    const bool found = VM_ReferToVariable(access, result);
    if (!found || result.kind == VALUE_UNSET) ReportRead(access, result.kind == VALUE_UNSET);
    FreeOperands(access);
    return FinishReference(access.record, step, result, access.index);
}

const VMStep* VM_ReferToElementStep(VMExecFrame& frame, const VMStep* step) {
    VMCallRecord& record = *frame.record;
    const int index = VM_IndexOf(record.Slot(step->c));
    const bool grows = static_cast<uint32_t>(step->extra) & VMREF_NO_INDEX;
    ScopedValue result;
    ForgetFaults();
    if (!Array_GetIndexed(result, record.Slot(step->b), nullptr, index, true, grows))
        ReportIndex(frame, step, "Push");
    if (step->flags & VMSTEP_FREES_C) RValue_Free(record.Slot(step->c));
    return FinishReference(record, step, result, index);
}

const VMStep* VM_DescendStep(VMExecFrame& frame, const VMStep* step) {
    VMCallRecord& record = *frame.record;
    RValue container;
    VM_CopyValue(container, record.Slot(step->b));
    RValue* place = VM_IsReference(container) ? VM_ReferencedElement(container) : &container;
    const int index = VM_IndexOf(record.Slot(step->c));
    RefDynamicArrayOfRValue* array = place && RValue_GetKind(*place) == VALUE_ARRAY ? place->array : nullptr;
    if (!array) {
        Error_Raise("variable is not an array");
    } else if (index < 0) {
        Error_Raise("Variable Index [%d] out of range [%d]", index, array->length);
    } else {
        array->SetOwnerIfNone();
        if (VM_IsReference(container)) Array_BecomeWritable(*place, VM_ReferencedArray(container));
        array = place->array;
        if (index >= array->length && !array->SetLength(int64_t{index} + 1))
            VM_Error("variable is not an array");
        RValue& element = array->items[index];
        if (RValue_GetKind(element) != VALUE_ARRAY) {
            RValue_Free(element);
            element = RValue::Array(RefDynamicArrayOfRValue_Create());
            GC_WriteBarrier(array, element.array);
        }
        LastReferencedArray = array;
    }
    if (step->flags & VMSTEP_FREES_B) RValue_Free(record.Slot(step->b));
    record.Slot(step->a) = VM_ReferTo(array, index);
    return step + 1;
}

const VMStep* VM_DereferenceStep(VMExecFrame& frame, const VMStep* step) {
    RValue& place = frame.record->Slot(step->a);
    if (!VM_IsReference(place)) return step + 1;
    const RValue* element = VM_ReferencedElement(place);
    place = RValue::Undefined();
    if (element) RValue_CopyConstruct(place, *element);
    return step + 1;
}

const VMStep* VM_SetReferencedElementStep(VMExecFrame& frame, const VMStep* step) {
    VMCallRecord& record = *frame.record;
    const RValue& reference = record.Slot(step->b);
    const int index = VM_IndexOf(record.Slot(step->c));
    RValue* place = VM_IsReference(reference) ? VM_ReferencedElement(reference) : nullptr;
    if (!place) {
        Error_Raise("Array setup incorrect");
    } else {
        ForgetFaults();
        OwnerScope owner(VM_ReferencedArray(reference));
        Array_SetIndexed(*place, record.Slot(step->a), nullptr, index);
        LastReferencedArray = nullptr;
    }
    if (IndexOutOfRange.set) RaiseIndexFault();
    if (step->flags & VMSTEP_FREES_C) RValue_Free(record.Slot(step->c));
    if (step->flags & VMSTEP_FREES_B) RValue_Free(record.Slot(step->b));
    if (step->flags & VMSTEP_FREES_A) RValue_Free(record.Slot(step->a));
    return step + 1;
}

// --- small instructions -----------------------------------------------------------------------------------

const VMStep* VM_CheckIndexStep(VMExecFrame& frame, const VMStep* step) {
    const int index = VM_ItemInt32(frame.record->Slot(step->b));
    if (index < 0) VM_Error("Array index must be positive");
    if (index >= HIGHEST_INDEX) VM_Error("Array index must be < %d", HIGHEST_INDEX);
    return step + 1;
}

const VMStep* VM_IsStaticReadyStep(VMExecFrame& frame, const VMStep* step) {
    VMCallRecord& record = *frame.record;
    const bool isReady =
        record.entry && CCode_GetMethodPrototype(record.entry)->FindSlot(STATICS_READY_VARIABLE);
    record.Slot(step->a) = RValue::Bool(isReady);
    return step + 1;
}

const VMStep* VM_SetStaticReadyStep(VMExecFrame& frame, const VMStep* step) {
    if (CCode* entry = frame.record->entry)
        CCode_GetMethodPrototype(entry)->GetSlot(STATICS_READY_VARIABLE) = RValue::Real(1);
    return step + 1;
}
