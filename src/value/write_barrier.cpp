// What the collector is told while the game runs: new objects, new references, and objects that go away
// before it finds them dead.
#include <algorithm>
#include <utility>

#include "value/collector_state.h"
#include "value/upcalls.h"

namespace {

int BirthGeneration = 0;

constexpr uint32_t Bit(int generation) { return 1u << generation; }

} // namespace

void GC_SetBirthGeneration(int generation) { BirthGeneration = generation; }
int GC_GetCurrentGeneration() { return BirthGeneration; }

void GC_RegisterObject(WZObjectBase* object) {
    object->tableSlot = Collector.table.Add(object);
    object->generation = BirthGeneration;
    Collector.generations[BirthGeneration].NoteSlot(object->tableSlot);
}

void GC_ForgetObject(WZObjectBase* object) {
    if (object->rememberedBy) {
        for (int generation = 0; generation < GC_GENERATION_COUNT; ++generation)
            GCGeneration_Remove(generation, object);
    }
    if (object->flags & OBJECT_QUEUED) {
        Collector.workList[object->queuePosition].object = nullptr;
        object->flags &= ~OBJECT_QUEUED;
    }
    if (object->flags & OBJECT_ROOTED) {
        if (ObjectContainer) ObjectContainer->members.Remove(object);
        object->flags &= ~OBJECT_ROOTED;
    }
    if (object->tableSlot >= 0) Collector.table.Remove(std::exchange(object->tableSlot, -1));
}

// --- remembered sets ---

void GC_Remember(int generation, WZObjectBase* object) {
    if (object->rememberedBy & Bit(generation)) return;
    object->rememberedBy |= Bit(generation);
    Collector.generations[generation].remembered.push_back(object);
}

void GCGeneration_Add(int generation, WZObjectBase* object) { GC_Remember(generation, object); }

void GCGeneration_Remove(int generation, WZObjectBase* object) {
    if (!(object->rememberedBy & Bit(generation))) return;
    object->rememberedBy &= ~Bit(generation);
    std::vector<WZObjectBase*>& remembered = Collector.generations[generation].remembered;
    *std::find(remembered.begin(), remembered.end(), object) = remembered.back();
    remembered.pop_back();
}

void GC_WriteBarrier(WZObjectBase* container, WZObjectBase* value) {
    if (!container || !value) return;
    const bool isYounger = value->generation < container->generation;
    if (Collector.running && Collector.InRange(value)) {
        // The cycle won't look at this container any more, or never would have.
        const bool containerDone = container->markEpoch == Collector.epoch || !Collector.InRange(container);
        if (containerDone || isYounger) GC_QueueMark(value);
    }
    if (!isYounger) return;
    GC_Remember(value->generation, value);
    for (int between = value->generation + 1; between < container->generation; ++between)
        GC_Remember(between, container);
}

// --- the owner of copied values ---

void GC_PushOwner(WZObjectBase* owner) { Collector.owners.push_back(owner); }

void GC_PopOwner(int count) {
    const int depth = static_cast<int>(Collector.owners.size());
    Collector.owners.resize(depth - std::clamp(count, 0, depth));
}

WZObjectBase* GC_GetOwner() { return Collector.owners.empty() ? nullptr : Collector.owners.back(); }

// --- the work list ---

void GC_QueueMark(WZObjectBase* object, bool force) {
    if (!object || (object->flags & OBJECT_QUEUED) || object->markEpoch == Collector.epoch) return;
    if (!force && object->generation > Collector.boundary) return;
    object->flags |= OBJECT_QUEUED;
    object->queuePosition = static_cast<int>(Collector.workList.size());
    Collector.workList.push_back({object, force});
}

void GC_EmptyWorkList() {
    for (size_t item = Collector.nextItem; item < Collector.workList.size(); ++item) {
        if (WZObjectBase* object = Collector.workList[item].object) object->flags &= ~OBJECT_QUEUED;
    }
    Collector.workList.clear();
    Collector.nextItem = 0;
}
