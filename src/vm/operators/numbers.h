// The typed rules for two numbers of any kind, as far as nothing can go wrong with them. Buffers,
// enumerations and comparisons bring integers and bools among the reals, so the interpreter's loop has these
// rules in it too.
#pragma once

#include "vm/operators/operators.h"

// False for an item that is no number, or that would have to be converted to the declared type.
inline bool VM_IsNumberOperand(int type, const RValue& item, VMOperand& out) {
    const bool isVariable = type == VMTYPE_VARIABLE;
    if (item.kind == VALUE_REAL || item.kind == VALUE_BOOL) {
        out = {.type = VMOperand::REAL, .real = item.real};
        if (isVariable || type == VMTYPE_DOUBLE) return true;
        // An integer that the translator has made a real beforehand.
        out = {.type = type == VMTYPE_INT32 ? VMOperand::INT32 : VMOperand::INT64,
               .whole = Real_ToInt32(item.real)};
        return (type == VMTYPE_INT32 || type == VMTYPE_INT64) && static_cast<double>(out.whole) == item.real;
    }
    if (item.kind == VALUE_INT32) {
        out = {.type = VMOperand::INT32, .whole = item.int32};
        return isVariable || type == VMTYPE_INT32;
    }
    out = {.type = VMOperand::INT64, .whole = item.int64};
    return item.kind == VALUE_INT64 && (isVariable || type == VMTYPE_INT64);
}
inline bool VM_AreNumberOperands(VMInstruction instruction, const RValue& left, const RValue& right,
                                 VMOperand& l, VMOperand& r) {
    return VM_IsNumberOperand(instruction.SecondType(), left, l) &&
           VM_IsNumberOperand(instruction.FirstType(), right, r);
}

// Whole numbers stay whole: 32 bits when both have 32, else 64. Both wrap around.
inline RValue VM_WholeResult(const VMOperand& left, const VMOperand& right, int64_t number) {
    if (left.type == VMOperand::INT32 && right.type == VMOperand::INT32)
        return {{.int64 = static_cast<uint32_t>(number)}, 0, VALUE_INT32};
    return RValue::Int64(number);
}

// Or a difference.
inline RValue VM_SumOrProduct(int opcode, const VMOperand& left, const VMOperand& right) {
    const auto compute = [opcode](auto a, auto b) {
        return opcode == VMOP_ADD ? a + b : opcode == VMOP_SUB ? a - b : a * b;
    };
    if (!left.IsWhole() || !right.IsWhole()) return RValue::Real(compute(left.AsReal(), right.AsReal()));
    const uint64_t a = left.whole, b = right.whole;
    return VM_WholeResult(left, right, static_cast<int64_t>(compute(a, b)));
}

inline RValue VM_CombinedBits(int opcode, const VMOperand& left, const VMOperand& right) {
    const int64_t a = left.AsInt64(), b = right.AsInt64();
    const int64_t bits = opcode == VMOP_AND ? a & b : opcode == VMOP_OR ? a | b : a ^ b;
    if (!left.IsWhole() || !right.IsWhole()) return RValue::Real(static_cast<double>(bits));
    return VM_WholeResult(left, right, bits);
}

// Vacated bits are filled in the width of `Number`, whose sign tells how.
template<typename Number> Number VM_Shifted(int opcode, Number value, int64_t count) {
    const int bits = count & (sizeof(Number) * 8 - 1);
    return opcode == VMOP_SHL ? static_cast<Number>(static_cast<uint64_t>(value) << bits)
                              : static_cast<Number>(value >> bits);
}

inline RValue VM_ShiftedBits(int opcode, bool fillsWithZeros, const VMOperand& value,
                             const VMOperand& count) {
    const bool zeros = opcode == VMOP_SHR && fillsWithZeros;
    const int64_t bits = count.AsInt64();
    if (value.type == VMOperand::INT32 && count.type != VMOperand::INT64) {
        const auto narrow = static_cast<int32_t>(value.whole);
        const int64_t shifted = zeros ? int64_t{VM_Shifted(opcode, static_cast<uint32_t>(narrow), bits)}
                                      : int64_t{VM_Shifted(opcode, narrow, bits)};
        return count.type == VMOperand::INT32 ? RValue::Int32(static_cast<int32_t>(shifted))
                                              : RValue::Real(static_cast<double>(shifted));
    }
    const int64_t wide = value.AsInt64();
    if (value.IsWhole() && count.IsWhole())
        return RValue::Int64(zeros ? VM_Shifted(opcode, static_cast<uint64_t>(wide), bits)
                                   : VM_Shifted(opcode, wide, bits));
    return RValue::Real(zeros ? static_cast<double>(VM_Shifted(opcode, static_cast<uint64_t>(wide), bits))
                              : static_cast<double>(VM_Shifted(opcode, wide, bits)));
}
