#include "sequence/views/properties.h"

bool View_CheckIndex(int index, size_t count, const char* complaint) {
    if (static_cast<size_t>(index) < count) return true;
    Error_Raise(complaint, index, static_cast<int>(count));
    return false;
}

bool View_CheckWhole(int index) {
    if (index != WHOLE_VALUE) Error_Raise("trying to index a property which is not an array");
    return index == WHOLE_VALUE;
}

std::optional<std::span<const RValue>> View_TakeArray(const RValue& value, int index, const char* property) {
    if (index != WHOLE_VALUE) {
        Error_Raise("Can't currently set an individual element of the %s property", property);
        return {};
    }
    if (RValue_GetKind(value) != VALUE_ARRAY || !value.array) return {};
    if (value.array->length > 0 && !value.array->items) {
        Error_Raise("Invalid array passed to %s property", property);
        return {};
    }
    return std::span<const RValue>(value.array->items, value.array->length);
}

void View_RefuseEntry(size_t position, const char* property, const char* expected) {
    if (expected)
        Error_Raise("Entry %zu in array passed to %s property is not %s", position, property, expected);
    else
        Error_Raise("Invalid value found in keyframe array passed to keyframes property");
}
