#include "value/collector/object_release.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "core/time/timing.h"
#include "value/collector/collector_state.h"
#include "value/objects/properties.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"
#include "value/upcalls.h"

// --- pools: structs come and go in great numbers, so emptied ones are used again ---

namespace {

#ifdef ZORVANE_BLOCK_POOLS
constexpr bool POOLS_ON = true;
#else
constexpr bool POOLS_ON = false; // sanitizers shall see each object go
#endif

// Chained through their prototypes.
WZObjectBase* Pools[OBJECT_KIND_COUNT];

bool MayBeUsedAgain(const WZObjectBase* object) {
    return POOLS_ON && Object_IsPooledKind(object->objectKind);
}

// The collector thread has had it last, so it lies in another processor's cache.
void Prefetch(const WZObjectBase* object) {
    constexpr size_t CACHE_LINE = 64;
    for (size_t offset = 0; object && offset < sizeof(*object); offset += CACHE_LINE)
        __builtin_prefetch(reinterpret_cast<const char*>(object) + offset, 1);
}

} // namespace

WZObjectBase* WZObjectBase_Alloc(int slotCount, uint32_t defaultKind, ObjectKind kind, bool withSlotArray) {
    constexpr int BETWEEN_LOOKS_AT_THE_THREAD = 64;
    static unsigned misses = 0;
    if (!Pools[kind] && ++misses % BETWEEN_LOOKS_AT_THE_THREAD == 0) GC_ReclaimMemory();
    WZObjectBase* object = Pools[kind];
    if (object) {
        Pools[kind] = object->prototype;
        Prefetch(Pools[kind]);
        object->Renew(slotCount, defaultKind);
    } else {
        object = new WZObjectBase(kind, slotCount, defaultKind);
    }
    if (withSlotArray) object->AllocateSlots(slotCount);
    return object;
}

void WZObjectBase::Renew(int newSlotCount, uint32_t newDefaultKind) {
    className = nullptr;
    flags = OBJECT_EXTENSIBLE;
    markEpoch = 0;
    slotCount = newSlotCount;
    defaultKind = newDefaultKind;
    getOwnProperty = nullptr;
    deleteProperty = nullptr;
    defineOwnProperty = nullptr;
    prototype = nullptr;
    GC_RegisterObject(this);
}

void WZObjectBase_FreePools() { WZObjectBase_FreePools(INT64_MAX); }

int64_t WZObjectBase_FreePools(int64_t budget) {
    constexpr int BETWEEN_LOOKS_AT_THE_CLOCK = 8;
    const int64_t start = Timing_Time();
    int freed = 0;
    for (WZObjectBase*& pool : Pools) {
        while (pool) {
            delete std::exchange(pool, pool->prototype);
            if (++freed % BETWEEN_LOOKS_AT_THE_CLOCK == 0 && Timing_Time() - start > budget) return 0;
        }
    }
    return std::max<int64_t>(budget - (Timing_Time() - start), 0);
}

// --- releasing one object ---

void WZObjectBase::FreeContents(GCFreeList* freeList) {
    const auto release = [=](RValue& value) {
        if (freeList)
            freeList->Release(value);
        else
            RValue_Free(value);
    };
    if (slots) {
        for (int i = 0; i < slotCount; ++i)
            release(slots[i]);
        MemoryManager_Free(std::exchange(slots, nullptr));
        slotCapacity = 0;
    }
    slotCount = 0;
    if (variables) {
        for (const VariableMap::Entry& variable : *variables) {
            release(*variable.value);
            if (freeList)
                freeList->ReturnCell(variable.value);
            else
                VarSlotPool_Return(variable.value);
        }
        if (variables->Capacity() <= SMALL_VARIABLE_MAP)
            variables->Clear();
        else
            variables.reset();
    }
    prototype = nullptr;
}

void WZObjectBase::FreeDeferred(GCFreeList& freeList) { FreeContents(&freeList); }

// The locals of a running function are no struct that anybody disposes of, whatever their names are.
ScopedValue GC_FindDisposeFunction(WZObjectBase* object) {
    ScopedValue function;
    const bool isStruct = object->objectKind == OBJECT_STRUCT && !object->slots;
    const bool isLocals = object->className && std::strcmp(object->className, "Locals") == 0;
    if (isStruct && !isLocals && GC_IsGameRunning()) JS_GetValue(object, function, "dispose");
    return function;
}

void WZObjectBase::Dispose(WZObjectBase* object) {
    ScopedValue function = GC_FindDisposeFunction(object);
    if (RValue_GetMethod(function) && !(object->flags & OBJECT_DISPOSED)) {
        // The function may store the object somewhere, so whether it is dead is now for the collector to say.
        object->flags |= OBJECT_DISPOSED;
        ScopedValue result;
        Call_ScriptFunctionValue(object, result, function, 0, nullptr);
        return;
    }
    if (Collector.running && (object->flags & OBJECT_REFERENCED)) {
        // The running cycle may have the object on its list. To let a later one free it takes less than to
        // search the list each time.
        if (object->flags & OBJECT_ROOTED) GCObjectContainer_Remove(object);
        object->DetachWeakRefs();
        return;
    }
    GC_ForgetObject(object);
    object->DetachWeakRefs();
    object->FreeContents();
    if (MayBeUsedAgain(object))
        object->prototype = std::exchange(Pools[object->objectKind], object);
    else
        delete object;
}

// --- what the collector thread hands back ---

void GCFreeList::Release(RValue& value) {
    // The count of an array that dies as well is of no interest any more.
    const bool isDeadArray =
        RValue_GetKind(value) == VALUE_ARRAY && (!value.array || value.array->tableSlot < 0);
    if (value_detail::IsOneOf(value, value_detail::NEEDS_FREEING) && !isDeadArray) values.push_back(value);
    value = RValue::Unset();
}

void GCFreeList::ReturnCell(RValue* cell) {
    cell->pointer = firstCell;
    firstCell = cell;
    if (!lastCell) lastCell = cell;
    ++cellCount;
}

void GCFreeList::DeleteObject(WZObjectBase* object) {
    if (!MayBeUsedAgain(object)) {
        delete object;
        return;
    }
    ObjectChain& chain = objects[object->objectKind];
    object->prototype = std::exchange(chain.first, object);
    if (!chain.last) chain.last = object;
}

void GCFreeList::WorkOff() {
    for (RValue& value : values)
        RValue_Free(value);
    values.clear();
    ReturnMemory();
}

void GCFreeList::ReturnMemory() {
    if (firstCell) VarSlotPool_ReturnChain(firstCell, lastCell, cellCount);
    firstCell = lastCell = nullptr;
    cellCount = 0;
    for (int kind = 0; kind < OBJECT_KIND_COUNT; ++kind) {
        ObjectChain& chain = objects[kind];
        if (chain.first) chain.last->prototype = std::exchange(Pools[kind], chain.first);
        chain = {};
    }
}

WZObjectBase* GC_FindObject(uint64_t address) {
    for (int slot = 0; slot < Collector.table.Slots(); ++slot)
        if (reinterpret_cast<uintptr_t>(Collector.table[slot]) == address) return Collector.table[slot];
    return nullptr;
}
