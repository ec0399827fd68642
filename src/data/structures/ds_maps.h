// Maps: values by key. Besides game code the whole engine uses them to tell game code something, above all
// with asynchronous events, and fills them on any thread: every call on a CDS_Map is made with DsMutex held,
// from DsMap_Get on. Their order of iteration is fixed, since games and what they store rely on it.
#pragma once

#include <initializer_list>
#include <memory>
#include <type_traits>

#include "core/quick_hash.h"
#include "data/handle_table.h"
#include "data/structures/ds_tables.h"

struct CDS_MapEntry {
    RValue key;
    RValue value; // may carry a mark, see ds_tables.h
};

class CDS_Map final : public DsStructure {
    struct Node : EngineObject {
        Node* nextInChain;
        uint32_t hash;
        uint32_t bucket;
        CDS_MapEntry entry;
        Node* next; // within the bucket
        Node* previous;
    };

  public:
    static constexpr int BUCKETS = 256;

    // The number of buckets decides the order of iteration, and never changes. Keys are found through an
    // index of their own, which grows with the map.
    explicit CDS_Map(int bucketCount = BUCKETS);
    ~CDS_Map() override;

    bool Add(const RValue& key, const RValue& value); // false, with nothing changed, when there is such a key
    void Append(const RValue& key, const RValue& value);            // without looking whether there is
    bool AddCStr(const char* key, double number, const char* text); // the text, or for null the number
    // Also replaces the stored key, which may be of another kind. `previous`, which holds a value before and
    // after, becomes the value before, or the new one for a new key.
    void Set(const RValue& key, const RValue& value, RValue* previous = nullptr);
    bool Replace(const RValue& key, const RValue& value); // keeps the stored key; false for a new one
    void Delete(const RValue& key);                       // leaves a list or map that the value owns alive

    CDS_MapEntry* Find(const RValue& key) const; // null when there is none
    bool Exists(const RValue& key) const { return Find(key) != nullptr; }
    // The same for reals and texts, as most keys are, without anything that could fail. False where only Find
    // can tell.
    static bool HashPlainKey(const RValue& key, uint32_t& hash);
    bool FindAtOnce(const RValue& key, uint32_t hash, CDS_MapEntry*& entry) const;
    // The value whose key is this very record of a text; null where there is none, or only Find can tell.
    const RValue* FindByRecord(const RefString& key) const;
    int Size() const { return size; }
    bool IsEmpty() const { return size == 0; }

    // In the order of iteration. Null at the end, and next to a key that is not there.
    const RValue* FirstKey() const;
    const RValue* LastKey() const;
    const RValue* NextKey(const RValue& key) const;
    const RValue* PrevKey(const RValue& key) const;

    // Both maps then name the same owned lists and maps. The old ones of this map stay alive.
    void Copy(const CDS_Map& source);

    // See ds_text_form.cpp.
    OwnedText Write() const;
    bool Read(const char* text);

    void QueueMarks() const override;

    // for (CDS_MapEntry& entry : map), while nothing is added or deleted.
    class Iterator {
      public:
        Iterator(const CDS_Map* map, Node* node) : map(map), node(node) {}
        CDS_MapEntry& operator*() const;
        Iterator& operator++();
        bool operator!=(const Iterator& other) const { return node != other.node; }

      private:
        const CDS_Map* map;
        Node* node;
    };
    Iterator begin() const { return {this, FirstNode()}; }
    Iterator end() const { return {this, nullptr}; }

    // An event brings the map and destroys it afterwards. Game code may have destroyed it by then, and have
    // another map of the same number.
    bool belongsToEvent = false;

  private:
    struct Bucket {
        Node* first;
        Node* last;

        void Insert(Node* node, Node* before); // behind `before`; null: in front
        void Remove(const Node* node);
    };

    void Empty(Owned& owned) override;
    CDS_MapEntry* FindAnyKind(const RValue& key) const;
    Node*& FindLink(uint32_t hash, const RValue& key) const; // the null at the chain's end for a new key
    Node*& Chain(uint32_t hash) const {
        if (!grownIndex) [[likely]]
            return firstIndex[hash % FIRST_INDEX_SIZE];
        return grownIndex[hash & (indexSize - 1)];
    }
    Node* FirstWithHash(uint32_t hash) const {
        Node* node = Chain(hash);
        while (node && node->hash != hash)
            [[unlikely]] node = node->nextInChain;
        return node;
    }
    Node*& EndOfChain(uint32_t hash) const;
    void GrowIndex();
    Node* FindForWalk(const RValue& key) const;
    void Append(uint32_t hash, const RValue& key, const RValue& value);
    void DeleteAll(Owned* owned = nullptr); // takes what the values own, if asked to
    void SpreadOverBuckets();
    Node* FirstNode() const { return buckets ? FirstNodeFrom(0) : few.first; }
    Node* FirstNodeFrom(int64_t bucket) const; // of this bucket or a later one
    Node* LastNodeUpTo(int64_t bucket) const;  // of this bucket or an earlier one
    Node* NodeAfter(const Node* node) const;
    Node* NodeBefore(const Node* node) const;
    static const RValue* KeyOf(const Node* node);

    uint32_t mask = 0;
    int size = 0;
    // Most maps are records of a few entries, for which the buckets would take ten times the memory. Until
    // there are more, all stand in one list, in the order that the buckets would give them.
    Bucket few{};
    OwnedBlock<Bucket[]> buckets; // null so long
    // Chains of nodes by their hashes. The first index lies in the map itself, which saves a record one wait
    // for memory at every access.
    static constexpr uint32_t FIRST_INDEX_SIZE = 16;
    uint32_t indexSize = FIRST_INDEX_SIZE; // a power of two
    OwnedBlock<Node*[]> grownIndex;
    mutable Node* firstIndex[FIRST_INDEX_SIZE] = {};
};

inline bool CDS_Map::HashPlainKey(const RValue& key, uint32_t& hash) {
    if (key.kind == VALUE_STRING && key.string) [[likely]] {
        hash = key.string->Hash();
        return true;
    }
    const double number = key.real + 0.0; // which makes 0 of the -0 that equals it
    hash = Hash_Quickly({reinterpret_cast<const char*>(&number), sizeof number});
    return key.kind == VALUE_REAL && !std::isnan(key.real);
}

inline bool CDS_Map::FindAtOnce(const RValue& key, uint32_t hash, CDS_MapEntry*& entry) const {
    Node* node = FirstWithHash(hash);
    entry = node ? &node->entry : nullptr;
    if (!node) [[unlikely]]
        return true;
    const RValue& stored = entry->key;
    if (stored.kind != key.kind) [[unlikely]]
        return false;
    if (stored.int64 == key.int64) [[likely]]
        return true;
    const int length = key.kind == VALUE_STRING && stored.string ? key.string->Length() : 0;
    return length > 0 && length == stored.string->Length() &&
           std::memcmp(stored.string->Text(), key.string->Text(), length) == 0;
}

inline const RValue* CDS_Map::FindByRecord(const RefString& key) const {
    const Node* node = FirstWithHash(key.KnownHash());
    const bool isIt = node && node->entry.key.string == &key && node->entry.key.kind == VALUE_STRING;
    return __builtin_expect(isIt, 1) ? &node->entry.value : nullptr;
}

inline CDS_MapEntry* CDS_Map::Find(const RValue& key) const {
    uint32_t hash;
    CDS_MapEntry* entry;
    return HashPlainKey(key, hash) && FindAtOnce(key, hash, entry) ? entry : FindAnyKind(key);
}

// Used with DsMutex held. Never destroyed, as threads may go on while the process ends.
extern HandleTable<CDS_Map>& DsMaps;

// --- maps by number, from any thread ---

// {"id", 3} or {"url", text}. A null text counts as the number 0.
struct DsMapValue {
    template<class Number>
    requires std::is_arithmetic_v<Number> DsMapValue(const char* key, Number number)
        : key(key), number(static_cast<double>(number)) {}
    DsMapValue(const char* key, const char* text) : key(key), text(text) {}

    const char* key;
    double number = 0;
    const char* text = nullptr;
};
// A new map's number. The first of several values for one key counts.
int DsMap_CreateWithValues(std::initializer_list<DsMapValue> values);
// For extension packages, which get it as a plain function: the count is followed by triples of a key text, a
// double, and a text or null.
int DsMap_CreateFromArguments(int count, ...);
int DsMap_Create(int bucketCount = CDS_Map::BUCKETS);

CDS_Map* DsMap_Get(int index); // null when there is none
void DsMap_Destroy(int index); // an error only for numbers that no map ever had
void DsMap_Clear(int index);
int DsMap_CountLive(int& slotCount);

// False, with nothing changed, when the map has the key or does not exist.
bool DsMap_AddString(int index, const char* key, const char* text);
bool DsMap_AddReal(int index, const char* key, double number);
bool DsMap_AddInt64(int index, const char* key, int64_t number);
// The same, but false only for a missing map or a null key.
bool DsMap_TryAddReal(int index, const char* key, double number);
bool DsMap_TryAddBool(int index, const char* key, bool truth);
void DsMap_AddList(int index, const char* key, int list); // the map owns the list from now on
