#include "value/collector/object_table.h"

#include "core/consoles.h"
#include "value/objects/script_object.h"

int GCObjectTable::AddSlot() {
    objects.push_back(nullptr);
    notes.push_back(0);
    return Slots() - 1;
}

void GCObjectTable::SetAllNeedCare() {
    for (uint16_t& note : notes)
        note |= CARE;
}

// --- remembered sets ---

void GCObjectTable::AddRememberedTo(std::vector<WZObjectBase*>& roots, int generation) const {
    const uint16_t remembered = RememberedBy(generation);
    for (int slot = generation == 0 ? firstYoungSlot : 0, end = Slots(); slot < end; ++slot)
        if (notes[slot] & remembered) roots.push_back(objects[slot]);
}

void GCObjectTable::ForgetAll() {
    for (uint16_t& note : notes)
        note &= ~REMEMBERED_BY_ANY;
}

// --- cycles ---

void GCObjectTable::BeginCycle() {
    heldSlots.swap(freeSlots);
    cycleEnd = Slots();
}

void GCObjectTable::EndCycle() {
    freeSlots.insert(freeSlots.end(), heldSlots.begin(), heldSlots.end());
    heldSlots.clear();
    cycleEnd = 0;
}

void GCObjectTable::Promote(int limit) {
    const auto moving = static_cast<uint16_t>(RememberedBy(limit) - RememberedBy(0));
    for (uint16_t& note : notes)
        note = ((note & ~moving) | (note & moving) << 1) + ((note & GENERATION) < limit);
    if (count < Slots() / 2) CloseGaps();
    freeSlots.clear();
    firstYoungSlot = Slots();
}

void GCObjectTable::CloseGaps() {
    constexpr int AHEAD = 16; // each object is a wait for memory, unless it was asked for in time
    int next = 0;
    for (int slot = 0; slot < Slots(); ++slot) {
        if (slot + AHEAD < Slots()) __builtin_prefetch(objects[slot + AHEAD], 1);
        WZObjectBase* object = objects[slot];
        if (!object) continue;
        if (object->tableSlot != slot)
            DebugConsole.Output("Entry in wrong slot - entry = %d, actual = %d\n", object->tableSlot, slot);
        object->tableSlot = next;
        objects[next] = object;
        notes[next] = notes[slot];
        ++next;
    }
    objects.resize(next);
    notes.resize(next);
}
