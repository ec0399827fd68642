// The variables of a script object, by id. The object holds only their cells, numbered in the order in which
// they came; which id has which of these places is told by a layout. Objects that got the same variables in
// the same order share one, so that making another such object fills no table.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "core/containers/robin_hood_map.h"
#include "value/objects/variable_cells.h"

class GCFreeList;

// Shared layouts are kept for ever, so there is only so much room for them. Names that are computed can come
// in any number of orders, and must leave some to those that stand in the game's code.
enum class VariableNaming { inCode, computed };

// A shared layout never changes. An object with very many variables, or one that loses any, has its own.
class VariableLayout : public EngineObject {
  public:
    using Places = CRobinHoodMap<int32_t, int32_t>;
    static VariableLayout Empty;

    int Find(int id) const { // -1 when missing
        const Places::Entry* entry = MayHave(id) ? places->Find(id) : nullptr;
        return entry ? entry->value : -1;
    }
    bool MayHave(int id) const { return idBits >> (id & 63) & 1; }
    bool HasAt(int id, uint32_t place) const { // left to itself, the compiler expects a miss
        return __builtin_expect(place < placeCount, 1) && __builtin_expect(ids[place] == id, 1);
    }

  private:
    friend class VariableMap;
    static constexpr int32_t NO_ID = INT32_MIN;

    VariableLayout* Copy() const; // of a shared one
    VariableLayout* SharedSuccessor(int id, VariableNaming naming);
    uint32_t NextPlace() const { return freePlaces.empty() ? placeCount : freePlaces.back(); }
    void Add(int id);
    void Remove(int id, uint32_t place);

    uint64_t idBits = 0; // by the low bits of each id: most that are missing are known to be at once
    uint32_t placeCount = 0;
    int32_t lastAddedId = NO_ID; // to an object of this layout, which then got `lastSuccessor`
    VariableLayout* lastSuccessor = nullptr;
    std::vector<int32_t> ids;     // by place; NO_ID where a variable was removed
    int32_t number = 0;           // among the shared ones; -1 for an object's own
    std::optional<Places> places; // its order is the one that game code sees
    std::vector<uint32_t> freePlaces;
};

class VariableMap {
  public:
    VariableMap() = default;
    VariableMap(const VariableMap&) = delete;
    VariableMap& operator=(const VariableMap&) = delete;

    bool WasNeverUsed() const { return layout == &VariableLayout::Empty; }

    RValue* Find(int id) const {
        const int place = layout->Find(id);
        return place < 0 ? nullptr : Cell(place);
    }
    // For whoever asks many objects for the same id: `place` remembers where the last one had it.
    RValue* FindAgain(int id, uint32_t& place) const {
        if (HasAt(id, place)) return Cell(place);
        const int found = layout->Find(id);
        return found < 0 ? nullptr : Cell(place = found);
    }
    bool HasAt(int id, uint32_t place) const { return layout->HasAt(id, place); }
    bool MayHave(int id) const { return layout->MayHave(id); }
    RValue* Cell(uint32_t place) const {
        RValue* block = blocks[place / CELLS_IN_BLOCK];
        if (!block) __builtin_unreachable(); // which spares callers of FindAgain a second look
        return block + place % CELLS_IN_BLOCK;
    }

    // For an id that is missing. The caller fills the cell.
    RValue* Add(int id, VariableNaming naming) {
        return ExpectsNext(id) && id != VariableLayout::NO_ID ? AddExpected() : AddUnexpected(id, naming);
    }
    // True when the last object with just these variables got this one next. It is missing then.
    bool ExpectsNext(int id) const { return layout->lastAddedId == id; }
    RValue* AddExpected() {
        const uint32_t place = layout->placeCount;
        if (place % CELLS_IN_BLOCK == 0) AddBlock(place / CELLS_IN_BLOCK);
        layout = layout->lastSuccessor;
        return Cell(place);
    }
    void Remove(int id); // and releases its value
    // Releases everything, which the owner must do in the end. With a free list this is the collector thread.
    void Clear(GCFreeList* freeList);

    // Which variable has which place, as it is now: for going back to these variables, in this order. Those
    // that came since are gone then, and those that went are there again. Where there were any, all lose
    // their values.
    using KeptLayout = std::shared_ptr<VariableLayout>;
    KeptLayout KeepLayout() const;
    void GoBackTo(const KeptLayout& kept);

    // In no order that anybody may see, and with undefined ones among them.
    template<class Visit> void VisitCells(Visit visit) const {
        for (uint32_t place = 0, count = layout->placeCount; place < count; ++place)
            visit(*Cell(place));
    }

    // --- the order that game code sees, of a map that was used. Add and Remove end a walk ---

    struct Entry {
        RValue* value;
        int32_t key;
    };
    class Iterator {
      public:
        Iterator(const VariableMap& map, VariableLayout::Places::Iterator walk) : map(&map), walk(walk) {}
        Entry operator*() const { return {map->Cell((*walk).value), (*walk).key}; }
        Iterator& operator++() {
            ++walk;
            return *this;
        }
        bool operator!=(const Iterator& other) const { return walk != other.walk; }

      private:
        const VariableMap* map;
        VariableLayout::Places::Iterator walk;
    };
    Iterator begin() const { return {*this, layout->places->begin()}; }
    Iterator end() const { return {*this, layout->places->end()}; }
    int32_t Count() const { return layout->places->Count(); }
    int32_t Capacity() const { return layout->places->Capacity(); }
    int32_t FindIndex(int id) const { return layout->places->FindIndex(id); }

  private:
    static constexpr uint32_t FIRST_BLOCKS = 3;

    RValue* AddUnexpected(int id, VariableNaming naming);
    void AddBlock(uint32_t index) {
        if (index >= FIRST_BLOCKS) MakeRoomForBlock(index);
        blocks[index] = VarSlotPool_Alloc();
    }
    void MakeRoomForBlock(uint32_t index);
    void TakeOwnLayout();

    VariableLayout* layout = &VariableLayout::Empty;
    RValue** blocks = firstBlocks; // or a table of its own, with room for a power of two
    RValue* firstBlocks[FIRST_BLOCKS];
};
