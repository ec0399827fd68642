// Conversions and comparisons of the script-object semantics.
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <limits>

#include "core/text/number_text.h"
#include "core/text/text_encodings.h"
#include "value/conversions.h"
#include "value/objects/properties.h"
#include "value/scoped_value.h"
#include "value/text/text_parsing.h"
#include "value/upcalls.h"

namespace {

constexpr double NOT_A_NUMBER = std::numeric_limits<double>::quiet_NaN();
constexpr double INFINITE = std::numeric_limits<double>::infinity();
constexpr double TWO_TO_32 = 4294967296.0;

double NumberOf(const RValue& value) {
    switch (RValue_GetKind(value)) {
    case VALUE_INT32:
        return value.int32;
    case VALUE_INT64:
        return static_cast<double>(value.int64);
    default:
        return value.real;
    }
}

bool IsPrimitive(uint32_t kind) {
    return ValueKind_IsNumber(kind) || kind == VALUE_STRING || kind == VALUE_UNDEFINED ||
           kind == VALUE_NULL || kind == VALUE_BOOL;
}

} // namespace

// --- to a primitive ---

int JS_ObjectToPrimitive(WZObjectBase* object, RValue& out, uint32_t hint) {
    if (!object) return JS_FAILED;
    const bool isDate = object->className && std::strcmp(object->className, "Date") == 0;
    const bool textFirst = hint == VALUE_STRING || (!ValueKind_IsNumber(hint) && isDate);
    for (const char* name : {textFirst ? "toString" : "valueOf", textFirst ? "valueOf" : "toString"}) {
        ScopedValue function;
        JS_GetValue(object, function, name);
        if (!JS_IsCallable(function)) continue;
        ScopedValue result;
        Call_ScriptFunctionValue(object, result, function, 0, nullptr);
        if (!IsPrimitive(RValue_GetKind(result))) continue;
        out = result.Take();
        return JS_DONE;
    }
    return JS_FAILED;
}

int F_JS_ToPrimitive(RValue& out, const RValue& value, uint32_t hint) {
    const uint32_t kind = RValue_GetKind(value);
    if (kind == VALUE_OBJECT) return JS_ObjectToPrimitive(value.object, out, hint);
    if (!IsPrimitive(kind)) {
        Error_Raise("unhandled type for F_JS_ToPrimitive (%d)", kind);
        return JS_FAILED;
    }
    RValue_CopyConstruct(out, value);
    return JS_DONE;
}

// --- to a number ---

namespace {

const char* SkipBlanks(const char* text) {
    for (const char* next = text; JS_IsWhiteSpace(UTF8_Decode(next)); text = next) {
    }
    return text;
}

// Any length of digits: what does not fit in 64 bits is lost at the front.
const char* ParseHexadecimal(const char* digits, RValue& out, bool keepInt64) {
    uint64_t number = 0;
    const char* end = digits;
    for (; JS_IsRadixDigit(*end, 16); ++end)
        number = number << 4 | (*end <= '9' ? *end - '0' : (*end | 0x20) - 'a' + 10);
    const bool isShort = number <= INT32_MAX && !keepInt64;
    out = isShort ? RValue::Real(static_cast<double>(number)) : RValue::Int64(static_cast<int64_t>(number));
    return end == digits ? nullptr : end;
}

// Answers where the number ends.
const char* ParseDecimal(const char* text, RValue& out) {
    const bool isSigned = *text == '+' || *text == '-';
    if (std::strncmp(text + isSigned, "Infinity", 8) == 0) {
        out = RValue::Real(*text == '-' ? -INFINITE : INFINITE);
        return text + isSigned + 8;
    }
    if (!isSigned && !JS_IsRadixDigit(*text, 10) && *text != '.') return text; // nor "inf" and "nan"
    char* end = nullptr;
    out = RValue::Real(std::strtod(text, &end));
    return end;
}

void ParseNumber(const char* text, RValue& out, bool keepInt64) {
    text = SkipBlanks(text);
    out = RValue::Real(0);
    if (!*text) return;
    const bool isHexadecimal = text[0] == '0' && (text[1] | 0x20) == 'x';
    const char* end = isHexadecimal ? ParseHexadecimal(text + 2, out, keepInt64) : ParseDecimal(text, out);
    if (!end || *SkipBlanks(end)) out = RValue::Real(NOT_A_NUMBER);
}

} // namespace

int JS_ToNumber(RValue& out, const RValue& value, bool keepInt64) {
    switch (RValue_GetKind(value)) {
    case VALUE_REAL:
    case VALUE_BOOL:
    case VALUE_INT32:
    case VALUE_INT64:
        out = RValue::Real(NumberOf(value));
        return JS_DONE;
    case VALUE_NULL:
        out = RValue::Real(0);
        return JS_DONE;
    case VALUE_UNDEFINED:
        out = RValue::Real(NOT_A_NUMBER);
        return JS_DONE;
    case VALUE_STRING:
        ParseNumber(RValue_GetText(value), out, keepInt64);
        return JS_DONE;
    case VALUE_OBJECT: {
        if (value.object && value.object->objectKind == OBJECT_INSTANCE) {
            out = RValue::Real(Instance_Id(value.object));
            return JS_DONE;
        }
        ScopedValue primitive;
        const int answer = F_JS_ToPrimitive(primitive, value, VALUE_REAL);
        return answer == JS_DONE ? JS_ToNumber(out, primitive, keepInt64) : answer;
    }
    default:
        return JS_DONE;
    }
}

namespace {

// The whole number, reduced to what 32 bits hold: 0 to 2^32 - 1.
int ToModulo(double& out, const RValue& value) {
    ScopedValue number;
    if (const int answer = JS_ToNumber(number, value)) return answer;
    const double whole = std::trunc(NumberOf(number));
    out = std::isfinite(whole) ? std::fmod(whole, TWO_TO_32) : 0;
    if (out < 0) out += TWO_TO_32;
    return JS_DONE;
}

} // namespace

int JS_ToInt32(RValue& out, const RValue& value) {
    double number;
    if (const int answer = ToModulo(number, value)) return answer;
    out = RValue::Real(number >= TWO_TO_32 / 2 ? number - TWO_TO_32 : number);
    return JS_DONE;
}

int JS_ToUint32(RValue& out, const RValue& value) {
    double number;
    if (const int answer = ToModulo(number, value)) return answer;
    out = RValue::Real(number);
    return JS_DONE;
}

// --- to a text or truth value ---

int JS_ToString(RValue& out, const RValue& value) {
    char digits[256];
    switch (RValue_GetKind(value)) {
    case VALUE_REAL:
    case VALUE_INT32:
    case VALUE_INT64: {
        const double number = NumberOf(value);
        Dtoa_Format(digits, number == 0 ? 0 : number, 0, sizeof(digits)); // a negative zero is "0", too
        out = RValue::String(digits);
        return JS_DONE;
    }
    case VALUE_STRING:
        RValue_CopyConstruct(out, value);
        return JS_DONE;
    case VALUE_UNDEFINED:
        out = RValue::String("undefined");
        return JS_DONE;
    case VALUE_NULL:
        out = RValue::String("null");
        return JS_DONE;
    case VALUE_BOOL:
        out = RValue::String(value.real != 0 ? "true" : "false");
        return JS_DONE;
    case VALUE_OBJECT: {
        ScopedValue primitive;
        const int answer = F_JS_ToPrimitive(primitive, value, VALUE_STRING);
        return answer == JS_DONE ? JS_ToString(out, primitive) : answer;
    }
    default:
        out = RValue::String("[[unknown]]");
        return JS_DONE;
    }
}

bool JS_ToBoolean(const RValue& value) {
    const uint32_t kind = RValue_GetKind(value);
    switch (kind) {
    case VALUE_REAL:
    case VALUE_INT32:
    case VALUE_INT64: {
        const double number = NumberOf(value);
        return number != 0 && !std::isnan(number);
    }
    case VALUE_OBJECT:
        return true;
    case VALUE_STRING:
        return *RValue_GetText(value) != 0;
    case VALUE_BOOL:
        return value.real != 0;
    case VALUE_UNDEFINED:
    case VALUE_NULL:
        return false;
    default:
        Error_Raise("unhandled type (%d) for JS_ToBoolean", kind);
        return false;
    }
}

// --- equality ---

namespace {

bool AreEqual(const RValue& left, const RValue& right, uint32_t kind) {
    switch (kind) {
    case VALUE_REAL:
    case VALUE_INT32:
    case VALUE_INT64:
    case VALUE_BOOL:
        return NumberOf(left) == NumberOf(right);
    case VALUE_STRING:
        return std::strcmp(RValue_GetText(left), RValue_GetText(right)) == 0;
    case VALUE_UNDEFINED:
    case VALUE_NULL:
        return true;
    case VALUE_OBJECT:
        return left.object == right.object;
    default:
        return false;
    }
}

// Both sides, with one of them converted.
struct Side {
    const char* name;
    const RValue& value;
};

int ConvertToNumber(RValue& out, const Side& side) {
    const int answer = JS_ToNumber(out, side.value);
    if (answer == JS_FAILED) Error_Raise("Failed to convert %s-hand-side of == to a number.", side.name);
    return answer;
}

int ConvertToPrimitive(RValue& out, const Side& side) {
    const int answer = F_JS_ToPrimitive(out, side.value, VALUE_REAL);
    if (answer == JS_FAILED) Error_Raise("Failed to convert %s-hand-side of == to a primitive.", side.name);
    return answer;
}

} // namespace

int JS_AbstractEquals(RValue& out, const RValue& left, const RValue& right) {
    const uint32_t leftKind = RValue_GetKind(left);
    const uint32_t rightKind = RValue_GetKind(right);
    const bool leftIsNumber = ValueKind_IsNumber(leftKind);
    const bool rightIsNumber = ValueKind_IsNumber(rightKind);
    const auto isNothing = [](uint32_t kind) { return kind == VALUE_UNDEFINED || kind == VALUE_NULL; };
    if (leftKind == rightKind || (leftIsNumber && rightIsNumber) ||
        (isNothing(leftKind) && isNothing(rightKind))) {
        out = RValue::Real(AreEqual(left, right, leftKind));
        return JS_DONE;
    }

    ScopedValue converted;
    const Side leftSide{"left", left};
    const Side rightSide{"right", right};
    int answer = JS_FAILED;
    bool convertedRight = true;
    if ((leftIsNumber && rightKind == VALUE_STRING) || rightKind == VALUE_BOOL) {
        answer = ConvertToNumber(converted, rightSide);
    } else if ((leftKind == VALUE_STRING && rightIsNumber) || leftKind == VALUE_BOOL) {
        answer = ConvertToNumber(converted, leftSide);
        convertedRight = false;
    } else if ((leftIsNumber || leftKind == VALUE_STRING) && rightKind == VALUE_OBJECT) {
        answer = ConvertToPrimitive(converted, rightSide);
    } else if (leftKind == VALUE_OBJECT && (rightIsNumber || rightKind == VALUE_STRING)) {
        answer = ConvertToPrimitive(converted, leftSide);
        convertedRight = false;
    } else {
        out = RValue::Real(0);
        return JS_DONE;
    }
    if (answer != JS_DONE) return answer;
    return convertedRight ? JS_AbstractEquals(out, left, converted)
                          : JS_AbstractEquals(out, converted, right);
}

bool JS_StrictEquals(const RValue& left, const RValue& right) {
    const uint32_t kind = RValue_GetKind(left);
    const uint32_t rightKind = RValue_GetKind(right);
    const auto hasNumber = [](uint32_t kind) { return ValueKind_IsNumber(kind) || kind == VALUE_BOOL; };
    return (kind == rightKind || (hasNumber(kind) && hasNumber(rightKind))) && AreEqual(left, right, kind);
}

bool JS_SameValue(const RValue& left, const RValue& right) {
    const uint32_t kind = RValue_GetKind(left);
    return kind == RValue_GetKind(right) && AreEqual(left, right, kind);
}

// --- order ---

int JS_AbstractRelational(RValue& out, const RValue& left, const RValue& right, bool leftFirst) {
    ScopedValue leftPrimitive;
    ScopedValue rightPrimitive;
    for (const bool isLeft : {leftFirst, !leftFirst}) {
        const int answer =
            F_JS_ToPrimitive(isLeft ? leftPrimitive : rightPrimitive, isLeft ? left : right, VALUE_REAL);
        if (answer == JS_FAILED)
            Error_Raise("Comparison failed to convert left argument to primitive value.");
        if (answer != JS_DONE) return answer;
    }
    if (RValue_GetKind(leftPrimitive) == VALUE_STRING && RValue_GetKind(rightPrimitive) == VALUE_STRING) {
        // The bytes of UTF-8 texts stand in the order of their code points.
        const int order = std::strcmp(RValue_GetText(leftPrimitive), RValue_GetText(rightPrimitive));
        out = RValue::Real(order < 0);
        return JS_DONE;
    }
    ScopedValue leftNumber;
    ScopedValue rightNumber;
    JS_ToNumber(leftNumber, leftPrimitive);
    JS_ToNumber(rightNumber, rightPrimitive);
    const double leftReal = NumberOf(leftNumber);
    const double rightReal = NumberOf(rightNumber);
    const bool comparable = !std::isnan(leftReal) && !std::isnan(rightReal);
    out = comparable ? RValue::Real(leftReal < rightReal) : RValue::Undefined();
    return JS_DONE;
}
