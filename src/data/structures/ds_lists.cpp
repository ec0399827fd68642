#include "data/structures/ds_lists.h"

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

#include "script/errors.h"
#include "value/random.h"
#include "value/sorting.h"

namespace {

void Move(RValue* to, const RValue* from, int count) {
    if (count > 0) memmove(static_cast<void*>(to), from, count * sizeof(RValue));
}

} // namespace

CDS_List::~CDS_List() { Clear(); }

void CDS_List::Insert(int position, const RValue& value) {
    if (position < 0 || position > size) return;
    RValue item = value;
    if (!values.Grow(int64_t(size) + 1)) return;
    RValue copy;
    Store(copy, item);
    Move(begin() + position + 1, &values[position], size - position);
    values[position] = copy;
    ++size;
}

void CDS_List::Delete(int position) {
    RValue* place = Get(position);
    if (!place) return;
    RValue_Free(*place);
    Move(place, place + 1, size - position - 1);
    values[--size] = RValue::Real(0);
}

void CDS_List::Set(int position, const RValue& value, RValue* previous) {
    if (position < 0) {
        Error_Raise("DS_LIST index is negative (%d)\n", position);
        return;
    }
    RValue item = value;
    if (!values.Grow(int64_t(position) + 1)) return;
    size = std::max(size, position + 1);
    if (previous) RValue_Assign(*previous, values[position]);
    Overwrite(values[position], item);
}

int CDS_List::FindIndex(const RValue& value) const {
    for (int position = 0; position < size; ++position)
        if (DS_AreEqual(values[position], value)) return position;
    return -1;
}

void CDS_List::Sort(bool ascending) {
    Sort_Values({begin(), static_cast<size_t>(size)}, ascending, DsPrecision);
}

void CDS_List::Shuffle() {
    for (int64_t swaps = int64_t(size) * 8; swaps > 0; --swaps) {
        RValue& one = values[Random_Int(size)];
        std::swap(one, values[Random_Int(size)]);
    }
}

void CDS_List::Copy(const CDS_List& source) {
    if (&source == this || !values.Grow(source.size)) return;
    for (RValue& value : *this)
        RValue_Release(value);
    size = 0;
    for (const RValue& value : source)
        Add(value);
}

void CDS_List::Empty(Owned& owned) {
    for (RValue& value : *this) {
        TakeOwned(value, owned);
        RValue_Release(value);
    }
    size = 0;
}

void CDS_List::QueueMarks() const {
    for (const RValue& value : *this)
        RValue_QueueMark(value);
}

// --- lists by number ---

HandleTable<CDS_List>& DsLists = *new HandleTable<CDS_List>;

int DsList_Create() {
    ScopedLock lock(DsMutex);
    return DsLists.Add(std::make_unique<CDS_List>());
}

CDS_List* DsList_Get(int index) {
    CDS_List* list = DsLists.Get(index);
    if (!list) Error_Raise(DS_MISSING);
    return list;
}

void DsList_Clear(int index) {
    if (CDS_List* list = DsList_Get(index)) list->Clear();
}

int DsList_CountLive(int& slotCount) {
    slotCount = DsLists.SlotCount();
    return DsLists.CountLive();
}

void DsList_AddInt64(int index, int64_t number) {
    if (CDS_List* list = DsList_Get(index)) list->Add(RValue::Int64(number));
}

void DsList_AddMap(int index, int map) {
    if (CDS_List* list = DsList_Get(index)) list->Add(DS_Marked(RValue::Real(map), DS_OWNS_MAP));
}
