// Things that game code knows by a small number: data structures and byte buffers. A new thing gets the
// lowest number that is free, and keeps it until it is taken out.
#pragma once

#include <functional>
#include <memory>
#include <queue>
#include <utility>
#include <vector>

template<class Thing> class HandleTable {
  public:
    int Add(std::unique_ptr<Thing> thing) {
        if (freeSlots.empty()) {
            slots.push_back(std::move(thing));
            return static_cast<int>(slotCount++);
        }
        const int index = freeSlots.top();
        freeSlots.pop();
        slots[index] = std::move(thing);
        return index;
    }

    // Null when there is none.
    Thing* Get(int index) const { return HasSlot(index) ? slots[index].get() : nullptr; }
    std::unique_ptr<Thing> Take(int index) {
        if (!Get(index)) return nullptr;
        freeSlots.push(index);
        return std::move(slots[index]);
    }

    // Whether the number was ever given away.
    bool HasSlot(int index) const { return static_cast<unsigned>(index) < slotCount; }
    int SlotCount() const { return static_cast<int>(slotCount); }
    int CountLive() const { return SlotCount() - static_cast<int>(freeSlots.size()); }

  private:
    std::vector<std::unique_ptr<Thing>> slots;
    unsigned slotCount = 0; // their size, which every access asks for

    std::priority_queue<int, std::vector<int>, std::greater<>> freeSlots; // the lowest on top
};
