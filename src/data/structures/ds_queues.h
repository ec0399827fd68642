// Stacks, queues and priority queues: values that come out again by their age or by their priority. They
// belong to the main thread. Whoever takes a value out gets its reference with it.
#pragma once

#include <optional>

#include "data/handle_table.h"
#include "data/structures/ds_slots.h"
#include "data/structures/ds_tables.h"
#include "data/structures/priority_tree.h"

class CDS_Stack final : public DsStructure {
  public:
    void Push(RValue value) { // a copy, as it may be one of this stack's, which move
        if (values.Grow(size + 1)) Store(values[size++], value);
    }
    RValue Pop() {
        return IsEmpty() ? RValue::Undefined() : values.Take(--size);
    }                                                                        // undefined when it is empty
    const RValue* Top() const { return size ? &values[size - 1] : nullptr; } // null when it is empty
    RValue* Get(int position) const { // from the top down; null outside
        return position >= 0 && position < size ? &values[size - 1 - position] : nullptr;
    }
    int Size() const { return size; }
    bool IsEmpty() const { return size == 0; }
    void Copy(const CDS_Stack& source);

    // See ds_text_form.cpp.
    OwnedText Write() const;
    bool Read(const char* text, bool legacy);

    void QueueMarks() const override { values.QueueMarks(); }

  private:
    void Empty(Owned&) override;

    DsSlots values; // from the bottom up
    int size = 0;
};

class CDS_Queue final : public DsStructure {
  public:
    void Enqueue(RValue value) {
        if (end < values.Count() || values.Grow(end + QUEUE_STEP)) Overwrite(values[end++], value);
    }
    RValue Dequeue();                                                          // undefined when it is empty
    const RValue* Head() const { return IsEmpty() ? nullptr : &values[head]; } // null when it is empty
    const RValue* Tail() const { return IsEmpty() ? nullptr : &values[end - 1]; }
    RValue* Get(int position) const { // from the head on; null outside
        return position >= 0 && position < Size() ? &values[head + position] : nullptr;
    }
    int Size() const { return end - head; }
    bool IsEmpty() const { return head == end; }
    void Copy(const CDS_Queue& source);

    // See ds_text_form.cpp.
    OwnedText Write() const;
    bool Read(const char* text, bool legacy);

    void QueueMarks() const override { values.QueueMarks(); }

  private:
    void Empty(Owned&) override;

    // The text form shows all places, so how they grow and when the values move down is fixed.
    static constexpr int QUEUE_STEP = 16;
    DsSlots values;
    int head = 0; // the oldest value
    int end = 0;  // behind the newest
};

// Among equal priorities the entry in the first place wins, and a removal moves the last entry into the hole.
// Games that search for ways rely on the order that comes of this.
class CDS_Priority final : public DsStructure {
  public:
    void Add(const RValue& value, const RValue& priority);
    // These mean the first entry whose value is equal, and do nothing when there is none.
    void ChangePriority(const RValue& value, const RValue& priority);
    const RValue* FindPriority(const RValue& value) const;
    void DeleteValue(const RValue& value);

    const RValue* FindMin() { return IsEmpty() ? nullptr : &values[Best(lowest)]; }
    const RValue* FindMax() { return IsEmpty() ? nullptr : &values[Best(highest)]; }
    RValue DeleteMin() { return IsEmpty() ? RValue::Real(0) : Remove(Best(lowest)); }
    RValue DeleteMax() { return IsEmpty() ? RValue::Real(0) : Remove(Best(highest)); }

    RValue* Get(int place) const { return place >= 0 && place < count ? &values[place] : nullptr; }
    const RValue& PriorityAt(int place) const { return priorities[place]; }
    int Size() const { return count; }
    bool IsEmpty() const { return count == 0; }
    void Copy(const CDS_Priority& source);

    // See ds_text_form.cpp.
    OwnedText Write() const;
    bool Read(const char* text, bool legacy);

    void QueueMarks() const override;

  private:
    void Empty(Owned&) override;
    std::optional<int> PlaceOf(const RValue& value) const;
    int Best(PriorityTree& tree);
    RValue Remove(int place);
    void TellTrees(int place);

    DsSlots values, priorities;
    int count = 0;
    PriorityTree lowest{-1}, highest{1};
};

// Never destroyed: the process may end in the middle of anything.
extern HandleTable<CDS_Stack>& DsStacks;
extern HandleTable<CDS_Queue>& DsQueues;
extern HandleTable<CDS_Priority>& DsPriorities;
