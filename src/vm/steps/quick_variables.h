// Variables of objects as the interpreter's quick steps reach them. What quick_values.h says of answering
// false or null holds here too.
#pragma once

#include "script/builtin_variables.h"
#include "script/variables.h"
#include "vm/frame.h"
#include "vm/steps/variable_access.h"

// A variable of the object's own. The step remembers where the last object had it.
inline RValue* VM_OwnCell(const WZObjectBase* object, int id, const VMStep* step) {
    if (!object || object->slots) [[unlikely]]
        return nullptr;
    return object->variables.FindAgain(id, step->place);
}

// One of the statics of a struct that lacks the variable. What instances have built in would come before
// theirs.
inline RValue* VM_InheritedCell(const WZObjectBase* object, int id, const VMStep* step) {
    return object->objectKind == OBJECT_STRUCT ? VM_OwnCell(object->prototype, id, step) : nullptr;
}
inline RValue* VM_OwnOrInheritedCell(const WZObjectBase* object, int id, const VMStep* step) {
    if (!object || object->slots) [[unlikely]]
        return nullptr;
    if (RValue* cell = object->variables.FindAgain(id, step->place)) return cell;
    return VM_InheritedCell(object, id, step);
}

inline WZObjectBase* VM_StaticsOf(const VMCallRecord& record) {
    return record.entry ? record.entry->statics : nullptr;
}

// For an object without a slot array that lacks the variable.
inline bool VM_AddVariable(WZObjectBase* object, int id, const RValue& value, bool isTaken) {
    const bool mayHaveSetter = object->prototype && object->prototype->FindSlot(id);
    if (mayHaveSetter || object->defaultKind != VALUE_UNSET) return false;
    RValue& cell = object->AddVar(id, VariableNaming::inCode);
    if (!VM_IsOneOf(value, VM_PLAIN_TO_STORE)) {
        cell = RValue::Unset();
        if (!VM_Admit(object, value, isTaken)) return false; // the careful step takes the cell as it is
    }
    VM_PutValue(cell, value.int64, PROPERTY_NORMAL, value.kind);
    return true;
}

// A variable keeps its attributes, whatever is written into it.
inline bool VM_SetCell(WZObjectBase* object, RValue& cell, const RValue& value, bool isTaken) {
    if (!VM_MakeWay(object, cell, value, isTaken)) return false;
    VM_PutValue(cell, value.int64, cell.flags, value.kind);
    return true;
}

inline bool VM_IsInstance(const WZObjectBase* object) {
    return object && object->objectKind == OBJECT_INSTANCE;
}

inline bool VM_IsBuiltIn(const WZObjectBase* object, int id) {
    return id < BuiltIn_InstanceVarCount && VM_IsInstance(object);
}

// `out` holds nothing yet.
inline bool VM_GetBuiltin(WZObjectBase* instance, int id, RValue& out) {
    const auto get = BuiltIn_Routines[id].get;
    out = RValue::Unset();
    return get && get(Object_AsCaller(instance), WHOLE_VALUE, out) && out.kind != VALUE_UNSET;
}

inline bool VM_SetBuiltin(WZObjectBase* instance, int id, const RValue& value) {
    const auto set = BuiltIn_Routines[id].set;
    if (!set || (value.kind != VALUE_REAL && value.kind != VALUE_BOOL)) return false;
    if (!set(Object_AsCaller(instance), WHOLE_VALUE, value)) VM_ReportFailedWrite(id);
    return true;
}

// The one object that an instance kind names for reading and writing alike. `target` is for VMKIND_VALUE.
WZObjectBase* VM_FindOwner(const VMCallRecord& record, int kind, int id, const RValue& target);

// The variable that a step for one of its elements names.
inline RValue* VM_CellOfElementStep(VMCallRecord& record, const VMStep* step) {
    const int kind = static_cast<int>(step->word), id = step->extra & VMREF_ID;
    const RValue& target = record.Slot(step->c);
    const WZObjectBase* owner = kind == VMKIND_SELF     ? record.self
                                : kind == VMKIND_GLOBAL ? GlobalObject
                                : kind == VMKIND_VALUE && target.kind == VALUE_OBJECT
                                    ? target.object
                                    : VM_FindOwner(record, kind, id, target);
    return VM_OwnCell(owner, id, step);
}

// The place of an array within an array, which is about to be written into.
inline bool VM_ReferToInner(const RValue& container, const RValue& index, bool grows, RValue& reference) {
    const RValue* element = VM_Element(container, index);
    if (!element || element->kind != VALUE_ARRAY || !VM_IsWritable(*container.array)) return false;
    RefDynamicArrayOfRValue* array = container.array;
    if (grows && ArrayCopyOnWrite) array->owner = CurrentArrayOwner;
    reference = VM_ReferTo(array, static_cast<int>(element - array->items));
    return true;
}
