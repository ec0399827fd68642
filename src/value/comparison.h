// How two values compare, and the one tolerance of numeric comparison in the whole engine.
#pragma once

#include "value/rvalue.h"

// Game code changes it with math_set_epsilon.
extern double Math_Epsilon;

// What RValue_Compare answers for values that are neither less nor greater. Test for it before taking a
// negative result for "less".
constexpr int NOT_COMPARABLE = -2;

// Negative, 0 or positive. With `raise`, texts that should be numbers and misused arrays are runtime errors.
int RValue_Compare(const RValue& left, const RValue& right, double epsilon, bool raise);

// 0 when both arrays hold equal elements, arrays within them included.
int Array_CompareValues(const RValue& left, const RValue& right);
