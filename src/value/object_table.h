// The collector's table of all objects. An object's slot is also its bit in the mark bitmap, so while a cycle
// runs over a range of slots, no new object is put there: it would look dead.
#pragma once

#include <vector>

class WZObjectBase;

class GCObjectTable {
  public:
    int Add(WZObjectBase* object);
    void Remove(int slot);

    // Keeps new objects out of [begin, end) until the next call.
    void Reserve(int begin, int end);
    // Closes the gaps in [begin, end) without changing the order. The caller tells the objects.
    template<class Moved> void Compact(int begin, int end, Moved moved);

    WZObjectBase* operator[](int slot) const { return objects[slot]; }
    int Slots() const { return static_cast<int>(objects.size()); } // one more than the highest slot in use
    int Count() const { return count; }

  private:
    std::vector<WZObjectBase*> objects; // null for a free slot
    std::vector<int> freeSlots;         // all of them, except those in `reservedSlots`
    std::vector<int> reservedSlots;
    int reservedBegin = 0;
    int reservedEnd = 0;
    int count = 0;
};

template<class Moved> void GCObjectTable::Compact(int begin, int end, Moved moved) {
    int free = begin;
    for (int slot = begin; slot < end; ++slot) {
        WZObjectBase* object = objects[slot];
        if (!object) continue;
        objects[slot] = nullptr;
        objects[free] = object;
        moved(object, free++);
    }
    std::erase_if(freeSlots, [=](int slot) { return slot >= begin && slot < end; });
    if (end == Slots()) {
        objects.resize(free);
    } else {
        for (int slot = end - 1; slot >= free; --slot)
            freeSlots.push_back(slot);
    }
}
