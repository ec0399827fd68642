#include "physics/checked_values.h"

#include <algorithm>
#include <cfloat>
#include <cmath>

#include "script/errors.h"

namespace {

bool RefusalsAreErrors = false;

bool AllWithin(std::initializer_list<float> values, float least, float most) {
    return std::ranges::all_of(values, [=](float value) { return value >= least && value <= most; });
}

} // namespace

bool Physics_Require(bool condition, const char* expression) {
    if (!condition && RefusalsAreErrors) Error_Raise("%s ", expression);
    return condition;
}

bool Physics_AcceptLengths(std::initializer_list<float> metres) {
    return Physics_Require(AllWithin(metres, -PHYSICS_MOST_METRES, PHYSICS_MOST_METRES), "IsValid(length)");
}

bool Physics_AcceptAmounts(std::initializer_list<float> amounts) {
    return Physics_Require(AllWithin(amounts, -PHYSICS_MOST_AMOUNT, PHYSICS_MOST_AMOUNT), "IsValid(value)");
}

bool Physics_AcceptNotNegative(std::initializer_list<float> amounts) {
    return Physics_Require(AllWithin(amounts, 0, PHYSICS_MOST_AMOUNT), "IsValid(value) && value >= 0");
}

bool Physics_IsSame(float one, float other) {
    return std::abs(one - other) <= 4 * FLT_EPSILON * std::max({1.0f, std::abs(one), std::abs(other)});
}

void PhysicsAssert_Install() { RefusalsAreErrors = true; }
void PhysicsAssert_Remove() { RefusalsAreErrors = false; }
