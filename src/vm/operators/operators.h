// What the arithmetic, comparison, conversion and bitwise instructions compute. Every item on the value stack
// is an RValue that tells its own kind; the instruction's types say which rules apply to it. Operands are
// only read. A result is a value of its own.
#pragma once

#include <cstdint>

#include "value/conversions.h"
#include "vm/instructions.h"

// The runtime error of an instruction. While errors are suppressed it ends the running code without a report.
[[noreturn]] void VM_Error(const char* format, ...) __attribute__((format(printf, 1, 2)));

RValue VM_Arithmetic(uint32_t word, const RValue& left, const RValue& right);
RValue VM_Negate(uint32_t word, const RValue& operand);
RValue VM_Bitwise(uint32_t word, const RValue& left, const RValue& right);
RValue VM_Not(uint32_t word, const RValue& operand);
RValue VM_Convert(uint32_t word, const RValue& source);
bool VM_Compare(uint32_t word, const RValue& left, const RValue& right);

// --- shared by the operators ---

// An item as a number of the type that the instruction declares for it.
int64_t VM_ItemInt64(const RValue& item);
inline int32_t VM_ItemInt32(const RValue& item) {
    return RValue_GetKind(item) == VALUE_INT32 ? item.int32 : static_cast<int32_t>(VM_ItemInt64(item));
}
double VM_ItemReal(const RValue& item);

// What an operand of the typed rules counts as: an item of a plain type as that type, a variable by what it
// holds. Real and bool variables are both reals.
struct VMOperand {
    enum Type { REAL, INT32, INT64, BOOL, STRING, OTHER } type;
    double real = 0;             // REAL
    int64_t whole = 0;           // INT32, INT64, and BOOL as 0 or another number
    RefString* string = nullptr; // STRING; may be null. Reading its text can cost a copy, so that is put off

    bool IsWhole() const { return type == INT32 || type == INT64; }
    double AsReal() const { return type == REAL ? real : static_cast<double>(whole); }
    int64_t AsInt64() const { return type == REAL ? Real_ToInt64(real) : whole; }
    const char* Text() const; // never null
};

// Both are texts, and declared as something that can be one.
inline bool VM_AreTextOperands(VMInstruction instruction, const RValue& left, const RValue& right) {
    const auto mayBeText = [](int type) { return type == VMTYPE_STRING || type == VMTYPE_VARIABLE; };
    return left.kind == VALUE_STRING && right.kind == VALUE_STRING && mayBeText(instruction.SecondType()) &&
           mayBeText(instruction.FirstType());
}

// How an operator speaks of operands that it cannot use, and what it does with texts.
struct VMOperatorStyle {
    const char* name;                // "DoAdd"
    bool parsesStrings;              // texts are read as reals
    const char* rightFault = ":1: "; // between the name and what is wrong with a variable
    const char* leftFault = ":2: ";
    const char* rightString = ":: "; // the same for a text on the right that is no number
    bool bareFaults = false;         // faults are told without the name, in words of their own
};
VMOperand VM_ResolveOperand(const VMOperatorStyle& style, int type, const RValue& item, bool isRight);

// The operand as the script-object rules take it: a plain copy that holds no reference of its own. Unset for
// what has no value.
RValue VM_ScriptOperand(int type, const RValue& item);

// A quotient that does not fit wraps around, as all integer arithmetic here does. The divisor is not 0.
inline int64_t VM_Quotient(int64_t left, int64_t right) {
    return right == -1 ? static_cast<int64_t>(0 - static_cast<uint64_t>(left)) : left / right;
}
inline int64_t VM_Remainder(int64_t left, int64_t right) { return right == -1 ? 0 : left % right; }
