// Lists of things that somebody else owns: SLinkedList for those that come and go in the middle, List for
// those that are gathered and walked.
#pragma once

#include <cstdint>
#include <cstring>
#include <new>
#include <type_traits>

#include "core/memory_manager.h"

template<class Item> class SLinkedList {
  public:
    struct Node : EngineObject {
        Node* next;
        Node* previous;
        Item item;
    };

    SLinkedList() = default;
    ~SLinkedList() { Clear(); }
    SLinkedList(const SLinkedList&) = delete;
    SLinkedList& operator=(const SLinkedList&) = delete;

    int32_t Count() const { return count; }
    bool IsEmpty() const { return head == nullptr; }
    Node* Head() const { return head; }
    Node* Tail() const { return tail; }

    Node* Append(Item item) { return InsertAfter(tail, item); }
    Node* InsertAfter(Node* position, Item item) { // null stands for the place before the first one
        Node* node = new Node{{}, position ? position->next : head, position, item};
        (position ? position->next : head) = node;
        (node->next ? node->next->previous : tail) = node;
        ++count;
        return node;
    }

    void Unlink(Node* node) {
        (node->previous ? node->previous->next : head) = node->next;
        (node->next ? node->next->previous : tail) = node->previous;
        delete node;
        --count;
    }

    // Takes out the first node that holds the item. False when there is none.
    bool Remove(Item item) {
        for (Node* node = head; node; node = node->next) {
            if (node->item != item) continue;
            Unlink(node);
            return true;
        }
        return false;
    }

    void Clear() {
        while (head)
            Unlink(head);
    }

    // The item at hand may be removed, and items may be appended.
    class Iterator {
      public:
        explicit Iterator(Node* node) : node(node), next(node ? node->next : nullptr) {}
        Item& operator*() const { return node->item; }
        Iterator& operator++() { return *this = Iterator(next); }
        bool operator!=(const Iterator& other) const { return node != other.node; }

      private:
        Node* node;
        Node* next;
    };
    Iterator begin() const { return Iterator(head); }
    Iterator end() const { return Iterator(nullptr); }

  private:
    Node* head = nullptr;
    Node* tail = nullptr;
    int32_t count = 0;
};

template<class Item> class List {
    static_assert(std::is_trivially_copyable_v<Item>);

  public:
    explicit List(int32_t capacity = 32) { Reserve(capacity); }
    ~List() { MemoryManager_Free(items); }
    List(const List&) = delete;
    List& operator=(const List&) = delete;

    int32_t Count() const { return count; }
    int32_t Capacity() const { return capacity; }
    Item& operator[](int32_t index) { return items[index]; }
    const Item& operator[](int32_t index) const { return items[index]; }
    Item* begin() const { return items; }
    Item* end() const { return items + count; }

    void Add(Item item) {
        if (count == capacity) Reserve(capacity < 16 ? 32 : capacity * 2);
        items[count++] = item;
    }
    void RemoveAt(int32_t index) {
        std::memmove(items + index, items + index + 1, (count - index - 1) * sizeof(Item));
        --count;
    }
    void Clear() { count = 0; }

  private:
    void Reserve(int32_t wanted) {
        auto* moved = static_cast<Item*>(MemoryManager_Realloc(items, wanted * sizeof(Item)));
        if (!moved && wanted) throw std::bad_alloc();
        items = moved;
        capacity = wanted;
    }

    Item* items = nullptr;
    int32_t count = 0;
    int32_t capacity = 0;
};
