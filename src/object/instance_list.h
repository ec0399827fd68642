// Lists of instances that are threaded through the instances themselves, so that joining and leaving take the
// same time however long the list is. An instance is in a list at most once. Each list names the link that it
// uses: one link can serve several lists, but holds the instance in one of them at a time.
#pragma once

#include <cstdint>

#include "core/check.h"

class CInstance;

struct InstanceLink {
    CInstance* next = nullptr;
    CInstance* previous = nullptr;
    const void* list = nullptr; // the list that the instance is in, or null
};

template<InstanceLink CInstance::*Link> class InstanceList {
  public:
    InstanceList() = default;
    ~InstanceList() { Clear(); }
    InstanceList(const InstanceList&) = delete;
    InstanceList& operator=(const InstanceList&) = delete;

    CInstance* First() const { return first; }
    CInstance* Last() const { return last; }
    int32_t Count() const { return count; }
    bool IsEmpty() const { return !first; }
    bool Contains(const CInstance* instance) const { return (instance->*Link).list == this; }
    static CInstance* Next(const CInstance* instance) { return (instance->*Link).next; }
    static CInstance* Previous(const CInstance* instance) { return (instance->*Link).previous; }

    // An instance that is in the list already stays where it is: the answer is then false.
    bool AddLast(CInstance* instance) { return InsertAfter(last, instance); }
    bool AddFirst(CInstance* instance) { return InsertAfter(nullptr, instance); }
    // Null stands for the place before the first one.
    bool InsertAfter(CInstance* position, CInstance* instance) {
        InstanceLink& link = instance->*Link;
        if (link.list) return false;
        CHECK_RULE(!position || Contains(position), "an instance joins a list behind one of its members");
        link = {position ? (position->*Link).next : first, position, this};
        (position ? (position->*Link).next : first) = instance;
        (link.next ? (link.next->*Link).previous : last) = instance;
        ++count;
        return true;
    }
    // False when it is not in this list.
    bool Remove(CInstance* instance) {
        InstanceLink& link = instance->*Link;
        if (link.list != this) return false;
        CHECK_RULE((link.previous ? Next(link.previous) : first) == instance &&
                       (link.next ? Previous(link.next) : last) == instance,
                   "an instance is in a list once");
        (link.previous ? (link.previous->*Link).next : first) = link.next;
        (link.next ? (link.next->*Link).previous : last) = link.previous;
        link = {};
        --count;
        return true;
    }
    // Takes the instance out of whichever list holds it by this link.
    static void Leave(CInstance* instance) {
        const void* list = (instance->*Link).list;
        if (list) static_cast<InstanceList*>(const_cast<void*>(list))->Remove(instance);
    }
    void Clear() {
        while (first)
            Remove(first);
    }

    // The instance at hand may leave the list, and others may join it.
    class Iterator {
      public:
        explicit Iterator(CInstance* instance)
            : instance(instance), next(instance ? Next(instance) : nullptr),
              list(instance ? (instance->*Link).list : nullptr) {}
        CInstance* operator*() const { return instance; }
        Iterator& operator++() {
            CHECK_RULE(!next || (next->*Link).list == list,
                       "only the instance at hand leaves a list that is walked");
            return *this = Iterator(next);
        }
        bool operator!=(const Iterator& other) const { return instance != other.instance; }

      private:
        CInstance* instance;
        CInstance* next;
        const void* list; // for the check
    };
    Iterator begin() const { return Iterator(first); }
    Iterator end() const { return Iterator(nullptr); }

  private:
    CInstance* first = nullptr;
    CInstance* last = nullptr;
    int32_t count = 0;
};
