// Looks for references that a cycle over the younger generations would not know of: what they lead to would
// be freed while older objects still hold it, and the game would fail seconds later, somewhere else.
#include <string>
#include <utility>

#include "core/check.h"
#include "value/collector/collector_state.h"
#include "value/upcalls.h"

namespace {

// By slot: the generations that remember the object there, as bits.
std::vector<uint8_t> RememberedBy;

void FindRemembered() {
    RememberedBy.assign(Collector.table.Slots(), 0);
    std::vector<WZObjectBase*> remembered;
    for (int generation = 0; generation < GC_GENERATION_COUNT; ++generation) {
        remembered.clear();
        Collector.table.AddRememberedTo(remembered, generation);
        for (const WZObjectBase* object : remembered)
            RememberedBy[object->tableSlot] |= 1 << generation;
    }
}

bool IsRemembered(const WZObjectBase& container, const WZObjectBase& value) {
    const GCObjectTable& table = Collector.table;
    const int older = table.GenerationOf(container.tableSlot), younger = table.GenerationOf(value.tableSlot);
    if (younger >= older) return true;
    bool isRemembered = RememberedBy[value.tableSlot] >> younger & 1;
    for (int between = younger + 1; between < older; ++between)
        isRemembered = isRemembered && RememberedBy[container.tableSlot] >> between & 1;
    return isRemembered;
}

std::string Describe(const WZObjectBase& object) {
    return "kind " + std::to_string(object.objectKind) + " (" + (object.className ? object.className : "") +
           ") of generation " + std::to_string(Collector.table.GenerationOf(object.tableSlot));
}

void Check(const WZObjectBase& container, const WZObjectBase& value) {
    CHECK_RULE(value.tableSlot >= 0, "what is still referred to has not been freed");
    if (IsRemembered(container, value)) return;
    const std::string rule = "the collector is told of every reference, but not of that from " +
                             Describe(container) + " to " + Describe(value);
    CHECK_RULE(false, rule.c_str());
}

} // namespace

void GC_CheckReferences(int marked) {
    constexpr int AT_LEAST = 100; // small games are looked at often all the same
    static int64_t paid = 0;
    paid += marked + AT_LEAST;
    if (paid < Collector.table.Count()) return;
    paid = 0;
    FindRemembered();

    // Objects tell what they refer to when they are marked.
    ++Collector.epoch;
    Collector.isRoot = true;
    std::vector<WZObjectBase*>& references = Collector.workList;
    std::vector<WZObjectBase*> found = {GlobalObject, ObjectContainer};
    while (!found.empty()) {
        WZObjectBase* container = found.back();
        found.pop_back();
        if (!container) continue;
        const uint16_t flags = container->flags;
        if (!container->GCMark(nullptr, 0)) continue;
        container->flags = flags;
        if (container->prototype) Check(*container, *container->prototype);
        for (WZObjectBase* value : references)
            Check(*container, *value);
        found.insert(found.end(), references.begin(), references.end());
        references.clear();
    }
}
