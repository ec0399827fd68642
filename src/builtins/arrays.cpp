#include "builtins/arrays.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "builtins/merge_sort.h"
#include "script/builtin_functions.h"
#include "value/collector/collector.h"
#include "value/comparison.h"
#include "value/conversions.h"
#include "value/scoped_value.h"
#include "value/sorting.h"

namespace {

using Elements = std::vector<RValue>; // bits of the array's own elements, whose references they leave alone

bool AllAre(const Elements& elements, ValueKind kind) {
    return std::all_of(elements.begin(), elements.end(),
                       [kind](const RValue& element) { return RValue_GetKind(element) == kind; });
}

// Arrays of numbers or of texts alone are what games mostly sort. Their order never contradicts itself, so
// the library's faster sort will do. Within the tolerance of comparisons any order is right, the exact one
// too.
void SortReals(Elements& elements) {
    std::sort(elements.begin(), elements.end(),
              [](const RValue& a, const RValue& b) { return a.real < b.real; });
}

// Two texts mostly differ in the first bytes after what all of them begin with. As a number, which stands
// right there, these are compared far faster than the texts.
struct TextKey {
    uint64_t start;
    RValue element;
};
size_t CommonLength(const Elements& texts) {
    const char* first = RValue_GetText(texts[0]);
    size_t length = std::strlen(first);
    for (const RValue& text : texts)
        length = std::mismatch(first, first + length, RValue_GetText(text)).first - first;
    return length;
}
TextKey KeyOf(const RValue& element, size_t skipped) {
    uint64_t start = 0;
    const char* character = RValue_GetText(element) + skipped;
    for (int shift = 56; shift >= 0 && *character; shift -= 8)
        start |= static_cast<uint64_t>(static_cast<uint8_t>(*character++)) << shift;
    return {start, element};
}
void SortTexts(Elements& elements) {
    if (elements.empty()) return;
    const size_t common = CommonLength(elements);
    std::vector<TextKey> keys;
    for (const RValue& element : elements)
        keys.push_back(KeyOf(element, common));
    std::sort(keys.begin(), keys.end(), [common](const TextKey& a, const TextKey& b) {
        if (a.start != b.start) return a.start < b.start;
        return std::strcmp(RValue_GetText(a.element) + common, RValue_GetText(b.element) + common) < 0;
    });
    std::transform(keys.begin(), keys.end(), elements.begin(),
                   [](const TextKey& key) { return key.element; });
}

// Functions mostly subtract: the difference may be small, or larger than 32 bits.
bool IsPositive(const RValue& answer) {
    switch (RValue_GetKind(answer)) {
    case VALUE_REAL:
        return answer.real > 0;
    case VALUE_INT64:
        return answer.int64 > 0;
    default:
        return RValue_ToInt32(answer) > 0;
    }
}

} // namespace

void Array_Sort(RefDynamicArrayOfRValue& array, bool ascending) {
    Elements elements(array.items, array.items + array.length);
    const Elements incomparable = Sort_TakeIncomparable(elements);
    if (AllAre(elements, VALUE_REAL)) {
        SortReals(elements);
    } else if (AllAre(elements, VALUE_STRING)) {
        SortTexts(elements);
    } else {
        MergeSort(elements, [](const RValue& first, const RValue& second) {
            const int order = RValue_Compare(second, first, Math_Epsilon, false);
            return order < 0 && order != NOT_COMPARABLE;
        });
    }
    if (!ascending) std::reverse(elements.begin(), elements.end());
    std::ranges::copy(incomparable, std::ranges::copy(elements, array.items).out);
}

void Array_SortBy(RefDynamicArrayOfRValue& array, const RValue& functionOrId, WZObjectBase* self,
                  WZObjectBase* other) {
    RValue function = functionOrId;
    if (RValue_GetKind(function) != VALUE_OBJECT && !Function_BindId(function)) return;
    std::vector<ScopedValue> kept; // the function may change the array
    for (int index = 0; index < array.length; ++index)
        kept.push_back(ScopedValue::CopyOf(array.items[index]));
    Elements elements(array.items, array.items + array.length);
    CScriptRef* method = RValue_GetMethod(function);
    MergeSort(elements, [&](RValue& first, RValue& second) {
        ScopedValue answer;
        if (method && method->script) {
            ScopedValue copies[] = {ScopedValue::CopyOf(first), ScopedValue::CopyOf(second)};
            Call_ScriptFunction(self, other, answer, method, 2, copies);
        } else {
            RValue* arguments[] = {&first, &second};
            Script_CallMethod(self, other, answer, 2, function, arguments);
        }
        return IsPositive(answer);
    });

    const int count = static_cast<int>(elements.size());
    if (array.length < count && !array.SetLength(count)) return;
    OwnerScope owner(&array);
    for (int index = 0; index < count; ++index)
        RValue_Assign(array.items[index], elements[index]);
}
