// What everything of sequences and curves has in common: it is a struct that only the collector frees, and it
// carries a change stamp. An edit stamps only the object itself; containers catch up with their contents when
// they are asked, at most once for each change anywhere, so caches cost one comparison while nothing changes.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

#include "value/collector/collector.h"

inline int64_t SequenceChangeCounter = 1;

class CSequenceBaseClass : public WZObjectBase {
  public:
    void MarkChanged() { changeStamp = SequenceChangeCounter++; }
    bool HasChangedSince(int64_t stamp) {
        if (stampCheckedAt < SequenceChangeCounter) {
            UpdateChangeStamp();
            stampCheckedAt = SequenceChangeCounter;
        }
        return stamp < changeStamp;
    }

    bool GCMark(uint32_t* bitmap, int bitCount) final {
        if (!WZObjectBase::GCMark(bitmap, bitCount)) return false;
        QueueReferences();
        return true;
    }
    // Whatever the object is about to refer to goes through here, so that the collector hears of it.
    template<class Object> Object* Hold(Object* object) {
        GC_WriteBarrier(this, object);
        return object;
    }

    int64_t changeStamp = SequenceChangeCounter++;
    int64_t stampCheckedAt = changeStamp;

  protected:
    explicit CSequenceBaseClass(ObjectKind kind) : WZObjectBase(kind) {}

    virtual void UpdateChangeStamp() {}
    virtual void QueueReferences() {}

    void CatchUpWith(CSequenceBaseClass* content) {
        if (content && content->HasChangedSince(changeStamp)) changeStamp = content->changeStamp;
    }
    template<class Object> static void QueueAll(const std::vector<Object*>& objects) {
        for (Object* object : objects)
            GC_QueueMark(object);
    }
};

// Null when the value holds no object of the class's kind.
template<class Object> Object* RValue_GetObjectOf(const RValue& value) {
    const bool fits =
        RValue_GetKind(value) == VALUE_OBJECT && value.object && value.object->objectKind == Object::KIND;
    return fits ? static_cast<Object*>(value.object) : nullptr;
}

// Objects that game code and rooms name by an index. What is in a table stays alive.
template<class Object> class SequenceSlots {
  public:
    // Into the first empty place, which becomes its index.
    Object* Add(Object* object) {
        while (firstFree < slots.size() && slots[firstFree])
            ++firstFree;
        if (firstFree == slots.size()) slots.emplace_back();
        object->index = static_cast<int32_t>(firstFree);
        GCObjectContainer_Add(object);
        return slots[firstFree] = object;
    }
    void Remove(Object* object) {
        const size_t place = PlaceOf(object);
        if (place == slots.size()) return;
        slots[place] = nullptr;
        firstFree = std::min(firstFree, place);
        GCObjectContainer_Remove(object);
    }
    void Clear() {
        for (Object* object : slots)
            if (object) GCObjectContainer_Remove(object);
        *this = {};
    }

    Object* Get(int32_t index) const {
        return static_cast<size_t>(index) < slots.size() ? slots[index] : nullptr;
    }
    bool Contains(const Object* object) const { return PlaceOf(object) < slots.size(); }
    Object* FindByName(const char* name) const {
        for (Object* object : slots)
            if (object && !object->name.empty() && object->name == name) return object;
        return nullptr;
    }
    const char* NameAt(int32_t index) const { // null for none
        const Object* object = Get(index);
        return object && !object->name.empty() ? object->name.c_str() : nullptr;
    }
    const std::vector<Object*>& Places() const { return slots; } // the empty ones are null

  private:
    // The data file can give an object another index than its place.
    size_t PlaceOf(const Object* object) const {
        if (!object || object->index < 0) return slots.size();
        if (Get(object->index) == object) return object->index;
        return std::ranges::find(slots, object) - slots.begin();
    }

    std::vector<Object*> slots;
    size_t firstFree = 0; // no place before it is empty
};
