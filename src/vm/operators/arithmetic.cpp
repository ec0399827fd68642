// Two sets of rules: the typed ones, which follow the types that the instruction declares and the kinds that
// its variables hold, and those of script objects, which the instruction's mode asks for.
#include <array>
#include <cmath>
#include <cstring>
#include <limits>

#include "script/errors.h"
#include "value/conversions.h"
#include "value/objects/properties.h"
#include "value/scoped_value.h"
#include "value/text/text_parsing.h"
#include "vm/instructions.h"
#include "vm/operators/numbers.h"

namespace {

// The one NaN that script arithmetic makes by itself; game code that looks at its bits knows it.
double ScriptNaN() { return std::bit_cast<double>(0x7FFFFFFFFFFFFFFF); }

// --- script-object rules ----------------------------------------------------------------------------------

struct ScriptWords {
    const char* before; // the left operand has no value
    const char* after;
    const char* leftConversion; // the left operand is no number
    const char* rightConversion;
};

constexpr ScriptWords ADD_WORDS = {"could not find variable before '+' operator",
                                   "could not find variable after '+' operator",
                                   "Could not convert left-hand-side of add operator to a number",
                                   "Could not convert right-hand-side of add operator to a number"};
constexpr ScriptWords PLUS_WORDS = {"could not find variable before '+'", "could not find variable after '+'",
                                    "Could not convert left-hand-side of add operator to a number # 2",
                                    "Could not convert right-hand-side of add operator to a number # 2"};
constexpr ScriptWords SUB_WORDS = {"could not find variable before '-'", "could not find variable after '-'",
                                   "Could not convert left-hand-side of subtraction operator to a number",
                                   "Could not convert right-hand-side of subtraction operator to a number"};
constexpr ScriptWords MUL_WORDS = {"could not find lhs variable on multiply",
                                   "could not find lhs variable on multiply",
                                   "Could not convert left-hand-side of '*' operator to a number",
                                   "Could not convert right-hand-side of '*' operator to a number"};
constexpr ScriptWords DIV_WORDS = {"could not find lhs variable on div", "could not find lhs variable on div",
                                   "Could not convert left-hand-side of '*' operator to a number",
                                   "Could not convert right-hand-side of '*' operator to a number"};
constexpr ScriptWords MOD_WORDS = {"could not find lhs variable on mod", "could not find lhs variable on mod",
                                   "Could not convert left-hand-side of '%' operator to a number",
                                   "Could not convert right-hand-side of '%' operator to a number"};

double ToNumber(const RValue& value, const char* fault) {
    ScopedValue converted;
    if (JS_ToNumber(converted, value) == JS_FAILED) Error_Raise("%s", fault);
    return VM_ItemReal(converted);
}

ScopedValue ToPrimitive(const RValue& value, const char* fault) {
    ScopedValue primitive;
    if (F_JS_ToPrimitive(primitive, value, VALUE_REAL) == JS_FAILED) Error_Raise("%s", fault);
    return primitive;
}

RValue Concatenate(const RValue& left, const RValue& right) {
    ScopedValue leftText, rightText;
    JS_ToString(leftText, left);
    JS_ToString(rightText, right);
    return RValue::String(RefString_Concat(leftText.string, rightText.string));
}

RValue ScriptAdd(const RValue& left, const RValue& right) {
    const ScopedValue leftPrimitive =
        ToPrimitive(left, "Could not convert left-hand-side of add operator to a primitive");
    const ScopedValue rightPrimitive =
        ToPrimitive(right, "Could not convert right-hand-side of add operator to a primitive");
    if (RValue_GetKind(leftPrimitive) == VALUE_STRING || RValue_GetKind(rightPrimitive) == VALUE_STRING)
        return Concatenate(leftPrimitive, rightPrimitive);
    const double leftNumber = ToNumber(leftPrimitive, ADD_WORDS.leftConversion);
    return RValue::Real(leftNumber + ToNumber(rightPrimitive, ADD_WORDS.rightConversion));
}

double ScriptRemainder(double left, double right) {
    if (std::isnan(left) || std::isnan(right) || std::isinf(left) || right == 0) return ScriptNaN();
    if (std::isinf(right) || left == 0) return left;
    return std::fmod(left, right);
}

RValue ScriptArithmetic(int opcode, const ScriptWords& words, const RValue& left, const RValue& right) {
    if (left.kind == VALUE_UNSET || right.kind == VALUE_UNSET)
        Exception_ThrowReferenceError(left.kind == VALUE_UNSET ? words.before : words.after);
    if (&words == &ADD_WORDS) return ScriptAdd(left, right);

    const double leftNumber = ToNumber(left, words.leftConversion);
    const double rightNumber = ToNumber(right, words.rightConversion);
    double number = 0;
    if (opcode == VMOP_ADD) number = leftNumber + rightNumber;
    if (opcode == VMOP_SUB) number = leftNumber - rightNumber;
    if (opcode == VMOP_MUL) number = leftNumber * rightNumber;
    if (opcode == VMOP_DIV) number = leftNumber / rightNumber;
    if (opcode == VMOP_MOD) number = ScriptRemainder(leftNumber, rightNumber);
    return RValue::Real(number);
}

// Null when the mode asks for the typed rules.
const ScriptWords* WordsOfMode(int opcode, int mode) {
    if (opcode == VMOP_ADD && mode == 2) return &PLUS_WORDS;
    if (mode != 1) return nullptr;
    switch (opcode) {
    case VMOP_ADD:
        return &ADD_WORDS;
    case VMOP_SUB:
        return &SUB_WORDS;
    case VMOP_MUL:
        return &MUL_WORDS;
    case VMOP_DIV:
        return &DIV_WORDS;
    case VMOP_MOD:
        return &MOD_WORDS;
    default:
        return nullptr;
    }
}

// --- typed rules ------------------------------------------------------------------------------------------

bool IsNumberOrVariable(int type) {
    return type == VMTYPE_DOUBLE || type == VMTYPE_INT32 || type == VMTYPE_INT64 || type == VMTYPE_VARIABLE;
}

// Whether the compiler may ask the operator for this pair of declared types.
bool AcceptsTypes(int opcode, int left, int right) {
    if (IsNumberOrVariable(left) && IsNumberOrVariable(right)) return true;
    if (opcode == VMOP_ADD && right == VMTYPE_STRING)
        return IsNumberOrVariable(left) || left == VMTYPE_STRING;
    const bool variableAndString = (left == VMTYPE_VARIABLE && right == VMTYPE_STRING) ||
                                   (left == VMTYPE_STRING && right == VMTYPE_VARIABLE);
    return variableAndString && (opcode == VMOP_ADD || opcode == VMOP_SUB || opcode == VMOP_MUL);
}

const VMOperatorStyle& StyleOf(int opcode) {
    static constexpr std::array<VMOperatorStyle, 6> STYLES = {{
        {.name = "DoMul", .parsesStrings = false, .bareFaults = true},
        {.name = "DoDiv", .parsesStrings = true, .rightString = ":1: "},
        {.name = "DoRem", .parsesStrings = true, .rightString = ":1: "},
        {.name = "DoMod", .parsesStrings = true},
        {.name = "DoAdd", .parsesStrings = false},
        {.name = "DoSub", .parsesStrings = true},
    }};
    return STYLES[opcode - VMOP_MUL];
}

[[noreturn]] void ReportPair(int opcode) {
    if (opcode == VMOP_SUB) VM_Error("DoSub:: Execution Error");
    VM_Error("%s :: Execution Error", StyleOf(opcode).name);
}

[[noreturn]] void ReportZero(int opcode) { VM_Error("%s :: Divide by zero", StyleOf(opcode).name); }

RValue AddText(const VMOperand& left, const VMOperand& right) {
    if (left.type == VMOperand::REAL) {
        double number;
        if (!Str_TryParseReal(right.Text(), number))
            Error_Raise("unable to convert string \"%s\" to float", right.Text());
        // The fraction is lost before the addition; games rely on it.
        return RValue::Real(left.real + Real_ToInt32(number));
    }
    int64_t number;
    if (!Str_TryParseInt64(right.Text(), number))
        Error_Raise("unable to convert string \"%s\" to int64", right.Text());
    const int64_t sum =
        static_cast<int64_t>(static_cast<uint64_t>(left.whole) + static_cast<uint64_t>(number));
    return left.type == VMOperand::INT32 ? RValue::Int32(static_cast<int32_t>(sum)) : RValue::Int64(sum);
}

RValue RepeatText(const VMOperand& count, const VMOperand& text) {
    const int copies =
        count.type == VMOperand::REAL ? Real_ToInt32(count.real) : static_cast<int>(count.whole);
    const int length = text.string && text.string->Text() ? text.string->Length() : 0;
    if (copies <= 0 || length == 0) return RValue::String("");
    if (int64_t{copies} * length > std::numeric_limits<int32_t>::max() / 2) {
        Error_Raise("a text of %d bytes cannot be repeated %d times", length, copies);
        return RValue::String("");
    }
    char* buffer;
    RefString* repeated = RefString_CreateEmpty(copies * length, buffer);
    for (int copy = 0; copy < copies; ++copy)
        memcpy(buffer + int64_t{copy} * length, text.Text(), length);
    return RValue::String(repeated);
}

RValue DivideWholes(int opcode, const VMOperand& left, const VMOperand& right) {
    if (right.whole == 0) ReportZero(opcode);
    return VM_WholeResult(left, right, VM_Quotient(left.whole, right.whole));
}

// "rem" answers the whole quotient, whatever its name says. It is "div" in game code, which drops the
// fractions before it divides: 10 div 2.5 is 5, and existing games calculate with it.
RValue WholeQuotient(const VMOperand& left, const VMOperand& right) {
    if (left.IsWhole() && right.IsWhole()) return DivideWholes(VMOP_REM, left, right);
    if (right.AsInt64() == 0) ReportZero(VMOP_REM);
    if (left.type == VMOperand::INT32)
        return RValue::Real(static_cast<int32_t>(VM_Quotient(left.whole, Real_ToInt32(right.real))));
    const int64_t quotient = VM_Quotient(left.AsInt64(), right.AsInt64());
    return right.type == VMOperand::INT64 ? RValue::Int64(quotient)
                                          : RValue::Real(static_cast<double>(quotient));
}

// The library takes ten times as long over whole numbers as a division does.
double RealRemainder(double left, double right) {
    const int64_t l = Real_ToInt64(left), r = Real_ToInt64(right);
    const bool areWhole = static_cast<double>(l) == left && static_cast<double>(r) == right;
    return areWhole && r > 0 ? std::copysign(static_cast<double>(l % r), left) : std::fmod(left, right);
}

RValue TypedRemainder(const VMOperand& left, const VMOperand& right) {
    if (left.IsWhole() && right.IsWhole()) {
        if (right.whole == 0) ReportZero(VMOP_MOD);
        return VM_WholeResult(left, right, VM_Remainder(left.whole, right.whole));
    }
    if (right.IsWhole() ? right.whole == 0 : std::fabs(right.real) < 1e-10) ReportZero(VMOP_MOD);
    return RValue::Real(RealRemainder(left.AsReal(), right.AsReal()));
}

RValue OfNumbers(int opcode, const VMOperand& left, const VMOperand& right) {
    if (opcode == VMOP_REM) return WholeQuotient(left, right);
    if (opcode == VMOP_MOD) return TypedRemainder(left, right);
    if (opcode != VMOP_DIV) return VM_SumOrProduct(opcode, left, right);
    if (left.IsWhole() && right.IsWhole()) return DivideWholes(opcode, left, right);
    return RValue::Real(left.AsReal() / right.AsReal());
}

RValue TypedArithmetic(VMInstruction instruction, const RValue& left, const RValue& right) {
    const int opcode = instruction.Opcode();
    const VMOperatorStyle& style = StyleOf(opcode);
    const VMOperand r = VM_ResolveOperand(style, instruction.FirstType(), right, true);
    const VMOperand l = VM_ResolveOperand(style, instruction.SecondType(), left, false);
    if (!AcceptsTypes(opcode, instruction.SecondType(), instruction.FirstType())) ReportPair(opcode);

    const bool leftIsNumber = l.type == VMOperand::REAL || l.IsWhole();
    if (r.type == VMOperand::STRING) {
        if (opcode == VMOP_ADD && l.type == VMOperand::STRING)
            return RValue::String(RefString_Concat(l.string, r.string));
        if (opcode == VMOP_ADD && leftIsNumber) return AddText(l, r);
        if (opcode == VMOP_MUL && leftIsNumber && l.type != VMOperand::INT64) return RepeatText(l, r);
    }
    if (!leftIsNumber || (r.type != VMOperand::REAL && !r.IsWhole())) ReportPair(opcode);
    return OfNumbers(opcode, l, r);
}

[[gnu::noinline]] RValue OfAnyOperands(VMInstruction instruction, const RValue& left, const RValue& right) {
    if (const ScriptWords* words = WordsOfMode(instruction.Opcode(), instruction.Mode()))
        return ScriptArithmetic(instruction.Opcode(), *words,
                                VM_ScriptOperand(instruction.SecondType(), left),
                                VM_ScriptOperand(instruction.FirstType(), right));
    return TypedArithmetic(instruction, left, right);
}

} // namespace

[[gnu::flatten]] RValue VM_Arithmetic(uint32_t word, const RValue& left, const RValue& right) {
    const VMInstruction instruction{word};
    if (VMOperand l, r; instruction.Mode() == 0 && VM_AreNumberOperands(instruction, left, right, l, r))
        return OfNumbers(instruction.Opcode(), l, r);
    return OfAnyOperands(instruction, left, right);
}

namespace {

RValue ScriptSign(bool negates, const RValue& operand) {
    if (operand.kind == VALUE_UNSET)
        Exception_ThrowReferenceError(negates ? "could not find lhs variable in unary-"
                                              : "could not find lhs variable in unary - #2");
    double number = ToNumber(operand, "Unary - could not convert expr to a number");
    if (negates) number = std::isnan(number) ? ScriptNaN() : -number;
    return RValue::Real(number);
}

} // namespace

RValue VM_Negate(uint32_t word, const RValue& operand) {
    const VMInstruction instruction{word};
    const int type = instruction.FirstType(), mode = instruction.Mode();
    if (mode == 1 || mode == 2) return ScriptSign(mode == 1, VM_ScriptOperand(type, operand));

    if (type == VMTYPE_FLOAT) return RValue::Real(-VM_ItemReal(operand));
    if (type == VMTYPE_BOOL || (type == VMTYPE_VARIABLE && RValue_GetKind(operand) == VALUE_BOOL)) {
        RValue truth = RValue::Bool(true); // stays a bool, even though it holds -1 now
        truth.real = -VM_ItemReal(operand);
        return truth;
    }
    static constexpr VMOperatorStyle STYLE = {.name = "DoNeg", .parsesStrings = true};
    const VMOperand number = VM_ResolveOperand(STYLE, type, operand, true);
    const int64_t negated = static_cast<int64_t>(0 - static_cast<uint64_t>(number.whole));
    if (number.type == VMOperand::REAL) return RValue::Real(-number.real);
    if (number.type == VMOperand::INT32) return RValue::Int32(static_cast<int32_t>(negated));
    return number.type == VMOperand::INT64 ? RValue::Int64(negated) : RValue::Undefined();
}
