#include "value/object_world.h"

#include <limits>
#include <string>

#include "script/errors.h"
#include "script/methods.h"
#include "support/runtime_error.h"
#include "value/objects/properties.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"
#include "value/text/text_form.h"
#include "value/upcalls.h"

namespace {

class TextForm : public ObjectWorld {};
class Operators : public ObjectWorld {};
std::string Text(const RValue& value) {
    std::string text;
    RValue_AppendAsText(text, value);
    return text;
}

ScopedValue Struct() {
    ScopedValue value;
    Struct_NewValue(value);
    Struct_InitAsObject(value);
    return value;
}

TEST_F(TextForm, Numbers) {
    constexpr double INFINITE = std::numeric_limits<double>::infinity();
    EXPECT_EQ(Text(RValue::Real(3)), "3");
    EXPECT_EQ(Text(RValue::Real(2.5)), "2.50");
    EXPECT_EQ(Text(RValue::Real(-0.0)), "0");
    EXPECT_EQ(Text(RValue::Real(1e18)), "1000000000000000000");
    EXPECT_EQ(Text(RValue::Real(1e20)), "100000000000000000000.00");
    EXPECT_EQ(Text(RValue::Real(-1e300)).size(), 305u);
    EXPECT_EQ(Text(RValue::Real(std::numeric_limits<double>::quiet_NaN())), "NaN");
    EXPECT_EQ(Text(RValue::Real(-INFINITE)), "-inf");
    EXPECT_EQ(Text(RValue::Int64(INT64_MIN)), "-9223372036854775808");
    EXPECT_EQ(Text(RValue::Bool(true)), "1");
    EXPECT_EQ(Text(RValue::Undefined()), "undefined");
    EXPECT_EQ(Text(RValue::Ptr(nullptr)), "null");
    EXPECT_EQ(ErrorOf([] { Text(RValue::Unset()); }), "STRING argument is unset");
}

TEST_F(TextForm, ContainersQuoteTheirStringsAndEnd) {
    ScopedValue inner = ScopedValue::Owning(RValue::Array(RefDynamicArrayOfRValue_Create()));
    ScopedValue array = ScopedValue::Owning(RValue::Array(RefDynamicArrayOfRValue_Create()));
    EXPECT_EQ(Text(inner), "[  ]");
    inner.array->Push(RValue::Real(2));
    array.array->Push(RValue::Real(1));
    array.array->Push(ScopedValue("a"));
    array.array->Push(inner);
    EXPECT_EQ(Text(array), "[ 1,\"a\",[ 2 ] ]");
    array.array->Push(array);
    EXPECT_EQ(Text(array), "[ 1,\"a\",[ 2 ],\"Warning: recursive array found\" ]");
    EXPECT_EQ(Text(ScopedValue("outside")), "outside");

    ScopedValue nested = ScopedValue::CopyOf(inner);
    for (int i = 0; i < 100'000; ++i) {
        ScopedValue outer = ScopedValue::Owning(RValue::Array(RefDynamicArrayOfRValue_Create()));
        outer.array->Push(nested);
        nested = std::move(outer);
    }
    EXPECT_NE(Text(nested).find("recursive"), std::string::npos); // instead of a stack overflow
}

TEST_F(TextForm, StructsRunTheirToString) {
    ScopedValue value = Struct();
    value.object->AddString("name", "x", PROPERTY_NORMAL);
    EXPECT_EQ(Text(value), "{ name : \"x\" }");
    value.object->Add("self", value, PROPERTY_NORMAL);
    EXPECT_NE(Text(value).find("\"Warning: recursive struct found\""), std::string::npos);

    auto hello = [](RValue& result, CInstance*, CInstance*, int, RValue*) {
        RValue_SetString(result, "hello");
    };
    value.object->AddObject("toString", JS_NewFunctionObject(hello, 0, false), PROPERTY_NORMAL);
    EXPECT_EQ(Text(value), "hello");

    auto fail = [](RValue&, CInstance*, CInstance*, int, RValue*) { Error_Raise("no text"); };
    value.object->AddObject("toString", JS_NewFunctionObject(fail, 0, false), PROPERTY_NORMAL);
    EXPECT_EQ(ErrorOf([&] { Text(value); }), "no text");
    EXPECT_EQ(Text(ScopedValue("not in quotes")), "not in quotes"); // the error left no container open
    EXPECT_FALSE(ToText_IsVisited(value.object));
}

// --- the arithmetic of compiled game code ---

TEST_F(Operators, TheLeftSideDecides) {
    RValue number = RValue::Int32(5);
    number += 0.5;
    EXPECT_EQ(number.kind, VALUE_REAL);
    EXPECT_EQ(number.real, 5.5);

    number = RValue::Int32(5);
    number += RValue::Int64((int64_t(1) << 40) + 2);
    EXPECT_EQ(number.kind, VALUE_INT32);
    EXPECT_EQ(number.int32, 7);

    number = RValue::Int32(INT32_MAX);
    ++number;
    EXPECT_EQ(number.int32, INT32_MIN);
    number -= RValue::Int32(1);
    EXPECT_EQ(number.int32, INT32_MAX);

    number = RValue::Int32(-3);
    number *= RValue::Int64(int64_t(1) << 40);
    EXPECT_EQ(number.kind, VALUE_INT64);
    EXPECT_EQ(number.int64, -3 * (int64_t(1) << 40));
    number *= RValue::Real(0.5);
    EXPECT_EQ(number.kind, VALUE_REAL);
    EXPECT_EQ((-RValue::Real(2)).real, -2);

    number = RValue::Bool(true);
    number.flags = PROPERTY_NORMAL;
    number += RValue::Real(2);
    EXPECT_EQ(number.kind, VALUE_BOOL);
    EXPECT_EQ(number.real, 3);
    EXPECT_EQ(number.flags, PROPERTY_NORMAL);

    EXPECT_TRUE(RValue::Real(1) < 2);
    EXPECT_FALSE(RValue::Real(1.999999) < 2);
    EXPECT_FALSE(RValue::Undefined() < 2); // not comparable
}

TEST_F(Operators, Texts) {
    ScopedValue ab("ab");
    ScopedValue text("text");
    text += ab;
    EXPECT_STREQ(RValue_GetText(text), "textab");

    ScopedValue count = ScopedValue::Owning(RValue::Real(3));
    count *= ab;
    EXPECT_STREQ(RValue_GetText(count), "ababab");
    count = ScopedValue::Owning(RValue::Real(0));
    count *= ab;
    EXPECT_EQ(count.kind, VALUE_STRING);
    EXPECT_STREQ(RValue_GetText(count), "");

    ScopedValue seven("7");
    seven -= RValue::Real(2);
    EXPECT_EQ(seven.kind, VALUE_REAL);
    EXPECT_EQ(seven.real, 5);

    EXPECT_EQ(ErrorOf([&] { text += 1; }), "unable to add a number to string");
    EXPECT_EQ(ErrorOf([&] { ab *= RValue::Real(3); }), "invalid type for *= lhs=ab (type=1), rhs=3 (type=0)");
    EXPECT_EQ(ErrorOf([] {
                  RValue undefined = RValue::Undefined();
                  undefined += 1;
              }),
              "unable to add undefined to a string");
    EXPECT_STREQ(RValue_GetText(text), "textab");
}

} // namespace
