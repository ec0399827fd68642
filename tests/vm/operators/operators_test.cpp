// What the operators answer for every pair of operand types, and what they complain of.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>

#include "script/variables.h"
#include "support/game_program.h"
#include "value/comparison.h"
#include "vm/instructions.h"
#include "vm/operators/operators.h"

namespace {

// An operand as an instruction declares it.
struct Item {
    char type; // as in listings
    RValue value;
};

int TypeNumber(char type) {
    return type == 'u' ? VMTYPE_UNDEFINED : static_cast<int>(std::string("dfilbvs").find(type));
}

Item D(double number) { return {'d', RValue::Real(number)}; }
Item F(double number) { return {'f', RValue::Real(number)}; }
Item I(int number) { return {'i', RValue::Int32(number)}; }
Item L(int64_t number) { return {'l', RValue::Int64(number)}; }
Item B(bool truth) { return {'b', RValue::Bool(truth)}; }
Item S(const char* text) { return {'s', RValue::String(text)}; }
Item V(RValue value) { return {'v', value}; }

uint32_t Word(int opcode, char left, char right, int mode = 0) {
    return static_cast<uint32_t>(opcode) << 24 | TypeNumber(left) << 20 | TypeNumber(right) << 16 | mode << 8;
}

// Kind and value: "d2.5" a real, "i2", "l2", "b1", or a text between quotes.
std::string Shown(const RValue& value) {
    char text[64];
    switch (RValue_GetKind(value)) {
    case VALUE_REAL:
        snprintf(text, sizeof(text), "d%g", value.real);
        return text;
    case VALUE_INT32:
        return "i" + std::to_string(value.int32);
    case VALUE_INT64:
        return "l" + std::to_string(value.int64);
    case VALUE_BOOL:
        snprintf(text, sizeof(text), "b%g", value.real);
        return text;
    case VALUE_STRING:
        return "'" + std::string(RValue_GetText(value)) + "'";
    default:
        return RValue_KindName(value);
    }
}

std::string Outcome(const std::function<void(RValue&)>& operation) {
    ScopedValue result;
    try {
        operation(result);
    } catch (const WZZVLException& error) {
        return error.what();
    }
    return Shown(result);
}

std::string Binary(int opcode, Item left, Item right, int mode = 0) {
    const ScopedValue keepLeft = ScopedValue::Owning(left.value),
                      keepRight = ScopedValue::Owning(right.value);
    const uint32_t word = Word(opcode, left.type, right.type, mode);
    return Outcome([&](RValue& result) {
        result = (opcode <= VMOP_SUB ? VM_Arithmetic : VM_Bitwise)(word, left.value, right.value);
    });
}

std::string Compared(int comparison, Item left, Item right) {
    const ScopedValue keepLeft = ScopedValue::Owning(left.value),
                      keepRight = ScopedValue::Owning(right.value);
    return Outcome([&](RValue& result) {
        result = RValue::Bool(
            VM_Compare(Word(VMOP_SET, left.type, right.type, comparison), left.value, right.value));
    });
}

std::string Converted(Item source, char target, int mode = 0) {
    const ScopedValue keep = ScopedValue::Owning(source.value);
    return Outcome([&](RValue& result) {
        result = VM_Convert(Word(VMOP_CONV, target, source.type, mode), source.value);
    });
}

std::string Unary(int opcode, Item operand, int mode = 0) {
    const ScopedValue keep = ScopedValue::Owning(operand.value);
    return Outcome([&](RValue& result) {
        result =
            (opcode == VMOP_NEG ? VM_Negate : VM_Not)(Word(opcode, 'd', operand.type, mode), operand.value);
    });
}

class Operators : public testing::Test {
  protected:
    Program world{{}};
};

} // namespace

TEST_F(Operators, NumbersOfEveryPairOfTypes) {
    struct Row {
        int opcode;
        const char* results[3][3]; // left d i l, right d i l
    };
    const Row rows[] = {
        {VMOP_ADD, {{"d10.4", "d9.9", "d9.9"}, {"d9.5", "i9", "l9"}, {"d9.5", "l9", "l9"}}},
        {VMOP_SUB, {{"d5.4", "d5.9", "d5.9"}, {"d4.5", "i5", "l5"}, {"d4.5", "l5", "l5"}}},
        {VMOP_MUL, {{"d19.75", "d15.8", "d15.8"}, {"d17.5", "i14", "l14"}, {"d17.5", "l14", "l14"}}},
        {VMOP_DIV, {{"d3.16", "d3.95", "d3.95"}, {"d2.8", "i3", "l3"}, {"d2.8", "l3", "l3"}}},
        {VMOP_REM, {{"d3", "d3", "l3"}, {"d3", "i3", "l3"}, {"d3", "l3", "l3"}}},
        {VMOP_MOD, {{"d0.4", "d1.9", "d1.9"}, {"d2", "i1", "l1"}, {"d2", "l1", "l1"}}},
        {VMOP_AND, {{"d2", "d2", "d2"}, {"d2", "i2", "l2"}, {"d2", "l2", "l2"}}},
        {VMOP_OR, {{"d7", "d7", "d7"}, {"d7", "i7", "l7"}, {"d7", "l7", "l7"}}},
        {VMOP_XOR, {{"d5", "d5", "d5"}, {"d5", "i5", "l5"}, {"d5", "l5", "l5"}}},
        {VMOP_SHL, {{"d28", "d28", "d28"}, {"d28", "i28", "l28"}, {"d28", "l28", "l28"}}},
        {VMOP_SHR, {{"d1", "d1", "d1"}, {"d1", "i1", "l1"}, {"d1", "l1", "l1"}}},
    };
    const Item lefts[] = {D(7.9), I(7), L(7)}, rights[] = {D(2.5), I(2), L(2)};
    for (const Row& row : rows)
        for (int left = 0; left < 3; ++left)
            for (int right = 0; right < 3; ++right) {
                const char* expected = row.results[left][right];
                SCOPED_TRACE(std::to_string(row.opcode) + " " + lefts[left].type + "/" + rights[right].type);
                EXPECT_EQ(Binary(row.opcode, lefts[left], rights[right]), expected);
                // Variables count as what they hold.
                EXPECT_EQ(Binary(row.opcode, V(lefts[left].value), V(rights[right].value)), expected);
                EXPECT_EQ(
                    Binary(row.opcode, V(lefts[left].value), rights[right]),
                    right == 2 && row.opcode >= VMOP_SHL
                        ? (row.opcode == VMOP_SHL ? "DoShl :: Execution Error" : "DoShr :: Execution Error")
                        : expected);
            }
}

TEST_F(Operators, ArithmeticOfOtherOperands) {
    const RValue undefined = RValue::Undefined(), pointer = RValue::Ptr(nullptr);
    struct Row {
        int opcode;
        Item left, right;
        const char* outcome;
        int mode = 0;
    };
    const Row rows[] = {
        // whole numbers wrap around, and never trap
        {VMOP_ADD, I(INT32_MAX), I(1), "i-2147483648"},
        {VMOP_DIV, I(INT32_MIN), I(-1), "i-2147483648"},
        {VMOP_MOD, L(INT64_MIN), L(-1), "l0"},
        {VMOP_REM, L(INT64_MIN), D(-1), "d-9.22337e+18"},
        {VMOP_MOD, I(-7), I(3), "i-1"},
        // zero
        {VMOP_DIV, I(7), I(0), "DoDiv :: Divide by zero"},
        {VMOP_DIV, D(7), D(0), "dinf"},
        {VMOP_REM, D(7), D(0.5), "DoRem :: Divide by zero"},
        {VMOP_MOD, D(5.5), D(1e-11), "DoMod :: Divide by zero"},
        {VMOP_MOD, L(5), I(0), "DoMod :: Divide by zero"},
        // texts
        {VMOP_ADD, S("ab"), S("cd"), "'abcd'"},
        {VMOP_ADD, V(RValue::String("ab")), S("cd"), "'abcd'"},
        {VMOP_ADD, D(1.5), S("2.7"), "d3.5"},
        {VMOP_ADD, I(1), S("2.7"), "i3"},
        {VMOP_ADD, L(1), S("x"), "unable to convert string \"x\" to int64"},
        {VMOP_ADD, V(RValue::String("1")), V(RValue::Real(2)), "DoAdd :: Execution Error"},
        {VMOP_SUB, V(RValue::String("9.5")), V(RValue::Int32(2)), "d7.5"},
        {VMOP_SUB, V(RValue::String("a")), V(RValue::Int32(2)), "unable to convert string \"a\" to float"},
        {VMOP_MUL, V(RValue::Real(3.9)), V(RValue::String("ab")), "'ababab'"},
        {VMOP_MUL, V(RValue::Int32(-2)), V(RValue::String("ab")), "''"},
        {VMOP_MUL, V(RValue::String("ab")), V(RValue::Int32(2)), "DoMul :: Execution Error"},
        {VMOP_MUL, V(RValue::Real(1e9)), V(RValue::String("abcd")),
         "a text of 4 bytes cannot be repeated 1000000000 times"},
        // what cannot take part
        {VMOP_ADD, V(RValue::Real(1)), V(undefined), "DoAdd :1: undefined value"},
        {VMOP_SUB, V(pointer), V(RValue::Real(1)), "DoSub :2: illegal pointer use"},
        {VMOP_MUL, V(RValue::Array(nullptr)), V(RValue::Real(1)), "Variable is malformed"},
        {VMOP_MUL, V(RValue::Real(1)), V(RValue::Array(nullptr)), "illegal array use"},
        {VMOP_MOD, V(RValue::Object(nullptr)), V(RValue::Real(1)), "DoMod :2: Malformed variable"},
        {VMOP_SUB, B(true), I(1), "DoSub:: Execution Error"},
        {VMOP_ADD, V(RValue::Bool(true)), V(RValue::Real(1.5)), "d2.5"},
        // the rules of script objects
        {VMOP_ADD, S("a"), I(1), "'a1'", 1},
        {VMOP_ADD, {'u', undefined}, I(1), "dnan", 1},
        {VMOP_ADD, S("3"), I(1), "d4", 2},
        {VMOP_MOD, D(5), D(INFINITY), "d5", 1},
        {VMOP_MOD, D(-0.0), D(5), "d-0", 1},
        {VMOP_DIV, I(1), I(0), "dinf", 1},
        {VMOP_SUB, S("x"), I(1), "dnan", 1},
    };
    for (const Row& row : rows)
        EXPECT_EQ(Binary(row.opcode, row.left, row.right, row.mode), row.outcome);
}

TEST_F(Operators, BitsOfOtherOperands) {
    const uint32_t zeros = 0x80; // in the mode's place: bit 15 of the word
    EXPECT_EQ(Binary(VMOP_AND, B(true), B(false)), "b0");
    EXPECT_EQ(Binary(VMOP_XOR, B(true), B(false)), "b1");
    EXPECT_EQ(Binary(VMOP_SHL, B(true), B(true)), "DoShl :: Execution Error");
    EXPECT_EQ(Binary(VMOP_OR, V(RValue::Real(4)), B(true)), "d5");
    EXPECT_EQ(Binary(VMOP_OR, B(true), V(RValue::Real(4))), "d5");
    EXPECT_EQ(Binary(VMOP_OR, B(true), V(RValue::Int32(4))), "DoOr :: Execution Error");
    EXPECT_EQ(Binary(VMOP_AND, V(RValue::String("6.7")), V(RValue::Real(3.2))), "d2");
    EXPECT_EQ(Binary(VMOP_SHL, V(RValue::Real(1)), V(RValue::Ptr(nullptr))), "DoShl :: illegal pointer use");
    EXPECT_EQ(Binary(VMOP_SHL, L(1), L(64)), "l1");
    EXPECT_EQ(Binary(VMOP_SHL, I(1), I(33)), "i2");
    EXPECT_EQ(Binary(VMOP_SHR, D(-8), I(1)), "d-4");
    EXPECT_EQ(Binary(VMOP_SHR, I(-8), D(1)), "d-4");
    EXPECT_EQ(Binary(VMOP_SHL, I(-1), D(1)), "d-2");
    EXPECT_EQ(Binary(VMOP_SHR, I(-8), I(2), zeros), "i1073741822");
    EXPECT_EQ(Binary(VMOP_SHR, I(-1), D(0), zeros), "d4.29497e+09");
    EXPECT_EQ(Binary(VMOP_AND, D(5.9), D(3), 1), "d1");
    EXPECT_EQ(Binary(VMOP_SHL, I(1), I(31), 1), "d-2.14748e+09");
    EXPECT_EQ(Binary(VMOP_SHR, I(-8), I(2), 1), "d-2");
    EXPECT_EQ(Binary(VMOP_SHR, I(-8), I(2), 1 | zeros), "d1.07374e+09");

    EXPECT_EQ(Unary(VMOP_NEG, B(true)), "b-1");
    EXPECT_EQ(Unary(VMOP_NEG, S("3")), "d-3");
    EXPECT_EQ(Unary(VMOP_NEG, V(RValue::Int32(INT32_MIN))), "i-2147483648");
    EXPECT_EQ(Unary(VMOP_NEG, V(RValue::Undefined())), "DoNeg :1: undefined value");
    EXPECT_EQ(Unary(VMOP_NEG, S("4"), 2), "d4");
    EXPECT_EQ(Unary(VMOP_NOT, B(true)), "b0");
    EXPECT_EQ(Unary(VMOP_NOT, I(0)), "i-1");
    EXPECT_EQ(Unary(VMOP_NOT, F(2.5)), "d-3");
    EXPECT_EQ(Unary(VMOP_NOT, V(RValue::Bool(true))), "b-2");
    EXPECT_EQ(Unary(VMOP_NOT, V(RValue::Array(nullptr))), "DoNot :: illegal array use");
    EXPECT_EQ(Unary(VMOP_NOT, S(""), 1), "b1");
    EXPECT_EQ(Unary(VMOP_NOT, I(5), 2), "d-6");
}

TEST_F(Operators, ComparisonsOfEveryPairOfTypes) {
    // What less, less or equal, equal, unequal, greater or equal and greater answer, or one complaint of
    // them.
    struct Row {
        Item left, right;
        const char* answers;
    };
    const RValue one = RValue::Object(GlobalObject);
    const Row rows[] = {
        {D(1), D(2), "110100"},
        {D(0.1 + 0.2), D(0.3), "011010"},
        {D(1), D(1.00002), "110100"},
        {D(1), D(1.000001), "011010"},
        {D(NAN), D(1), "000000"},
        {D(NAN), D(NAN), "000111"},
        {D(INFINITY), D(INFINITY), "011010"},
        {D(INFINITY), D(-INFINITY), "000111"},
        {I(3), I(4), "110100"},
        {I(1), B(true), "011010"},
        {L(5), B(true), "000100"},
        {L(INT64_MAX), L(INT64_MIN), "000111"},
        {D(0.7), B(false), "011010"},
        {I(2), D(1.5), "000111"},
        {S("12"), I(12), "011010"},
        {B(true), S("true"), "011010"},
        {F(1.5), S("1.5"), "011010"},
        {F(1), I(1), "000100"},
        {S("abc"), S("abd"), "110100"},
        {S("abc"), S("ab"), "000111"},
        {V(RValue::String(static_cast<RefString*>(nullptr))), S(""), "011010"},
        {V(one), V(one), "011010"},
        {V(RValue::Undefined()), V(RValue::Undefined()), "011010"},
        {V(RValue::Undefined()), I(0), "000100"},
    };
    for (size_t row = 0; row < std::size(rows); ++row) {
        std::string answers;
        for (int comparison = 1; comparison <= 6; ++comparison) {
            // The texts are used once for each.
            const auto copy = [](const Item& item) {
                return Item{item.type, ScopedValue::CopyOf(item.value).Take()};
            };
            answers += Compared(comparison, copy(rows[row].left), copy(rows[row].right))[1];
        }
        EXPECT_EQ(answers, rows[row].answers) << "row " << row;
        RValue_Free(const_cast<RValue&>(rows[row].left.value));
        RValue_Free(const_cast<RValue&>(rows[row].right.value));
    }
    EXPECT_EQ(Compared(3, S("abc"), D(1)), "b0");
    EXPECT_EQ(Compared(4, S("abc"), D(1)), "b1");
    EXPECT_EQ(Compared(1, S("abc"), D(1)), "unable to convert string \"abc\" to float");
    EXPECT_EQ(Compared(1, S("abc"), I(1)), "unable to convert string \"abc\" to int64");
    EXPECT_EQ(Compared(1, V(RValue::Array(nullptr)), I(1)), "illegal array use");
    EXPECT_EQ(Compared(3, V(RValue::Array(nullptr)), I(1)), "b0");
    RValue null = RValue::Undefined();
    null.kind = VALUE_NULL;
    EXPECT_EQ(Compared(3, V(null), I(1)), "DoSet :2: Malformed variable");
}

TEST_F(Operators, ComparisonsOfScriptObjects) {
    struct Row {
        int comparison;
        Item left, right;
        const char* answer;
    };
    const Row rows[] = {
        {7, I(1), I(2), "b1"},
        {8, I(1), I(2), "b0"},
        {9, I(2), I(2), "b1"},
        {10, I(1), I(2), "b0"},
        {7, D(NAN), I(1), "b0"},
        {10, D(NAN), I(1), "b0"},
        {12, S("1"), I(1), "b1"},
        {13, S("1"), I(1), "b0"},
        {14, S("1"), I(1), "b0"},
        {15, S("1"), I(1), "b1"},
        {12, {'u', {}}, {'u', {}}, "b1"},
        {11, S("x"), I(1), "right-hand side of in operator must be an object"},
        {11, S("ObjectContainer"), V(RValue::Object(GlobalObject)), "b0"},
    };
    for (const Row& row : rows)
        EXPECT_EQ(Compared(row.comparison, row.left, row.right), row.answer) << row.comparison;
}

TEST_F(Operators, ConversionsBetweenAllTypes) {
    struct Row {
        std::function<Item()> source;
        const char* results[7]; // to d f i l b v s
    };
    const Row rows[] = {
        {[] { return D(-2.7); }, {"d-2.7", "d-2.7", "i-2", "l-2", "b0", "d-2.7", "'-2.7'"}},
        {[] { return F(2.5); }, {"d2.5", "d2.5", "i2", "l2", "b1", "d2.5", "'2.5'"}},
        {[] { return I(-1); }, {"d-1", "d-1", "i-1", "l-1", "b0", "d-1", "'-1'"}},
        {[] { return L(5000000000); },
         {"d5e+09", "d5e+09", "i705032704", "l5000000000", "b1", "l5000000000", "'5000000000'"}},
        {[] { return B(true); }, {"d1", "d1", "i1", "l1", "b1", "b1", "'true'"}},
        {[] { return S("4294967297.5"); },
         {"d4.29497e+09", "d4.29497e+09", "i1", "l4294967297", "b1", "'4294967297.5'", "'4294967297.5'"}},
        {[] { return V(RValue::Int32(3)); }, {"d3", "d3", "i3", "l3", "b1", "d3", "'3'"}},
        {[] { return V(RValue::Bool(true)); }, {"d1", "d1", "i1", "l1", "b1", "d1", "'1'"}},
    };
    for (const Row& row : rows)
        for (int target = 0; target < 7; ++target)
            EXPECT_EQ(Converted(row.source(), "dfilbvs"[target]), row.results[target])
                << row.source().type << " to "
                << "dfilbvs"[target];

    EXPECT_EQ(Converted(D(3e10), 'i'), "i-2147483648");
    EXPECT_EQ(Converted(D(0.5), 'b'), "b0");
    EXPECT_EQ(Converted(D(1234567), 's'), "'1.23457e+06'");
    EXPECT_EQ(Converted(S("TRUE"), 'b'), "b1");
    EXPECT_EQ(Converted(S("yes"), 'b'), "unable to convert string \"yes\" to bool");
    EXPECT_EQ(Converted(V(RValue::Undefined()), 'b'), "b0");
    EXPECT_EQ(Converted(V(RValue::Undefined()), 'd'), "DoConv :1: illegal undefined/null use");
    EXPECT_EQ(Converted(V(RValue::Array(nullptr)), 'b'), "DoConv :1: illegal array use");
    EXPECT_EQ(Converted(V(RValue::String("")), 'b', 1), "b0");
    EXPECT_EQ(Converted(V(RValue::String("0x10")), 'v', 2), "d16");
    EXPECT_EQ(Converted({'u', {}}, 'd'), "DoConv :: Execution Error");
}
