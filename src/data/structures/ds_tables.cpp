#include "data/structures/ds_tables.h"

#include <cmath>
#include <utility>

#include "core/start_value.h"
#include "data/structures/ds_lookup.h"
#include "data/upcalls.h"
#include "value/collector/collector.h"
#include "value/comparison.h"
#include "value/conversions.h"
#include "value/text/text_parsing.h"

FavouringMutex& DsMutex = *new FavouringMutex;

double DsPrecision = 1e-08;
const StartValue PrecisionAtStart(DsPrecision);

void DS_SetPrecision(double precision) { DsPrecision = std::abs(precision); }

RValue DS_CopyOfAnyKind(const RValue* stored) {
    if (!stored) return RValue::Undefined();
    RValue value = {{.int64 = stored->int64}, stored->flags, RValue_GetKind(*stored)};
    if (value.kind != VALUE_OBJECT || GC_GetOwner()) RValue_AddRef(value); // else there is nothing to tell
    return value;
}

// --- what the collector sees ---

// One of the collector's roots, for as long as the structure holds something that the collector could free.
class DS_GCProxy final : public WZObjectBase {
  public:
    explicit DS_GCProxy(DsStructure* structure) : WZObjectBase(OBJECT_CONTAINER), structure(structure) {
        GCObjectContainer_Add(this);
    }

    bool GCMark(uint32_t* bitmap, int bitCount) override {
        if (!WZObjectBase::GCMark(bitmap, bitCount)) return false;
        ScopedLock lock(DsMutex); // other threads may be adding to a map
        if (structure) structure->QueueMarks();
        return true;
    }
    // At the end of the game the collector frees its roots too, whether their structures are still there or
    // not.
    void DetachWeakRefs() override {
        if (structure) structure->proxy = nullptr;
        structure = nullptr;
        WZObjectBase::DetachWeakRefs();
    }

  private:
    DsStructure* structure;
};

void DsStructure::OverwriteAnyKind(RValue& place, RValue value) {
    RValue before = place;
    Store(place, value);
    RValue_Free(before);
}

void DsStructure::StoreCollected(RValue& place, RValue value) {
    if (!proxy) proxy = new DS_GCProxy(this);
    OwnerScope owner(proxy);
    RValue_CopyConstruct(place, value);
}

void DsStructure::ReleaseProxy() {
    if (!proxy) return;
    WZObjectBase::Dispose(proxy); // nobody else knows it
}

// --- structures within structures ---

// Only numbers and texts of numbers name a structure. Anything else would need game code to run, in the
// middle of a destruction.
int DS_NumberOfOwned(const RValue& value) {
    int32_t index = -1;
    switch (RValue_GetKind(value)) {
    case VALUE_REAL:
    case VALUE_BOOL:
    case VALUE_INT32:
    case VALUE_INT64:
        return RValue_ToInt32(value);
    case VALUE_STRING:
        return Str_TryParseInt32(RValue_GetText(value), index) ? index : -1;
    default:
        return -1;
    }
}

template<class Table> void DsStructure::TakeFrom(Table& table, int index, Owned& owned) {
    auto* structure = table.Get(index);
    if (structure && !structure->clearing) owned.push_back(table.Take(index));
}

// What is out of its table cannot be found a second time, so structures that own each other in a circle are
// taken once.
void DsStructure::TakeOwned(const RValue& value, Owned& owned) {
    if (value.kind & DS_OWNS_MAP) {
        TakeFrom(DsMaps, DS_NumberOfOwned(value), owned);
    } else if (value.kind & DS_OWNS_LIST) {
        TakeFrom(DsLists, DS_NumberOfOwned(value), owned);
    }
}

void DsStructure::Clear() {
    ScopedLock lock(DsMutex);
    Owned owned;
    clearing = true;
    Empty(owned);
    ReleaseProxy();
    while (!owned.empty()) { // not by recursion: games build long chains
        std::unique_ptr<DsStructure> structure = std::move(owned.back());
        owned.pop_back();
        structure->Empty(owned);
    }
    clearing = false;
}

DsStructure::~DsStructure() { ReleaseProxy(); }

// --- all kinds ---

bool DS_Exists(int index, int kind) {
    ScopedLock lock(DsMutex);
    switch (kind) {
    case DS_MAP:
        return DsMaps.Get(index) != nullptr;
    case DS_LIST:
        return DsLists.Get(index) != nullptr;
    case DS_STACK:
        return DsStacks.Get(index) != nullptr;
    case DS_QUEUE:
        return DsQueues.Get(index) != nullptr;
    case DS_GRID:
        return DsGrids.Get(index) != nullptr;
    case DS_PRIORITY:
        return DsPriorities.Get(index) != nullptr;
    default:
        return false;
    }
}

void DS_FreeAll() {
    ScopedLock lock(DsMutex);
    auto destroyAll = [](auto& table) {
        for (int index = 0; index < table.SlotCount(); ++index)
            table.Take(index);
    };
    destroyAll(DsMaps);
    destroyAll(DsLists);
    destroyAll(DsStacks);
    destroyAll(DsQueues);
    destroyAll(DsGrids);
    destroyAll(DsPriorities);
    AsyncLoadMap = -1;
}
