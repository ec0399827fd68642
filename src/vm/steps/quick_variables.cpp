// The steps for whole variables that the loop does not find by itself: inherited and new ones, those of other
// instances, and those that instances have built in.
#include "vm/steps/quick_variables.h"

#include "script/code.h"
#include "vm/steps/step_handlers.h"
#include "vm/upcalls.h"

WZObjectBase* VM_FindOwner(const VMCallRecord& record, int kind, int id, const RValue& target) {
    switch (kind) {
    case VMKIND_SELF:
        return record.self;
    case VMKIND_OTHER:
        return record.other;
    case VMKIND_GLOBAL:
        return GlobalObject;
    case VMKIND_STATIC:
        return VM_StaticsOf(record);
    case VMKIND_BUILTIN: {
        const bool isOfTheGame = id >= BuiltIn_InstanceVarCount && id < BUILTIN_VARIABLE_LIMIT;
        return isOfTheGame || Variable_IsGlobalMarked(id) ? nullptr : record.self;
    }
    case VMKIND_VALUE:
        if (target.kind == VALUE_OBJECT) return target.object;
        return target.kind == VALUE_REAL ? Instance_LiveById(Real_ToInt32(target.real)) : nullptr;
    default: // a write to an object goes to all of its instances
        return kind >= 0 ? Instance_OnlyLive(kind) : nullptr;
    }
}

namespace {

// These two scopes have rules of their own for what they lack.
bool Inherits(int kind) { return kind != VMKIND_GLOBAL && kind != VMKIND_STATIC; }

bool Read(VMCallRecord& record, const VMStep* step, int id, const RValue& target) {
    const int kind = static_cast<int>(step->word);
    WZObjectBase* object = kind >= 0 ? Instance_FirstLive(kind) : VM_FindOwner(record, kind, id, target);
    if (!object) return false;
    if (VM_IsBuiltIn(object, id)) {
        RValue value;
        if (!VM_GetBuiltin(object, id, value)) return false;
        VM_PutResult(record, step, value);
        return true;
    }
    if (object->slots) return false;
    const RValue* cell = VM_OwnCell(object, id, step);
    if (!cell && Inherits(kind)) cell = VM_OwnCell(object->prototype, id, step);
    if (!cell || !VM_ShareStored(*cell)) return false;
    VM_PutResult(record, step, *cell);
    return true;
}

bool Write(VMCallRecord& record, const VMStep* step, int id, const RValue& target) {
    const int kind = static_cast<int>(step->word);
    WZObjectBase* object = VM_FindOwner(record, kind, id, target);
    if (!object || VariableWriteGuard > 0) return false;
    const RValue& value = record.Slot(step->a);
    const bool isTaken = step->flags & VMSTEP_FREES_A;
    if (VM_IsBuiltIn(object, id)) return VM_SetBuiltin(object, id, value);
    if (RValue* cell = VM_OwnCell(object, id, step)) return VM_SetCell(object, *cell, value, isTaken);
    return Inherits(kind) && !object->slots && VM_AddVariable(object, id, value, isTaken);
}

} // namespace

[[gnu::flatten]] const VMStep* VM_QuickGetMemberStep(VMExecFrame& frame, const VMStep* step) {
    VMCallRecord& record = *frame.record;
    return Read(record, step, step->extra, record.Slot(step->b)) ? step + 1 : VM_GetMemberStep(frame, step);
}

[[gnu::flatten]] const VMStep* VM_QuickSetMemberStep(VMExecFrame& frame, const VMStep* step) {
    VMCallRecord& record = *frame.record;
    return Write(record, step, step->extra, record.Slot(step->b)) ? step + 1 : VM_SetMemberStep(frame, step);
}

[[gnu::flatten]] const VMStep* VM_QuickGetVariableStep(VMExecFrame& frame, const VMStep* step) {
    VMCallRecord& record = *frame.record;
    const bool done = Read(record, step, step->extra & VMREF_ID, record.Slot(step->c));
    return done ? step + 1 : VM_ReadVariableStep(frame, step);
}

[[gnu::flatten]] const VMStep* VM_QuickSetVariableStep(VMExecFrame& frame, const VMStep* step) {
    VMCallRecord& record = *frame.record;
    const bool done = Write(record, step, step->extra & VMREF_ID, record.Slot(step->c));
    return done ? step + 1 : VM_WriteVariableStep(frame, step);
}
