// The objects of a graphics device, found by their handles.
#pragma once

#include <cstddef>
#include <utility>
#include <vector>

// A record has a member `inUse`. Freed places are used again.
template<typename Record, typename Handle> class GpuObjects {
  public:
    Handle Add(Record record) {
        size_t place = records.size();
        if (!freePlaces.empty()) {
            place = freePlaces.back();
            freePlaces.pop_back();
            records[place] = std::move(record);
        } else {
            records.push_back(std::move(record));
        }
        records[place].inUse = true;
        return Handle(before + place + 1);
    }
    Record* Find(Handle handle) {
        size_t place = size_t(handle) - 1 - before; // `none` and what is gone land far outside
        return place < records.size() && records[place].inUse ? &records[place] : nullptr;
    }
    void Remove(Handle handle) {
        if (Record* record = Find(handle)) {
            *record = {};
            freePlaces.push_back(size_t(handle) - 1 - before);
        }
    }
    template<typename Action> void ForEach(Action action) {
        for (Record& record : records)
            if (record.inUse) action(record);
    }
    // Handles given so far never name a new object, even if somebody still holds one.
    void Clear() {
        before += records.size();
        records.clear();
        freePlaces.clear();
    }

  private:
    std::vector<Record> records;
    std::vector<size_t> freePlaces;
    size_t before = 0; // handles of earlier devices
};
