#include "value/text/text_form.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <vector>

#include "core/consoles.h"
#include "value/conversions.h"
#include "value/objects/properties.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"
#include "value/upcalls.h"

namespace {

// Deeper than any game nests its values, and shallow enough for the native stack.
constexpr size_t MAX_DEPTH = 1000;

constexpr const char* RECURSIVE_ARRAY = "\"Warning: recursive array found\"";
constexpr const char* RECURSIVE_STRUCT = "\"Warning: recursive struct found\"";

std::vector<const void*> ContainersInProgress;

// Within an array or struct, strings stand in quotes. This also holds for values that a struct's toString
// turns into text on its own.
int OpenContainers = 0;

struct NestingScope {
    NestingScope() { ++OpenContainers; }
    ~NestingScope() { --OpenContainers; }
};

void AppendInteger(std::string& text, int64_t number) {
    char digits[24];
    text.append(digits, std::to_chars(digits, std::end(digits), number).ptr);
}

using RealDigits = char[320]; // the largest double has 309 digits before its point

std::string_view PrintReal(RealDigits& digits, double number) {
    const int64_t whole = Real_ToInt64(number);
    if (number == static_cast<double>(whole))
        return {digits, std::to_chars(digits, std::end(digits), whole).ptr};
    if (std::isnan(number)) return "NaN";
    return {digits, std::to_chars(digits, std::end(digits), number, std::chars_format::fixed, 2).ptr};
}

void AppendReal(std::string& text, double number) {
    RealDigits digits;
    text += PrintReal(digits, number);
}

void AppendPointer(std::string& text, const void* pointer) {
    char digits[32];
    text.append(digits, snprintf(digits, sizeof(digits), "%p", pointer));
}

void AppendArray(std::string& text, RefDynamicArrayOfRValue* array) {
    if (!array || ToText_IsVisited(array) || ContainersInProgress.size() >= MAX_DEPTH) {
        text += RECURSIVE_ARRAY;
        return;
    }
    NestingScope nesting;
    ToTextScope scope(array);
    array->SetOwnerIfNone();
    text += "[ ";
    for (int i = 0; i < array->length; ++i) { // a getter or toString may change the array
        if (i > 0) text += ",";
        RValue element = array->items[i];
        ScopedValue answer;
        if (WZObjectBase* accessor = RValue_GetAccessor(element)) {
            Property_Get(accessor, nullptr, i, answer);
            element = answer;
        }
        RValue_AppendAsText(text, element);
    }
    text += " ]";
}

void AppendObject(std::string& text, WZObjectBase* object) {
    if (!object) {
        text += "null";
        return;
    }
    if (ToText_IsVisited(object) || ContainersInProgress.size() >= MAX_DEPTH) {
        text += RECURSIVE_STRUCT;
        return;
    }
    NestingScope nesting;
    ToTextScope scope(object);
    ScopedValue toString;
    int id = Code_Variable_Lookup("toString");
    if (id < 0 || !Variable_GetValue(object, id, WHOLE_VALUE, toString, false, false)) return;
    if (!JS_IsCallable(toString)) return;
    ScopedValue result;
    Call_ScriptFunctionValue(object, result, toString, 0, nullptr);
    text += RValue_GetText(result);
}

} // namespace

void ToText_EnterContainer(const void* container) { ContainersInProgress.push_back(container); }

bool ToText_IsVisited(const void* container) {
    return std::find(ContainersInProgress.rbegin(), ContainersInProgress.rend(), container) !=
           ContainersInProgress.rend();
}

void ToText_LeaveContainer(const void* container) {
    if (ContainersInProgress.empty() || ContainersInProgress.back() != container) {
        DebugConsole.Output("This should not happen\n");
        return;
    }
    ContainersInProgress.pop_back();
}

RefString* Real_ToString(double number) {
    RealDigits digits;
    return RefString_Share(PrintReal(digits, number));
}

void RValue_AppendAsText(std::string& text, const RValue& value) {
    switch (RValue_GetKind(value)) {
    case VALUE_REAL:
        AppendReal(text, value.real);
        break;
    case VALUE_STRING:
        if (!value.string || !value.string->Text()) break;
        if (OpenContainers > 0) text += '"';
        text.append(value.string->Text(), value.string->Length());
        if (OpenContainers > 0) text += '"';
        break;
    case VALUE_ARRAY:
        AppendArray(text, value.array);
        break;
    case VALUE_PTR:
        if (value.pointer) {
            AppendPointer(text, value.pointer);
        } else {
            text += "null";
        }
        break;
    case VALUE_UNDEFINED:
        text += "undefined";
        break;
    case VALUE_OBJECT:
        AppendObject(text, value.object);
        break;
    case VALUE_INT32:
        AppendInteger(text, value.int32);
        break;
    case VALUE_INT64:
        AppendInteger(text, value.int64);
        break;
    case VALUE_BOOL:
        text += value.real != 0 ? "1" : "0";
        break;
    case VALUE_UNSET:
        Error_Raise("STRING argument is unset");
        break;
    default:
        break;
    }
}

void TextBuffer_AppendValue(std::string& text, const RValue& value) {
    if (RValue_GetKind(value) == VALUE_UNDEFINED) {
        Error_Raise("unable to add undefined to a string");
    } else {
        RValue_AppendAsText(text, value);
    }
}
