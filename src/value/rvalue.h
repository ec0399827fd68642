// The one value type of the scripting runtime: variables, array elements, struct members, arguments, results
// and stack slots are all RValues. It is a plain record: `a = b` copies sixteen bytes and nothing else.
// Whoever keeps a value calls the operations below, or holds it in a ScopedValue, so that strings, arrays and
// objects stay counted and known to the collector.
#pragma once

#include <cstdint>

#include "value/ref_string.h"

class RefDynamicArrayOfRValue;
class WZObjectBase;

enum ValueKind : uint32_t {
    VALUE_REAL = 0,
    VALUE_STRING = 1,
    VALUE_ARRAY = 2,
    VALUE_PTR = 3,
    VALUE_VEC3 = 4,
    VALUE_UNDEFINED = 5, // a value that game code can hold and pass on
    VALUE_OBJECT = 6,    // a struct, an instance, a method or any other script object
    VALUE_INT32 = 7,
    VALUE_VEC4 = 8,
    VALUE_VEC44 = 9,
    VALUE_INT64 = 10,
    VALUE_ACCESSOR = 11,
    VALUE_NULL = 12,
    VALUE_BOOL = 13, // a double: 0 is false
    VALUE_ITERATOR = 14,
    VALUE_UNSET = 0xFFFFFF, // no value at all: a variable that was never written
};

// Lists and maps mark the structures they own in the kind word's upper bits, so kinds are compared without
// them: use RValue_GetKind unless a rule speaks of the whole word.
constexpr uint32_t VALUE_KIND_MASK = 0xFFFFFF;

// On a VALUE_PTR: the value owns a ValueOwned object and deletes it.
constexpr uint32_t VALUE_OWNS_POINTER = 8;

class ValueOwned {
  public:
    virtual ~ValueOwned() = default;
};

// The array index that stands for the whole value.
constexpr int WHOLE_VALUE = INT32_MIN;

struct RValue {
    union {
        double real; // also of VALUE_BOOL
        int32_t int32;
        int64_t int64;
        void* pointer;
        RefString* string;              // may be null
        RefDynamicArrayOfRValue* array; // may be null
        WZObjectBase* object;           // may be null
    };
    uint32_t flags; // on struct members the property attributes
    uint32_t kind;

    // Values to fill a fresh place with: `result = RValue::Real(3)`.
    static RValue Real(double number) { return {{.real = number}, 0, VALUE_REAL}; }
    static RValue Bool(bool truth) { return {{.real = truth ? 1.0 : 0.0}, 0, VALUE_BOOL}; }
    static RValue Int32(int32_t number) {
        RValue value{{.int64 = 0}, 0, VALUE_INT32};
        value.int32 = number;
        return value;
    }
    static RValue Int64(int64_t number) { return {{.int64 = number}, 0, VALUE_INT64}; }
    static RValue Ptr(void* pointer) { return {{.pointer = pointer}, 0, VALUE_PTR}; }
    static RValue Undefined() { return {{.int64 = 0}, 0, VALUE_UNDEFINED}; }
    static RValue Unset() { return {{.int64 = 0}, 0, VALUE_UNSET}; }
    // These take over the reference that they are given, and tell the collector nothing.
    static RValue String(RefString* string) { return {{.string = string}, 0, VALUE_STRING}; }
    static RValue String(const char* text) { return String(RefString_Create(text)); }
    static RValue Array(RefDynamicArrayOfRValue* array) { return {{.array = array}, 0, VALUE_ARRAY}; }
    static RValue Object(WZObjectBase* object) { return {{.object = object}, 0, VALUE_OBJECT}; }

    // The arithmetic of compiled game code, in place. See operators.cpp for the kinds each one takes.
    RValue& operator+=(const RValue& right);
    RValue& operator+=(double number);
    RValue& operator-=(const RValue& right);
    RValue& operator*=(const RValue& right);
    RValue& operator++();
    RValue operator-() const;
    bool operator<(int32_t number) const;
};
static_assert(sizeof(RValue) == 16);

inline uint32_t RValue_GetKind(const RValue& value) { return value.kind & VALUE_KIND_MASK; }

inline bool ValueKind_IsNumber(uint32_t kind) {
    return kind == VALUE_REAL || kind == VALUE_INT32 || kind == VALUE_INT64;
}
inline bool RValue_IsNumber(const RValue& value) { return ValueKind_IsNumber(RValue_GetKind(value)); }
// A number or a bool.
inline bool RValue_IsNumeric(const RValue& value) {
    return RValue_IsNumber(value) || RValue_GetKind(value) == VALUE_BOOL;
}

namespace value_detail {
// Kind sets as bits by the low five bits of the kind word, where an unset value is bit 31.
constexpr uint32_t REFERENCES = 1u << VALUE_STRING | 1u << VALUE_ARRAY | 1u << VALUE_OBJECT;
constexpr uint32_t NEEDS_FREEING = 1u << VALUE_STRING | 1u << VALUE_ARRAY | 1u << VALUE_PTR;
inline bool IsOneOf(const RValue& value, uint32_t kinds) { return (kinds >> (value.kind & 31)) & 1; }
void FreePayload(RValue& value);
void ShareCollected(RValue& value);
} // namespace value_detail

// True for strings, arrays and objects.
inline bool RValue_HoldsReference(const RValue& value) {
    return value_detail::IsOneOf(value, value_detail::REFERENCES);
}

// Lets go of what the value holds. The kind stays: the holder overwrites the value next.
inline void RValue_Free(RValue& value) {
    if (value_detail::IsOneOf(value, value_detail::NEEDS_FREEING)) value_detail::FreePayload(value);
}
// The same, and leaves the value undefined.
inline void RValue_Release(RValue& value) {
    RValue_Free(value);
    value = RValue::Undefined();
}

// Makes a value that was copied bit by bit a holder of its own.
inline void RValue_AddRef(RValue& value) {
    if (value.kind == VALUE_STRING) {
        if (value.string) value.string->AddRef();
    } else if (value_detail::IsOneOf(value, value_detail::REFERENCES | 1u << VALUE_PTR)) {
        value_detail::ShareCollected(value);
    }
}

// Both make a destination that holds nothing yet a copy of the source.
inline RValue& RValue_CopyConstruct(RValue& destination, const RValue& source) {
    destination = source;
    RValue_AddRef(destination);
    return destination;
}
inline void RValue_CopyRef(RValue& destination, const RValue& source) {
    RValue_CopyConstruct(destination, source);
}

// For a destination that holds a value, which may be the source itself or keep the source alive.
inline void RValue_Assign(RValue& destination, const RValue& source) {
    RValue copy = source;
    RValue_AddRef(copy);
    RValue_Free(destination);
    destination = copy;
}

void RValue_SetString(RValue& value, const char* text);
void RValue_InitString(RValue& value, const char* text);       // the value holds nothing yet; keeps its flags
void RValue_SetStringRecord(RValue& value, RefString* string); // shares the record

// The text of a string value; the empty text when it has none or is no string.
inline const char* RValue_GetText(const RValue& value) {
    const char* text = RValue_GetKind(value) == VALUE_STRING && value.string ? value.string->Text() : nullptr;
    return text ? text : "";
}

// Reads a slot of the interpreter's typed stack and answers where the next one begins. Takes over the slot's
// reference. Types are the interpreter's data types.
const uint8_t* RValue_FromTyped(RValue& destination, int type, const uint8_t* slot);

// What messages call the kind: "number", "string", "struct" ...
const char* RValue_KindName(const RValue& value);

// Collector: queues the array or object that the value holds for marking.
void RValue_QueueMark(const RValue& value);
