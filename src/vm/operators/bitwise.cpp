#include <cmath>

#include "script/errors.h"
#include "value/conversions.h"
#include "value/objects/properties.h"
#include "value/scoped_value.h"
#include "vm/instructions.h"
#include "vm/operators/numbers.h"

namespace {

// What the operators say. The texts are those that games have always seen, the wrong names in some of them
// included.
struct BitwiseWords {
    VMOperatorStyle style;
    const char* before; // the left operand has no value
    const char* after;
    const char* conversion; // who complains of an operand that is no number
};

constexpr BitwiseWords AND = {{.name = "DoAnd", .parsesStrings = true},
                              "could not find variable before '&'",
                              "could not find variable after '&'",
                              "DoAdd"};
constexpr BitwiseWords OR = {{.name = "DoOr", .parsesStrings = true},
                             "could not find variable before '|'",
                             "could not find variable after '|'",
                             "DoOr"};
constexpr BitwiseWords XOR = {{.name = "DoXor", .parsesStrings = true},
                              "could not find variable before '^'",
                              "could not find variable after '^'",
                              "DoXor"};
constexpr BitwiseWords SHL = {{.name = "DoShl", .parsesStrings = true, .rightFault = ":: "},
                              "could not find variable before '<<'",
                              "could not find variable after '<<'",
                              "DoOr"};
constexpr BitwiseWords SHR = {{.name = "DoShr", .parsesStrings = true},
                              "could not find variable before '>>'",
                              "could not find variable after '>>'",
                              "DoOr"};

const BitwiseWords& WordsOf(int opcode) {
    switch (opcode) {
    case VMOP_AND:
        return AND;
    case VMOP_OR:
        return OR;
    case VMOP_XOR:
        return XOR;
    case VMOP_SHL:
        return SHL;
    default:
        return SHR;
    }
}

// --- script-object rules ----------------------------------------------------------------------------------

using IntegerConversion = int (*)(RValue& out, const RValue& value);

uint32_t ToBits(const RValue& value, IntegerConversion convert, const char* who, const char* side,
                const char* mark) {
    ScopedValue number;
    if (convert(number, value) == JS_FAILED)
        Error_Raise("%s - could not convert %s expr to a number%s", who, side, mark);
    return static_cast<uint32_t>(VM_ItemInt64(number));
}

double ScriptBits(uint32_t word, uint32_t left, uint32_t right) {
    const int count = right & 31;
    switch (VMInstruction{word}.Opcode()) {
    case VMOP_AND:
        return static_cast<int32_t>(left & right);
    case VMOP_OR:
        return static_cast<int32_t>(left | right);
    case VMOP_XOR:
        return static_cast<int32_t>(left ^ right);
    case VMOP_SHL:
        return static_cast<int32_t>(left << count);
    default:
        return VMInstruction{word}.FillsWithZeros()
                   ? static_cast<double>(left >> count)
                   : static_cast<double>(static_cast<int32_t>(left) >> count);
    }
}

RValue ScriptBitwise(uint32_t word, const RValue& left, const RValue& right) {
    const int opcode = VMInstruction{word}.Opcode();
    const BitwiseWords& words = WordsOf(opcode);
    if (left.kind == VALUE_UNSET || right.kind == VALUE_UNSET)
        Exception_ThrowReferenceError(left.kind == VALUE_UNSET ? words.before : words.after);
    const bool isShr = opcode == VMOP_SHR;
    const IntegerConversion convertLeft =
        isShr && VMInstruction{word}.FillsWithZeros() ? JS_ToUint32 : JS_ToInt32;
    const IntegerConversion convertRight = isShr ? JS_ToUint32 : JS_ToInt32;
    const char* mark = !isShr ? "" : VMInstruction{word}.FillsWithZeros() ? " #1" : " #2";
    const uint32_t leftBits = ToBits(left, convertLeft, words.conversion, "lhs", mark);
    const uint32_t rightBits = ToBits(right, convertRight, words.conversion, "rhs", mark);
    return RValue::Real(ScriptBits(word, leftBits, rightBits));
}

// --- typed rules ------------------------------------------------------------------------------------------

bool IsNumber(int type) { return type == VMTYPE_DOUBLE || type == VMTYPE_INT32 || type == VMTYPE_INT64; }

bool AcceptsTypes(int opcode, int left, int right) {
    if (IsNumber(left) && IsNumber(right)) return true;
    if (left == VMTYPE_BOOL && right == VMTYPE_BOOL) return true;
    const bool isShift = opcode == VMOP_SHL || opcode == VMOP_SHR;
    const auto meetsVariable = [&](int type) {
        if (type == VMTYPE_INT64) return !isShift;
        if (type == VMTYPE_BOOL) return opcode == VMOP_AND || opcode == VMOP_OR;
        return IsNumber(type) || type == VMTYPE_VARIABLE;
    };
    return (left == VMTYPE_VARIABLE && meetsVariable(right)) ||
           (right == VMTYPE_VARIABLE && meetsVariable(left));
}

RValue CombinedBools(int opcode, bool left, bool right) {
    if (opcode == VMOP_AND) return RValue::Bool(left && right);
    return RValue::Bool(opcode == VMOP_OR ? left || right : left != right);
}

RValue OfUsableOperands(uint32_t word, const VMOperand& l, const VMOperand& r) {
    const int opcode = VMInstruction{word}.Opcode();
    if (opcode == VMOP_SHL || opcode == VMOP_SHR)
        return VM_ShiftedBits(opcode, VMInstruction{word}.FillsWithZeros(), l, r);
    if (l.type == VMOperand::BOOL && r.type == VMOperand::BOOL)
        return CombinedBools(opcode, l.whole != 0, r.whole != 0);
    const auto asNumber = [](const VMOperand& operand) { // beside a bool there is always a real
        return operand.type == VMOperand::BOOL
                   ? VMOperand{.type = VMOperand::INT32, .whole = operand.whole != 0}
                   : operand;
    };
    return VM_CombinedBits(opcode, asNumber(l), asNumber(r));
}

RValue TypedBitwise(uint32_t word, const RValue& left, const RValue& right) {
    const VMInstruction instruction{word};
    const int opcode = instruction.Opcode();
    const VMOperatorStyle& style = WordsOf(opcode).style;
    const VMOperand r = VM_ResolveOperand(style, instruction.FirstType(), right, true);
    const VMOperand l = VM_ResolveOperand(style, instruction.SecondType(), left, false);
    const bool isShift = opcode == VMOP_SHL || opcode == VMOP_SHR;
    const bool bools = l.type == VMOperand::BOOL && r.type == VMOperand::BOOL;
    const bool realAndBool = (l.type == VMOperand::BOOL && r.type == VMOperand::REAL) ||
                             (l.type == VMOperand::REAL && r.type == VMOperand::BOOL);
    const bool numbers =
        (l.type == VMOperand::REAL || l.IsWhole()) && (r.type == VMOperand::REAL || r.IsWhole());
    const bool computes = numbers || (!isShift && (bools || realAndBool));
    if (!AcceptsTypes(opcode, instruction.SecondType(), instruction.FirstType()) || !computes)
        VM_Error("%s :: Execution Error", style.name);
    return OfUsableOperands(word, l, r);
}

[[gnu::noinline]] RValue OfAnyOperands(uint32_t word, const RValue& left, const RValue& right) {
    const VMInstruction instruction{word};
    // The bit that chooses the kind of shift to the right lies outside of the mode.
    if (instruction.Mode() != 0)
        return ScriptBitwise(word, VM_ScriptOperand(instruction.SecondType(), left),
                             VM_ScriptOperand(instruction.FirstType(), right));
    return TypedBitwise(word, left, right);
}

} // namespace

[[gnu::flatten]] RValue VM_Bitwise(uint32_t word, const RValue& left, const RValue& right) {
    const VMInstruction instruction{word};
    VMOperand l, r;
    if (instruction.Mode() == 0 && VM_AreNumberOperands(instruction, left, right, l, r) &&
        AcceptsTypes(instruction.Opcode(), instruction.SecondType(), instruction.FirstType()))
        return OfUsableOperands(word, l, r);
    return OfAnyOperands(word, left, right);
}

namespace {

RValue ScriptNot(bool logical, const RValue& operand) {
    if (operand.kind == VALUE_UNSET)
        Exception_ThrowReferenceError(logical ? "could not find lhs variable in logical not"
                                              : "could not find lhs variable in binary not");
    if (logical) return RValue::Bool(!JS_ToBoolean(operand));
    ScopedValue number;
    if (JS_ToInt32(number, operand) == JS_FAILED) Error_Raise("Unary ~ could not convert expr to a number");
    return RValue::Real(~VM_ItemInt32(number));
}

RValue TypedNotVariable(const RValue& operand) {
    static constexpr VMOperatorStyle STYLE = {.name = "DoNot", .parsesStrings = true};
    const uint32_t kind = RValue_GetKind(operand);
    if (kind == VALUE_ARRAY) VM_Error("DoNot :: illegal array use");
    RValue result = operand;
    if (kind == VALUE_REAL || kind == VALUE_BOOL) {
        result.real = static_cast<double>(~Real_ToInt64(operand.real)); // a bool stays a bool: not true is -2
    } else if (kind == VALUE_INT32) {
        result.int32 = ~operand.int32;
    } else if (kind == VALUE_INT64) {
        result.int64 = ~operand.int64;
    } else if (kind == VALUE_STRING) {
        const VMOperand number = VM_ResolveOperand(STYLE, VMTYPE_STRING, operand, true);
        result = RValue::Real(static_cast<double>(~number.AsInt64()));
    } else {
        VM_Error("DoNot :: Malformed variable");
    }
    return result;
}

RValue TypedNot(int type, const RValue& operand) {
    switch (type) {
    case VMTYPE_DOUBLE:
        return RValue::Real(static_cast<double>(~Real_ToInt64(VM_ItemReal(operand))));
    case VMTYPE_FLOAT:
        return RValue::Real(static_cast<float>(~Real_ToInt32(VM_ItemReal(operand))));
    case VMTYPE_INT32:
        return RValue::Int32(~VM_ItemInt32(operand));
    case VMTYPE_INT64:
        return RValue::Int64(~VM_ItemInt64(operand));
    case VMTYPE_BOOL:
        return RValue::Bool(VM_ItemInt32(operand) == 0);
    default:
        return TypedNotVariable(operand);
    }
}

} // namespace

RValue VM_Not(uint32_t word, const RValue& operand) {
    const VMInstruction instruction{word};
    const int type = instruction.FirstType(), mode = instruction.Mode();
    if (mode == 1 || mode == 2) return ScriptNot(mode == 1, VM_ScriptOperand(type, operand));
    return TypedNot(type, operand);
}
