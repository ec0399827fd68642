#include "value/object_world.h"

#include <string>
#include <vector>

#include "script/builtin_functions.h"
#include "support/runtime_error.h"
#include "value/arguments.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"

namespace {

class Arguments : public ObjectWorld {};
TEST_F(Arguments, NumbersAndNumericTexts) {
    ScopedValue twelve("12");
    ScopedValue negative("-12");
    ScopedValue hexadecimal("0x100000000");
    const RValue big = RValue::Real(3e9);
    const RValue minusOne = RValue::Real(-1);

    EXPECT_EQ(Arg_GetReal(&twelve, 0), 12);
    EXPECT_EQ(Arg_GetFloat(&negative, 0), -12);
    EXPECT_EQ(Arg_GetInt32(&big, 0), -1294967296);
    EXPECT_EQ(Arg_GetUint32(&big, 0), 3000000000);
    EXPECT_EQ(Arg_GetUint32(&minusOne, 0), 4294967295);
    EXPECT_EQ(Arg_GetInt64(&hexadecimal, 0), 0x100000000);
    EXPECT_EQ(Arg_GetInt64(&minusOne, 0), -1);
}

TEST_F(Arguments, TruthValues) {
    const RValue cases[] = {RValue::Real(0.5), RValue::Real(0.6), RValue::Undefined(), RValue::Int32(-1)};
    EXPECT_FALSE(Arg_GetBool(cases, 0));
    EXPECT_TRUE(Arg_GetBool(cases, 1));
    EXPECT_FALSE(Arg_GetBool(cases, 2));
    EXPECT_FALSE(Arg_GetBool(cases, 3));
}

TEST_F(Arguments, WrongKindsNameFunctionAndPosition) {
    const BuiltinFunction function{"move", nullptr, 3};
    CurrentBuiltin = &function;
    ScopedValue text("true");
    ScopedValue negative("-12");
    ScopedValue array = ScopedValue::Owning(RValue::Array(RefDynamicArrayOfRValue_Create()));
    const RValue args[] = {text, negative, RValue::Undefined(), array, RValue::Bool(true)};

    EXPECT_EQ(ErrorOf([&] { Arg_GetReal(args, 2); }),
              "move argument 3 incorrect type (undefined) expecting a Number (WZGR)");
    EXPECT_EQ(ErrorOf([&] { Arg_GetReal(args, 1); }),
              "move argument 2 incorrect type (string) expecting a Number (WZGR)");
    EXPECT_EQ(ErrorOf([&] { Arg_GetBool(args, 0); }),
              "move argument 1 incorrect type (string) expecting a Boolean (WZGB)");
    EXPECT_EQ(ErrorOf([&] { Arg_GetString(args, 3); }),
              "move argument 4 incorrect type (array) expecting a String (WZGS)");
    EXPECT_EQ(ErrorOf([&] { Arg_GetPtrOrInt(args, 4); }),
              "move argument 5 incorrect type (bool) expecting a Number or Pointer");
    CurrentBuiltin = nullptr;

    ErrorSuppression suppression;
    EXPECT_STREQ(Arg_GetString(args, 3), "");
    EXPECT_EQ(Arg_GetPtrOrInt(args, 4), -1);
}

TEST_F(Arguments, ScratchTextsStayInPlaceUntilTheReset) {
    std::vector<const char*> texts;
    for (int i = 0; i < 5000; ++i) {
        const RValue number = RValue::Real(i + 0.5);
        texts.push_back(Arg_GetString(&number, 0));
    }
    for (int i = 0; i < 5000; ++i)
        ASSERT_EQ(texts[i], std::to_string(i) + ".50");
    EXPECT_NE(ArgScratch_Alloc(1'000'000), nullptr);

    ScopedValue text("held by the scratch area");
    RValue_Assign(ArgScratch_AllocValue(), text);
    EXPECT_EQ(text.string->Holders(), 2);
    Arg_ResetStringScratch();
    EXPECT_EQ(text.string->Holders(), 1);
    const RValue number = RValue::Real(1);
    EXPECT_EQ(Arg_GetString(&number, 0), texts[0]); // the same room again
}

} // namespace
