// Things that game code knows by a small number: data structures and byte buffers. A new thing gets the
// lowest number that is free, and keeps it until it is taken out.
#pragma once

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

template<class Thing> class HandleTable {
  public:
    int Add(std::unique_ptr<Thing> thing) {
        while (firstFree < SlotCount() && slots[firstFree])
            ++firstFree;
        if (firstFree == SlotCount()) {
            slots.emplace_back();
            ++slotCount;
        }
        slots[firstFree] = std::move(thing);
        return firstFree++;
    }

    // Null when there is none.
    Thing* Get(int index) const { return HasSlot(index) ? slots[index].get() : nullptr; }
    std::unique_ptr<Thing> Take(int index) {
        if (!Get(index)) return nullptr;
        firstFree = std::min(firstFree, index);
        return std::move(slots[index]);
    }

    // Whether the number was ever given away.
    bool HasSlot(int index) const { return static_cast<unsigned>(index) < slotCount; }
    int SlotCount() const { return static_cast<int>(slotCount); }
    int CountLive() const {
        return SlotCount() - static_cast<int>(std::count(slots.begin(), slots.end(), nullptr));
    }

  private:
    std::vector<std::unique_ptr<Thing>> slots;
    unsigned slotCount = 0; // their size, which every access asks for
    int firstFree = 0;      // no slot before it is free
};
