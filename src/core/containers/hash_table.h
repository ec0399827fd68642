// A table from ids to things, for ids that are handed out one after the other: objects, instances, surfaces,
// fixtures. Each bucket is a list in the order of insertion.
#pragma once

#include <cstdint>

#include "core/memory_manager.h"
#include "core/power_of_two.h"

template<class Value> class CHashTable {
  public:
    struct Node : EngineObject {
        Node* previous;
        Node* next;
        int32_t key;
        Value value;
    };

    explicit CHashTable(int32_t bucketCount)
        : mask(static_cast<int32_t>(Math_NextPowerOfTwo(bucketCount < 1 ? 1 : bucketCount)) - 1),
          buckets(static_cast<Bucket*>(MemoryManager_Alloc((mask + 1) * sizeof(Bucket)))) {
        if (!buckets) throw std::bad_alloc();
    }
    ~CHashTable() {
        Clear();
        MemoryManager_Free(buckets);
    }
    CHashTable(const CHashTable&) = delete;
    CHashTable& operator=(const CHashTable&) = delete;

    int32_t Count() const { return count; }

    // The value of the first node with the key, or a null value.
    Value Find(int32_t key) const {
        Node* node = FindNode(key);
        return node ? node->value : Value{};
    }

    void Add(int32_t key, Value value) {
        Bucket& bucket = buckets[key & mask];
        Node* node = new Node{{}, bucket.last, nullptr, key, value};
        (bucket.last ? bucket.last->next : bucket.first) = node;
        bucket.last = node;
        ++count;
    }

    // Takes the first node with the key out. False when there is none.
    bool Remove(int32_t key) {
        Node* node = FindNode(key);
        if (!node) return false;
        Bucket& bucket = buckets[key & mask];
        (node->previous ? node->previous->next : bucket.first) = node->next;
        (node->next ? node->next->previous : bucket.last) = node->previous;
        delete node;
        --count;
        return true;
    }

    void Clear() {
        for (int32_t i = 0; i <= mask; ++i) {
            for (Node* node = buckets[i].first; node;) {
                Node* next = node->next;
                delete node;
                node = next;
            }
            buckets[i] = {};
        }
        count = 0;
    }

    // Bucket by bucket. The node at hand may be removed.
    class Iterator {
      public:
        Iterator(const CHashTable* table, int32_t bucket) : table(table), bucket(bucket) { NextBucket(); }
        Node& operator*() const { return *node; }
        Iterator& operator++() {
            node = next;
            if (node)
                next = node->next;
            else
                NextBucket();
            return *this;
        }
        bool operator!=(const Iterator& other) const { return node != other.node; }

      private:
        void NextBucket() {
            while (!node && bucket <= table->mask)
                node = table->buckets[bucket++].first;
            next = node ? node->next : nullptr;
        }
        const CHashTable* table;
        int32_t bucket; // the next one to look at
        Node* node = nullptr;
        Node* next = nullptr;
    };
    Iterator begin() const { return {this, 0}; }
    Iterator end() const { return {this, mask + 1}; }

  private:
    struct Bucket {
        Node* first;
        Node* last;
    };

    Node* FindNode(int32_t key) const {
        Node* node = buckets[key & mask].first;
        while (node && node->key != key)
            node = node->next;
        return node;
    }

    const int32_t mask;
    Bucket* const buckets;
    int32_t count = 0;
};
