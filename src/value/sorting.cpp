#include "value/sorting.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <optional>

#include "value/text/text_parsing.h"

namespace {

// --- numbers -----------------------------------------------------------------------------------------------

// Holds every int64 and every double.
using AnyNumber = long double;

bool IsPlainNumber(const RValue& value) {
    return RValue_GetKind(value) == VALUE_REAL && !std::isnan(value.real);
}

std::optional<AnyNumber> ReadNumber(const char* text) {
    double number;
    // "Nancy" and "Infanta" begin with what the parser takes for numbers.
    if (!Str_TryParseReal(text, number) || !std::isfinite(number)) return std::nullopt;
    return std::abs(number) < 0x1p53 ? number : std::strtold(text, nullptr); // long ids differ at their end
}

// None for what is no number.
std::optional<AnyNumber> GetNumber(const RValue& value) {
    switch (RValue_GetKind(value)) {
    case VALUE_REAL:
    case VALUE_BOOL:
        return std::isnan(value.real) ? std::nullopt : std::optional<AnyNumber>(value.real);
    case VALUE_INT32:
        return value.int32;
    case VALUE_INT64:
        return value.int64;
    default:
        return std::nullopt;
    }
}

// With a tolerance, two numbers can be equal to one between them but not to each other. Only a sort that
// merges stands this.
template<class Items, class NumberOf>
void SortByNumber(Items& items, bool ascending, double tolerance, NumberOf numberOf) {
    if (ascending)
        std::stable_sort(items.begin(), items.end(), [=](const auto& a, const auto& b) {
            return numberOf(a) - numberOf(b) < -tolerance;
        });
    else
        std::stable_sort(items.begin(), items.end(),
                         [=](const auto& a, const auto& b) { return numberOf(a) - numberOf(b) > tolerance; });
}

// --- texts -------------------------------------------------------------------------------------------------

// Two texts mostly differ in the first bytes after what all of them begin with. As a number, which stands
// right there, these are compared far faster than the texts.
struct TextKey {
    uint64_t start;
    const char* text;
    int place;
};

size_t CommonLength(const std::vector<TextKey>& keys) {
    const char* first = keys.front().text;
    size_t length = std::strlen(first);
    for (const TextKey& key : keys)
        length = std::mismatch(first, first + length, key.text).first - first;
    return length;
}

uint64_t ReadStart(const char* text) {
    uint64_t start = 0;
    for (int shift = 56; shift >= 0 && *text; shift -= 8)
        start |= static_cast<uint64_t>(static_cast<uint8_t>(*text++)) << shift;
    return start;
}

void SortTexts(std::vector<TextKey>& keys, bool ascending) {
    if (keys.empty()) return;
    const size_t common = CommonLength(keys);
    for (TextKey& key : keys)
        key.start = ReadStart(key.text += common);
    std::sort(keys.begin(), keys.end(), [=](const TextKey& a, const TextKey& b) {
        if (a.start != b.start) return (a.start < b.start) == ascending;
        const int order = std::strcmp(a.text, b.text);
        return order == 0 ? a.place < b.place : (order < 0) == ascending;
    });
}

// --- mixed tables ------------------------------------------------------------------------------------------

bool IsText(const RValue& value) { return RValue_GetKind(value) == VALUE_STRING; }

// Whether also the texts that are numbers are sorted as texts.
bool AreAllTextsNames(std::span<const RValue> values, double tolerance) {
    std::optional<AnyNumber> least, most;
    for (const RValue& value : values) {
        const std::optional<AnyNumber> number = GetNumber(value);
        if (!number) continue;
        least = std::min(least.value_or(*number), *number);
        most = std::max(most.value_or(*number), *number);
    }
    if (!least) return true;
    if (*least != *most && *most - *least > tolerance) return false;
    return std::ranges::any_of(
        values, [](const RValue& value) { return IsText(value) && !ReadNumber(RValue_GetText(value)); });
}

template<class Number> struct NumberKey {
    Number number;
    int place;
};
template<class Number> void SortKeys(std::vector<NumberKey<Number>>& keys, bool ascending, double tolerance) {
    SortByNumber(keys, ascending, tolerance, [](const auto& key) { return key.number; });
}

struct MixedKey {
    AnyNumber number;
    const char* text; // of one that goes on after its number, as dates and times do; else null
    int place;
};
bool GoesOn(const char* text) {
    char* end;
    std::strtold(text, &end);
    return end[std::strspn(end, " ")] != 0;
}
void SortKeys(std::vector<MixedKey>& keys, bool ascending, double tolerance) {
    const auto isBefore = [=](const MixedKey& a, const MixedKey& b) {
        const AnyNumber difference = a.number - b.number;
        if (std::abs(difference) > tolerance) return difference < 0;
        return b.text && (!a.text || std::strcmp(a.text, b.text) < 0);
    };
    std::ranges::stable_sort(keys, [=](const MixedKey& a, const MixedKey& b) {
        return ascending ? isBefore(a, b) : isBefore(b, a);
    });
}

template<class Key> void AppendPlaces(std::vector<int>& order, const std::vector<Key>& keys) {
    for (const Key& key : keys)
        order.push_back(key.place);
}

template<class Number>
std::vector<int> GetOrderBy(Number (*numberOf)(const RValue&), std::span<const RValue> values, bool ascending,
                            double tolerance) {
    std::vector<NumberKey<Number>> keys;
    keys.reserve(values.size());
    for (int place = 0; const RValue& value : values)
        keys.push_back({numberOf(value), place++});
    SortKeys(keys, ascending, tolerance);
    std::vector<int> order;
    order.reserve(values.size());
    AppendPlaces(order, keys);
    return order;
}

bool IsStruct(const RValue& value) { return RValue_GetKind(value) == VALUE_OBJECT; }
AnyNumber GetAddress(const RValue& value) { return -AnyNumber(reinterpret_cast<uintptr_t>(value.object)); }
double GetReal(const RValue& value) { return value.real; }

// Most tables have keys of one kind only.
template<class Key> void Append(std::vector<Key>& keys, size_t mostToCome, const Key& key) {
    if (keys.empty()) keys.reserve(mostToCome);
    keys.push_back(key);
}

} // namespace

std::vector<int> Sort_GetOrder(std::span<const RValue> values, bool ascending, double tolerance) {
    if (std::ranges::all_of(values, IsPlainNumber)) return GetOrderBy(GetReal, values, ascending, tolerance);
    if (std::ranges::all_of(values, IsStruct)) // those that are the same one come together
        return GetOrderBy(GetAddress, values, ascending, tolerance);
    const bool allTextsAreNames = AreAllTextsNames(values, tolerance);
    std::vector<MixedKey> numbers;
    std::vector<TextKey> names;
    std::vector<int> others;
    bool namesComeFirst = false;
    for (int place = 0; const RValue& value : values) {
        const char* text = IsText(value) ? RValue_GetText(value) : nullptr;
        const std::optional<AnyNumber> number = !text              ? GetNumber(value)
                                                : allTextsAreNames ? std::nullopt
                                                                   : ReadNumber(text);
        if (number)
            Append(numbers, values.size() - place, {*number, text && GoesOn(text) ? text : nullptr, place});
        else if (text)
            Append(names, values.size() - place, {0, text, place});
        else
            others.push_back(place);
        if (numbers.empty() && !names.empty()) namesComeFirst = allTextsAreNames;
        ++place;
    }
    SortKeys(numbers, ascending, tolerance);
    SortTexts(names, ascending);

    std::vector<int> order;
    order.reserve(values.size());
    if (namesComeFirst) AppendPlaces(order, names);
    AppendPlaces(order, numbers);
    if (!namesComeFirst) AppendPlaces(order, names);
    order.insert(order.end(), others.begin(), others.end());
    return order;
}

void Sort_Values(std::span<RValue> values, bool ascending, double tolerance) {
    if (!std::ranges::all_of(values, IsPlainNumber)) {
        const std::vector<RValue> unsorted(values.begin(), values.end());
        const std::vector<int> order = Sort_GetOrder(unsorted, ascending, tolerance);
        std::ranges::transform(order, values.begin(), [&](int place) { return unsorted[place]; });
    } else if (tolerance > 0) {
        SortByNumber(values, ascending, tolerance, GetReal);
    } else { // nobody can tell which of two equal ones stood in front
        std::ranges::sort(values, {}, &RValue::real);
        if (!ascending) std::ranges::reverse(values);
    }
}
