// Script arrays, and the index operations through which everybody reads and writes their elements. An array
// is shared by its values until one of them writes under another owner, which then gets a copy. The count
// only tells of sharing: the collector alone frees arrays.
#pragma once

#include <cstdint>

#include "value/objects/script_object.h"
#include "value/rvalue.h"

class RefDynamicArrayOfRValue final : public WZObjectBase {
  public:
    RefDynamicArrayOfRValue(); // without holders: RefDynamicArrayOfRValue_Create makes one with its first
    ~RefDynamicArrayOfRValue() override;

    void AddRef() { ++refCount; }
    void Release() { --refCount; }
    inline void SetOwnerIfNone();
    void Push(const RValue& item) {
        if (length < capacity && !RValue_HoldsReference(item)) {
            RValue_CopyConstruct(items[length++], item);
        } else {
            PushSlowly(item);
        }
    }

    // New elements are the real 0, dropped ones are released. False, with nothing changed, when there is no
    // memory for them. Moves the elements: keep no pointer to one across it.
    bool SetLength(int64_t length);
    // The same for a new array, whose elements the caller then fills before anybody can read them.
    bool SetFirstLength(int32_t newLength) {
        if (newLength == 0 || newLength > FEW_ITEMS) return SetLength(newLength);
        items = fewItems;
        capacity = FEW_ITEMS;
        length = newLength;
        return true;
    }
    void Clear() {
        for (int index = 0; index < length; ++index)
            RValue_Free(items[index]);
        DropStorage();
    }

    bool GCMark(uint32_t* bitmap, int bitCount) override;
    void FreeDeferred(GCFreeList& freeList) override;

    int32_t refCount = 0;
    int32_t arrayFlags = 0; // ARRAY_IMMUTABLE
    RValue* items = nullptr;
    int64_t owner = 0;  // see CurrentArrayOwner
    int32_t length = 0; // changed by this class alone

  private:
    friend RefDynamicArrayOfRValue* RefDynamicArrayOfRValue_Create();
    static constexpr int FEW_ITEMS = 6; // what fits into the block of memory that the array takes anyway

    void PushSlowly(const RValue& item);
    bool SetCapacity(int64_t capacity);
    void DropStorage() {
        if (items && items != fewItems) MemoryManager_Free(items);
        items = nullptr;
        length = capacity = 0;
    }

    int32_t capacity = 0;
    alignas(16) RValue fewItems[FEW_ITEMS];
};

constexpr int32_t ARRAY_IMMUTABLE = 1;

// --- state that the interpreter and the variables share with the index operations ---

// Whose code is running, by its mark; 0 for nobody.
extern int64_t CurrentArrayOwner;
// The mark that an object leaves on its arrays. They outlive it, so its address would not do: whoever is born
// there next would write into arrays that others share. Code can also set a number of its own as the owner.
inline int64_t Array_OwnerMark(const WZObjectBase* object) { return object ? object->birthNumber : 0; }
// The object whose cell is being indexed, which the collector must know about; null for the global object.
extern WZObjectBase* CurrentContainer;
// The array that an element reference was last taken from, or null.
extern RefDynamicArrayOfRValue* LastReferencedArray;
// The game's option: without it, shared arrays are written in place.
extern bool ArrayCopyOnWrite;
// A dead object counts as a holder until the collector finds it. So it is up to chance whether a stranger who
// writes gets a copy, which is his own, or writes in place, and the array stays another's; and that decides
// who sees what he writes next. Where a game must always go the same way, he owns what he has written.
extern bool ArrayWriterTakesOver;

void RefDynamicArrayOfRValue::SetOwnerIfNone() {
    if (owner == 0) owner = CurrentArrayOwner;
}

// What the last index operation that failed was asked for. The caller clears `set`, and reports.
struct ArrayIndexFault {
    bool set = false;
    int32_t index = 0;
    int32_t secondIndex = 0;
    int32_t length = 0;
    int32_t unused = -1;
};
extern ArrayIndexFault IndexOutOfRange;

// --- making arrays ---
RefDynamicArrayOfRValue* RefDynamicArrayOfRValue_Create(); // empty, with one holder
// A copy for one of the source's holders, which gives up the source.
RefDynamicArrayOfRValue* Array_CloneWithOwner(RefDynamicArrayOfRValue* source, int64_t owner);
// The value must hold nothing yet. The counts are followed by n doubles, or n pairs of a double and a text,
// where a text that is not null wins.
void Array_CreateReals(RValue& value, int count, ...);
void Array_CreateMixed(RValue& value, int count, ...);
void Array_CreateFromReals(RValue& value, int count, const double* reals);

// --- elements. An index of WHOLE_VALUE means the value itself ---

// Null when the value is no array or has no such element.
RValue* RValue_GetArrayElementPtr(const RValue& value, int index);

// False, with IndexOutOfRange set and a result of 0, for a bad index. For writing, the result is a VALUE_PTR
// to the element, which becomes an array if it is none; `grow` makes a missing element. `result` holds a
// value before and after.
bool Array_GetIndexed(RValue& result, RValue& container, WZObjectBase* self, int index, bool forWrite = false,
                      bool grow = false);
// Turns the container into an array if it is none. A bad index stores nothing and sets IndexOutOfRange.
void Array_SetIndexed(RValue& container, const RValue& source, WZObjectBase* self, int index);
void Array_SetElement(RValue& value, const RValue& source, WZObjectBase* self, int index);
void RValue_StoreWithAccessor(RValue& target, const RValue& source, WZObjectBase* self, int index);
void Array_PushValue(RValue& array, const RValue& item);
