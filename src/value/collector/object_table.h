// The collector's table of all objects, and the generations they live in. An object's slot is also its bit in
// the mark bitmap. What a cycle must know of an object stands beside it in the table, so that the memory of
// thousands of dead objects is left alone until the collector thread comes to it.
//
// A cycle looks at the generations up to its boundary and takes everything older for alive, so it needs to
// know what older objects refer to: the remembered sets. For a reference from a container of generation c to
// a value of a younger generation v, the value is remembered by v, and the container by every generation
// between the two. What its boundary remembers are the roots of a cycle.
#pragma once

#include <cstdint>
#include <vector>

class WZObjectBase;

constexpr int GC_GENERATION_COUNT = 5;
constexpr int GC_OLDEST_GENERATION = GC_GENERATION_COUNT - 1;

class GCObjectTable {
  public:
    // `needsCare`: the main thread has something to do for the object when it dies.
    int Add(WZObjectBase* object, int generation, bool needsCare) {
        const int slot = freeSlots.empty() ? AddSlot() : TakeFreeSlot();
        objects[slot] = object;
        notes[slot] = static_cast<uint16_t>(generation | (needsCare ? CARE : 0));
        ++count;
        return slot;
    }
    void Remove(int slot) { // also from the remembered sets
        objects[slot] = nullptr;
        notes[slot] = 0;
        --count;
        if (slot >= firstYoungSlot) (slot < cycleEnd ? heldSlots : freeSlots).push_back(slot);
    }

    WZObjectBase* operator[](int slot) const { return objects[slot]; }
    int Slots() const { return static_cast<int>(objects.size()); } // one more than the highest in use
    int FirstYoungSlot() const { return firstYoungSlot; }          // generation 0 has no slots below
    int Count() const { return count; }

    int GenerationOf(int slot) const { return notes[slot] & GENERATION; }
    bool NeedsCare(int slot) const { return notes[slot] & CARE; }
    void SetNeedsCare(int slot) { notes[slot] |= CARE; }
    void SetAllNeedCare();

    // The sets are bits among the notes. A cycle has to go through its slots in any case, to find the dead.
    void Remember(int generation, int slot) { notes[slot] |= RememberedBy(generation); }
    void AddRememberedTo(std::vector<WZObjectBase*>& roots, int generation) const;
    void ForgetAll();

    // New objects get no slot that a running cycle looks at: they would look dead.
    void BeginCycle();
    void EndCycle();

    // Makes every object of the generations below `limit` one generation older, and the remembered sets with
    // them. Nothing is young then, and new objects get slots behind all others. When there are more gaps than
    // objects, the gaps are closed.
    void Promote(int limit);

  private:
    static constexpr uint16_t GENERATION = 7;
    static constexpr uint16_t CARE = 8;
    static constexpr uint16_t REMEMBERED_BY_ANY = 0x1F0;
    static constexpr uint16_t RememberedBy(int generation) { return 0x10 << generation; }

    int AddSlot();
    int TakeFreeSlot() {
        const int slot = freeSlots.back();
        freeSlots.pop_back();
        return slot;
    }
    void CloseGaps();

    std::vector<WZObjectBase*> objects; // null for a free slot
    std::vector<uint16_t> notes;
    std::vector<int> freeSlots;
    std::vector<int> heldSlots; // free as well, once the running cycle has ended
    int firstYoungSlot = 0;
    int cycleEnd = 0; // slots below are being looked at
    int count = 0;
};
