#include "value/object_table.h"

int GCObjectTable::Add(WZObjectBase* object) {
    ++count;
    while (!freeSlots.empty()) {
        const int slot = freeSlots.back();
        freeSlots.pop_back();
        if (slot >= reservedBegin && slot < reservedEnd) {
            reservedSlots.push_back(slot);
            continue;
        }
        objects[slot] = object;
        return slot;
    }
    objects.push_back(object);
    return Slots() - 1;
}

void GCObjectTable::Remove(int slot) {
    objects[slot] = nullptr;
    freeSlots.push_back(slot);
    --count;
}

void GCObjectTable::Reserve(int begin, int end) {
    reservedBegin = begin;
    reservedEnd = end;
    freeSlots.insert(freeSlots.end(), reservedSlots.begin(), reservedSlots.end());
    reservedSlots.clear();
}
