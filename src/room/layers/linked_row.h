// A row of things that are linked through themselves, in an order that matters: the layers of a room, the
// elements of a layer. The row does not own them. Game code runs while rows are walked and may take anything
// out of them, so walks are told of every removal.
#pragma once

#include <cstdint>

#include "core/check.h"

// Items have members `next` and `previous`, which only the row writes.
template<class Item> class LinkedRow {
  public:
    LinkedRow() = default;
    LinkedRow(const LinkedRow&) = delete;
    LinkedRow& operator=(const LinkedRow&) = delete;

    Item* First() const { return first; }
    Item* Last() const { return last; }
    int32_t Count() const { return count; }
    bool IsEmpty() const { return !first; }

    void AddFirst(Item* item) { InsertBefore(first, item); }
    void AddLast(Item* item) { InsertBefore(nullptr, item); }
    void InsertBefore(Item* position, Item* item) { // null: at the end
        CHECK_RULE(!item->next && !item->previous && item != first,
                   "an item is in one row at most, and there once");
        item->next = position;
        item->previous = position ? position->previous : last;
        (item->previous ? item->previous->next : first) = item;
        (position ? position->previous : last) = item;
        ++count;
    }
    void Remove(Item* item) {
        CHECK_RULE((item->previous ? item->previous->next : first) == item &&
                       (item->next ? item->next->previous : last) == item,
                   "an item leaves the row that it is in");
        for (Walk* walk = Walk::innermost; walk; walk = walk->outer)
            if (walk->upcoming == item) walk->upcoming = walk->Behind(item);
        (item->previous ? item->previous->next : first) = item->next;
        (item->next ? item->next->previous : last) = item->previous;
        item->next = item->previous = nullptr;
        --count;
    }

    // For walks in which game code runs. The item at hand may be gone when Next is called.
    class Walk {
      public:
        enum Direction { FORWARDS, BACKWARDS };
        explicit Walk(const LinkedRow& row, Direction direction = FORWARDS)
            : upcoming(direction == FORWARDS ? row.first : row.last), direction(direction), outer(innermost) {
            innermost = this;
        }
        ~Walk() { innermost = outer; }
        Walk(const Walk&) = delete;
        Walk& operator=(const Walk&) = delete;

        Item* Next() { // null at the end
            Item* item = upcoming;
            if (item) upcoming = Behind(item);
            return item;
        }

      private:
        friend LinkedRow;
        Item* Behind(const Item* item) const { return direction == FORWARDS ? item->next : item->previous; }

        inline static Walk* innermost = nullptr;
        Item* upcoming;
        const Direction direction;
        Walk* const outer;
    };

    // For walks in which nothing leaves the row but the item at hand.
    class Iterator {
      public:
        explicit Iterator(Item* item) : item(item), next(item ? item->next : nullptr) {}
        Item* operator*() const { return item; }
        Iterator& operator++() { return *this = Iterator(next); }
        bool operator!=(const Iterator& other) const { return item != other.item; }

      private:
        Item* item;
        Item* next;
    };
    Iterator begin() const { return Iterator(first); }
    Iterator end() const { return Iterator(nullptr); }

  private:
    Item* first = nullptr;
    Item* last = nullptr;
    int32_t count = 0;
};
