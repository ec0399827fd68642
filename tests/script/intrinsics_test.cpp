#include "script/intrinsics/builtin_tables.h"
#include "script/methods.h"
#include "script/script_world.h"
#include "script/variables.h"
#include "support/call_builtin.h"
#include "value/objects/method_prototype.h"
#include "value/ref_array.h"

namespace {

// new Point(x): sets x on the struct that it builds.
void Point(CInstance* self, CInstance*, RValue&, int argc, RValue** args) {
    if (argc > 0) Caller_Object(self)->Add("px", *args[0], PROPERTY_NORMAL);
}

constexpr uint32_t CONSTRUCTOR = 0x80000000;

} // namespace

class Intrinsics : public ScriptWorld {
  protected:
    Intrinsics() {
        Compile({{"zvl_Script_Point", reinterpret_cast<void (*)()>(Point), nullptr},
                 {"zvl_Script_walk", reinterpret_cast<void (*)()>(Point), nullptr}});
        LoadScripts({"zvl_Script_Point", "zvl_Script_walk"});
        Script_Get(0)->codeIndex |= CONSTRUCTOR;
    }

    static ScopedValue Call(const char* name, std::vector<RValue> args, WZObjectBase* self = GlobalObject) {
        return CallBuiltinFor(Object_AsCaller(self), Intrinsic_Builtins(), name, std::move(args));
    }
};

TEST_F(Intrinsics, NewBuildsStructsWithTheirConstructor) {
    const ScopedValue point = Call("@@NewZVLObject@@", {RValue::Int32(FIRST_SCRIPT_ID), RValue::Real(12)});
    ASSERT_EQ(RValue_GetKind(point), VALUE_OBJECT);
    EXPECT_EQ(point.object->GetVarByName("px").real, 12);
    EXPECT_STREQ(point.object->className, "zvl_Script_Point");
    // The constructor is a global from now on, and all its structs share one prototype.
    const RValue constructor = GlobalObject->GetVarByName("Point");
    const ScopedValue again = Call("@@NewZVLObject@@", {constructor});
    EXPECT_NE(again.object, point.object);
    EXPECT_EQ(again.object->prototype, point.object->prototype);
    EXPECT_EQ(point.object->prototype, RValue_GetMethod(constructor)->statics);

    const struct {
        RValue constructor;
        const char* error;
    } mistakes[] = {
        {RValue::Real(FIRST_SCRIPT_ID + 1), "target function for 'new' must be a constructor"},
        {RValue::Real(5), "Trying to construct something that isn't a function"},
        {point, "Trying to construct something that isn't a function"},
    };
    for (const auto& mistake : mistakes)
        EXPECT_EQ(ErrorOf([&] { Call("@@NewZVLObject@@", {mistake.constructor}); }), mistake.error);
}

TEST_F(Intrinsics, LiteralsHoldWhatStandsInThem) {
    const ScopedValue a("a"), b("b"), text("x");
    const ScopedValue object = Call("@@NewObject@@", {a, RValue::Real(1), b, text});
    EXPECT_EQ(object.object->GetVarByName("a").real, 1);
    EXPECT_EQ(TextOf(object.object->GetVarByName("b")), "x");
    EXPECT_EQ(object.object->GetVarByName("b").flags, PROPERTY_NORMAL);

    const ScopedValue array = Call("@@NewZVLArray@@", {RValue::Real(1), text, RValue::Undefined()});
    ASSERT_EQ(array.array->length, 3);
    EXPECT_EQ(array.array->items[0].real, 1);
    EXPECT_EQ(TextOf(array.array->items[1]), "x");
    EXPECT_EQ(array.array->items[2].kind, VALUE_UNDEFINED);
    EXPECT_EQ(text.string->Holders(), 3);
}

TEST_F(Intrinsics, TypesHaveTheirNames) {
    ScopedValue method;
    Method_Bind(method, nullptr, FIRST_SCRIPT_ID);
    const ScopedValue text("x"), array = Call("@@NewZVLArray@@", {});
    const struct {
        RValue value;
        const char* name;
    } cases[] = {
        {RValue::Real(1), "number"},
        {RValue::Int64(1), "number"},
        {text, "string"},
        {RValue::Undefined(), "undefined"},
        {RValue::Unset(), "undefined"},
        {method, "function"},
        {RValue::Object(GlobalObject), "object"},
        {Call("@@Null@@", {}), "object"},
        {RValue::Bool(true), "boolean"},
        {array, "[[unknown]]"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(TextOf(Call("@@typeof@@", {c.value})), c.name);
}

TEST_F(Intrinsics, StaticsAreInheritedOnce) {
    WZObjectBase* statics = Method_CreatePrototype();
    Script_Get(0)->statics = statics;
    statics->Add("count", RValue::Real(1), PROPERTY_NORMAL);
    statics->GetOrAddVar(STATICS_READY_VARIABLE) = RValue::Bool(true);

    ScopedValue heir;
    Struct_NewValue(heir);
    heir.object->SetPrototype(Method_CreatePrototype());
    Call("@@CopyStatic@@", {RValue::Real(FIRST_SCRIPT_ID)}, heir.object);
    WZObjectBase* prototype = heir.object->prototype;
    EXPECT_EQ(prototype->GetVarByName("count").real, 1);
    EXPECT_EQ(prototype->FindVar(STATICS_READY_VARIABLE), nullptr);

    prototype->GetOrAddVar(STATICS_READY_VARIABLE) = RValue::Bool(true);
    statics->Add("count", RValue::Real(2), PROPERTY_NORMAL);
    Call("@@CopyStatic@@", {RValue::Real(0)}, heir.object);
    EXPECT_EQ(prototype->GetVarByName("count").real, 1);
}

TEST_F(Intrinsics, InstanceOfNeedsAFunctionThatCanTell) {
    ScopedValue method, object;
    Method_Bind(method, nullptr, FIRST_SCRIPT_ID);
    Struct_NewValue(object);
    EXPECT_EQ(ErrorOf([&] {
                  Call("@@instanceof@@", {RValue::Real(1), object});
              }),
              "Trying to look for instances of something which isn't an object");
    EXPECT_EQ(ErrorOf([&] {
                  Call("@@instanceof@@", {object, object});
              }),
              "Trying to find instances of something which isn't a function (2)");
    EXPECT_EQ(ErrorOf([&] {
                  Call("@@instanceof@@", {method, object});
              }),
              "Trying to find instances of something which isn't a function (1)");
    EXPECT_EQ(ErrorOf([&] { Call("$FAIL", {ScopedValue("100%s")}); }), "100%s");
}
