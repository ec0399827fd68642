#include "value/objects/script_object.h"

#include <algorithm>
#include <new>
#include <utility>

#include "value/arguments.h"
#include "value/collector/collector_state.h"
#include "value/collector/object_release.h"
#include "value/upcalls.h"

namespace {

RValue EmptyCell(uint32_t kind) {
    RValue cell = RValue::Unset();
    cell.kind = kind;
    return cell;
}

} // namespace

WZObjectBase::WZObjectBase(ObjectKind kind, int slotCount, uint32_t defaultKind)
    : objectKind(kind), defaultKind(defaultKind), slotCount(slotCount) {
    GC_RegisterObject(this);
}

// On the collector thread this finds nothing left to do that the main thread could notice: the object was
// taken off every list and emptied before.
WZObjectBase::~WZObjectBase() {
    if (tableSlot >= 0) GC_ForgetObject(this);
    WZObjectBase::DetachWeakRefs();
    FreeContents();
}

// --- variables by id ---

RValue& WZObjectBase::GetOrAddVar(int id) {
    if (RValue* cell = FindVar(id)) return *cell;
    return AddVar(id, VariableNaming::computed) = EmptyCell(defaultKind);
}

void WZObjectBase::NoteDisposeMethod() { Collector.table.SetNeedsCare(tableSlot); }

RValue& WZObjectBase::GetSlot(int id) { return slots && IsSlot(id) ? slots[id] : GetOrAddVar(id); }

RValue& WZObjectBase::GetVarRef(int id) {
    RValue* cell = FindSlot(id);
    if (!cell && prototype) cell = prototype->FindVar(id);
    if (!cell) return GetOrAddVar(id);
    WZObjectBase* accessor = RValue_GetAccessor(*cell);
    if (!accessor) return *cell;
    RValue& answer = ArgScratch_AllocValue();
    Property_Get(accessor, this, WHOLE_VALUE, answer);
    return answer;
}

RValue& WZObjectBase::GetVarRefForWrite(int id) {
    if (RValue* own = FindSlot(id)) return *own;
    RValue* inherited = prototype ? prototype->FindVar(id) : nullptr;
    RValue& cell = GetOrAddVar(id);
    if (inherited) {
        OwnerScope owner(this);
        RValue_CopyConstruct(cell, *inherited);
    }
    return cell;
}

// --- variables by position ---

void WZObjectBase::AllocateSlots(int count) {
    if (count > slotCapacity) {
        auto* moved = static_cast<RValue*>(MemoryManager_Alloc(count * sizeof(RValue), false));
        if (!moved) throw std::bad_alloc();
        std::copy(slots, slots + slotCapacity, moved);
        std::fill(moved + slotCapacity, moved + count, EmptyCell(defaultKind));
        MemoryManager_Free(slots);
        slots = moved;
        slotCapacity = count;
    }
    slotCount = count;
}

void WZObjectBase::GrowSlots(int index, const RValue& value) {
    RValue item = value; // growing may move the value, if it is one of this object's
    if (index >= slotCapacity) {
        const int64_t roomy = std::max<int64_t>(slotCapacity + slotCapacity / 2, int64_t(index) + 1);
        const int count = slots ? slotCount : 0;
        AllocateSlots(static_cast<int>(std::min<int64_t>(roomy, INT32_MAX)));
        slotCount = count;
    }
    if (index >= slotCount) {
        std::fill(slots + slotCount, slots + index, RValue::Undefined());
        slotCount = index + 1;
    }
    OwnerScope owner(this);
    RValue_Assign(slots[index], item);
    slots[index].flags = PROPERTY_HIDDEN;
}

// --- variables by name ---

RValue& WZObjectBase::GetVarByName(const char* name) { return GetSlot(Code_Variable_FindAlloc(name)); }

namespace {

// Members may be called like built-in variables, whose names have ids of their own.
int FindVariableId(const char* name) {
    const int id = Code_Variable_Lookup(name);
    return id >= 0 ? id : Variable_BuiltIn_Find(name);
}

} // namespace

RValue* WZObjectBase::FindVarByName(const char* name) {
    const int id = FindVariableId(name);
    return id < 0 ? nullptr : &GetSlot(id);
}

bool WZObjectBase::HasVar(const char* name) const {
    if (!Variables()) return false;
    const int id = FindVariableId(name);
    const RValue* cell = id < 0 ? nullptr : FindVar(id);
    return cell && RValue_GetKind(*cell) != VALUE_UNSET;
}

// `value` already holds its own reference.
void WZObjectBase::SetMember(const char* name, RValue value, uint32_t propertyFlags) {
    RValue& member = GetVarByName(name);
    value.flags = propertyFlags;
    RValue_Free(member);
    member = value;
}

void WZObjectBase::Add(const char* name, const RValue& value, uint32_t propertyFlags) {
    if (!IsExtensible()) return;
    OwnerScope owner(this);
    RValue copy;
    SetMember(name, RValue_CopyConstruct(copy, value), propertyFlags);
}

void WZObjectBase::AddString(const char* name, const char* text, uint32_t propertyFlags) {
    if (IsExtensible()) SetMember(name, RValue::String(text), propertyFlags);
}

void WZObjectBase::AddInt(const char* name, int number, uint32_t propertyFlags) {
    AddReal(name, number, propertyFlags);
}

void WZObjectBase::AddReal(const char* name, double number, uint32_t propertyFlags) {
    if (IsExtensible()) SetMember(name, RValue::Real(number), propertyFlags);
}

void WZObjectBase::AddObject(const char* name, WZObjectBase* object, uint32_t propertyFlags) {
    if (!IsExtensible()) return;
    SetMember(name, RValue::Object(object), propertyFlags);
    GC_WriteBarrier(this, object);
}

void WZObjectBase::AddPtr(const char* name, void* pointer, uint32_t propertyFlags) {
    if (IsExtensible()) SetMember(name, RValue::Ptr(pointer), propertyFlags);
}

void WZObjectBase::AddInt64(const char* name, int64_t number, uint32_t propertyFlags) {
    if (IsExtensible()) SetMember(name, RValue::Int64(number), propertyFlags);
}

void WZObjectBase::AddBool(const char* name, bool truth, uint32_t propertyFlags) {
    if (IsExtensible()) SetMember(name, RValue::Bool(truth), propertyFlags);
}
