#include "value/object_world.h"

#include <cmath>
#include <limits>

#include "core/hashes.h"
#include "support/runtime_error.h"
#include "value/conversions.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"
#include "value/text/text_parsing.h"

namespace {

class Conversions : public ObjectWorld {};
class TextParsing : public ObjectWorld {};
constexpr double INFINITE = std::numeric_limits<double>::infinity();
constexpr double NOT_A_NUMBER = std::numeric_limits<double>::quiet_NaN();

TEST_F(Conversions, NumbersTruncateAndNeverOverflow) {
    struct Case {
        double real;
        int32_t int32;
        int64_t int64;
    };
    const Case cases[] = {
        {-2.7, -2, -2},
        {2147483647.9, INT32_MAX, INT32_MAX},
        {-2147483648.9, INT32_MIN, INT32_MIN},
        {3e9, INT32_MIN, 3000000000},
        {0x1p63, INT32_MIN, INT64_MIN},
        {INFINITE, INT32_MIN, INT64_MIN},
        {NOT_A_NUMBER, INT32_MIN, INT64_MIN},
    };
    for (const Case& test : cases) {
        EXPECT_EQ(RValue_ToInt32(RValue::Real(test.real)), test.int32) << test.real;
        EXPECT_EQ(RValue_ToInt64(RValue::Real(test.real)), test.int64) << test.real;
    }
    EXPECT_EQ(RValue_ToInt32(RValue::Int64(0x100000002)), 2);
}

TEST_F(Conversions, TruthValues) {
    EXPECT_FALSE(RValue_ToBool(RValue::Real(0.5)));
    EXPECT_TRUE(RValue_ToBool(RValue::Real(0.51)));
    EXPECT_FALSE(RValue_ToBool(RValue::Int32(-1)));
    EXPECT_FALSE(RValue_ToBool(RValue::Undefined()));
    EXPECT_TRUE(RValue_ToBool(ScopedValue("TRUE")));
    EXPECT_FALSE(RValue_ToBool(ScopedValue("0.5")));
}

TEST_F(Conversions, TextsAreReadFromTheirStart) {
    EXPECT_EQ(RValue_ToReal(ScopedValue("12abc")), 12);
    EXPECT_EQ(RValue_ToInt32(ScopedValue("99999999999")), INT32_MAX);
    EXPECT_EQ(RValue_ToInt64(ScopedValue(" -12.9")), -12);
    EXPECT_EQ(RValue_ToPtr(ScopedValue("ff")), 255);
    ScopedValue none(static_cast<const char*>(nullptr));
    EXPECT_EQ(RValue_ToReal(none), 0);
    EXPECT_FALSE(RValue_ToBool(none));
}

TEST_F(Conversions, WrongKindsAreNamed) {
    ScopedValue text("abc");
    ScopedValue array = ScopedValue::Owning(RValue::Array(RefDynamicArrayOfRValue_Create()));
    const RValue undefined = RValue::Undefined();
    const RValue unset = RValue::Unset();
    const RValue null = {{.int64 = 0}, 0, VALUE_NULL};
    struct Case {
        std::string message;
        std::string expected;
    };
    const Case cases[] = {
        {ErrorOf([&] { RValue_ToReal(text); }), "unable to convert string \"abc\" to number"},
        {ErrorOf([&] { RValue_ToBool(text); }), "unable to convert string \"abc\" to bool"},
        {ErrorOf([&] { RValue_ToInt32(text); }), "unable to convert string \"abc\" to integer"},
        {ErrorOf([&] { RValue_ToInt64(text); }), "unable to convert string \"abc\" to int64"},
        {ErrorOf([&] { RValue_ToPtr(text); }), "no error"},
        {ErrorOf([&] { RValue_ToReal(array); }), "REAL argument incorrect type array"},
        {ErrorOf([&] { RValue_ToInt64(array); }), "INT64 argument is array"},
        {ErrorOf([&] { RValue_ToPtr(undefined); }), "PTR argument is undefined"},
        {ErrorOf([&] { RValue_ToReal(unset); }), "REAL argument is unset"},
        {ErrorOf([&] { RValue_ToInt32(null); }), "I32 argument incorrect type 12"},
        {ErrorOf([&] { RValue_Hash(unset); }), "HASH argument is unset"},
    };
    for (const Case& test : cases)
        EXPECT_EQ(test.message, test.expected);
}

TEST_F(Conversions, Hashes) {
    EXPECT_EQ(RValue_Hash(ScopedValue("abc")), CRC32_String("abc"));
    EXPECT_EQ(RValue_Hash(ScopedValue(static_cast<const char*>(nullptr))), 0xFFFFFFFF);
    EXPECT_EQ(RValue_Hash(RValue::Real(-1.5)), 0xFFFFFFFF);
    EXPECT_EQ(RValue_Hash(RValue::Undefined()), 1u);
    EXPECT_EQ(RValue_Hash(RValue::Bool(true)), RValue_Hash(RValue::Bool(false)));
}

TEST_F(TextParsing, FailuresAreToldApartFromZero) {
    bool failed = false;
    EXPECT_EQ(Str_ToReal("1e400", false, failed), INFINITE);
    EXPECT_EQ(Str_ToReal("0.7xyz", false, failed), 0.7);
    EXPECT_TRUE(Str_ToBool("True", false, failed));
    EXPECT_EQ(Str_ToInt64("0", false, failed), 0);
    EXPECT_FALSE(failed);
    for (const char* text : {"", "  ", "yes", " true"}) {
        failed = false;
        EXPECT_FALSE(Str_ToBool(text, false, failed)) << text;
        EXPECT_TRUE(failed) << text;
    }
    bool untouched = true;
    EXPECT_FALSE(Str_TryParseBool("", untouched));
    EXPECT_TRUE(untouched);
    EXPECT_EQ(ErrorOf([&] { Str_ToReal("abc", true, failed); }), "unable to convert string \"abc\" to float");
}

TEST_F(TextParsing, IntegersInEveryRadix) {
    char buffer[34];
    EXPECT_STREQ(Str_IntToText(-255, buffer, 16), "ffffff01");
    EXPECT_STREQ(Str_IntToText(INT32_MIN, buffer, 10), "-2147483648");
    EXPECT_STREQ(Str_IntToText(-1, buffer, 2), "11111111111111111111111111111111");
    EXPECT_TRUE(JS_IsRadixDigit('f', 16) && JS_IsRadixDigit('F', 16) && JS_IsRadixDigit('z', 36));
    EXPECT_FALSE(JS_IsRadixDigit('g', 16) || JS_IsRadixDigit('8', 8) || JS_IsRadixDigit('!', 36));
}

TEST_F(TextParsing, BlanksAroundNumbers) {
    for (int blank : {0x20, 0x09, 0x0D, 0xA0, 0x2003, 0x2028, 0x3000, 0xFEFF, 0xE000, 0x10FFFD})
        EXPECT_TRUE(JS_IsWhiteSpace(blank)) << std::hex << blank;
    for (int other : {0x00, 0x08, 0x0E, 0x30, 0x85, 0xA1, 0x3B1, 0x20AC, 0x110000})
        EXPECT_FALSE(JS_IsWhiteSpace(other)) << std::hex << other;
}

} // namespace
