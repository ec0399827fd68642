#include "value/rvalue.h"

#include <cstring>

#include "core/check.h"
#include "value/collector/collector.h"
#include "value/ref_array.h"

namespace {

[[maybe_unused]] constexpr char LETS_GO_ONCE[] = "each holder lets go of a string or an array once";
[[maybe_unused]] constexpr char COUNTED_ON_MAIN_THREAD[] =
    "only the main thread counts the holders of arrays";

} // namespace

namespace value_detail {

void FreePayload(RValue& value) {
    switch (RValue_GetKind(value)) {
    case VALUE_STRING:
        CHECK_RULE(!value.string || value.string->Holders() > 0, LETS_GO_ONCE);
        if (value.string) value.string->Release();
        value.string = nullptr;
        break;
    case VALUE_ARRAY:
        if (!value.array) break;
        CHECK_RULE(value.array->refCount > 0, LETS_GO_ONCE);
        CHECK_RULE(Check_OnMainThread(), COUNTED_ON_MAIN_THREAD);
        value.array->Release();
        value.array->SetOwnerIfNone();
        break;
    case VALUE_PTR:
        if (!(value.flags & VALUE_OWNS_POINTER)) break;
        delete static_cast<ValueOwned*>(value.pointer);
        value.pointer = nullptr;
        break;
    default:
        break;
    }
}

void ShareCollected(RValue& value) {
    switch (RValue_GetKind(value)) {
    case VALUE_STRING: // with marks in the upper bits of its kind word
        if (value.string) value.string->AddRef();
        break;
    case VALUE_ARRAY:
        if (!value.array) break;
        CHECK_RULE(Check_OnMainThread(), COUNTED_ON_MAIN_THREAD);
        value.array->AddRef();
        value.array->SetOwnerIfNone();
        GC_WriteBarrier(GC_GetOwner(), value.array);
        break;
    case VALUE_OBJECT:
        if (value.object) GC_WriteBarrier(GC_GetOwner(), value.object);
        break;
    case VALUE_PTR:
        // Two values must not both delete the object.
        value.flags &= ~VALUE_OWNS_POINTER;
        break;
    default:
        break;
    }
}

} // namespace value_detail

void RValue_SetString(RValue& value, const char* text) {
    RValue string = RValue::String(text); // first, because the text may be the value's own
    RValue_Free(value);
    value = string;
}

void RValue_InitString(RValue& value, const char* text) {
    value.string = RefString_Create(text);
    value.kind = VALUE_STRING;
}

void RValue_SetStringRecord(RValue& value, RefString* string) {
    if (string) string->AddRef();
    RValue_Free(value);
    value = RValue::String(string);
}

namespace {

template<typename Slot> const uint8_t* Take(const uint8_t* slot, Slot& out) {
    memcpy(&out, slot, sizeof(out));
    return slot + sizeof(out);
}

template<typename Slot> const uint8_t* TakeNumber(const uint8_t* slot, RValue& out, ValueKind kind) {
    Slot number;
    slot = Take(slot, number);
    out.real = static_cast<double>(number);
    out.kind = kind;
    return slot;
}

} // namespace

const uint8_t* RValue_FromTyped(RValue& destination, int type, const uint8_t* slot) {
    switch (type) {
    case 0:
        return TakeNumber<double>(slot, destination, VALUE_REAL);
    case 1:
        return TakeNumber<float>(slot, destination, VALUE_REAL);
    case 2:
        return TakeNumber<int32_t>(slot, destination, VALUE_REAL);
    case 3:
        return TakeNumber<int64_t>(slot, destination, VALUE_REAL);
    case 4:
        return TakeNumber<int32_t>(slot, destination, VALUE_BOOL);
    case 5:
        return Take(slot, destination);
    case 6:
        destination.kind = VALUE_STRING;
        return Take(slot, destination.string);
    case 9:
        destination.kind = VALUE_UNDEFINED;
        destination.int64 = 0;
        return slot;
    default:
        return slot;
    }
}

const char* RValue_KindName(const RValue& value) {
    static constexpr const char* NAMES[] = {"number",    "string",   "array", "ptr",  "vec3",
                                            "undefined", "struct",   "int32", "vec4", "vec44",
                                            "int64",     "accessor", "null",  "bool", "iterator"};
    uint32_t kind = RValue_GetKind(value);
    if (kind >= std::size(NAMES)) return "unknown";
    if (kind == VALUE_OBJECT && value.object && value.object->objectKind == OBJECT_METHOD) return "method";
    return NAMES[kind];
}

void RValue_QueueMark(const RValue& value) {
    uint32_t kind = RValue_GetKind(value);
    if (kind == VALUE_ARRAY || kind == VALUE_OBJECT || kind == VALUE_ACCESSOR) GC_QueueMark(value.object);
}
