// Numbers as the interpreter's quick steps take and make them. The rules themselves are those of the
// operators; these are the cases in which they come to plain arithmetic.
#pragma once

#include <bit>

#include "script/quick_forms.h"
#include "value/conversions.h"
#include "vm/operators/numbers.h"
#include "vm/steps/quick_values.h"
#include "vm/steps/steps.h"

inline void VM_PutReal(RValue& place, double number) { place = RValue::Real(number); }
inline double VM_FromBits(uint64_t bits) { return static_cast<double>(static_cast<int64_t>(bits)); }

// Most remainders are those of a number that is not negative by a whole one, and both are far from the size
// at which reals lose their fractions.
inline double VM_NearestWhole(double number) { return number + 0x1.8p52 - 0x1.8p52; }
inline bool VM_IsPlainRemainder(double left, double right) {
    constexpr double LIMIT = 0x1p48;
    const auto bits = [](double number) { return std::bit_cast<uint64_t>(number); }; // which keep the order
    return bits(left) < bits(LIMIT) && bits(right) - bits(1) < bits(LIMIT) - bits(1) &&
           bits(VM_NearestWhole(right)) == bits(right);
}
// The quotient is right for a whole left number, and may be one too large for others; all else is exact. No
// division has to wait for the left number, which has mostly just been computed.
inline double VM_PlainRemainder(double left, double right) {
    const double quotient = VM_NearestWhole((left + (1 - right) / 2) * (1 / right));
    const double rest = left - quotient * right;
    if (rest < 0) [[unlikely]]
        return rest + right;
    return rest;
}

inline bool VM_IsRealOrBool(const RValue& value) {
    return value.kind == VALUE_REAL || value.kind == VALUE_BOOL;
}

// As Quick_GetNumber, where texts and structs are as likely as integers: it takes time to turn them down.
inline bool VM_GetNumber(const RValue& value, double& number) {
    constexpr uint32_t OTHER_NUMBERS = 1u << VALUE_BOOL | 1u << VALUE_INT32 | 1u << VALUE_INT64;
    number = value.real;
    return value.kind == VALUE_REAL || (VM_IsOneOf(value, OTHER_NUMBERS) && Quick_GetNumber(value, number));
}

// Beside a real, most operators take an integer for one too.
inline bool VM_AreMixedNumbers(const RValue& b, const RValue& c, double& left, double& right) {
    return (VM_IsRealOrBool(b) || VM_IsRealOrBool(c)) && Quick_GetNumber(b, left) &&
           Quick_GetNumber(c, right);
}

// The operands of an operator step as numbers of any kind. One in the step counts as the right one: it stands
// on the left only where that makes no difference.
inline bool VM_AreNumbers(const VMStep* step, const RValue& b, const RValue& c, VMOperand& left,
                          VMOperand& right) {
    const VMInstruction instruction{step->word};
    return step->flags & VMSTEP_NUMBER_ON_LEFT ? VM_AreNumberOperands(instruction, c, b, right, left)
                                               : VM_AreNumberOperands(instruction, b, c, left, right);
}

// Enumerations and flags are 64-bit integers.
inline VMOperand VM_Wide(int64_t number) { return {.type = VMOperand::INT64, .whole = number}; }
inline RValue VM_NumberOf(const VMStep* step) {
    return step->flags & VMSTEP_WIDE_NUMBER ? RValue::Int64(Real_ToInt64(step->number))
                                            : RValue::Real(step->number);
}

inline bool VM_FindDifference(const RValue& left, const RValue& right, double& difference) {
    double l = left.real, r = right.real;
    if ((left.kind | right.kind) != VALUE_REAL) [[unlikely]]
        if (!Quick_GetNumber(left, l) || !Quick_GetNumber(right, r)) return false;
    difference = l - r;
    return true;
}
