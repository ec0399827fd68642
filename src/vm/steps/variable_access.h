// Reading and writing a variable wherever an instruction says that it lives. The steps for variables, and the
// errors they report, share what the instruction asked for.
#pragma once

#include "value/rvalue.h"
#include "vm/frame.h"

// In a variable step `word` is the instance kind, `extra` the instruction's operand, b the index, c the
// target, and a the value.
struct VMAccess {
    VMAccess(VMExecFrame& frame, const VMStep* step)
        : VMAccess(frame, step, static_cast<uint32_t>(step->extra)) {}
    VMAccess(VMExecFrame& frame, const VMStep* step, uint32_t operand);

    VMExecFrame& frame;
    VMCallRecord& record;
    const VMStep* step;
    int kind;   // whose variable
    int id = 0; // of the variable
    int index = WHOLE_VALUE;
    const RValue* target; // the value that holds the object, or the container of a key
    const RValue* key;    // which follows its container

    const char* Name() const;
    const char* OwnerName() const;
    bool WantsReference() const { return static_cast<uint32_t>(step->extra) & VMREF_WANTS_REFERENCE; }
    // Whether a built-in variable of the game, and not of instances, is meant.
    bool IsGameVariable() const;
    // The object that a target value stands for; null after an error.
    WZObjectBase* ObjectOfTarget() const;
    void ReportUnresolved() const;
};

// Both answer false when there is no such variable or element, and leave the report to their caller.
bool VM_ReadVariable(const VMAccess& access, RValue& result);
bool VM_WriteVariable(const VMAccess& access, const RValue& value);
// The same for the place of an element that is about to be written into, and becomes an array.
bool VM_ReferToVariable(const VMAccess& access, RValue& result);
[[noreturn]] void VM_ReportFailedWrite(int id);

// The place of a local variable, or null. `holder` is the function's struct, null for locals in the frame.
RValue* VM_FindLocal(VMCallRecord& record, int id, WZObjectBase*& holder);
// The cell of a variable in the locals of this function or of those around it, or null.
RValue* VM_FindInLocalsChain(const VMCallRecord& record, int id, WZObjectBase*& holder);
// Argument `slot` of the function that lies `depth` scopes further out, or null.
RValue* VM_FindArgumentSlot(const VMCallRecord& record, int id);

// An array index as the integer that it counts as. -1 for one that is too large or no number, which as an
// integer could stand for the whole variable.
int VM_IndexOf(const RValue& value);

// --- references to elements, between the instructions that take an array of arrays apart ---

// Such a value never leaves the function: whoever else takes it gets the element instead. The array can lose
// the element in the meantime, so its place is looked up again each time.
constexpr uint32_t VALUE_ELEMENT_REFERENCE = 0x7FFF10;
constexpr uint32_t VALUE_ARGUMENT_REFERENCE = 0x7FFF11; // argument[n], which stays where it is
inline RValue VM_ReferTo(RefDynamicArrayOfRValue* array, int index) {
    return {{.array = array}, static_cast<uint32_t>(index), VALUE_ELEMENT_REFERENCE};
}
inline bool VM_IsReference(const RValue& value) {
    return value.kind == VALUE_ELEMENT_REFERENCE || value.kind == VALUE_ARGUMENT_REFERENCE;
}
// Null when it is gone.
inline RValue* VM_ReferencedElement(const RValue& reference) {
    if (reference.kind == VALUE_ARGUMENT_REFERENCE) return static_cast<RValue*>(reference.pointer);
    const int index = static_cast<int>(reference.flags);
    const RefDynamicArrayOfRValue* array = reference.array;
    return array && index >= 0 && index < array->length ? &array->items[index] : nullptr;
}
RefDynamicArrayOfRValue* VM_ReferencedArray(const RValue& reference); // null for an argument
