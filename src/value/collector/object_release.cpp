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

// --- pools: structs, arrays and methods come and go in great numbers, so emptied ones are used again ---

namespace {

#ifdef ZORVANE_BLOCK_POOLS
constexpr bool POOLS_ON = true;
#else
constexpr bool POOLS_ON = false; // sanitizers shall see each object go
#endif

struct Pool {
    WZObjectBase* first; // chained through their prototypes
    int64_t count;
    int64_t demand; // how many were asked for lately
};
Pool Pools[OBJECT_KIND_COUNT];

bool MayBeUsedAgain(const WZObjectBase* object) {
    return POOLS_ON && Object_IsPooledKind(object->objectKind);
}

// Objects lie all over the memory, and may be in another processor's cache.
void Prefetch(const WZObjectBase* object, size_t size) {
    constexpr size_t CACHE_LINE = 64;
    for (size_t offset = 0; offset < size; offset += CACHE_LINE)
        __builtin_prefetch(reinterpret_cast<void*>(reinterpret_cast<uintptr_t>(object) + offset), 1);
}

WZObjectBase* TakeFirst(Pool& pool) {
    --pool.count;
    return std::exchange(pool.first, pool.first->prototype);
}

} // namespace

WZObjectBase* WZObjectBase::TakeFromPool(ObjectKind kind) {
    constexpr int BETWEEN_LOOKS_AT_THE_THREAD = 64;
    Pool& pool = Pools[kind];
    ++pool.demand;
    if (!pool.first) {
        if (pool.demand % BETWEEN_LOOKS_AT_THE_THREAD == 0) GC_ReclaimMemory();
        return nullptr;
    }
    WZObjectBase* object = TakeFirst(pool);
    Prefetch(pool.first, kind == OBJECT_STRUCT ? sizeof(WZObjectBase) : sizeof(CScriptRef));
    object->prototype = nullptr;
    object->flags = OBJECT_EXTENSIBLE;
    object->markEpoch = 0;
    object->defaultKind = VALUE_UNSET;
    object->className = nullptr;
    object->getOwnProperty = nullptr;
    object->birthNumber = NextBirthNumber();
    object->tableSlot = Collector.table.Add(object, Collector.birthGeneration, false);
    return object;
}

[[gnu::flatten]] WZObjectBase* WZObjectBase_Alloc(int slotCount, uint32_t defaultKind, ObjectKind kind,
                                                  bool withSlotArray) {
    WZObjectBase* object = WZObjectBase::TakeFromPool(kind);
    if (!object) object = new WZObjectBase(kind);
    object->slotCount = slotCount;
    object->defaultKind = defaultKind;
    if (withSlotArray) object->AllocateSlots(slotCount);
    return object;
}

[[gnu::flatten]] CScriptRef* CScriptRef::Create() {
    auto* method = static_cast<CScriptRef*>(TakeFromPool(OBJECT_METHOD));
    if (!method) return new CScriptRef;
    static_cast<MethodParts&>(*method) = {};
    return method;
}

[[gnu::flatten]] RefDynamicArrayOfRValue* RefDynamicArrayOfRValue_Create() {
    auto* array = static_cast<RefDynamicArrayOfRValue*>(RefDynamicArrayOfRValue::TakeFromPool(OBJECT_ARRAY));
    if (!array) array = new RefDynamicArrayOfRValue;
    array->refCount = 1;
    array->arrayFlags = 0;
    array->owner = 0;
    return array;
}

void WZObjectBase_FreePools() {
    for (Pool& pool : Pools) {
        while (pool.first)
            delete TakeFirst(pool);
        pool.demand = 0;
    }
}

// Games call this once in a frame. With its halving, the demand comes to twice what a frame asks for.
int64_t WZObjectBase_FreePools(int64_t budget) {
    constexpr int BETWEEN_LOOKS_AT_THE_CLOCK = 8;
    const int64_t start = Timing_Time();
    int freed = 0;
    for (Pool& pool : Pools) {
        const int64_t kept = std::exchange(pool.demand, pool.demand / 2);
        while (pool.count > kept) {
            delete TakeFirst(pool);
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
    if (!variables.WasNeverUsed()) variables.Clear(freeList);
    prototype = nullptr;
}

void WZObjectBase::FreeDeferred(GCFreeList& freeList) { FreeContents(&freeList); }

namespace {

void Empty(WZObjectBase& object) {
    object.FreeContents();
    if (object.objectKind == OBJECT_ARRAY) static_cast<RefDynamicArrayOfRValue&>(object).Clear();
}

} // namespace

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
    Empty(*object);
    if (!MayBeUsedAgain(object)) {
        delete object;
        return;
    }
    Pool& pool = Pools[object->objectKind];
    object->prototype = std::exchange(pool.first, object);
    ++pool.count;
}

// --- what the collector thread hands back ---

void GCFreeList::Release(RValue& value) {
    // The count of an array that dies as well is of no interest any more.
    const bool isDeadArray =
        RValue_GetKind(value) == VALUE_ARRAY && (!value.array || value.array->tableSlot < 0);
    if (value_detail::IsOneOf(value, value_detail::NEEDS_FREEING) && !isDeadArray) values.push_back(value);
    value = RValue::Unset();
}

void GCFreeList::ReturnBlock(RValue* block) {
    block->pointer = std::exchange(firstBlock, block);
    if (!lastBlock) lastBlock = block;
    ++blockCount;
}

void GCFreeList::ObjectChain::Add(WZObjectBase* object) {
    object->prototype = std::exchange(first, object);
    if (!last) last = object;
    ++count;
}

void GCFreeList::DeleteObject(WZObjectBase* object) {
    if (MayBeUsedAgain(object))
        objects[object->objectKind].Add(object);
    else
        delete object;
}

// The arrays among them stay as they are until the list is worked off, so their holders may still count them
// down.
[[gnu::flatten]] void GCFreeList::EmptyPooledKinds(std::vector<WZObjectBase*>& batch) {
    constexpr size_t AHEAD = 8;
    size_t left = 0;
    for (size_t index = 0, count = batch.size(); index < count; ++index) {
        if (index + AHEAD < count) Prefetch(batch[index + AHEAD], sizeof(WZObjectBase) + sizeof(RValue));
        WZObjectBase* object = batch[index];
        if (!Object_IsPooledKind(object->objectKind)) {
            batch[left++] = object;
            continue;
        }
        object->tableSlot = -1;
        Empty(*object);
        objects[object->objectKind].Add(object);
    }
    batch.resize(left);
}

void GCFreeList::WorkOff() {
    for (RValue& value : values)
        RValue_Free(value);
    values.clear();
    ReturnMemory();
}

void GCFreeList::ReturnMemory() {
    if (firstBlock) VarSlotPool_ReturnChain(firstBlock, lastBlock, blockCount);
    firstBlock = lastBlock = nullptr;
    blockCount = 0;
    for (int kind = 0; kind < OBJECT_KIND_COUNT; ++kind) {
        if (!objects[kind].first) continue;
        const ObjectChain chain = std::exchange(objects[kind], {});
        Pool& pool = Pools[kind];
        chain.last->prototype = std::exchange(pool.first, chain.first);
        pool.count += chain.count;
        while (!POOLS_ON && pool.first)
            delete TakeFirst(pool);
    }
}

WZObjectBase* GC_FindObject(uint64_t address) {
    for (int slot = 0; slot < Collector.table.Slots(); ++slot)
        if (reinterpret_cast<uintptr_t>(Collector.table[slot]) == address) return Collector.table[slot];
    return nullptr;
}
