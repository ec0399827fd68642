// What cannot be compared with a number (undefined, NaN, an array, a text that is none) answers every
// comparison alike, and would leave the numbers around it unsorted. Sorts put it behind them, whichever way
// they sort.
#pragma once

#include <algorithm>
#include <cmath>
#include <functional>
#include <vector>

#include "value/rvalue.h"

bool RValue_IsComparableWithNumbers(const RValue& value);

// Takes these elements out, in their order. Where there are no numbers, all stay.
template<class Element, class ValueOf = std::identity>
std::vector<Element> Sort_TakeIncomparable(std::vector<Element>& elements, ValueOf valueOf = {}) {
    const auto isComparable = [&](const Element& element) {
        const RValue& value = valueOf(element);
        return value.kind == VALUE_REAL ? !std::isnan(value.real) : RValue_IsComparableWithNumbers(value);
    };
    const auto isNumber = [&](const Element& element) {
        return RValue_IsNumeric(valueOf(element)) && isComparable(element);
    };
    if (std::ranges::none_of(elements, isNumber)) return {};
    const auto first = std::ranges::find_if_not(elements, isComparable);
    const auto behind = std::stable_partition(first, elements.end(), isComparable);
    std::vector<Element> taken(behind, elements.end());
    elements.erase(behind, elements.end());
    return taken;
}
