// What the collector is told while the game runs: new objects, new references, and objects that go away
// before it finds them dead.
#include <algorithm>
#include <utility>

#include "core/check.h"
#include "value/collector/collector_state.h"
#include "value/collector/object_release.h"

void GC_SetBirthGeneration(int generation) { Collector.birthGeneration = generation; }
int GC_GetCurrentGeneration() { return Collector.birthGeneration; }

void GC_RegisterObject(WZObjectBase* object) {
    CHECK_RULE(Check_OnMainThread(), "only the main thread makes objects");
    const bool needsCare = !Object_IsPooledKind(object->objectKind);
    object->tableSlot = Collector.table.Add(object, Collector.birthGeneration, needsCare);
}

void GC_ForgetObject(WZObjectBase* object) {
    CHECK_RULE(Check_OnMainThread(), "only the main thread takes objects out of the collector's table");
    if (Collector.running && (object->flags & OBJECT_REFERENCED)) {
        std::replace(Collector.workList.begin() + Collector.nextItem, Collector.workList.end(), object,
                     static_cast<WZObjectBase*>(nullptr));
        std::erase(Collector.roots, object);
    }
    if (object->flags & OBJECT_ROOTED) {
        if (ObjectContainer) ObjectContainer->members.Remove(object);
        object->flags &= ~OBJECT_ROOTED;
    }
    if (object->tableSlot >= 0) Collector.table.Remove(std::exchange(object->tableSlot, -1));
}

namespace {

[[gnu::noinline]] void KeepAlive(WZObjectBase& container, WZObjectBase& value) {
    GCObjectTable& table = Collector.table;
    const int containerGeneration = table.GenerationOf(container.tableSlot);
    const int valueGeneration = table.GenerationOf(value.tableSlot);
    const bool isYounger = valueGeneration < containerGeneration;
    if (Collector.running && value.markEpoch != Collector.epoch && Collector.InRange(&value)) {
        // The cycle won't look at this container any more, or never would have.
        const bool containerDone = container.markEpoch == Collector.epoch || !Collector.InRange(&container);
        if (containerDone || isYounger) GC_QueueMark(&value);
    }
    if (!isYounger) return;
    table.Remember(valueGeneration, value.tableSlot);
    for (int between = valueGeneration + 1; between < containerGeneration; ++between)
        table.Remember(between, container.tableSlot);
}

} // namespace

// Most containers are young, and have nothing to tell between two cycles.
void collector_detail::NoteReference(WZObjectBase& container, WZObjectBase& value) {
    CHECK_RULE(container.tableSlot >= 0 && value.tableSlot >= 0,
               "references join objects that have not been freed");
    if (!(value.flags & OBJECT_REFERENCED)) value.flags |= OBJECT_REFERENCED; // most have it
    if (Collector.running || Collector.table.GenerationOf(container.tableSlot) > 0)
        KeepAlive(container, value);
}

// --- the owner of copied values ---

WZObjectBase* collector_detail::Owner = nullptr;

void GC_PushOwner(WZObjectBase* owner) {
    Collector.pushedOver.push_back(std::exchange(collector_detail::Owner, owner));
}

void GC_PopOwner(int count) {
    for (; count > 0 && !Collector.pushedOver.empty(); --count) {
        collector_detail::Owner = Collector.pushedOver.back();
        Collector.pushedOver.pop_back();
    }
}
