// The set instruction. Its kinds 1 to 6 compare by type, where numbers differ only when they differ by more
// than the game's tolerance; the others follow the rules of script objects.
#include <cmath>
#include <cstring>

#include "script/errors.h"
#include "value/comparison.h"
#include "value/conversions.h"
#include "value/objects/properties.h"
#include "value/scoped_value.h"
#include "value/text/text_parsing.h"
#include "vm/instructions.h"
#include "vm/operators/numbers.h"

namespace {

enum Comparison {
    LESS = 1,
    LESS_OR_EQUAL = 2,
    EQUAL = 3,
    NOT_EQUAL = 4,
    GREATER_OR_EQUAL = 5,
    GREATER = 6,
    SCRIPT_LESS = 7,
    SCRIPT_GREATER = 8,
    SCRIPT_LESS_OR_EQUAL = 9,
    SCRIPT_GREATER_OR_EQUAL = 10,
    SCRIPT_IN = 11,
    SCRIPT_EQUAL = 12,
    SCRIPT_NOT_EQUAL = 13,
    SCRIPT_SAME = 14,
    SCRIPT_NOT_SAME = 15,
};

bool IsOrdering(int comparison) { return comparison != EQUAL && comparison != NOT_EQUAL; }

// A NaN difference makes every comparison false, "not equal" included.
bool Decide(int comparison, double difference, double tolerance) {
    switch (comparison) {
    case LESS:
        return difference < -tolerance;
    case LESS_OR_EQUAL:
        return difference <= tolerance;
    case EQUAL:
        return -tolerance <= difference && difference <= tolerance;
    case NOT_EQUAL:
        return difference < -tolerance || difference > tolerance;
    case GREATER_OR_EQUAL:
        return difference >= -tolerance;
    case GREATER:
        return difference > tolerance;
    default:
        return false;
    }
}

// --- by type ----------------------------------------------------------------------------------------------

struct Side {
    enum Class { REAL, FLOAT, INT32, INT64, BOOL, STRING, ADDRESS, UNDEFINED } what;
    double real = 0;
    int64_t whole = 0;
    const RValue* item = nullptr;

    bool IsReal() const { return what == REAL; }
    bool IsInteger() const { return what == INT32 || what == INT64; }
};

Side SideOfVariable(const RValue& item, bool isRight) {
    switch (RValue_GetKind(item)) {
    case VALUE_REAL:
    case VALUE_BOOL:
        return {.what = Side::REAL, .real = item.real, .item = &item};
    case VALUE_STRING:
        return {.what = Side::STRING, .item = &item};
    case VALUE_INT32:
        return {.what = Side::INT32, .whole = item.int32, .item = &item};
    case VALUE_INT64:
        return {.what = Side::INT64, .whole = item.int64, .item = &item};
    case VALUE_PTR:
    case VALUE_OBJECT:
    case VALUE_ARRAY:
        return {.what = Side::ADDRESS, .item = &item};
    case VALUE_UNDEFINED:
        return {.what = Side::UNDEFINED, .item = &item};
    default:
        VM_Error(isRight ? "DoSet :1: Malformed variable" : "DoSet :2: Malformed variable");
    }
}

Side SideOf(int type, const RValue& item, bool isRight) {
    switch (type) {
    case VMTYPE_DOUBLE:
        return {.what = Side::REAL, .real = VM_ItemReal(item), .item = &item};
    case VMTYPE_FLOAT:
        return {.what = Side::FLOAT, .real = VM_ItemReal(item), .item = &item};
    case VMTYPE_INT32:
        return {.what = Side::INT32, .whole = VM_ItemInt32(item), .item = &item};
    case VMTYPE_INT64:
        return {.what = Side::INT64, .whole = VM_ItemInt64(item), .item = &item};
    case VMTYPE_BOOL:
        return {.what = Side::BOOL, .whole = VM_ItemInt32(item), .item = &item};
    case VMTYPE_STRING:
        return {.what = Side::STRING, .item = &item};
    case VMTYPE_VARIABLE:
        return SideOfVariable(item, isRight);
    default:
        return {.what = Side::UNDEFINED, .item = &item};
    }
}

double RealDifference(double left, double right) {
    const double difference = left - right;
    return std::isnan(difference) && std::isinf(left) && std::isinf(right) ? 0 : difference;
}

// What cannot be read as a number is unequal to it; only an ordering complains.
struct Difference {
    bool comparable = true;
    double value = 0;
};

Difference WholeDifference(int64_t left, int64_t right) {
    if (int64_t difference; !__builtin_sub_overflow(left, right, &difference))
        return {true, static_cast<double>(difference)};
    // 128 bits hold the difference of any two numbers.
    return {true, static_cast<double>(static_cast<__int128>(left) - right)};
}

// The text stands on the right; the caller turns the difference round when it did not.
Difference FromText(const Side& number, const Side& text, bool raise) {
    const char* characters = RValue_GetText(*text.item);
    bool failed = false;
    Difference difference;
    if (number.IsInteger()) {
        difference = WholeDifference(number.whole, Str_ToInt64(characters, raise, failed));
    } else if (number.what == Side::BOOL) {
        difference.value = static_cast<double>(number.whole - Str_ToBool(characters, raise, failed));
    } else {
        difference.value = RealDifference(number.real, Str_ToReal(characters, raise, failed));
    }
    difference.comparable = !failed || raise;
    return difference;
}

Difference DifferenceOf(const Side& left, const Side& right, bool raise) {
    const bool leftIsNumber = left.what <= Side::BOOL, rightIsNumber = right.what <= Side::BOOL;
    if (leftIsNumber && right.what == Side::STRING) return FromText(left, right, raise);
    if (rightIsNumber && left.what == Side::STRING) {
        Difference difference = FromText(right, left, raise);
        difference.value = -difference.value;
        return difference;
    }
    if (left.IsReal() && right.IsReal()) {
        // Two NaNs are unequal, and the first counts as greater.
        if (std::isnan(left.real) && std::isnan(right.real)) return {true, 2 * Math_Epsilon};
        return {true, RealDifference(left.real, right.real)};
    }
    if (left.IsReal() && right.IsInteger()) return {true, left.real - static_cast<double>(right.whole)};
    if (left.IsInteger() && right.IsReal()) return {true, static_cast<double>(left.whole) - right.real};
    if (left.IsReal() && right.what == Side::BOOL)
        return {true, static_cast<double>(Real_ToInt32(left.real - static_cast<double>(right.whole)))};
    if (left.what == Side::BOOL && right.IsReal())
        return {true, static_cast<double>(Real_ToInt32(static_cast<double>(left.whole) - right.real))};

    const bool leftIsWhole = left.IsInteger() || left.what == Side::BOOL;
    const bool rightIsWhole = right.IsInteger() || right.what == Side::BOOL;
    const bool longAndBool = (left.what == Side::INT64 && right.what == Side::BOOL) ||
                             (left.what == Side::BOOL && right.what == Side::INT64);
    if (leftIsWhole && rightIsWhole && !longAndBool) return WholeDifference(left.whole, right.whole);
    if (left.what == Side::ADDRESS && right.what == Side::ADDRESS) {
        const auto a = reinterpret_cast<uintptr_t>(left.item->pointer);
        const auto b = reinterpret_cast<uintptr_t>(right.item->pointer);
        return {true, a == b ? 0.0 : a < b ? -1.0 : 1.0};
    }
    if (left.what == Side::UNDEFINED && right.what == Side::UNDEFINED)
        return WholeDifference(left.item->int32, right.item->int32);
    return {false, 0};
}

bool IsArray(const Side& side) {
    return side.what == Side::ADDRESS && RValue_GetKind(*side.item) == VALUE_ARRAY;
}

void CheckArrays(const Side& left, const Side& right) {
    const bool leftMisused = IsArray(left) && !IsArray(right) && right.what != Side::UNDEFINED;
    const bool rightMisused = IsArray(right) && !IsArray(left) && left.what != Side::UNDEFINED;
    if (leftMisused || rightMisused) VM_Error("illegal array use");
}

bool CompareTexts(int comparison, const RValue& left, const RValue& right) {
    const char *one = RValue_GetText(left), *other = RValue_GetText(right);
    const int firstOrder = static_cast<uint8_t>(*one) - static_cast<uint8_t>(*other); // mostly decides
    return Decide(comparison, firstOrder != 0 || one == other ? firstOrder : strcmp(one, other), 0);
}

bool CompareByType(int comparison, const Side& left, const Side& right) {
    if (IsOrdering(comparison)) CheckArrays(left, right);
    if (left.what == Side::STRING && right.what == Side::STRING)
        return CompareTexts(comparison, *left.item, *right.item);
    const Difference difference = DifferenceOf(left, right, IsOrdering(comparison));
    if (!difference.comparable) return comparison == NOT_EQUAL;
    return Decide(comparison, difference.value, Math_Epsilon);
}

// --- by the rules of script objects -----------------------------------------------------------------------

const char* MissingOperandText(int comparison, bool isLeft) {
    if (comparison < SCRIPT_IN) return "could not find lhs variable on assignment";
    if (comparison == SCRIPT_IN)
        return isLeft ? "could not find variable before 'in'" : "could not find variable after 'in'";
    if (comparison < SCRIPT_SAME)
        return isLeft ? "could not find variable before comparison"
                      : "could not find variable after comparison";
    return isLeft ? "could not find variable before '==='/'!=='"
                  : "could not find variable after '==='/'!=='";
}

bool ScriptOrder(int comparison, const RValue& left, const RValue& right) {
    const bool swaps = comparison == SCRIPT_GREATER || comparison == SCRIPT_LESS_OR_EQUAL;
    const bool negates = comparison == SCRIPT_LESS_OR_EQUAL || comparison == SCRIPT_GREATER_OR_EQUAL;
    ScopedValue less; // undefined when a NaN was involved, which makes all four false
    JS_AbstractRelational(less, swaps ? right : left, swaps ? left : right, !swaps);
    return RValue_GetKind(less) == VALUE_REAL && (less.real != 0) != negates;
}

bool ScriptIn(const RValue& name, const RValue& object) {
    if (RValue_GetKind(object) != VALUE_OBJECT || !object.object) {
        Error_Raise("right-hand side of in operator must be an object");
        return false;
    }
    ScopedValue text;
    if (JS_ToString(text, name) == JS_FAILED || RValue_GetKind(text) != VALUE_STRING) {
        Error_Raise("could not convert left-hand side of in operator to a string");
        return false;
    }
    RValue property = RValue::Unset(); // a plain copy that is not ours to free
    JS_FindProperty(object.object, property, RValue_GetText(text));
    return property.kind != VALUE_UNSET;
}

bool CompareScriptValues(int comparison, const RValue& left, const RValue& right) {
    if (left.kind == VALUE_UNSET || right.kind == VALUE_UNSET)
        Exception_ThrowReferenceError(MissingOperandText(comparison, left.kind == VALUE_UNSET));
    if (comparison < SCRIPT_IN) return ScriptOrder(comparison, left, right);
    if (comparison == SCRIPT_IN) return ScriptIn(left, right);
    if (comparison >= SCRIPT_SAME) return JS_StrictEquals(left, right) == (comparison == SCRIPT_SAME);
    ScopedValue equal;
    JS_AbstractEquals(equal, left, right);
    return (VM_ItemReal(equal) != 0) == (comparison == SCRIPT_EQUAL);
}

[[gnu::noinline]] bool CompareAnyOperands(VMInstruction instruction, const RValue& left,
                                          const RValue& right) {
    const int comparison = instruction.Mode();
    const int leftType = instruction.SecondType(), rightType = instruction.FirstType();
    if (comparison >= SCRIPT_LESS)
        return CompareScriptValues(comparison, VM_ScriptOperand(leftType, left),
                                   VM_ScriptOperand(rightType, right));
    const Side rightSide = SideOf(rightType, right, true);
    return CompareByType(comparison, SideOf(leftType, left, false), rightSide);
}

} // namespace

[[gnu::flatten]] bool VM_Compare(uint32_t word, const RValue& left, const RValue& right) {
    const VMInstruction instruction{word};
    const int comparison = instruction.Mode();
    if (comparison >= SCRIPT_LESS) return CompareAnyOperands(instruction, left, right);
    if (VMOperand l, r; VM_AreNumberOperands(instruction, left, right, l, r)) {
        const double difference =
            l.IsWhole() && r.IsWhole() ? WholeDifference(l.whole, r.whole).value : l.AsReal() - r.AsReal();
        if (!std::isnan(difference)) return Decide(comparison, difference, Math_Epsilon);
    }
    if (VM_AreTextOperands(instruction, left, right)) return CompareTexts(comparison, left, right);
    return CompareAnyOperands(instruction, left, right);
}
