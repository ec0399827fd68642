#include "value/comparison.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <set>
#include <utility>
#include <vector>

#include "core/start_value.h"
#include "value/conversions.h"
#include "value/ref_array.h"
#include "value/text/text_parsing.h"
#include "value/upcalls.h"

double Math_Epsilon = 0.00001;
const StartValue EpsilonAtStart(Math_Epsilon);

namespace {

constexpr uint32_t Bit(ValueKind kind) { return 1u << (kind & 31); }

// What an array, undefined or unset value can meet without being a number that it is compared with.
constexpr uint32_t NUMBERS = Bit(VALUE_REAL) | Bit(VALUE_INT32) | Bit(VALUE_INT64) | Bit(VALUE_BOOL);
constexpr uint32_t NUMBERS_AND_OBJECTS = NUMBERS | Bit(VALUE_OBJECT);

template<typename Number> int Order(Number left, Number right) { return (left > right) - (left < right); }

template<typename Number> int OrderWithin(Number left, Number right, double epsilon) {
    if (left == right) return 0; // infinities, whose difference is no number
    Number difference = left - right;
    if (std::abs(difference) <= epsilon) return 0;
    return difference < 0 ? -1 : 1; // NaN is greater than everything, itself included
}

int64_t ToInteger(const RValue& value) {
    switch (RValue_GetKind(value)) {
    case VALUE_INT32:
        return value.int32;
    case VALUE_INT64:
        return value.int64;
    default:
        return Real_ToInt64(value.real);
    }
}

int CompareNumbers(const RValue& left, const RValue& right, double epsilon) {
    uint32_t leftKind = RValue_GetKind(left);
    uint32_t rightKind = RValue_GetKind(right);
    uint32_t kinds = 1u << leftKind | 1u << rightKind;
    if (!(kinds & (Bit(VALUE_INT32) | Bit(VALUE_INT64)))) return OrderWithin(left.real, right.real, epsilon);
    if (!(kinds & Bit(VALUE_REAL))) return Order(ToInteger(left), ToInteger(right));

    auto asReal = [](const RValue& value) {
        return RValue_GetKind(value) == VALUE_REAL ? value.real : static_cast<double>(ToInteger(value));
    };
    const double leftReal = asReal(left), rightReal = asReal(right);
    // Games rely on it: against an int32, a fraction only counts with single precision.
    if (kinds & Bit(VALUE_INT32) && std::abs(leftReal - rightReal) < 1)
        return OrderWithin(static_cast<float>(leftReal), static_cast<float>(rightReal), epsilon);
    return OrderWithin(leftReal, rightReal, epsilon);
}

// `flipped`: the text stands on the left. There is no tolerance here.
int CompareWithText(const RValue& number, const RValue& string, bool raise, bool flipped) {
    const char* text = RValue_GetText(string);
    uint32_t kind = RValue_GetKind(number);
    bool failed = false;
    if (kind == VALUE_REAL) {
        double parsed = Str_ToReal(text, raise, failed);
        if (failed) return 1;
        return flipped ? OrderWithin(parsed, number.real, 0) : OrderWithin(number.real, parsed, 0);
    }
    int64_t parsed = kind == VALUE_BOOL ? Str_ToBool(text, raise, failed) : Str_ToInt64(text, raise, failed);
    if (failed) return 1;
    if (kind == VALUE_INT32) parsed = static_cast<int32_t>(parsed);
    return flipped ? Order(parsed, ToInteger(number)) : Order(ToInteger(number), parsed);
}

int CompareStrings(const RValue& left, const RValue& right) {
    if (left.string == right.string) return 0;
    const char* leftText = left.string ? left.string->Text() : nullptr;
    const char* rightText = right.string ? right.string->Text() : nullptr;
    if (leftText && rightText) return Order(strcmp(leftText, rightText), 0);
    // No text equals the empty text, and is greater than any other on whichever side it stands.
    return *RValue_GetText(left) || *RValue_GetText(right) ? 1 : 0;
}

int ComparePointers(const void* left, const void* right) {
    if (left == right) return 0;
    return std::less<>()(left, right) ? 1 : -1;
}

} // namespace

int RValue_Compare(const RValue& left, const RValue& right, double epsilon, bool raise) {
    uint32_t leftKind = RValue_GetKind(left);
    uint32_t rightKind = RValue_GetKind(right);
    if (leftKind == VALUE_REAL && rightKind == VALUE_REAL) return OrderWithin(left.real, right.real, epsilon);

    uint32_t leftBit = 1u << (leftKind & 31);
    uint32_t rightBit = 1u << (rightKind & 31);
    auto eitherIs = [&](ValueKind kind, uint32_t others) {
        return (leftKind == kind && rightBit & others) || (rightKind == kind && leftBit & others);
    };

    if (leftBit & NUMBERS && rightBit & NUMBERS) return CompareNumbers(left, right, epsilon);
    if (leftKind == VALUE_STRING && rightKind == VALUE_STRING) return CompareStrings(left, right);
    if (leftKind == VALUE_STRING && rightBit & NUMBERS) return CompareWithText(right, left, raise, true);
    if (rightKind == VALUE_STRING && leftBit & NUMBERS) return CompareWithText(left, right, raise, false);
    if (leftKind == rightKind && leftBit & (Bit(VALUE_PTR) | Bit(VALUE_OBJECT))) {
        return ComparePointers(left.pointer, right.pointer);
    }
    if (eitherIs(VALUE_UNSET, NUMBERS_AND_OBJECTS | Bit(VALUE_UNSET) | Bit(VALUE_ARRAY))) {
        Error_Raise("Cannot compare unset variables");
        return 0;
    }
    if (leftKind == VALUE_ARRAY && rightKind == VALUE_ARRAY) {
        return left.array && left.array == right.array ? 0 : 1;
    }
    if (eitherIs(VALUE_ARRAY, Bit(VALUE_UNDEFINED))) {
        return (leftKind == VALUE_ARRAY ? left.array : right.array) ? 1 : 0;
    }
    if (eitherIs(VALUE_ARRAY, NUMBERS_AND_OBJECTS)) {
        if (raise) Error_Raise("Illegal array use");
        return 1;
    }
    if (eitherIs(VALUE_UNDEFINED, NUMBERS_AND_OBJECTS)) return NOT_COMPARABLE;
    if (leftKind == VALUE_UNDEFINED && rightKind == VALUE_UNDEFINED) return 0;
    return leftKind == VALUE_REAL ? -1 : 1;
}

namespace {

using ArrayPair = std::pair<const RefDynamicArrayOfRValue*, const RefDynamicArrayOfRValue*>;

// Two arrays of one length, and how far they are known to be equal.
struct OpenPair {
    const RefDynamicArrayOfRValue* left;
    const RefDynamicArrayOfRValue* right;
    int next = 0;
};

int CompareLengths(const RefDynamicArrayOfRValue* left, const RefDynamicArrayOfRValue* right) {
    if (!left || !right) return left == right ? 0 : 1;
    return right->length - left->length;
}

} // namespace

// Without recursion, since arrays nest as deep as memory lets them. They can also hold themselves: a pair
// that was met before holds no difference that will not be found there.
int Array_CompareValues(const RValue& left, const RValue& right) {
    int difference = CompareLengths(left.array, right.array);
    if (difference != 0 || !left.array) return difference;
    std::vector<OpenPair> open = {{left.array, right.array}};
    std::set<ArrayPair> met;
    while (!open.empty() && difference == 0) {
        OpenPair& pair = open.back();
        if (pair.next == pair.left->length) {
            open.pop_back();
            continue;
        }
        const RValue& a = pair.left->items[pair.next];
        const RValue& b = pair.right->items[pair.next++];
        if (a.kind != VALUE_ARRAY || b.kind != VALUE_ARRAY) {
            difference = RValue_Compare(b, a, Math_Epsilon, false);
            continue;
        }
        difference = CompareLengths(b.array, a.array);
        if (a.array && met.insert(std::minmax(a.array, b.array)).second) open.push_back({b.array, a.array});
    }
    return difference;
}
