#include "value/objects/property_accessor.h"

#include "value/collector/collector.h"
#include "value/objects/properties.h"
#include "value/objects/script_object.h"
#include "value/scoped_value.h"
#include "value/upcalls.h"

namespace {

enum AccessorSlot { TARGET, GETTER, SETTER, SLOT_COUNT };

CompiledRoutine Routine(WZObjectBase* accessor, AccessorSlot slot) {
    return reinterpret_cast<CompiledRoutine>(accessor->slots[slot].pointer);
}

// The object that the routines are called for, or null, which was reported.
CInstance* CallSelf(WZObjectBase* accessor, WZObjectBase* self) {
    auto* target = static_cast<WZObjectBase*>(accessor->slots[TARGET].pointer);
    if (!target) target = self;
    if (!target) Error_Raise("Dynamically bound property called with NULL self");
    // Routines name their caller CInstance, whose first and only base is WZObjectBase.
    return reinterpret_cast<CInstance*>(target);
}

} // namespace

WZObjectBase* Property_Create(WZObjectBase* target, CompiledRoutine getter, CompiledRoutine setter) {
    WZObjectBase* accessor = WZObjectBase_Alloc(SLOT_COUNT, VALUE_UNSET, OBJECT_ACCESSOR, true);
    accessor->className = "Property";
    accessor->getOwnProperty = JS_GetOwnProperty;
    accessor->slots[TARGET] = RValue::Ptr(target);
    accessor->slots[GETTER] = RValue::Ptr(reinterpret_cast<void*>(getter));
    accessor->slots[SETTER] = RValue::Ptr(reinterpret_cast<void*>(setter));
    return accessor;
}

bool Property_Get(WZObjectBase* accessor, WZObjectBase* self, int index, RValue& result) {
    CompiledRoutine getter = Routine(accessor, GETTER);
    if (!getter) {
        Error_Raise("Unable to get property");
        return false;
    }
    CInstance* caller = CallSelf(accessor, self);
    if (!caller) return false;

    RValue indexValue = RValue::Int64(index);
    RValue* args[] = {&indexValue};
    ScopedValue answer; // `result` may be the place that the accessor stands in
    getter(caller, caller, answer, 1, args);
    RValue_Free(result);
    result = answer.Take();
    uint32_t kind = RValue_GetKind(result);
    if (kind == VALUE_ARRAY || kind == VALUE_OBJECT || kind == VALUE_ACCESSOR) {
        GC_WriteBarrier(GC_GetOwner(), result.object);
    }
    return true;
}

bool Property_Set(WZObjectBase* accessor, WZObjectBase* self, int index, const RValue& value) {
    CompiledRoutine setter = Routine(accessor, SETTER);
    if (!setter) {
        Error_Raise("Unable to set property");
        return false;
    }
    CInstance* caller = CallSelf(accessor, self);
    if (!caller) return false;

    RValue argument = value;
    RValue indexValue = RValue::Int64(index);
    RValue* args[] = {&argument, &indexValue};
    ScopedValue unused;
    setter(caller, caller, unused, 1, args);
    return true;
}
