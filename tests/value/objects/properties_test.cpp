#include "value/object_world.h"

#include <cmath>
#include <limits>
#include <string>

#include "script/variables.h"
#include "support/runtime_error.h"

namespace {

constexpr double INFINITE = std::numeric_limits<double>::infinity();
constexpr double NOT_A_NUMBER = std::numeric_limits<double>::quiet_NaN();

class Properties : public ObjectWorld {};

// --- functions of game code, as the structs of these tests have them ---

void AnswerStruct(RValue& result, CInstance*, CInstance*, int, RValue*) { JS_NewPlainObject(result); }
void AnswerText(RValue& result, CInstance*, CInstance*, int, RValue*) { RValue_SetString(result, " 42 "); }
void AnswerWidth(RValue& result, CInstance* self, CInstance*, int, RValue*) {
    RValue_CopyConstruct(result, *reinterpret_cast<WZObjectBase*>(self)->FindVarByName("width"));
}
void StoreWidth(RValue&, CInstance* self, CInstance*, int, RValue* args) {
    reinterpret_cast<WZObjectBase*>(self)->Add("width", args[0], PROPERTY_NORMAL);
}

// --- conversions ---

TEST_F(Properties, TextsBecomeNumbers) {
    const struct {
        const char* text;
        double number;
    } cases[] = {
        {"", 0},
        {" \t\n", 0},
        {"  12 ", 12},
        {"\xC2\xA0-1.5e3\xE2\x80\xA8", -1500},
        {".5", 0.5},
        {"0x1F", 31},
        {"0x", NOT_A_NUMBER},
        {"0x1G", NOT_A_NUMBER},
        {"1X5", NOT_A_NUMBER},
        {"12abc", NOT_A_NUMBER},
        {"-", NOT_A_NUMBER},
        {"inf", NOT_A_NUMBER},
        {"Infinity ", INFINITE},
        {"-Infinity", -INFINITE},
    };
    for (const auto& [text, number] : cases) {
        ScopedValue out;
        EXPECT_EQ(JS_ToNumber(out, ScopedValue(text)), JS_DONE);
        ASSERT_EQ(out.kind, VALUE_REAL) << text;
        EXPECT_TRUE(out.real == number || (std::isnan(out.real) && std::isnan(number))) << text << out.real;
    }
    ScopedValue out;
    JS_ToNumber(out, ScopedValue("0xFFFFFFFFFF"));
    EXPECT_EQ(out.kind, VALUE_INT64);
    EXPECT_EQ(out.int64, 0xFFFFFFFFFF);
    JS_ToNumber(out, ScopedValue("0x1F"), true);
    EXPECT_EQ(out.kind, VALUE_INT64);
}

TEST_F(Properties, NumbersWrapIntoThirtyTwoBits) {
    const struct {
        double number, asInt32, asUint32;
    } cases[] = {
        {2147483648.0, -2147483648.0, 2147483648.0},
        {-1, -1, 4294967295.0},
        {-1.9, -1, 4294967295.0},
        {4294967297.0, 1, 1},
        {-4294967298.0, -2, 4294967294.0},
        {INFINITE, 0, 0},
        {NOT_A_NUMBER, 0, 0},
    };
    for (const auto& [number, asInt32, asUint32] : cases) {
        RValue out;
        JS_ToInt32(out, RValue::Real(number));
        EXPECT_EQ(out.real, asInt32) << number;
        JS_ToUint32(out, RValue::Real(number));
        EXPECT_EQ(out.real, asUint32) << number;
    }
}

TEST_F(Properties, ValuesBecomeTexts) {
    const struct {
        RValue value;
        const char* text;
        bool truth;
    } cases[] = {
        {RValue::Int32(5), "5", true},
        {RValue::Real(-0.0), "0", false},
        {RValue::Real(0.1), "0.1", true},
        {RValue::Real(NOT_A_NUMBER), "NaN", false},
        {RValue::Real(-INFINITE), "-Infinity", true},
        {RValue::Bool(true), "true", true},
        {RValue::Undefined(), "undefined", false},
    };
    for (const auto& [value, text, truth] : cases) {
        ScopedValue out;
        EXPECT_EQ(JS_ToString(out, value), JS_DONE);
        EXPECT_STREQ(RValue_GetText(out), text);
        EXPECT_EQ(JS_ToBoolean(value), truth) << text;
    }
}

TEST_F(Properties, StructsConvertThroughTheirFunctions) {
    WZObjectBase* object = NewStruct(GlobalObject, "object");
    ScopedValue out;
    EXPECT_EQ(JS_ToNumber(out, RValue::Object(object)), JS_FAILED);

    object->AddObject("valueOf", JS_NewFunctionObject(AnswerStruct, 0, false), PROPERTY_NORMAL);
    object->AddObject("toString", JS_NewFunctionObject(AnswerText, 0, false), PROPERTY_NORMAL);
    EXPECT_EQ(JS_ToNumber(out, RValue::Object(object)), JS_DONE);
    EXPECT_EQ(out.real, 42);
    RValue equal;
    JS_AbstractEquals(equal, RValue::Object(object), RValue::Real(42));
    EXPECT_EQ(equal.real, 1);
}

// --- comparisons ---

TEST_F(Properties, EqualityAndOrder) {
    const ScopedValue one("1"), ab("ab"), abc("abc"), accent("\xC3\xA9");
    const ScopedValue object = NewStruct();
    const ScopedValue other = NewStruct();
    const RValue null{{.int64 = 0}, 0, VALUE_NULL};
    constexpr double NONE = -1; // not comparable
    const struct {
        RValue left, right;
        bool equal, strictlyEqual;
        double less;
    } cases[] = {
        {RValue::Real(1), RValue::Int64(1), true, true, 0},
        {RValue::Real(1), one, true, false, 0},
        {one, RValue::Int32(2), false, false, 1},
        {RValue::Bool(true), one, true, false, 0},
        {RValue::Bool(true), RValue::Real(1), true, true, 0},
        {RValue::Undefined(), null, true, false, NONE},
        {RValue::Undefined(), RValue::Real(0), false, false, NONE},
        {RValue::Real(NOT_A_NUMBER), RValue::Real(NOT_A_NUMBER), false, false, NONE},
        {RValue::Real(0.0), RValue::Real(-0.0), true, true, 0},
        {RValue::Real(-INFINITE), RValue::Real(INFINITE), false, false, 1},
        {ab, abc, false, false, 1},
        {abc, ab, false, false, 0},
        {abc, accent, false, false, 1},
        {ab, ab, true, true, 0},
    };
    for (size_t i = 0; i < std::size(cases); ++i) {
        const auto& [left, right, equal, strictlyEqual, less] = cases[i];
        RValue out;
        EXPECT_EQ(JS_AbstractEquals(out, left, right), JS_DONE);
        EXPECT_EQ(out.real, equal) << i;
        JS_AbstractEquals(out, right, left);
        EXPECT_EQ(out.real, equal) << i;
        EXPECT_EQ(JS_StrictEquals(left, right), strictlyEqual) << i;
        EXPECT_EQ(JS_AbstractRelational(out, left, right, true), JS_DONE);
        EXPECT_EQ(out.kind == VALUE_UNDEFINED ? NONE : out.real, less) << i;
    }
    RValue out;
    JS_AbstractEquals(out, object, other);
    EXPECT_EQ(out.real, 0);
    EXPECT_TRUE(JS_StrictEquals(object, object));
    EXPECT_EQ(ErrorOf([&] { JS_AbstractRelational(out, object, one, false); }),
              "Comparison failed to convert left argument to primitive value.");
    EXPECT_EQ(ErrorOf([&] { JS_AbstractEquals(out, one, object); }),
              "Failed to convert right-hand-side of == to a primitive.");
}

// --- properties ---

TEST_F(Properties, AttributesDecideWhatMayChange) {
    WZObjectBase* object = NewStruct(GlobalObject, "object");
    const auto define = [&](const char* name, double number, uint32_t attributes, bool strict = false) {
        RValue value = RValue::Real(number);
        value.flags = attributes;
        return JS_DefineOwnProperty(object, name, value, strict);
    };
    const auto read = [&](const char* name) {
        ScopedValue value;
        JS_GetValue(object, value, name);
        return value.kind == VALUE_REAL ? value.real : -1;
    };
    EXPECT_EQ(define("fixed", 1, 0), 1);
    EXPECT_EQ(define("fixed", 2, 0), 0);
    EXPECT_EQ(define("fixed", 2, 0, true), 2);
    EXPECT_EQ(define("fixed", 1, 0), 1) << "nothing changes";
    JS_PutValue(object, RValue::Real(3), "fixed");
    EXPECT_EQ(read("fixed"), 1);
    EXPECT_EQ(ErrorOf([&] { JS_PutValue(object, RValue::Real(3), "fixed", true); }), "NoMessage");
    EXPECT_FALSE(JS_DeleteProperty(object, "fixed", false));
    EXPECT_EQ(ErrorOf([&] { JS_DeleteProperty(object, "fixed", true); }),
              "Trying to delete a non-configurable variable in a strict mode script.");

    EXPECT_EQ(define("written", 1, PROPERTY_WRITABLE), 1);
    JS_PutValue(object, RValue::Real(2), "written");
    EXPECT_EQ(read("written"), 2);
    EXPECT_EQ(define("written", 2, PROPERTY_NORMAL), 0) << "it may not become configurable";

    JS_PutValue(object, RValue::Real(4), "free");
    EXPECT_EQ(object->FindVarByName("free")->flags, PROPERTY_NORMAL);
    EXPECT_TRUE(JS_DeleteProperty(object, "free", true));
    EXPECT_FALSE(object->HasVar("free"));

    object->flags &= ~OBJECT_EXTENSIBLE;
    JS_PutValue(object, RValue::Real(1), "new");
    EXPECT_FALSE(object->HasVar("new"));
}

TEST_F(Properties, GettersAndSettersWorkOnTheObjectThatIsAsked) {
    WZObjectBase* prototype = NewStruct(GlobalObject, "prototype");
    WZObjectBase* object = NewStruct(GlobalObject, "object");
    object->SetPrototype(prototype);
    object->AddInt("width", 5, PROPERTY_NORMAL);

    WZObjectBase* accessor = WZObjectBase_Alloc(2, VALUE_UNSET, OBJECT_GETTER_SETTER, false);
    prototype->AddObject("size", accessor, PROPERTY_NORMAL);
    const auto read = [&] {
        ScopedValue value;
        JS_GetValue(object, value, "size");
        return value;
    };
    EXPECT_EQ(read().kind, VALUE_UNDEFINED);
    JS_PutValue(object, RValue::Real(6), "size"); // nobody takes it
    EXPECT_FALSE(object->HasVar("size"));

    for (const auto& [variable, routine] : {std::pair{0, &AnswerWidth}, std::pair{1, &StoreWidth}}) {
        CScriptRef* function = JS_NewFunctionObject(routine, 0, false);
        function->boundSelf = RValue::Object(prototype); // where it was written
        accessor->GetSlot(variable) = RValue::Object(function);
        GC_WriteBarrier(accessor, function);
    }
    EXPECT_EQ(read().real, 5);
    JS_PutValue(object, ScopedValue("wide"), "size");
    EXPECT_STREQ(RValue_GetText(read()), "wide");
    EXPECT_FALSE(prototype->HasVar("width"));
}

TEST_F(Properties, ArgumentsObjectsHoldTheCall) {
    CScriptRef* function = JS_NewFunctionObject(AnswerText, 3, true);
    GlobalObject->AddObject("function", function, PROPERTY_NORMAL);
    RValue args[] = {RValue::Real(1), RValue::String("two")};
    ScopedValue value;
    JS_NewArgumentsObject(value, RValue::Object(function), 2, args, false);
    GlobalObject->Add("arguments", value, PROPERTY_NORMAL);
    RValue_Free(args[1]);

    const auto read = [&](const char* name) {
        ScopedValue out;
        JS_GetValue(value.object, out, name);
        return out;
    };
    EXPECT_EQ(read("length").real, 2);
    EXPECT_EQ(read("callee").object, function);
    EXPECT_STREQ(RValue_GetText(read("1")), "two");
    EXPECT_EQ(read("2").kind, VALUE_UNDEFINED) << "declared, but not given";
    EXPECT_EQ(read("3").kind, VALUE_UNSET);
    JS_PutValue(value.object, ScopedValue("changed"), "0");
    EXPECT_STREQ(RValue_GetText(read("0")), "changed");
    EXPECT_TRUE(JS_DeleteProperty(value.object, "0", false));
    EXPECT_EQ(read("0").kind, VALUE_UNDEFINED);
}

TEST_F(Properties, InstancesAreKnownByTheirPrototypes) {
    CScriptRef* function = JS_NewFunctionObject(AnswerText, 0, true);
    GlobalObject->AddObject("function", function, PROPERTY_NORMAL);
    WZObjectBase* object = NewStruct(GlobalObject, "object");
    EXPECT_EQ(JS_InstanceOfTest(function, RValue::Object(object)), 2);
    WZObjectBase* prototype = NewStruct(GlobalObject, "prototype");
    function->GetSlot(0) = RValue::Object(prototype);
    GC_WriteBarrier(function, prototype);
    EXPECT_EQ(JS_InstanceOfTest(function, RValue::Object(object)), 0);
    object->SetPrototype(NewStruct(GlobalObject, "between"));
    object->prototype->SetPrototype(prototype);
    EXPECT_EQ(JS_InstanceOfTest(function, RValue::Object(object)), 1);
    EXPECT_EQ(JS_InstanceOfTest(function, RValue::Real(1)), 0);
}

} // namespace
