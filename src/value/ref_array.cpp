#include "value/ref_array.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>

#include "core/memory_manager.h"
#include "core/start_value.h"
#include "value/collector/collector.h"
#include "value/collector/object_release.h"
#include "value/element_references.h"
#include "value/scoped_value.h"
#include "value/upcalls.h"

int64_t CurrentArrayOwner = 0;
WZObjectBase* CurrentContainer = nullptr;
RefDynamicArrayOfRValue* LastReferencedArray = nullptr;
bool ArrayCopyOnWrite = true;
const StartValue CopyOnWriteAtStart(ArrayCopyOnWrite);
bool ArrayWriterTakesOver = false;
ArrayIndexFault IndexOutOfRange;

// --- the array itself ---

RefDynamicArrayOfRValue::RefDynamicArrayOfRValue() : WZObjectBase(OBJECT_ARRAY) {}

RefDynamicArrayOfRValue::~RefDynamicArrayOfRValue() { Clear(); }

// Appending is what games do most, so storage that grows gets room for more. What lies beyond the length is
// not initialised.
bool RefDynamicArrayOfRValue::SetCapacity(int64_t newCapacity) {
    if (newCapacity == 0) {
        DropStorage();
        return true;
    }
    RValue* moved = fewItems;
    if (newCapacity > FEW_ITEMS)
        moved = static_cast<RValue*>(MemoryManager_Alloc(newCapacity * sizeof(RValue), false));
    if (!moved) return false;
    if (length > 0) memmove(static_cast<void*>(moved), items, length * sizeof(RValue));
    if (items && items != fewItems) MemoryManager_Free(items);
    items = moved;
    capacity = static_cast<int32_t>(std::max<int64_t>(newCapacity, FEW_ITEMS));
    return true;
}

bool RefDynamicArrayOfRValue::SetLength(int64_t newLength) {
    if (newLength < 0 || newLength > INT32_MAX) return false;
    if (newLength > capacity) {
        int64_t roomy = capacity == 0 ? newLength : std::max<int64_t>(newLength, int64_t(capacity) * 2);
        if (!SetCapacity(std::min<int64_t>(roomy, INT32_MAX))) return false;
    }
    if (newLength > length) {
        memset(static_cast<void*>(items + length), 0, (newLength - length) * sizeof(RValue));
    }
    while (length > newLength) {
        RValue_Free(items[--length]);
    }
    length = static_cast<int32_t>(newLength);
    if (length < capacity / 4) SetCapacity(length);
    return true;
}

void RefDynamicArrayOfRValue::PushSlowly(const RValue& item) {
    RValue copy = item; // growing may move the item, if it is one of this array's
    if (length < capacity)
        ++length;
    else if (!SetLength(int64_t(length) + 1))
        return;
    items[length - 1] = copy;
    if (copy.kind == VALUE_OBJECT) return GC_WriteBarrier(this, copy.object);
    OwnerScope owner(this);
    RValue_AddRef(items[length - 1]);
}

bool RefDynamicArrayOfRValue::GCMark(uint32_t* bitmap, int bitCount) {
    if (!WZObjectBase::GCMark(bitmap, bitCount)) return false;
    GC_QueueMark(items, length);
    return true;
}

void RefDynamicArrayOfRValue::FreeDeferred(GCFreeList& freeList) {
    WZObjectBase::FreeDeferred(freeList);
    for (int i = 0; i < length; ++i) {
        freeList.Release(items[i]);
    }
    DropStorage();
}

// --- making arrays ---

RefDynamicArrayOfRValue* Array_CloneWithOwner(RefDynamicArrayOfRValue* source, int64_t owner) {
    if (!source) return nullptr;
    RefDynamicArrayOfRValue* clone = RefDynamicArrayOfRValue_Create();
    clone->owner = owner;
    if (!clone->SetLength(source->length)) return clone;
    OwnerScope scope(clone);
    for (int i = 0; i < source->length; ++i) {
        RValue_CopyConstruct(clone->items[i], source->items[i]);
    }
    source->Release();
    return clone;
}

namespace {

// Room for `count` elements in a value that held nothing.
RValue* BecomeArray(RValue& value, int count) {
    value.array = RefDynamicArrayOfRValue_Create();
    value.kind = VALUE_ARRAY;
    return value.array->SetLength(count) ? value.array->items : nullptr;
}

} // namespace

void Array_CreateFromReals(RValue& value, int count, const double* reals) {
    RValue* items = BecomeArray(value, count);
    for (int i = 0; items && i < count; ++i) {
        items[i] = RValue::Real(reals[i]);
    }
}

void Array_CreateReals(RValue& value, int count, ...) {
    RValue* items = BecomeArray(value, count);
    va_list reals;
    va_start(reals, count);
    for (int i = 0; items && i < count; ++i) {
        items[i] = RValue::Real(va_arg(reals, double));
    }
    va_end(reals);
}

void Array_CreateMixed(RValue& value, int count, ...) {
    RValue* items = BecomeArray(value, count);
    va_list pairs;
    va_start(pairs, count);
    for (int i = 0; items && i < count; ++i) {
        double real = va_arg(pairs, double);
        const char* text = va_arg(pairs, const char*);
        items[i] = text ? RValue::String(text) : RValue::Real(real);
    }
    va_end(pairs);
}

// --- elements ---

namespace {

void ReportBadIndex(const RefDynamicArrayOfRValue* array, int index) {
    IndexOutOfRange = {true, index, 0, array ? array->length : 0, -1};
}

WZObjectBase* OrGlobal(WZObjectBase* container) { return container ? container : GlobalObject; }

// The value lets go of what it holds.
void BecomeEmptyArray(RValue& value, WZObjectBase* container) {
    RefDynamicArrayOfRValue* array = RefDynamicArrayOfRValue_Create();
    RValue_Free(value);
    value = RValue::Array(array);
    GC_WriteBarrier(container, array);
}

} // namespace

void Array_BecomeWritable(RValue& value, WZObjectBase* container) {
    if (!ArrayCopyOnWrite || value.array->owner == CurrentArrayOwner) return;
    if (value.array->refCount == 1) {
        if (ArrayWriterTakesOver) value.array->owner = CurrentArrayOwner;
        return;
    }
    value.array = Array_CloneWithOwner(value.array, CurrentArrayOwner);
    GC_WriteBarrier(container, value.array);
}

RValue* RValue_GetArrayElementPtr(const RValue& value, int index) {
    uint32_t kind = RValue_GetKind(value);
    if (kind == VALUE_UNSET) Error_Raise("ARRAY argument is unset");
    if (kind != VALUE_ARRAY || !value.array || index < 0 || index >= value.array->length) return nullptr;
    return &value.array->items[index];
}

bool Array_GetIndexed(RValue& result, RValue& container, WZObjectBase* self, int index, bool forWrite,
                      bool grow) {
    bool isArray = RValue_GetKind(container) == VALUE_ARRAY;
    if (!isArray && forWrite && index >= 0) {
        BecomeEmptyArray(container, OrGlobal(CurrentContainer));
    } else if (!isArray) {
        WZObjectBase* accessor = RValue_GetAccessor(container);
        if (accessor) {
            Property_Get(accessor, self, index, result);
            return true;
        }
        if (index != WHOLE_VALUE) Error_Raise("trying to index a variable which is not an array");
        RValue_Assign(result, container);
        return true;
    }

    RefDynamicArrayOfRValue* array = container.array;
    if (array) array->SetOwnerIfNone();
    if (index == WHOLE_VALUE) {
        RValue_Assign(result, container);
        return true;
    }
    if (array && index >= 0 && forWrite && grow) {
        Array_BecomeWritable(container, OrGlobal(CurrentContainer));
        array = container.array;
        if (ArrayCopyOnWrite) array->owner = CurrentArrayOwner;
        if (index >= array->length) array->SetLength(int64_t(index) + 1);
    }
    if (!array || index < 0 || index >= array->length) {
        ReportBadIndex(array, index);
        RValue_Free(result);
        result.real = 0;
        result.kind = VALUE_REAL;
        return false;
    }

    RValue& element = array->items[index];
    if (forWrite) {
        if (RValue_GetKind(element) != VALUE_ARRAY) BecomeEmptyArray(element, array);
        RValue_Free(result);
        result = Reference_To(element);
        LastReferencedArray = array;
        return true;
    }
    if (WZObjectBase* accessor = RValue_GetAccessor(element)) {
        Property_Get(accessor, self, index, result);
    } else {
        RValue_Assign(result, element);
    }
    LastReferencedArray = nullptr;
    return true;
}

void Array_SetIndexed(RValue& container, const RValue& source, WZObjectBase* self, int index) {
    bool isArray = RValue_GetKind(container) == VALUE_ARRAY;
    if ((!isArray && index == WHOLE_VALUE) || RValue_GetAccessor(container)) {
        RValue_StoreWithAccessor(container, source, self, index);
        return;
    }
    if (index == WHOLE_VALUE) {
        if (RValue_GetKind(source) == VALUE_ARRAY && source.array) source.array->SetOwnerIfNone();
        if (&container != &source) RValue_Assign(container, source);
        return;
    }
    if (index < 0) return ReportBadIndex(isArray ? container.array : nullptr, index);
    if (!isArray || !container.array) {
        // The source may be the container itself, or hang on what it holds.
        ScopedValue kept = ScopedValue::CopyOf(source);
        BecomeEmptyArray(container, OrGlobal(GC_GetOwner()));
        container.array->SetOwnerIfNone();
        Array_SetElement(container, kept, self, index);
        return;
    }
    Array_BecomeWritable(container, OrGlobal(GC_GetOwner()));
    container.array->SetOwnerIfNone();
    Array_SetElement(container, source, self, index);
}

void Array_SetElement(RValue& value, const RValue& source, WZObjectBase* self, int index) {
    RefDynamicArrayOfRValue* array = value.array;
    if (array->arrayFlags & ARRAY_IMMUTABLE) Error_Raise("Unable to write to immutable array");
    RValue item = source; // growing may move the source, if it is one of this array's elements
    bool grown = index < array->length || array->SetLength(int64_t(index) + 1);
    if (index < 0 || !grown) {
        ReportBadIndex(array, index);
        return;
    }
    RValue& element = array->items[index];
    // Nothing for the collector or an accessor.
    if (!RValue_HoldsReference(item) && element.kind != VALUE_OBJECT) {
        RValue_Assign(element, item);
        return;
    }
    OwnerScope owner(array);
    RValue_StoreWithAccessor(element, item, self, index);
}

void RValue_StoreWithAccessor(RValue& target, const RValue& source, WZObjectBase* self, int index) {
    if (WZObjectBase* accessor = RValue_GetAccessor(target)) {
        Property_Set(accessor, self, index, source);
    } else if (&target != &source) {
        RValue_Assign(target, source);
    }
}

void Array_PushValue(RValue& array, const RValue& item) {
    if (RValue_GetKind(array) == VALUE_ARRAY && array.array) array.array->Push(item);
}
