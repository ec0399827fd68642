// Lists: values by position, for game code and for whatever the engine has many of to tell, as JSON arrays
// and collision queries. They belong to the main thread.
#pragma once

#include <memory>

#include "data/handle_table.h"
#include "data/structures/ds_slots.h"
#include "data/structures/ds_tables.h"

class CDS_List final : public DsStructure {
  public:
    ~CDS_List() override;

    void Add(RValue value) { // a copy, as it may be one of this list's, which move
        if (values.Grow(int64_t(size) + 1)) Store(values[size++], value);
    }
    // Positions outside the list do nothing. Insert also takes the size.
    void Insert(int position, const RValue& value);
    void Replace(int position, const RValue& value) {
        if (RValue* place = Get(position)) Overwrite(*place, value);
    }
    void Delete(int position); // leaves a list or map that the value owns alive
    // The list grows up to the position. `previous` holds a value before and after.
    void Set(int position, const RValue& value, RValue* previous = nullptr);

    RValue* Get(int position) const { // null outside the list; moves when the list grows
        return static_cast<unsigned>(position) < static_cast<unsigned>(size) ? &values[position] : nullptr;
    }
    int FindIndex(const RValue& value) const; // -1 when there is none
    int Size() const { return size; }
    bool IsEmpty() const { return size == 0; }
    RValue* begin() const { return values.begin(); }
    RValue* end() const { return values.begin() + size; }

    void Sort(bool ascending);
    void Shuffle();
    // Both lists then name the same owned lists and maps. The old ones of this list stay alive.
    void Copy(const CDS_List& source);

    // See ds_text_form.cpp.
    OwnedText Write() const;
    bool Read(const char* text, bool legacy);

    void QueueMarks() const override;

  private:
    void Empty(Owned& owned) override;

    // What lies beyond the size holds no references, and shows when the list grows over it: 0, or undefined
    // after a clear.
    DsSlots values;
    int size = 0;
};

// Never destroyed: the process may end in the middle of anything.
extern HandleTable<CDS_List>& DsLists;

int DsList_Create();
CDS_List* DsList_Get(int index); // a runtime error, and null, when there is none
void DsList_Clear(int index);
int DsList_CountLive(int& slotCount);

void DsList_AddInt64(int index, int64_t number);
void DsList_AddMap(int index, int map); // the list owns the map from now on
