#include "data/structures/ds_queues.h"

#include <algorithm>
#include <utility>

#include "value/comparison.h"

HandleTable<CDS_Stack>& DsStacks = *new HandleTable<CDS_Stack>;
HandleTable<CDS_Queue>& DsQueues = *new HandleTable<CDS_Queue>;
HandleTable<CDS_Priority>& DsPriorities = *new HandleTable<CDS_Priority>;

// --- stacks ---

void CDS_Stack::Copy(const CDS_Stack& source) {
    if (&source == this) return;
    Clear();
    for (int place = 0; place < source.size; ++place)
        Push(source.values[place]);
}

void CDS_Stack::Empty(Owned&) {
    values.Clear();
    size = 0;
}

// --- queues ---

RValue CDS_Queue::Dequeue() {
    if (IsEmpty()) return RValue::Undefined();
    const RValue oldest = values.Take(head++);
    if (head > QUEUE_STEP && head > end / 2) { // so the two ranges lie apart
        std::swap_ranges(values.begin() + head, values.begin() + end, values.begin());
        end -= std::exchange(head, 0);
    }
    return oldest;
}

void CDS_Queue::Copy(const CDS_Queue& source) {
    if (&source == this) return;
    Clear();
    if (!values.Grow(source.values.Count())) return;
    for (int place = 0; place < values.Count(); ++place)
        Store(values[place], source.values[place]);
    head = source.head;
    end = source.end;
}

void CDS_Queue::Empty(Owned&) {
    values.Clear();
    head = end = 0;
}

// --- priority queues ---

void CDS_Priority::Add(const RValue& value, const RValue& priority) {
    const RValue newValue = value, newPriority = priority;
    if (!values.Grow(count + 1) || !priorities.Grow(count + 1)) return;
    Store(values[count], newValue);
    Store(priorities[count], newPriority);
    TellTrees(count++);
}

std::optional<int> CDS_Priority::PlaceOf(const RValue& value) const {
    for (int place = 0; place < count; ++place)
        if (DS_AreEqual(values[place], value)) return place;
    return {};
}

void CDS_Priority::ChangePriority(const RValue& value, const RValue& priority) {
    const std::optional<int> place = PlaceOf(value);
    if (!place) return;
    Overwrite(priorities[*place], priority);
    TellTrees(*place);
}

const RValue* CDS_Priority::FindPriority(const RValue& value) const {
    const std::optional<int> place = PlaceOf(value);
    return place ? &priorities[*place] : nullptr;
}

void CDS_Priority::DeleteValue(const RValue& value) {
    const std::optional<int> place = PlaceOf(value);
    if (!place) return;
    RValue removed = Remove(*place);
    RValue_Free(removed);
}

int CDS_Priority::Best(PriorityTree& tree) {
    if (const std::optional<int> place = tree.FindBest({priorities.begin(), size_t(count)}, DsPrecision))
        return *place;
    int best = 0;
    for (int place = 1; place < count; ++place)
        if (DS_Compare(priorities[place], priorities[best]) * tree.Direction() > 0) best = place;
    return best;
}

RValue CDS_Priority::Remove(int place) {
    const int last = --count;
    std::swap(values[place], values[last]);
    std::swap(priorities[place], priorities[last]);
    RValue_Release(priorities[last]);
    TellTrees(place);
    TellTrees(last);
    return values.Take(last);
}

void CDS_Priority::TellTrees(int place) {
    const RValue* priority = place < count ? &priorities[place] : nullptr;
    lowest.Update(place, priority);
    highest.Update(place, priority);
}

void CDS_Priority::Copy(const CDS_Priority& source) {
    if (&source == this) return;
    Clear();
    for (int place = 0; place < source.count; ++place)
        Add(source.values[place], source.priorities[place]);
}

void CDS_Priority::Empty(Owned&) {
    values.Clear();
    priorities.Clear();
    count = 0;
    lowest.Forget();
    highest.Forget();
}

void CDS_Priority::QueueMarks() const {
    values.QueueMarks();
    priorities.QueueMarks();
}
