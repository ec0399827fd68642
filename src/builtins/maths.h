// What compiled game code and the folders above share with the maths functions of game code. Angles count
// degrees counter-clockwise from the right, while y grows downwards.
#pragma once

#include <functional>

#include "value/arguments.h"

// The place of the argument that is the largest (smallest) as a number: the first one among equals.
template<class IsBetter> int Math_FindBest(const RValue* args, int count) {
    int best = 0;
    double bestNumber = Arg_GetReal(args, 0);
    for (int index = 1; index < count; ++index) {
        const double number = Arg_GetReal(args, index);
        if (!IsBetter()(number, bestNumber)) continue;
        best = index;
        bestNumber = number;
    }
    return best;
}
constexpr auto Math_FindMax = Math_FindBest<std::greater<>>;
constexpr auto Math_FindMin = Math_FindBest<std::less<>>;

// Make the result a copy of that argument, or 0 when there is none. These are for compiled code.
void Math_Max(RValue& result, int count, RValue** args);
void Math_Min(RValue& result, int count, RValue** args);

double Math_DegToRad(double degrees);
float Math_PointDirection(float x1, float y1, float x2, float y2); // 0 to 360; 0 for equal points

// -1, 0 or 1. NaN is greater than every number.
int Math_CompareReals(double left, double right);
