#include "data/value_stream.h"

#include <algorithm>
#include <vector>

#include "core/consoles.h"
#include "data/upcalls.h"
#include "value/collector/collector.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"

namespace {

// Deeper than any game nests its arrays, and shallow enough for the native stack.
constexpr size_t MAX_ARRAY_DEPTH = 2000;

// Every value takes at least its kind word.
constexpr int SMALLEST_VALUE = 4;

using OpenArrays = std::vector<const RefDynamicArrayOfRValue*>;

bool Write(const RValue& value, IBuffer& buffer, OpenArrays& open, std::vector<WZObjectBase*>* objects) {
    auto write = [&](int type, const RValue& item) { return buffer.Write(type, item) == BUFFER_OK; };

    // An array that holds itself, or too many others, would never end.
    bool endless =
        value.kind == VALUE_ARRAY &&
        (open.size() >= MAX_ARRAY_DEPTH || std::find(open.begin(), open.end(), value.array) != open.end());
    if (endless) {
        DebugConsole.Output("An array within itself was saved as undefined\n");
        return write(buffer_u32, RValue::Int64(VALUE_UNDEFINED));
    }
    if (!write(buffer_u32, RValue::Int64(value.kind))) return false;
    switch (value.kind) {
    case VALUE_REAL:
    case VALUE_BOOL:
        return write(buffer_f64, value);
    case VALUE_STRING:
        return buffer.WriteString(value.string ? value.string->Text() : nullptr) == BUFFER_OK;
    case VALUE_PTR:
    case VALUE_INT64:
        return write(buffer_u64, value);
    case VALUE_INT32:
        return write(buffer_s32, value);
    case VALUE_ARRAY: {
        int length = value.array ? value.array->length : 0;
        bool written = write(buffer_s32, RValue::Int32(length));
        open.push_back(value.array);
        for (int i = 0; written && i < length; ++i) {
            written = Write(value.array->items[i], buffer, open, objects);
        }
        open.pop_back();
        return written;
    }
    case VALUE_OBJECT:
        if (objects) objects->push_back(value.object);
        return true;
    default:
        return true;
    }
}

// Addresses mean nothing in another run. Texture ids and the invalid pointer are small numbers.
void* SafePointer(int64_t number) {
    constexpr int64_t LARGEST_ID = 0xFFFF;
    const bool isSafe = (number >= -1 && number <= LARGEST_ID) || TexturePage_FindEntry(number);
    return isSafe ? reinterpret_cast<void*>(number) : nullptr;
}

bool Read(RValue& value, IBuffer& buffer, size_t depth);

bool ReadArray(RefDynamicArrayOfRValue* array, IBuffer& buffer, size_t depth) {
    ScopedValue length;
    if (depth >= MAX_ARRAY_DEPTH || buffer.Read(buffer_s32, length) != BUFFER_OK) return false;
    if (length.int32 < 0 || length.int32 > (buffer.size - buffer.position) / SMALLEST_VALUE) return false;
    // One by one: what a nested length claims must not decide how much memory is taken.
    for (int i = 0; i < length.int32; ++i) {
        ScopedValue element;
        if (!Read(element, buffer, depth + 1) || !array->SetLength(i + 1)) return false;
        if (element.kind == VALUE_ARRAY) GC_WriteBarrier(array, element.array);
        array->items[i] = element.Take();
    }
    return true;
}

// `value` holds nothing yet.
bool Read(RValue& value, IBuffer& buffer, size_t depth) {
    ScopedValue item;
    if (buffer.Read(buffer_s32, item) != BUFFER_OK) return false;
    uint32_t kind = static_cast<uint32_t>(item.int32);
    bool known = kind <= VALUE_ITERATOR || kind == VALUE_UNSET;
    value.int64 = 0;
    value.kind = known ? kind : VALUE_UNDEFINED;

    switch (value.kind) {
    case VALUE_REAL:
    case VALUE_BOOL:
        if (buffer.Read(buffer_f64, item) != BUFFER_OK) return false;
        value.real = item.real;
        return true;
    case VALUE_STRING:
        if (buffer.Read(buffer_string, item) != BUFFER_OK) return false;
        value.string = item.Take().string;
        return true;
    case VALUE_PTR:
    case VALUE_INT64:
        if (buffer.Read(buffer_u64, item) != BUFFER_OK) return false;
        value.int64 = item.int64;
        if (kind == VALUE_PTR) value.pointer = SafePointer(item.int64);
        return true;
    case VALUE_INT32:
        if (buffer.Read(buffer_s32, item) != BUFFER_OK) return false;
        value.int32 = item.int32;
        return true;
    case VALUE_ARRAY:
        value.array = RefDynamicArrayOfRValue_Create();
        return ReadArray(value.array, buffer, depth);
    default:
        return true;
    }
}

} // namespace

bool RValue_Serialise(const RValue& value, IBuffer& buffer, std::vector<WZObjectBase*>* objects) {
    OpenArrays open;
    return Write(value, buffer, open, objects);
}

bool RValue_Deserialise(RValue& value, IBuffer& buffer) {
    RValue_Free(value);
    value.int64 = 0;
    value.kind = VALUE_UNDEFINED;
    if (Read(value, buffer, 0)) {
        if (value.kind == VALUE_ARRAY) GC_WriteBarrier(GC_GetOwner(), value.array);
        return true;
    }
    RValue_Free(value);
    value.int64 = 0;
    value.kind = VALUE_UNDEFINED;
    return false;
}
