// How an object is marked: it notes down the cycle, and what it refers to joins the work list.
#include "value/collector_state.h"

bool WZObjectBase::GCMark(uint32_t* bitmap, int bitCount) {
    if (markEpoch == Collector.epoch) return false;
    if (!Collector.isRoot && Collector.table.GenerationOf(tableSlot) > Collector.boundary) return false;
    markEpoch = Collector.epoch;
    if (tableSlot < bitCount) bitmap[tableSlot / 32] |= 1u << (tableSlot % 32);
    ++Collector.marked;
    flags &= ~OBJECT_DISPOSED; // it came back to life

    // Thousands of objects share one prototype.
    if (prototype && prototype->markEpoch != Collector.epoch) GC_QueueMark(prototype);
    if (variables) {
        for (const VariableMap::Entry& variable : *variables)
            RValue_QueueMark(*variable.value);
    }
    for (int i = 0; slots && i < slotCount; ++i)
        RValue_QueueMark(slots[i]);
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
