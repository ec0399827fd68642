#include "script/builtin_functions.h"
#include "script/methods.h"
#include "script/script_world.h"
#include "script/variables.h"
#include "value/objects/properties.h"
#include "value/ref_array.h"

namespace {

void Builtin(RValue& result, CInstance*, CInstance*, int, RValue*) { result = RValue::Real(42); }

// A property whose values are what was written last, times ten.
double Written;
void Get(CInstance*, CInstance*, RValue& result, int, RValue**) { result = RValue::Real(Written * 10); }
void Set(CInstance*, CInstance*, RValue&, int, RValue** args) { Written = args[0]->real; }

} // namespace

class Variables : public ScriptWorld {
  protected:
    Variables() {
        Struct_NewValue(object);
        Struct_NewValue(prototype);
        object.object->SetPrototype(prototype.object);
        id = Code_Variable_FindAlloc("speedy");
    }

    double Read(WZObjectBase* from, int index = WHOLE_VALUE) {
        ScopedValue out;
        return Variable_GetValue(from, id, index, out) ? out.real : -1;
    }

    ScopedValue object, prototype;
    int id;
};

TEST_F(Variables, NamesKeepTheirIds) {
    EXPECT_GE(id, FIRST_NAMED_VARIABLE);
    EXPECT_EQ(Code_Variable_FindAddInstance("speedy"), id);
    EXPECT_EQ(Code_Variable_FindAddGlobal("speedy"), id);
    EXPECT_STREQ(Code_Variable_GetName(id), "speedy");
    EXPECT_EQ(Code_Variable_Lookup("missing"), -1);
    EXPECT_EQ(Code_Variable_Find("missing"), -1);
    EXPECT_STREQ(Code_Variable_GetName(FIRST_NAMED_VARIABLE + 999), "<unknown variable>");
    // The link record of a compiled game brings ids of its own.
    Code_Variable_AddName("linked", FIRST_NAMED_VARIABLE + 500);
    EXPECT_EQ(Code_Variable_Lookup("linked"), FIRST_NAMED_VARIABLE + 500);
    EXPECT_EQ(Code_Variable_FindAlloc("next"), FIRST_NAMED_VARIABLE + 501);
    EXPECT_EQ(Code_Variable_FindAlloc(""), FIRST_NAMED_VARIABLE + 502);
}

TEST_F(Variables, WritesNeverReachThePrototypeButForItsProperties) {
    EXPECT_EQ(Read(object.object), -1);
    Variable_SetValue(prototype.object, id, WHOLE_VALUE, RValue::Real(3));
    EXPECT_EQ(Read(object.object), 3);
    Variable_SetValue(object.object, id, WHOLE_VALUE, RValue::Real(4));
    EXPECT_EQ(Read(object.object), 4);
    EXPECT_EQ(Read(prototype.object), 3);
    EXPECT_EQ(object.object->FindVar(id)->flags, PROPERTY_NORMAL);

    id = Code_Variable_FindAlloc("tenfold");
    prototype.object->AddObject("tenfold", Property_Create(nullptr, Get, Set), PROPERTY_NORMAL);
    Variable_SetValue(object.object, id, WHOLE_VALUE, RValue::Real(7));
    EXPECT_EQ(Written, 7);
    EXPECT_EQ(Read(object.object), 70);
}

TEST_F(Variables, ElementsAreReadAndWrittenByIndex) {
    Variable_SetValue(object.object, id, 2, RValue::Real(9));
    EXPECT_EQ(Read(object.object, 2), 9);
    EXPECT_EQ(Read(object.object, 0), 0);
    ScopedValue out;
    IndexOutOfRange.set = false;
    EXPECT_FALSE(Variable_GetValue(object.object, id, 3, out));
    EXPECT_TRUE(IndexOutOfRange.set);
    EXPECT_EQ(IndexOutOfRange.length, 3);
    // Descending into an array that is not there yet makes it.
    const int fresh = Code_Variable_FindAlloc("fresh");
    EXPECT_TRUE(Variable_GetValue(object.object, fresh, 1, out, true, true));
    EXPECT_EQ(RValue_GetKind(out), VALUE_PTR);
}

TEST_F(Variables, GlobalsNamedLikeFunctionsReadAsThem) {
    Function_Add("answer", Builtin, 0);
    const int answer = Code_Variable_FindAlloc("answer");
    ScopedValue method, result;
    ASSERT_TRUE(Variable_GetGlobal(answer, WHOLE_VALUE, method));
    Call_ScriptFunctionValue(GlobalObject, result, method, 0, nullptr);
    EXPECT_EQ(result.real, 42);

    EXPECT_FALSE(Variable_GetGlobal(id, WHOLE_VALUE, result));
    EXPECT_FALSE(GlobalObject->VarExists(Code_Variable_GetName(id))) << "asking makes none";
    Variable_SetGlobal(answer, WHOLE_VALUE, RValue::Real(1));
    ASSERT_TRUE(Variable_GetGlobal(answer, WHOLE_VALUE, result));
    EXPECT_EQ(result.real, 1);
}

TEST_F(Variables, ScopesAreSearchedFromTheInnermostOutwards) {
    ScopedValue out;
    WZObjectBase* inner = Locals_Create(2);
    inner->SetPrototype(GlobalObject);
    GlobalScope = inner;
    Variable_SetScoped(id, WHOLE_VALUE, RValue::Real(1)); // nowhere yet: the innermost scope takes it
    EXPECT_EQ(Read(inner), 1);
    const int outer = Code_Variable_FindAlloc("outer");
    Variable_SetGlobal(outer, WHOLE_VALUE, RValue::Real(2));
    Variable_SetScoped(outer, WHOLE_VALUE, RValue::Real(3));
    EXPECT_TRUE(Variable_GetGlobal(outer, WHOLE_VALUE, out));
    EXPECT_EQ(out.real, 3);

    GlobalObject->FindVar(outer)->flags = PROPERTY_WRITABLE;
    EXPECT_FALSE(Variable_DeleteScoped(outer, WHOLE_VALUE));
    EXPECT_TRUE(Variable_DeleteScoped(id, WHOLE_VALUE));
    EXPECT_FALSE(Variable_GetScoped(id, WHOLE_VALUE, out));
}
