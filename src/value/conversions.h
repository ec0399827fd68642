// The engine's own rules for turning a value into a plain number, truth value or pointer. Built-ins, data
// structures and compiled game code use them; a value of the wrong kind is a runtime error. The interpreter's
// instructions and the script-object semantics have rules of their own (properties.h).
#pragma once

#include <cmath>
#include <cstdint>
#ifdef __x86_64__
#include <emmintrin.h>
#endif

#include "value/rvalue.h"

double RValue_ToReal(const RValue& value);
bool RValue_ToBool(const RValue& value);
int32_t RValue_ToInt32(const RValue& value); // 3e9 gives the most negative number
int64_t RValue_ToInt64(const RValue& value);
intptr_t RValue_ToPtr(const RValue& value); // texts are read as hexadecimal
uint32_t RValue_Hash(const RValue& value);

// The quick way for values that are mostly reals.
inline double RValue_GetReal(const RValue& value) {
    return value.kind == VALUE_REAL ? value.real : RValue_ToReal(value);
}

// Truncation towards zero as games know it: whatever does not fit, NaN included, gives the most negative
// number. A bare cast would be undefined there.
#ifdef __x86_64__ // whose instructions do just that
inline int64_t Real_ToInt64(double number) { return _mm_cvttsd_si64(_mm_set_sd(number)); }
inline int32_t Real_ToInt32(double number) { return _mm_cvttsd_si32(_mm_set_sd(number)); }
#else
inline int64_t Real_ToInt64(double number) {
    return number >= -0x1p63 && number < 0x1p63 ? static_cast<int64_t>(number) : INT64_MIN;
}
inline int32_t Real_ToInt32(double number) {
    return number > -0x1p31 - 1 && number < 0x1p31 ? static_cast<int32_t>(number) : INT32_MIN;
}
#endif
// To the nearest whole number; a half goes to the even one.
inline int32_t Real_RoundToInt32(double number) { return Real_ToInt32(std::nearbyint(number)); }
