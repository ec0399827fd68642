#include "value/conversions.h"

#include <cstdlib>

#include "core/hashes.h"
#include "value/objects/properties.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"
#include "value/text/text_parsing.h"
#include "value/upcalls.h"

namespace {

// A struct answers with its valueOf or toString, whose result is then converted like any other value.
ScopedValue ObjectToNumber(const RValue& value) {
    ScopedValue number = ScopedValue::Owning(RValue::Unset());
    JS_ToNumber(number, value);
    return number;
}

// The null text of a string value counts as zero, without an error.
const char* TextOrNull(const RValue& value) { return value.string ? value.string->Text() : nullptr; }

void ReportUnreadable(const char* text, const char* type) {
    Error_Raise("unable to convert string \"%s\" to %s", text, type);
}

int KindNumber(const RValue& value) { return static_cast<int>(RValue_GetKind(value)); }

} // namespace

double RValue_ToReal(const RValue& value) {
    switch (RValue_GetKind(value)) {
    case VALUE_REAL:
    case VALUE_BOOL:
        return value.real;
    case VALUE_STRING: {
        double number = 0;
        const char* text = TextOrNull(value);
        if (text && !Str_TryParseReal(text, number)) ReportUnreadable(text, "number");
        return number;
    }
    case VALUE_OBJECT:
        return RValue_ToReal(ObjectToNumber(value));
    case VALUE_INT32:
        return value.int32;
    case VALUE_INT64:
        return static_cast<double>(value.int64);
    case VALUE_UNSET:
        Error_Raise("REAL argument is unset");
        return 0;
    default:
        Error_Raise("REAL argument incorrect type %s", RValue_KindName(value));
        return 0;
    }
}

bool RValue_ToBool(const RValue& value) {
    switch (RValue_GetKind(value)) {
    case VALUE_REAL:
    case VALUE_BOOL:
        return value.real > 0.5;
    case VALUE_STRING: {
        bool truth = false;
        const char* text = TextOrNull(value);
        if (text && !Str_TryParseBool(text, truth)) ReportUnreadable(text, "bool");
        return truth;
    }
    case VALUE_PTR:
    case VALUE_OBJECT:
        return value.pointer != nullptr;
    case VALUE_UNDEFINED:
        return false;
    case VALUE_INT32:
        return value.int32 > 0;
    case VALUE_INT64:
        return value.int64 > 0;
    case VALUE_ARRAY:
        Error_Raise("bool argument is array");
        return false;
    case VALUE_UNSET:
        Error_Raise("bool argument is unset");
        return false;
    default:
        Error_Raise("bool argument incorrect type %d", KindNumber(value));
        return false;
    }
}

int32_t RValue_ToInt32(const RValue& value) {
    switch (RValue_GetKind(value)) {
    case VALUE_REAL:
    case VALUE_BOOL:
        return Real_ToInt32(value.real);
    case VALUE_STRING: {
        int32_t number = 0;
        const char* text = TextOrNull(value);
        if (text && !Str_TryParseInt32(text, number)) ReportUnreadable(text, "integer");
        return number;
    }
    case VALUE_PTR:
    case VALUE_INT64:
        return static_cast<int32_t>(value.int64);
    case VALUE_OBJECT:
        return RValue_ToInt32(ObjectToNumber(value));
    case VALUE_INT32:
        return value.int32;
    case VALUE_ARRAY:
        Error_Raise("I32 argument is array");
        return 0;
    case VALUE_UNDEFINED:
        Error_Raise("I32 argument is undefined");
        return 0;
    case VALUE_UNSET:
        Error_Raise("I32 argument is unset");
        return 0;
    default:
        Error_Raise("I32 argument incorrect type %d", KindNumber(value));
        return 0;
    }
}

int64_t RValue_ToInt64(const RValue& value) {
    switch (RValue_GetKind(value)) {
    case VALUE_REAL:
    case VALUE_BOOL:
        return Real_ToInt64(value.real);
    case VALUE_STRING: {
        int64_t number = 0;
        const char* text = TextOrNull(value);
        if (text && !Str_TryParseInt64(text, number)) ReportUnreadable(text, "int64");
        return number;
    }
    case VALUE_PTR:
    case VALUE_INT64:
        return value.int64;
    case VALUE_OBJECT:
        return RValue_ToInt64(ObjectToNumber(value));
    case VALUE_INT32:
        return value.int32;
    case VALUE_ARRAY:
        Error_Raise("INT64 argument is array");
        return 0;
    case VALUE_UNDEFINED:
        Error_Raise("I64 argument is undefined");
        return 0;
    case VALUE_UNSET:
        Error_Raise("I64 argument is unset");
        return 0;
    default:
        Error_Raise("I64 argument incorrect type %d", KindNumber(value));
        return 0;
    }
}

intptr_t RValue_ToPtr(const RValue& value) {
    switch (RValue_GetKind(value)) {
    case VALUE_REAL:
    case VALUE_BOOL:
        return Real_ToInt64(value.real);
    case VALUE_STRING: {
        const char* text = TextOrNull(value);
        return text ? strtoll(text, nullptr, 16) : 0;
    }
    case VALUE_PTR:
    case VALUE_OBJECT:
    case VALUE_INT64:
        return value.int64;
    case VALUE_INT32:
        return value.int32;
    case VALUE_ARRAY:
        Error_Raise("PTR argument is array");
        return 0;
    case VALUE_UNDEFINED:
        Error_Raise("PTR argument is undefined");
        return 0;
    case VALUE_UNSET:
        Error_Raise("PTR argument is unset");
        return 0;
    default:
        Error_Raise("PTR argument incorrect type %d", KindNumber(value));
        return 0;
    }
}

uint32_t RValue_Hash(const RValue& value) {
    switch (RValue_GetKind(value)) {
    case VALUE_REAL:
        return static_cast<uint32_t>(Real_ToInt32(value.real));
    case VALUE_STRING:
        return value.string ? CRC32_String(value.string->Text()) : 0;
    case VALUE_ARRAY:
        return value.array ? static_cast<uint32_t>(reinterpret_cast<uintptr_t>(value.array->items)) : 0;
    case VALUE_UNDEFINED:
        return 1;
    case VALUE_UNSET:
        Error_Raise("HASH argument is unset");
        return static_cast<uint32_t>(value.int64);
    default:
        return static_cast<uint32_t>(value.int64);
    }
}
