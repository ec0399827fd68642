// The arithmetic that compiled game code performs directly on its variables. The left operand decides: it
// keeps its flags, and its kind where that can hold the result.
#include <cstring>

#include "value/comparison.h"
#include "value/conversions.h"
#include "value/text/text_form.h"
#include "value/upcalls.h"

namespace {

void BecomeReal(RValue& value, double number) {
    value.real = number;
    value.kind = VALUE_REAL;
}

void BecomeString(RValue& value, RefString* string) {
    RValue_Free(value);
    value.string = string;
    value.kind = VALUE_STRING;
}

// Integers of game code wrap around, which signed ones must not in C++.
int32_t Wrap32(uint64_t number) { return static_cast<int32_t>(static_cast<uint32_t>(number)); }
int64_t Wrap64(uint64_t number) { return static_cast<int64_t>(number); }

// += and -=, which differ in the sign of what is added.
bool AddNumber(RValue& left, const RValue& right, int sign) {
    bool rightIsReal = RValue_GetKind(right) == VALUE_REAL;
    switch (RValue_GetKind(left)) {
    case VALUE_REAL:
    case VALUE_BOOL:
        left.real += sign * RValue_GetReal(right);
        return true;
    case VALUE_INT32:
        if (rightIsReal) {
            BecomeReal(left, left.int32 + sign * right.real);
        } else {
            left.int32 = Wrap32(static_cast<uint64_t>(left.int32) +
                                static_cast<uint64_t>(sign) * static_cast<uint64_t>(RValue_ToInt32(right)));
        }
        return true;
    case VALUE_INT64:
        if (rightIsReal) {
            BecomeReal(left, static_cast<double>(left.int64) + sign * right.real);
        } else {
            left.int64 = Wrap64(static_cast<uint64_t>(left.int64) +
                                static_cast<uint64_t>(sign) * static_cast<uint64_t>(RValue_ToInt64(right)));
        }
        return true;
    default:
        return false;
    }
}

} // namespace

RValue& RValue::operator+=(const RValue& right) {
    if (AddNumber(*this, right, 1)) return *this;
    if (RValue_GetKind(*this) != VALUE_STRING) {
        RValue_TypeError("+=", *this, right);
    } else if (RValue_GetKind(right) != VALUE_STRING) {
        Error_Raise("unable to add a number to string");
    } else {
        BecomeString(*this, RefString_Concat(string, right.string));
    }
    return *this;
}

RValue& RValue::operator+=(double number) { return *this += RValue::Real(number); }

RValue& RValue::operator-=(const RValue& right) {
    if (AddNumber(*this, right, -1)) return *this;
    if (RValue_GetKind(*this) != VALUE_STRING) {
        RValue_TypeError("-=", *this, right);
        return *this;
    }
    double difference = RValue_ToReal(*this) - RValue_GetReal(right);
    RValue_Free(*this);
    BecomeReal(*this, difference);
    return *this;
}

RValue& RValue::operator*=(const RValue& right) {
    uint32_t rightKind = RValue_GetKind(right);
    if (RValue_IsNumeric(*this) && rightKind == VALUE_STRING) {
        RValue_RepeatString(*this, right);
        return *this;
    }
    bool rightIsInteger = rightKind == VALUE_INT32 || rightKind == VALUE_INT64;
    switch (RValue_GetKind(*this)) {
    case VALUE_REAL:
    case VALUE_BOOL:
        real *= RValue_GetReal(right);
        break;
    case VALUE_INT32:
        if (rightKind == VALUE_INT64) {
            int64 = Wrap64(static_cast<uint64_t>(int32) * static_cast<uint64_t>(right.int64));
            kind = VALUE_INT64;
        } else if (rightIsInteger) {
            int32 = Wrap32(static_cast<uint64_t>(int32) * static_cast<uint64_t>(right.int32));
        } else {
            BecomeReal(*this, int32 * RValue_GetReal(right));
        }
        break;
    case VALUE_INT64:
        if (rightIsInteger) {
            int64 = Wrap64(static_cast<uint64_t>(int64) * static_cast<uint64_t>(RValue_ToInt64(right)));
        } else {
            BecomeReal(*this, static_cast<double>(int64) * RValue_GetReal(right));
        }
        break;
    default:
        RValue_TypeError("*=", *this, right);
        break;
    }
    return *this;
}

RValue& RValue::operator++() {
    switch (RValue_GetKind(*this)) {
    case VALUE_REAL:
    case VALUE_BOOL:
        real += 1;
        break;
    case VALUE_INT32:
        int32 = Wrap32(static_cast<uint64_t>(int32) + 1);
        break;
    case VALUE_INT64:
        int64 = Wrap64(static_cast<uint64_t>(int64) + 1);
        break;
    case VALUE_STRING: {
        double number = RValue_ToReal(*this);
        RValue_Free(*this);
        BecomeReal(*this, number + 1);
        break;
    }
    default:
        RValue_TypeError("++", *this, RValue::Real(1));
        break;
    }
    return *this;
}

RValue RValue::operator-() const {
    RValue negated = *this;
    switch (RValue_GetKind(*this)) {
    case VALUE_REAL:
    case VALUE_BOOL:
        negated.real = -real;
        break;
    case VALUE_INT32:
        negated.int32 = Wrap32(0 - static_cast<uint64_t>(int32));
        break;
    case VALUE_INT64:
        negated.int64 = Wrap64(0 - static_cast<uint64_t>(int64));
        break;
    case VALUE_STRING:
        BecomeReal(negated, -RValue_ToReal(*this));
        break;
    default:
        RValue_TypeError("-", RValue::Real(0), *this);
        return RValue::Real(0);
    }
    return negated;
}

bool RValue::operator<(int32_t number) const {
    int order = RValue_Compare(*this, RValue::Real(number), Math_Epsilon, true);
    return order < 0 && order != NOT_COMPARABLE;
}

void RValue_RepeatString(RValue& count, const RValue& string) {
    int64_t times = std::max(RValue_ToInt32(count), 0);
    RefString* piece = RValue_GetKind(string) == VALUE_STRING ? string.string : nullptr;
    const char* text = piece ? piece->Text() : nullptr;
    int64_t length = text ? piece->Length() * times : 0;
    if (!RefString_CanHold(length)) return;

    char* end;
    RefString* repeated = RefString_CreateEmpty(static_cast<int>(length), end);
    for (; length > 0; length -= piece->Length()) {
        memcpy(end, text, piece->Length());
        end += piece->Length();
    }
    BecomeString(count, repeated);
}

void RValue_TypeError(const char* operatorText, const RValue& left, const RValue& right) {
    std::string leftText;
    std::string rightText;
    TextBuffer_AppendValue(leftText, left);
    TextBuffer_AppendValue(rightText, right);
    Error_Raise("invalid type for %s lhs=%s (type=%d), rhs=%s (type=%d)", operatorText, leftText.c_str(),
                static_cast<int>(RValue_GetKind(left)), rightText.c_str(),
                static_cast<int>(RValue_GetKind(right)));
}
