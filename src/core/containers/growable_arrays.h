// Arrays whose length is set rather than grown item by item: tables of resources, lines, names. They differ
// in who frees what the items point to. New items are null.
#pragma once

#include <cstdint>
#include <cstring>
#include <new>
#include <type_traits>
#include <utility>

#include "core/memory_manager.h"

// Plain records.
template<class Item> class cARRAY_STRUCTURE {
    static_assert(std::is_trivially_copyable_v<Item>);

  public:
    cARRAY_STRUCTURE() = default;
    ~cARRAY_STRUCTURE() { MemoryManager_Free(items); }
    cARRAY_STRUCTURE(cARRAY_STRUCTURE&& other) noexcept { Swap(other); }
    cARRAY_STRUCTURE& operator=(cARRAY_STRUCTURE&& other) noexcept {
        Swap(other);
        return *this;
    }

    int32_t Length() const { return length; }
    Item& operator[](int32_t index) { return items[index]; }
    const Item& operator[](int32_t index) const { return items[index]; }
    Item* begin() const { return items; }
    Item* end() const { return items + length; }

    void SetLength(int32_t newLength) {
        auto* moved = static_cast<Item*>(MemoryManager_Realloc(items, newLength * sizeof(Item)));
        if (!moved && newLength != 0) throw std::bad_alloc();
        items = moved;
        length = newLength;
    }
    void Clear() { SetLength(0); }

    cARRAY_STRUCTURE Copy() const {
        cARRAY_STRUCTURE copy;
        if (length == 0) return copy;
        copy.SetLength(length);
        std::memcpy(copy.items, items, length * sizeof(Item));
        return copy;
    }

  private:
    void Swap(cARRAY_STRUCTURE& other) {
        std::swap(items, other.items);
        std::swap(length, other.length);
    }

    Item* items = nullptr;
    int32_t length = 0;
};

// Pointers to things that somebody else owns.
template<class Item> using cARRAY_CLASS_NO_DELETE = cARRAY_STRUCTURE<Item*>;

namespace growable_array_detail {

// Pointers that are given to `LetGo` when the length becomes 0. Shrinking to another length hands the dropped
// ones back to the caller, who has kept them or frees them first.
template<class Item, void (*LetGo)(Item*)> class OwningArray {
  public:
    OwningArray() = default;
    ~OwningArray() { Clear(); }
    OwningArray(OwningArray&&) noexcept = default;
    OwningArray& operator=(OwningArray&&) noexcept = default;

    int32_t Length() const { return items.Length(); }
    Item*& operator[](int32_t index) { return items[index]; }
    Item* operator[](int32_t index) const { return items[index]; }
    Item** begin() const { return items.begin(); }
    Item** end() const { return items.end(); }

    void SetLength(int32_t newLength) {
        if (newLength == 0)
            for (Item*& item : items)
                LetGo(std::exchange(item, nullptr));
        items.SetLength(newLength);
    }
    void Clear() { SetLength(0); }

  private:
    cARRAY_STRUCTURE<Item*> items;
};

template<class Item> void Delete(Item* item) {
    if constexpr (std::is_base_of_v<EngineObject, Item>) {
        delete item;
    } else {
        static_assert(std::is_trivially_destructible_v<Item>, "derive the class from EngineObject");
        MemoryManager_Free(item);
    }
}

template<class Item> void FreeIfTracked(Item* item) {
    static_assert(std::is_trivially_destructible_v<Item>);
    if (MemoryManager_IsTracked(item)) MemoryManager_Free(item);
}

} // namespace growable_array_detail

// Owned pointers.
template<class Item>
using cARRAY_CLASS = growable_array_detail::OwningArray<Item, growable_array_detail::Delete<Item>>;

// Pointers of which some are tracked blocks, which belong to the array, and some point into other data.
template<class Item>
using cARRAY_MEMORY = growable_array_detail::OwningArray<Item, growable_array_detail::FreeIfTracked<Item>>;
