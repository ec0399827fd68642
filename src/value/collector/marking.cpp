// How an object is marked: it notes down the cycle, and what it refers to joins the work list.
#include <algorithm>

#include "core/check.h"
#include "value/collector/collector_state.h"

namespace {

constexpr uint32_t COLLECTED = 1u << VALUE_ARRAY | 1u << VALUE_OBJECT | 1u << VALUE_ACCESSOR;

} // namespace

void GC_QueueMark(WZObjectBase* object) {
    if (object) Collector.workList.push_back(object);
}

// An array can hold a hundred thousand objects and is one piece of work, so every nanosecond here counts a
// tenth of a millisecond.
void GC_QueueMark(const RValue* values, int count) {
    constexpr int PORTION = 256;
    std::vector<WZObjectBase*>& list = Collector.workList;
    for (const RValue* end = values + count; values < end;) {
        const size_t before = list.size();
        list.resize(before + std::min<ptrdiff_t>(end - values, PORTION));
        WZObjectBase** next = &list[before];
        for (const RValue* stop = std::min(values + PORTION, end); values < stop; ++values) {
            *next = values->object;
            next += value_detail::IsOneOf(*values, COLLECTED) && values->object;
        }
        list.resize(next - list.data());
    }
}

[[gnu::flatten]] bool WZObjectBase::GCMark(uint32_t* bitmap, int bitCount) {
    if (markEpoch == Collector.epoch) return false;
    CHECK_RULE(tableSlot >= 0, "what is still referred to has not been freed");
    if (!Collector.isRoot && Collector.table.GenerationOf(tableSlot) > Collector.boundary) return false;
    markEpoch = Collector.epoch;
    if (tableSlot < bitCount) bitmap[tableSlot / 32] |= 1u << (tableSlot % 32);
    ++Collector.marked;
    flags &= ~OBJECT_DISPOSED; // it came back to life

    // Thousands of objects share one prototype.
    if (prototype && prototype->markEpoch != Collector.epoch) GC_QueueMark(prototype);
    variables.VisitCells([](const RValue& cell) {
        if (value_detail::IsOneOf(cell, COLLECTED)) GC_QueueMark(cell.object);
    });
    if (slots) GC_QueueMark(slots, slotCount);
    return true;
}

bool CScriptRef::GCMark(uint32_t* bitmap, int bitCount) {
    if (!WZObjectBase::GCMark(bitmap, bitCount)) return false;
    RValue_QueueMark(scope);
    RValue_QueueMark(boundSelf);
    GC_QueueMark(statics);
    return true;
}

bool GCObjectContainer::GCMark(uint32_t* bitmap, int bitCount) {
    if (!WZObjectBase::GCMark(bitmap, bitCount)) return false;
    for (const auto& member : members)
        GC_QueueMark(member.key);
    return true;
}
