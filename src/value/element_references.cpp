#include "value/element_references.h"

#include <unordered_map>

#include "value/ref_array.h"

namespace {

constexpr uint32_t VALUE_REFERS = VALUE_OWNS_POINTER << 1;

struct Element {
    RefDynamicArrayOfRValue* array;
    int index;
};

// By the address that game code was given. It outlives every static that may still collect.
std::unordered_map<const void*, Element>& HandedOut() {
    static auto& elements = *new std::unordered_map<const void*, Element>;
    return elements;
}

} // namespace

RValue Reference_To(RValue& place) {
    RValue reference = RValue::Ptr(&place);
    reference.flags = VALUE_REFERS;
    return reference;
}

RValue Reference_ToElement(RefDynamicArrayOfRValue& array, int index) {
    HandedOut()[&array.items[index]] = {&array, index};
    return RValue::Ptr(&array.items[index]);
}

const RValue* Reference_Follow(const RValue& reference) {
    if (RValue_GetKind(reference) != VALUE_PTR) return nullptr;
    if (reference.flags & VALUE_REFERS) return static_cast<const RValue*>(reference.pointer);
    const auto known = HandedOut().find(reference.pointer);
    if (known == HandedOut().end()) return nullptr;
    const auto [array, index] = known->second;
    return index < array->length ? &array->items[index] : nullptr;
}

void Reference_ForgetDead(bool (*isAlive)(const WZObjectBase*)) {
    std::erase_if(HandedOut(), [isAlive](const auto& entry) { return !isAlive(entry.second.array); });
}
