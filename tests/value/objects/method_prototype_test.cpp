#include "value/object_world.h"

#include "script/variables.h"
#include "value/objects/method_prototype.h"

namespace {

class MethodPrototypes : public ObjectWorld {};

TEST_F(MethodPrototypes, MethodsAreCalledByTheirFunctionsName) {
    CScriptRef* method = JS_NewFunctionObject(Method_ToString, 0, false);
    auto textOf = [&] {
        ScopedValue text;
        Method_ToString(text, reinterpret_cast<CInstance*>(method), nullptr, 0, nullptr);
        return std::string(RValue_GetText(text));
    };
    method->functionName = nullptr;
    EXPECT_EQ(textOf(), "function");
    method->functionName = "jump";
    EXPECT_EQ(textOf(), "function jump");

    // Game code can give the routine to a struct.
    ScopedValue text;
    Method_ToString(text, reinterpret_cast<CInstance*>(NewStruct(GlobalObject, "plain")), nullptr, 0,
                    nullptr);
    EXPECT_STREQ(RValue_GetText(text), "function");
}

TEST_F(MethodPrototypes, VariablesExistInTheObjectOrItsPrototype) {
    WZObjectBase* prototype = Method_CreatePrototype();
    WZObjectBase* object = NewStruct(GlobalObject, "object");
    object->SetPrototype(prototype);
    object->AddInt("own", 1, PROPERTY_NORMAL);
    object->AddInt("x", 1, PROPERTY_NORMAL); // instances have a built-in variable of this name
    prototype->AddInt("inherited", 1, PROPERTY_NORMAL);
    Code_Variable_FindAlloc("elsewhere");

    EXPECT_TRUE(object->VarExists("own"));
    EXPECT_TRUE(object->VarExists("x"));
    EXPECT_TRUE(object->VarExists("inherited"));
    EXPECT_TRUE(object->VarExists("toString"));
    EXPECT_FALSE(object->VarExists("elsewhere"));
    EXPECT_FALSE(object->VarExists("no such name"));

    MemoryReport_AddMember(object, "totalUsed", int64_t(1) << 40);
    EXPECT_EQ(object->FindVarByName("totalUsed")->int64, int64_t(1) << 40);
    MemoryReport_AddMember(nullptr, "totalUsed", 1);
}

} // namespace
