// The places that sprites, backgrounds and fonts have in their tables. Game code names a resource by its
// place or by its name. The data file says which resource lies where; a place can be empty from the start,
// and stays empty once its resource is deleted.
#pragma once

#include <algorithm>
#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <utility>

#include "core/byte_reader.h"
#include "core/consoles.h"

template<class Resource> class ResourceTable {
  public:
    explicit ResourceTable(const char* kind) : kind(kind) {}

    // --- the data file; see the resources' own loaders ---
    using Loader = void (Resource::*)(ByteReader record, const ByteReader& file);
    void Load(ByteReader chunk, const ByteReader& file, Loader load) {
        Clear();
        slots.resize(static_cast<size_t>(chunk.ReadCount(sizeof(uint32_t))));
        for (int32_t index = 0; index < Size(); ++index)
            if (const uint32_t offset = chunk.ReadUInt32()) LoadSlot(index, offset, file, load);
    }
    void Clear() {
        for (Slot& slot : slots)
            slot.resource.reset(); // which may look at the others while it goes
        slots.clear();
    }

    // --- looking up ---
    Resource* Get(int32_t index) const { // null when there is none
        return index >= 0 && index < Size() ? slots[static_cast<size_t>(index)].resource.get() : nullptr;
    }
    const char* GetName(int32_t index) const { // stays where it is as long as the resource
        return Get(index) ? slots[static_cast<size_t>(index)].name.c_str() : "<undefined>";
    }
    int32_t Find(const char* name) const { // the first of this name, or -1
        auto slot = std::ranges::find_if(
            slots, [=](const Slot& candidate) { return candidate.resource && candidate.name == name; });
        return slot != slots.end() ? static_cast<int32_t>(slot - slots.begin()) : -1;
    }
    int32_t Size() const { return static_cast<int32_t>(slots.size()); } // one more than the highest place
    int32_t Count() const {                                             // without the empty places
        return static_cast<int32_t>(
            std::ranges::count_if(slots, [](const Slot& slot) { return !!slot.resource; }));
    }

    // --- changes; the place must be in the table ---
    int32_t Add(std::unique_ptr<Resource> resource, std::string name) {
        slots.push_back({std::move(resource), std::move(name)});
        return Size() - 1;
    }
    void Replace(int32_t index, std::unique_ptr<Resource> resource) { // the name stays
        slots[static_cast<size_t>(index)].resource = std::move(resource);
    }
    void Refill(int32_t index, std::unique_ptr<Resource> resource, std::string name) {
        slots[static_cast<size_t>(index)] = {std::move(resource), std::move(name)};
    }
    void Delete(int32_t index) { // an emptied name would keep its memory, so the place gets a new one
        std::exchange(slots[static_cast<size_t>(index)], Slot{});
    }

  private:
    struct Slot {
        std::unique_ptr<Resource> resource; // null for an empty place
        std::string name;
    };

    // A damaged resource leaves its place empty, and the game goes on without it.
    void LoadSlot(int32_t index, uint32_t offset, const ByteReader& file, Loader load) {
        try {
            ByteReader record = file.At(offset);
            const uint32_t nameOffset = record.ReadUInt32();
            std::string name = nameOffset ? file.TextAt(nameOffset) : "";
            auto resource = std::make_unique<Resource>();
            (resource.get()->*load)(record, file);
            slots[static_cast<size_t>(index)] = {std::move(resource), std::move(name)};
        } catch (const DamagedData& damage) {
            DebugConsole.Output("%s %d is damaged: %s\n", kind, index, damage.what());
        }
    }

    const char* kind; // for the log
    std::deque<Slot> slots;
};
