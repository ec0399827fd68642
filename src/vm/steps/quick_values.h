// Counting, copying and storing values and array elements, as the interpreter's quick steps do it. Each of
// these knows the common cases only: where it answers false or null it has changed nothing, and the step goes
// to its careful form. The collector is not told of copies onto the value stack, as it never runs beside
// code.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>

#include "value/collector/collector.h"
#include "value/conversions.h"
#include "value/ref_array.h"

// Answers `value`. Where that is mostly the same as `last`, the processor can go on with that one while the
// loads that lead to the value are still on their way.
template<class Value> Value VM_AsLastTime(Value value, Value& last) {
    Value guess = last;
    const bool isRight = guess == value;
    asm("" : "+r"(guess)); // or the compiler takes the one for the other
    if (isRight) [[likely]]
        return guess;
    asm volatile(""); // or it chooses without a jump, which waits for both
    return last = value;
}

// The same for a small number that changes, but in a pattern: the processor foresees where a loop ends.
inline uint64_t VM_ByCounting(uint64_t number) {
    constexpr uint64_t MOST_WORTH_IT = 16;
    if (number > MOST_WORTH_IT) return number;
    uint64_t counted = 0;
    for (uint64_t left = number; left > 0; --left) {
        ++counted;
        asm volatile("" : "+r"(counted)); // or the compiler knows the answer
    }
    return counted;
}

// --- kinds ---

// As bits by the low five bits of the kind word, as RValue's own tests take them.
constexpr uint32_t VM_COUNTED = value_detail::NEEDS_FREEING;
constexpr uint32_t VM_PLAIN_TO_COPY = ~(VM_COUNTED | 1u << (VALUE_UNSET & 31));
// The collector need not know of these.
constexpr uint32_t VM_PLAIN_TO_STORE = VM_PLAIN_TO_COPY & ~(1u << VALUE_OBJECT);

inline bool VM_IsOneOf(const RValue& value, uint32_t kinds) { return kinds >> (value.kind & 31) & 1; }
inline bool VM_IsArray(const RValue& value) {
    return value.kind == VALUE_ARRAY && __builtin_expect(value.array != nullptr, 1);
}
inline bool VM_IsText(const RValue& value) { return value.kind == VALUE_STRING && value.string; }

// --- holders ---

// Moves a value by halves, as they were written: the processor stalls when one load needs two stores that are
// still on their way to memory.
inline void VM_CopyValue(RValue& place, const RValue& value) {
    uint64_t halves[2];
    memcpy(&halves[0], &value.int64, sizeof(uint64_t));
    memcpy(&halves[1], &value.flags, sizeof(uint64_t));
    asm("" : "+r"(halves[0])); // or the compiler puts them together again
    memcpy(&place.int64, &halves[0], sizeof(uint64_t));
    memcpy(&place.flags, &halves[1], sizeof(uint64_t));
}

// Writes a value by those halves.
inline void VM_PutValue(RValue& place, int64_t payload, uint32_t flags, uint32_t kind) {
    static_assert(std::endian::native == std::endian::little);
    const uint64_t half = uint64_t{kind} << 32 | flags;
    place.int64 = payload;
    memcpy(&place.flags, &half, sizeof(half));
}

// An array without an owner becomes that of the first code that handles it.
inline void VM_ClaimArray(const RValue& value) {
    if (VM_IsArray(value) && value.array->owner == 0) value.array->owner = CurrentArrayOwner;
}

// Counts one more holder.
inline bool VM_ShareCounted(const RValue& value) {
    if (VM_IsArray(value)) {
        VM_ClaimArray(value);
        value.array->AddRef();
        return true;
    }
    if (!VM_IsText(value)) return false;
    value.string->AddRef();
    return true;
}
inline bool VM_Share(const RValue& value) {
    if (VM_IsOneOf(value, VM_PLAIN_TO_COPY)) [[likely]]
        return true;
    return VM_ShareCounted(value);
}

// The same for what a variable or an element holds, which may be a property with a getter.
inline bool VM_ShareStored(const RValue& value) {
    if (VM_IsOneOf(value, VM_PLAIN_TO_STORE)) [[likely]]
        return true;
    return value.kind == VALUE_OBJECT ? !RValue_GetAccessor(value) : VM_ShareCounted(value);
}

// Counts one holder less. Takes every kind.
inline void VM_Drop(RValue& value) {
    if (!VM_IsOneOf(value, VM_COUNTED)) [[likely]]
        return;
    if (VM_IsArray(value)) {
        VM_ClaimArray(value);
        value.array->Release();
    } else if (VM_IsText(value)) {
        value.string->Release();
    } else {
        RValue_Free(value);
    }
}

inline void VM_DropAll(RValue* first, const RValue* end) {
    for (; first != end; ++first)
        VM_Drop(*first);
}

// Readies a value to be stored in the container. One that is taken brings its count along.
inline bool VM_Admit(WZObjectBase* container, const RValue& value, bool isTaken) {
    if (VM_IsOneOf(value, VM_PLAIN_TO_STORE)) return true;
    const bool isCollected = value.kind == VALUE_OBJECT || VM_IsArray(value);
    if (!isCollected && !VM_IsText(value)) return false;
    if (isCollected) GC_WriteBarrier(container, value.object);
    VM_ClaimArray(value);
    return isTaken || VM_Share(value);
}

// Readies a variable or element of the container for the value, which the caller then copies into it.
inline bool VM_MakeWay(WZObjectBase* container, RValue& cell, const RValue& value, bool isTaken) {
    if (VM_IsOneOf(cell, VM_PLAIN_TO_STORE) && VM_IsOneOf(value, VM_PLAIN_TO_STORE)) [[likely]]
        return true;
    if (cell.kind == VALUE_UNSET || RValue_GetAccessor(cell) || !VM_Admit(container, value, isTaken))
        return false;
    VM_Drop(cell);
    return true;
}

// --- array elements ---

// -1 for one that would have to be converted.
inline int64_t VM_PlainIndex(const RValue& index) {
    if (index.kind == VALUE_REAL) [[likely]]
        return Real_ToInt64(index.real);
    return index.kind == VALUE_INT32 ? index.int32 : index.kind == VALUE_INT64 ? index.int64 : -1;
}

inline RValue* VM_Element(const RValue& container, const RValue& index) {
    if (container.kind != VALUE_ARRAY) [[unlikely]]
        return nullptr;
    if (!container.array) [[unlikely]]
        return nullptr;
    const RefDynamicArrayOfRValue& array = *container.array;
    const int64_t place = VM_PlainIndex(index);
    const bool exists = static_cast<uint64_t>(place) < static_cast<uint32_t>(array.length);
    if (!exists || array.owner == 0) [[unlikely]]
        return nullptr;
    if (!array.items) __builtin_unreachable(); // which spares the caller a second look
    return array.items + place;
}

// False where the array must be copied or get another owner first.
inline bool VM_IsWritable(const RefDynamicArrayOfRValue& array) {
    return array.arrayFlags == 0 && (array.owner == CurrentArrayOwner ||
                                     (array.refCount == 1 && !ArrayWriterTakesOver) || !ArrayCopyOnWrite);
}

[[gnu::noinline]] inline bool VM_AppendElement(const RValue& container, const RValue& index, RValue& value,
                                               bool isTaken) {
    if (!VM_IsArray(container) || value.kind == VALUE_UNSET) return false;
    RefDynamicArrayOfRValue& array = *container.array;
    const int length = array.length;
    if (VM_PlainIndex(index) != length || array.owner == 0 || !VM_IsWritable(array)) return false;
    array.Push(value);
    if (array.length == length) return false; // no memory
    if (isTaken) VM_Drop(value);
    return true;
}

inline bool VM_SetElement(const RValue& container, const RValue& index, RValue& value, bool isTaken) {
    RValue* element = VM_Element(container, index);
    if (!element) return VM_AppendElement(container, index, value, isTaken);
    if (!VM_IsWritable(*container.array) || !VM_MakeWay(container.array, *element, value, isTaken))
        return false;
    VM_CopyValue(*element, value);
    return true;
}
