#include "builtins/arrays.h"

#include <vector>

#include "builtins/merge_sort.h"
#include "script/builtin_functions.h"
#include "value/collector/collector.h"
#include "value/conversions.h"
#include "value/scoped_value.h"
#include "value/sorting.h"

namespace {

using Elements = std::vector<RValue>; // bits of the array's own elements, whose references they leave alone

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

// Within the tolerance of comparisons any order is right, the exact one too.
void Array_Sort(RefDynamicArrayOfRValue& array, bool ascending) {
    Sort_Values({array.items, static_cast<size_t>(array.length)}, ascending, 0);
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
