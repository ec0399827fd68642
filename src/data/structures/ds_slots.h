// The storage of the data structures that keep their values side by side: a row of places that grows at its
// end. A new place holds the number 0, and whatever the places hold is released with them.
#pragma once

#include <cstdint>
#include <utility>

#include "core/memory_manager.h"
#include "value/rvalue.h"

class DsSlots {
  public:
    // More would not fit into 2 GB, and is a mistake of the game.
    static constexpr int64_t MAX_COUNT = INT32_MAX / sizeof(RValue);

    DsSlots() = default;
    ~DsSlots() { Clear(); }
    DsSlots(const DsSlots&) = delete;
    DsSlots& operator=(const DsSlots&) = delete;

    // To at least so many places, which may move them. False, with nothing changed, after a runtime error.
    bool Grow(int64_t wanted) {
        if (wanted == count + 1 && count < capacity) places[count++] = RValue::Real(0);
        return wanted <= count || AddPlaces(wanted);
    }
    void Clear(); // no places are left
    void Swap(DsSlots& other);
    // Hands the value to the caller and leaves 0 in its place.
    RValue Take(int place) { return std::exchange(places[place], RValue::Real(0)); }
    void QueueMarks() const;

    int Count() const { return count; }
    RValue& operator[](int64_t place) const { return places[place]; }
    RValue* begin() const { return places.get(); }
    RValue* end() const { return places.get() + count; }

  private:
    bool AddPlaces(int64_t wanted);

    OwnedBlock<RValue[]> places;
    int count = 0;
    int capacity = 0;
};
