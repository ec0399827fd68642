#include "value/objects/variable_map.h"

#include <algorithm>
#include <bit>
#include <memory>

#include "value/collector/object_release.h"

// --- layouts ---

constinit VariableLayout VariableLayout::Empty;

namespace {

constexpr int FIRST_CAPACITY = 8; // of a table of places; the order of variables depends on it

// Each layout on the way to a large one has a table too, so their memory grows with the square.
constexpr uint32_t MOST_SHARED_VARIABLES = 64;
constexpr int64_t ROOM_FOR_SHARED = 16 << 20; // bytes

struct SharedLayouts {
    CRobinHoodMap<uint64_t, VariableLayout*> successors; // by the number of a layout and the id that is added
    int64_t bytes = 0;
};

// Outlives every static that may hold an object.
SharedLayouts& Shared() {
    static auto& shared = *new SharedLayouts;
    return shared;
}

} // namespace

VariableLayout* VariableLayout::Copy() const {
    auto copy = std::make_unique<VariableLayout>();
    copy->number = -1;
    copy->places.emplace(FIRST_CAPACITY);
    copy->ids.reserve(placeCount + 1);
    for (const int32_t id : ids)
        copy->Add(id);
    return copy.release();
}

// Null when the object is to go on with a layout of its own.
VariableLayout* VariableLayout::SharedSuccessor(int id, VariableNaming naming) {
    if (number < 0 || placeCount == MOST_SHARED_VARIABLES) return nullptr;
    SharedLayouts& shared = Shared();
    const uint64_t key = uint64_t(number) << 32 | static_cast<uint32_t>(id);
    if (const auto* known = shared.successors.Find(key)) return known->value;
    if (shared.bytes > (naming == VariableNaming::inCode ? ROOM_FOR_SHARED : ROOM_FOR_SHARED / 2))
        return nullptr;

    std::unique_ptr<VariableLayout> successor(Copy());
    successor->Add(id);
    shared.successors.Insert(key, successor.get());
    successor->number = shared.successors.Count();
    shared.bytes +=
        sizeof(VariableLayout) + successor->places->Capacity() * (sizeof(Places::Entry) + sizeof(id));
    return successor.release();
}

void VariableLayout::Add(int id) {
    const uint32_t place = NextPlace();
    if (place == ids.size()) ids.push_back(NO_ID);
    places->Insert(id, static_cast<int32_t>(place));
    if (place == placeCount)
        ++placeCount;
    else
        freePlaces.pop_back();
    ids[place] = id;
    idBits |= uint64_t{1} << (id & 63);
}

void VariableLayout::Remove(int id, uint32_t place) {
    freePlaces.push_back(place);
    places->Remove(id);
    ids[place] = NO_ID;
}

// --- maps ---

RValue* VariableMap::AddUnexpected(int id, VariableNaming naming) {
    if (VariableLayout* successor = layout->SharedSuccessor(id, naming)) {
        layout->lastAddedId = id;
        layout->lastSuccessor = successor;
        return AddExpected();
    }
    TakeOwnLayout();
    const uint32_t place = layout->NextPlace();
    if (place == layout->placeCount && place % CELLS_IN_BLOCK == 0) AddBlock(place / CELLS_IN_BLOCK);
    layout->Add(id);
    return Cell(place);
}

void VariableMap::MakeRoomForBlock(uint32_t index) {
    constexpr uint32_t FIRST_TABLE = 8;
    const bool isFull = index == FIRST_BLOCKS || (index >= FIRST_TABLE && std::has_single_bit(index));
    if (!isFull) return;
    const size_t room = std::max(index * 2, FIRST_TABLE);
    auto* table = static_cast<RValue**>(MemoryManager_Alloc(room * sizeof(RValue*), false));
    if (!table) throw std::bad_alloc();
    std::copy(blocks, blocks + index, table);
    if (blocks != firstBlocks) MemoryManager_Free(blocks);
    blocks = table;
}

void VariableMap::TakeOwnLayout() {
    if (layout->number >= 0) layout = layout->Copy();
}

void VariableMap::Remove(int id) {
    const int place = layout->Find(id);
    if (place < 0) return;
    TakeOwnLayout();
    layout->Remove(id, place);
    RValue_Release(*Cell(place));
}

VariableMap::KeptLayout VariableMap::KeepLayout() const {
    if (layout->number < 0) return std::make_shared<VariableLayout>(*layout);
    return {KeptLayout(), layout}; // owned by nobody
}

void VariableMap::GoBackTo(const KeptLayout& kept) {
    if (layout == kept.get()) return;
    Clear(nullptr);
    for (uint32_t place = 0; place < kept->placeCount; place += CELLS_IN_BLOCK)
        AddBlock(place / CELLS_IN_BLOCK);
    layout = kept->number < 0 ? new VariableLayout(*kept) : kept.get();
    VisitCells([](RValue& cell) { cell = RValue::Unset(); });
}

void VariableMap::Clear(GCFreeList* freeList) {
    const uint32_t count = layout->placeCount;
    for (uint32_t first = 0; first < count; first += CELLS_IN_BLOCK) {
        RValue* block = Cell(first);
        RValue* end = block + std::min<uint32_t>(count - first, CELLS_IN_BLOCK);
        if (freeList) {
            std::for_each(block, end, [=](RValue& cell) { freeList->Release(cell); });
            freeList->ReturnBlock(block);
        } else {
            std::for_each(block, end, RValue_Free);
            VarSlotPool_Return(block);
        }
    }
    if (blocks != firstBlocks) MemoryManager_Free(std::exchange(blocks, firstBlocks));
    if (layout->number < 0) delete layout;
    layout = &VariableLayout::Empty;
}
