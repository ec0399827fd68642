#include "value/collector/object_table.h"

#include "core/consoles.h"
#include "value/objects/script_object.h"

int GCObjectTable::AddSlot() {
    objects.push_back(nullptr);
    notes.push_back(0);
    return Slots() - 1;
}

void GCObjectTable::Remove(int slot) {
    for (int generation = 0; notes[slot] & REMEMBERED_BY_ANY; ++generation)
        Forget(generation, slot);
    RemoveDead(slot);
}

void GCObjectTable::ForgetRemoved() {
    if (!rememberedRemoved) return;
    rememberedRemoved = false;
    for (int generation = 0; generation < GC_GENERATION_COUNT; ++generation) {
        std::vector<int>& slots = remembered[generation];
        if (std::erase_if(slots, [this](int slot) { return !objects[slot]; }) == 0) continue;
        for (size_t place = 0; place < slots.size(); ++place)
            places[generation][slots[place]] = static_cast<int>(place);
    }
}

void GCObjectTable::SetAllNeedCare() {
    for (uint16_t& note : notes)
        note |= CARE;
}

// --- remembered sets ---

void GCObjectTable::AddRemembered(int generation, int slot) {
    notes[slot] |= RememberedBy(generation);
    if (static_cast<size_t>(slot) >= places[generation].size()) places[generation].resize(objects.size());
    places[generation][slot] = static_cast<int>(remembered[generation].size());
    remembered[generation].push_back(slot);
}

void GCObjectTable::Forget(int generation, int slot) {
    if (!(notes[slot] & RememberedBy(generation))) return;
    notes[slot] &= ~RememberedBy(generation);
    std::vector<int>& slots = remembered[generation];
    const int place = places[generation][slot];
    slots[place] = slots.back();
    places[generation][slots.back()] = place;
    slots.pop_back();
}

void GCObjectTable::ForgetAll() {
    for (uint16_t& note : notes)
        note &= ~REMEMBERED_BY_ANY;
    for (std::vector<int>& slots : remembered)
        slots.clear();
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
    for (int generation = limit - 1; generation >= 0; --generation) {
        for (int slot : remembered[generation]) {
            notes[slot] &= ~RememberedBy(generation);
            Remember(generation + 1, slot);
        }
        remembered[generation].clear();
    }
    for (uint16_t& note : notes)
        note += (note & GENERATION) < limit;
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
    for (int generation = 0; generation < GC_GENERATION_COUNT; ++generation) {
        remembered[generation].clear();
        for (int slot = 0; slot < next; ++slot) {
            if (notes[slot] & RememberedBy(generation)) AddRemembered(generation, slot);
        }
    }
}
