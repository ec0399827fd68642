#include "data/structures/ds_maps.h"

#include <algorithm>
#include <cstdarg>
#include <cstdint>
#include <cstring>
#include <utility>

#include "core/hashes.h"
#include "core/quick_hash.h"
#include "script/errors.h"
#include "value/conversions.h"
#include "value/scoped_value.h"

namespace {

constexpr int MOST_WITHOUT_BUCKETS = 12;

// Of the bytes that tell a key from others. Numbers of every kind hash as reals, so that 3 is one key however
// it is stored; adding 0 makes 0 of the -0 that equals it.
template<uint32_t (*Hash)(std::string_view)> uint32_t HashKey(const RValue& key) {
    const auto ofBytes = [](const auto& value) {
        return Hash({reinterpret_cast<const char*>(&value), sizeof(value)});
    };
    switch (RValue_GetKind(key)) {
    case VALUE_REAL:
        return ofBytes(key.real + 0.0);
    case VALUE_STRING:
        return Hash(RValue_GetText(key));
    case VALUE_UNDEFINED:
    case VALUE_UNSET:
        return 0;
    case VALUE_ARRAY:
    case VALUE_PTR:
    case VALUE_VEC3:
    case VALUE_OBJECT:
    case VALUE_VEC4:
    case VALUE_VEC44:
    case VALUE_ACCESSOR:
        return ofBytes(key.pointer);
    default:
        return ofBytes(RValue_ToReal(key));
    }
}

uint32_t Checksum(std::string_view bytes) {
    return CRC32_Buffer(bytes.data(), static_cast<int32_t>(bytes.size()));
}

// Games know the order that the first gives. It is slow, and only needed for a new key.
uint32_t OrderHash(const RValue& key) { return HashKey<Checksum>(key); }
uint32_t IndexHash(const RValue& key) {
    return RValue_GetKind(key) == VALUE_STRING && key.string ? key.string->Hash()
                                                             : HashKey<Hash_Quickly>(key);
}

bool AreSameKey(const RValue& left, const RValue& right) {
    const bool areTexts = left.kind == VALUE_STRING && right.kind == VALUE_STRING;
    if (!areTexts) return DS_AreEqual(left, right);
    return left.string == right.string || strcmp(RValue_GetText(left), RValue_GetText(right)) == 0;
}

bool IsLegalKey(const RValue& key) {
    switch (RValue_GetKind(key)) {
    case VALUE_REAL:
    case VALUE_STRING:
    case VALUE_ARRAY:
    case VALUE_PTR:
    case VALUE_UNDEFINED:
    case VALUE_OBJECT:
    case VALUE_INT32:
    case VALUE_INT64:
    case VALUE_BOOL:
        return true;
    default:
        return false;
    }
}

} // namespace

CDS_Map::CDS_Map(int bucketCount)
    : mask(static_cast<uint32_t>(bucketCount < 1 ? BUCKETS : bucketCount) - 1) {}

CDS_Map::~CDS_Map() { Clear(); }

// --- nodes ---

void CDS_Map::Bucket::Insert(Node* node, Node* before) {
    node->previous = before;
    node->next = std::exchange(before ? before->next : first, node);
    (node->next ? node->next->previous : last) = node;
}

void CDS_Map::Bucket::Remove(const Node* node) {
    (node->previous ? node->previous->next : first) = node->next;
    (node->next ? node->next->previous : last) = node->previous;
}

// Without the memory for them the one list goes on serving.
void CDS_Map::SpreadOverBuckets() {
    buckets.reset(static_cast<Bucket*>(MemoryManager_Alloc((size_t(mask) + 1) * sizeof(Bucket))));
    while (Node* node = buckets ? few.first : nullptr) {
        few.Remove(node);
        Bucket& bucket = buckets[node->bucket];
        bucket.Insert(node, bucket.last);
    }
}

CDS_Map::Node*& CDS_Map::FindLink(uint32_t hash, const RValue& key) const {
    Node** link = &Chain(hash);
    while (*link && !((*link)->hash == hash && AreSameKey((*link)->entry.key, key)))
        link = &(*link)->nextInChain;
    return *link;
}

// A key can be there twice, and then the older entry must be met first.
CDS_Map::Node*& CDS_Map::EndOfChain(uint32_t hash) const {
    Node** link = &Chain(hash);
    while (*link)
        link = &(*link)->nextInChain;
    return *link;
}

void CDS_Map::GrowIndex() {
    OwnedBlock<Node*[]> before(static_cast<Node**>(MemoryManager_Alloc(indexSize * 2 * sizeof(Node*))));
    if (!before) throw std::bad_alloc();
    grownIndex.swap(before);
    Node** chains = before ? before.get() : firstIndex;
    const uint32_t oldSize = std::exchange(indexSize, indexSize * 2);
    for (uint32_t chain = 0; chain < oldSize; ++chain)
        for (Node* node = chains[chain]; node; node = std::exchange(node->nextInChain, nullptr))
            EndOfChain(node->hash) = node;
}

void CDS_Map::Append(uint32_t hash, const RValue& key, const RValue& value) {
    if (!buckets && size == MOST_WITHOUT_BUCKETS) SpreadOverBuckets();
    if (static_cast<uint32_t>(size) >= indexSize / 2) GrowIndex();
    const uint32_t place = OrderHash(key) & mask;
    Node* node = new Node{{}, nullptr, hash, place, {}, nullptr, nullptr};
    Store(node->entry.key, key);
    Store(node->entry.value, value);
    Bucket& bucket = buckets ? buckets[place] : few;
    Node* before = bucket.last;
    while (before && before->bucket > place)
        before = before->previous;
    bucket.Insert(node, before);
    EndOfChain(hash) = node;
    ++size;
}

void CDS_Map::DeleteAll(Owned* owned) {
    for (Node* node = size ? FirstNode() : nullptr; node;) {
        // Spares the walk over the empty buckets behind the last.
        Node* next = --size ? NodeAfter(node) : nullptr;
        if (owned && node->entry.value.kind > VALUE_KIND_MASK) TakeOwned(node->entry.value, *owned);
        (buckets ? buckets[node->bucket] : few) = {};
        RValue_Free(node->entry.key);
        RValue_Free(node->entry.value);
        delete node;
        node = next;
    }
    grownIndex.reset();
    indexSize = FIRST_INDEX_SIZE;
    std::ranges::fill(firstIndex, nullptr);
}

CDS_Map::Node* CDS_Map::FirstNodeFrom(int64_t bucket) const {
    for (; bucket <= mask; ++bucket)
        if (buckets[bucket].first) return buckets[bucket].first;
    return nullptr;
}

CDS_Map::Node* CDS_Map::LastNodeUpTo(int64_t bucket) const {
    for (; bucket >= 0; --bucket)
        if (buckets[bucket].last) return buckets[bucket].last;
    return nullptr;
}

CDS_Map::Node* CDS_Map::NodeAfter(const Node* node) const {
    return node->next || !buckets ? node->next : FirstNodeFrom(int64_t(node->bucket) + 1);
}

CDS_Map::Node* CDS_Map::NodeBefore(const Node* node) const {
    return node->previous || !buckets ? node->previous : LastNodeUpTo(int64_t(node->bucket) - 1);
}

// --- entries ---

bool CDS_Map::Add(const RValue& key, const RValue& value) {
    if (Find(key)) return false;
    Append(key, value);
    return true;
}

void CDS_Map::Append(const RValue& key, const RValue& value) { Append(IndexHash(key), key, value); }

bool CDS_Map::AddCStr(const char* key, double number, const char* text) {
    ScopedValue keyValue(key);
    ScopedValue value = text ? ScopedValue(text) : ScopedValue::Owning(RValue::Real(number));
    return Add(keyValue, value);
}

void CDS_Map::Set(const RValue& key, const RValue& value, RValue* previous) {
    if (!IsLegalKey(key)) Error_Raise("Illegal key type for ds_map");
    CDS_MapEntry* entry = Find(key);
    if (previous) DS_AnswerValue(*previous, entry ? &entry->value : &value);
    if (!entry) return Append(key, value);
    if (entry->key.int64 != key.int64 || entry->key.kind != key.kind) Overwrite(entry->key, key);
    Overwrite(entry->value, value);
}

bool CDS_Map::Replace(const RValue& key, const RValue& value) {
    CDS_MapEntry* entry = Find(key);
    if (entry) {
        Overwrite(entry->value, value);
    } else {
        Append(key, value);
    }
    return entry != nullptr;
}

void CDS_Map::Delete(const RValue& key) {
    if (IsEmpty()) return;
    Node*& link = FindLink(IndexHash(key), key);
    Node* node = link;
    if (!node) return;
    link = node->nextInChain;
    (buckets ? buckets[node->bucket] : few).Remove(node);
    --size;
    RValue_Free(node->entry.key);
    RValue_Free(node->entry.value);
    delete node;
}

CDS_MapEntry* CDS_Map::FindAnyKind(const RValue& key) const {
    Node* node = FindLink(IndexHash(key), key);
    return node ? &node->entry : nullptr;
}

void CDS_Map::Copy(const CDS_Map& source) {
    if (&source == this) return;
    DeleteAll();
    for (Node* node = source.FirstNode(); node; node = source.NodeAfter(node))
        Append(node->hash, node->entry.key, node->entry.value);
}

void CDS_Map::Empty(Owned& owned) { DeleteAll(&owned); }

void CDS_Map::QueueMarks() const {
    for (const CDS_MapEntry& entry : *this) {
        RValue_QueueMark(entry.key);
        RValue_QueueMark(entry.value);
    }
}

// --- order ---

CDS_MapEntry& CDS_Map::Iterator::operator*() const { return node->entry; }

CDS_Map::Iterator& CDS_Map::Iterator::operator++() {
    node = map->NodeAfter(node);
    return *this;
}

const RValue* CDS_Map::KeyOf(const Node* node) { return node ? &node->entry.key : nullptr; }

// Where a walk goes on from. It takes the key itself if the map has it: the text "3" and the number 3 are two
// keys, but equal ones, and a walk that took one for the other would run in circles. Without it, games have
// always been given the first key that is equal.
CDS_Map::Node* CDS_Map::FindForWalk(const RValue& key) const {
    if (Node* node = FindLink(IndexHash(key), key)) return node;
    Node* node = FirstNode();
    while (node && !DS_AreEqual(node->entry.key, key))
        node = NodeAfter(node);
    return node;
}

const RValue* CDS_Map::FirstKey() const { return KeyOf(FirstNode()); }
const RValue* CDS_Map::LastKey() const { return KeyOf(buckets ? LastNodeUpTo(mask) : few.last); }

[[gnu::flatten]] const RValue* CDS_Map::NextKey(const RValue& key) const {
    Node* node = FindForWalk(key);
    return node ? KeyOf(NodeAfter(node)) : nullptr;
}

const RValue* CDS_Map::PrevKey(const RValue& key) const {
    Node* node = FindForWalk(key);
    return node ? KeyOf(NodeBefore(node)) : nullptr;
}

// --- maps by number ---

HandleTable<CDS_Map>& DsMaps = *new HandleTable<CDS_Map>;

namespace {

int AddToTable(std::unique_ptr<CDS_Map> map) {
    ScopedLock lock(DsMutex);
    return DsMaps.Add(std::move(map));
}

// A map that is looked up and used under one hold of the lock. What is made for it must also be let go of
// within `use`: once the lock is free, the main thread may count the holders of the map's texts.
template<class Use> bool WithMap(int index, Use use) {
    ScopedLock lock(DsMutex);
    CDS_Map* map = DsMaps.Get(index);
    return map && use(*map);
}

bool AddNumber(int index, const char* key, const RValue& number) {
    return WithMap(index, [&](CDS_Map& map) { return map.Add(ScopedValue(key), number); });
}

bool TryAddNumber(int index, const char* key, const RValue& number) {
    return key && WithMap(index, [&](CDS_Map& map) {
               map.Add(ScopedValue(key), number);
               return true;
           });
}

} // namespace

int DsMap_Create(int bucketCount) { return AddToTable(std::make_unique<CDS_Map>(bucketCount)); }

int DsMap_CreateWithValues(std::initializer_list<DsMapValue> values) {
    auto map = std::make_unique<CDS_Map>();
    for (const DsMapValue& value : values)
        map->AddCStr(value.key, value.number, value.text);
    return AddToTable(std::move(map));
}

int DsMap_CreateFromArguments(int count, ...) {
    auto map = std::make_unique<CDS_Map>();
    va_list arguments;
    va_start(arguments, count);
    for (int i = 0; i < count; ++i) {
        const char* key = va_arg(arguments, const char*);
        double number = va_arg(arguments, double);
        const char* text = va_arg(arguments, const char*);
        map->AddCStr(key, number, text);
    }
    va_end(arguments);
    return AddToTable(std::move(map));
}

CDS_Map* DsMap_Get(int index) {
    ScopedLock lock(DsMutex);
    return DsMaps.Get(index);
}

void DsMap_Destroy(int index) {
    ScopedLock lock(DsMutex);
    if (!DsMaps.HasSlot(index)) Error_Raise(DS_MISSING);
    DsMaps.Take(index);
}

void DsMap_Clear(int index) {
    ScopedLock lock(DsMutex);
    if (CDS_Map* map = DsMaps.Get(index)) {
        map->Clear();
    } else {
        Error_Raise(DS_MISSING);
    }
}

int DsMap_CountLive(int& slotCount) {
    ScopedLock lock(DsMutex);
    slotCount = DsMaps.SlotCount();
    return DsMaps.CountLive();
}

bool DsMap_AddString(int index, const char* key, const char* text) {
    return WithMap(index, [&](CDS_Map& map) { return map.Add(ScopedValue(key), ScopedValue(text)); });
}
bool DsMap_AddReal(int index, const char* key, double number) {
    return AddNumber(index, key, RValue::Real(number));
}
bool DsMap_AddInt64(int index, const char* key, int64_t number) {
    return AddNumber(index, key, RValue::Int64(number));
}
bool DsMap_TryAddReal(int index, const char* key, double number) {
    return TryAddNumber(index, key, RValue::Real(number));
}
bool DsMap_TryAddBool(int index, const char* key, bool truth) {
    return TryAddNumber(index, key, RValue::Bool(truth));
}

void DsMap_AddList(int index, const char* key, int list) {
    ScopedLock lock(DsMutex);
    CDS_Map* map = DsMaps.Get(index);
    if (!map) {
        Error_Raise(DS_MISSING);
    } else if (!DS_Exists(list, DS_LIST)) {
        Error_Raise("Invalid list index for value");
    } else {
        map->Add(ScopedValue(key), DS_Marked(RValue::Real(list), DS_OWNS_LIST));
    }
}
