// The engine's map: open addressing, where an entry that is far from home takes the place of one that is
// nearer. Variables of objects, name tables and the collector's sets are such maps. The order of the entries
// is visible to games in a few places, so the hashes, the probing and the moments of growth are fixed.
#pragma once

#include <cstdint>
#include <cstring>
#include <new>
#include <type_traits>
#include <utility>

#include "core/hashes.h"
#include "core/memory_manager.h"
#include "core/power_of_two.h"

// How keys are hashed and compared. Texts count by their content; the map keeps the pointer, not a copy.
template<class Key> struct RobinHoodKey {
    static uint32_t Hash(Key key) {
        if constexpr (std::is_pointer_v<Key>)
            return static_cast<uint32_t>((reinterpret_cast<uintptr_t>(key) >> 6) * 7 + 1);
        else if constexpr (sizeof(Key) == 8)
            return static_cast<uint32_t>(static_cast<uint64_t>(key) * 0x9E3779B97F4A7C55u >> 32) + 1;
        else
            return Hash_Int(static_cast<uint32_t>(key));
    }
    static bool Equal(Key left, Key right) { return left == right; }
};
template<> struct RobinHoodKey<const char*> {
    static uint32_t Hash(const char* key) { return Hash_String(key); }
    static bool Equal(const char* left, const char* right) { return std::strcmp(left, right) == 0; }
};

template<class Key, class Value, class Keys = RobinHoodKey<Key>> class CRobinHoodMap {
    static_assert(std::is_trivially_copyable_v<Key> && std::is_trivially_copyable_v<Value>);

  public:
    struct Entry {
        Value value;
        Key key;
        uint32_t hash; // 0: empty
    };
    // Called when an entry's value is about to be overwritten or removed, so that whoever owns it can let go;
    // and for each entry that Shrink has moved, so a callback that frees values forbids Shrink.
    using ReplaceCallback = void (*)(Key& key, Entry& entry);

    explicit CRobinHoodMap(int32_t capacity = 8, ReplaceCallback onReplace = nullptr) : onReplace(onReplace) {
        Init(static_cast<int32_t>(Math_NextPowerOfTwo(capacity < 1 ? 1 : capacity)));
    }
    ~CRobinHoodMap() { MemoryManager_Free(entries); }
    CRobinHoodMap(CRobinHoodMap&& other) noexcept { Swap(other); }
    CRobinHoodMap(const CRobinHoodMap& other) : onReplace(other.onReplace) { // with the same order
        Init(other.capacity);
        std::memcpy(static_cast<void*>(entries), other.entries, capacity * sizeof(Entry));
        count = other.count;
    }
    CRobinHoodMap& operator=(CRobinHoodMap&& other) noexcept {
        Swap(other);
        return *this;
    }

    int32_t Count() const { return count; }
    int32_t Capacity() const { return capacity; }

    // Overwrites the value of a key that is there already. Pointers to entries are good until the next insert
    // or removal.
    void Insert(Key key, Value value) {
        if (count > threshold) Resize(capacity * 2, false);
        ++count;
        Place({value, key, StoredHash(key)});
    }

    Entry* Find(Key key) const {
        int32_t index = FindIndex(key);
        return index < 0 ? nullptr : entries + index;
    }
    // For whoever asks for the same key again and again: `place` remembers where it was found last.
    Entry* FindAgain(Key key, int64_t& place) const {
        Entry& last = entries[place & mask];
        if (last.hash != 0 && Keys::Equal(last.key, key)) return &last;
        const int32_t index = FindIndex(key);
        if (index < 0) return nullptr;
        place = index;
        return entries + index;
    }
    int32_t FindIndex(Key key) const {
        const uint32_t hash = StoredHash(key);
        int32_t position = hash & mask;
        for (int32_t distance = 0;; ++distance) {
            const Entry& entry = entries[position];
            if (entry.hash == hash && Keys::Equal(entry.key, key)) return position;
            if (entry.hash == 0 || Distance(entry, position) < distance) return -1;
            position = (position + 1) & mask;
        }
    }

    bool Remove(Key key) {
        int32_t gap = FindIndex(key);
        if (gap < 0) return false;
        if (onReplace) onReplace(entries[gap].key, entries[gap]);
        entries[gap].hash = 0;
        // Whoever had to make way moves back one place.
        for (int32_t next = (gap + 1) & mask; entries[next].hash && Distance(entries[next], next) > 0;
             next = (next + 1) & mask) {
            entries[gap] = entries[next];
            entries[next].hash = 0;
            gap = next;
        }
        --count;
        return true;
    }

    // Removes everything and keeps the capacity.
    void Clear() {
        for (int32_t i = 0; i < capacity; ++i) {
            if (entries[i].hash == 0) continue;
            if (onReplace) onReplace(entries[i].key, entries[i]);
            entries[i].hash = 0;
        }
        count = 0;
    }

    // Gives back room that the present entries don't need, down to a capacity of `minimum`.
    void Shrink(int32_t minimum) {
        int32_t wanted = static_cast<int32_t>(static_cast<float>(count) * 1.6666666f);
        int32_t smaller = static_cast<int32_t>(Math_NextPowerOfTwo(wanted > minimum ? wanted : minimum));
        if (smaller <= capacity) Resize(smaller, true);
    }

    // Live entries in the order of their places. Insert and Remove end a walk.
    class Iterator {
      public:
        Iterator(Entry* entry, Entry* end) : entry(entry), end(end) { SkipEmpty(); }
        Entry& operator*() const { return *entry; }
        Iterator& operator++() {
            ++entry;
            SkipEmpty();
            return *this;
        }
        bool operator!=(const Iterator& other) const { return entry != other.entry; }

      private:
        void SkipEmpty() {
            while (entry != end && entry->hash == 0)
                ++entry;
        }
        Entry* entry;
        Entry* end;
    };
    Iterator begin() const { return {entries, entries + capacity}; }
    Iterator end() const { return {entries + capacity, entries + capacity}; }

  private:
    // 0 marks an empty entry, so a key that hashes to 0 is stored as if it hashed to 2^30: the same home.
    static uint32_t StoredHash(Key key) {
        uint32_t hash = Keys::Hash(key) & 0x7FFFFFFF;
        return hash ? hash : 0x40000000;
    }
    // How far an entry stands from its home.
    int32_t Distance(const Entry& entry, int32_t position) const {
        return (position - static_cast<int32_t>(entry.hash & mask)) & mask;
    }

    void Init(int32_t newCapacity) {
        auto* newEntries = static_cast<Entry*>(MemoryManager_Alloc(newCapacity * sizeof(Entry)));
        if (!newEntries) throw std::bad_alloc();
        entries = newEntries;
        capacity = newCapacity;
        mask = newCapacity - 1;
        threshold = static_cast<int32_t>(static_cast<float>(newCapacity) * 0.6f);
    }

    void Resize(int32_t newCapacity, bool report) {
        Entry* old = entries;
        const int32_t oldCapacity = capacity;
        Init(newCapacity);
        for (int32_t i = 0; i < oldCapacity; ++i) {
            if (old[i].hash == 0) continue;
            Place(old[i]);
            if (report && onReplace) onReplace(old[i].key, old[i]);
        }
        MemoryManager_Free(old);
    }

    void Place(Entry entry) {
        int32_t position = entry.hash & mask;
        for (int32_t distance = 0;; ++distance) {
            Entry& resident = entries[position];
            if (resident.hash == 0) {
                resident = entry;
                return;
            }
            const int32_t residentDistance = Distance(resident, position);
            if (residentDistance < distance) {
                std::swap(resident, entry);
                distance = residentDistance;
            } else if (residentDistance == distance && resident.hash == entry.hash &&
                       Keys::Equal(resident.key, entry.key)) {
                if (onReplace) onReplace(resident.key, resident);
                resident = entry;
                --count;
                return;
            }
            position = (position + 1) & mask;
        }
    }

    void Swap(CRobinHoodMap& other) {
        std::swap(entries, other.entries);
        std::swap(capacity, other.capacity);
        std::swap(count, other.count);
        std::swap(mask, other.mask);
        std::swap(threshold, other.threshold);
        std::swap(onReplace, other.onReplace);
    }

    Entry* entries = nullptr;
    int32_t capacity = 0; // a power of two
    int32_t count = 0;
    int32_t mask = 0;
    int32_t threshold = 0; // the next insert above this count doubles the capacity first
    ReplaceCallback onReplace = nullptr;
};
