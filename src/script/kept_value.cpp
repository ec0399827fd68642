#include "script/kept_value.h"

#include "script/errors.h"
#include "value/collector/collector.h"
#include "value/conversions.h"

class KeptValueProxy final : public WZObjectBase {
  public:
    explicit KeptValueProxy(KeptValue* keeper) : WZObjectBase(OBJECT_CONTAINER), keeper(keeper) {}

    bool GCMark(uint32_t* bitmap, int bitCount) override {
        if (!WZObjectBase::GCMark(bitmap, bitCount)) return false;
        if (keeper) GC_QueueMark(&keeper->value, 1);
        return true;
    }
    void DetachWeakRefs() override { // the collector can end before the keeper does
        if (keeper) keeper->proxy = nullptr;
        WZObjectBase::DetachWeakRefs();
    }

    KeptValue* keeper; // null once it is gone
};

KeptValue::~KeptValue() {
    RValue_Free(value);
    if (!proxy) return;
    proxy->keeper = nullptr;
    GCObjectContainer_Remove(proxy); // the collector frees it
}

void KeptValue::Set(const RValue& newValue) {
    const uint32_t kind = RValue_GetKind(newValue);
    if (GC_On && !proxy && (kind == VALUE_OBJECT || kind == VALUE_ARRAY)) {
        proxy = new KeptValueProxy(this);
        GCObjectContainer_Add(proxy);
    }
    OwnerScope owner(proxy);
    RValue_Assign(value, newValue);
}

// --- scripts -----------------------------------------------------------------------------------------------

void CheckScriptReference(const RValue& value, const char* function) {
    switch (RValue_GetKind(value)) {
    case VALUE_REAL:
    case VALUE_INT32:
    case VALUE_INT64:
    case VALUE_BOOL:
        return;
    default:
        if (!RValue_GetMethod(value)) Error_Raise("%s :: invalid script reference", function);
    }
}

bool ScriptReference_IsSet(const RValue& value) {
    return RValue_GetKind(value) == VALUE_OBJECT ? RValue_GetMethod(value) != nullptr
                                                 : RValue_ToInt32(value) >= 0;
}
