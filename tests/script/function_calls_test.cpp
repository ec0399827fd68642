#include "script/builtin_functions.h"
#include "script/errors.h"
#include "script/methods.h"
#include "script/script_world.h"
#include "script/variables.h"
#include "value/conversions.h"
#include "value/objects/properties.h"

namespace {

// Notes down how it was called, and answers its first argument.
struct Call {
    int argc;
    WZObjectBase* self;
    std::vector<uint32_t> kinds; // of all 16 arguments
    std::string functionName;
};
Call LastCall;

void Record(RValue& result, CInstance* self, CInstance*, int argc, RValue* args) {
    LastCall = {argc, Caller_Object(self), {}, Function_CurrentName()};
    for (int index = 0; index < 16; ++index)
        LastCall.kinds.push_back(RValue_GetKind(args[index]));
    RValue_Assign(result, args[0]);
}
void Other(RValue& result, CInstance*, CInstance*, int, RValue*) { result = RValue::Real(-7); }

// A compiled script: answers the number of its arguments.
void CountArguments(CInstance*, CInstance*, RValue& result, int argc, RValue**) {
    result = RValue::Real(argc);
}

} // namespace

class FunctionCalls : public ScriptWorld {
  protected:
    FunctionCalls() {
        Function_Add("record", Record, -1);
        Function_Add("other", Other, 1);
        Function_Add("other", Record, 1); // a second entry, which no name leads to
        Compile({{"zvl_Script_count", reinterpret_cast<void (*)()>(CountArguments), nullptr}});
    }
};

TEST_F(FunctionCalls, NamesLeadToTheFirstEntryAndScriptsShadowIt) {
    int id = 99;
    EXPECT_TRUE(Code_Function_Find("other", id));
    EXPECT_EQ(id, 1);
    Function_Replace("other", Record);
    EXPECT_EQ(BuiltinFunctions[1].routine, &Record);
    EXPECT_EQ(BuiltinFunctions[2].routine, &Record);
    for (const char* unknown : {"Other", "othe", ""}) {
        EXPECT_FALSE(Code_Function_Find(unknown, id));
        EXPECT_EQ(id, -1);
    }
    LoadScripts({"other"});
    EXPECT_TRUE(Code_Function_Find("other", id));
    EXPECT_EQ(id, FIRST_SCRIPT_ID);
    const char* name = "untouched";
    BuiltinRoutine routine = nullptr;
    int count = 5;
    Function_GetInfo(3, name, routine, count);
    EXPECT_STREQ(name, "untouched");
    Function_GetInfo(1, name, routine, count);
    EXPECT_STREQ(name, "other");
    EXPECT_EQ(count, 1);
}

TEST_F(FunctionCalls, EveryWayToCallFillsUpMissingArguments) {
    ScopedValue text("hello");
    RValue* pointers[] = {&text};
    const auto expectOneArgument = [&](const RValue& result) {
        EXPECT_EQ(LastCall.argc, 1);
        EXPECT_EQ(LastCall.functionName, "record");
        EXPECT_EQ(LastCall.kinds[0], VALUE_STRING);
        for (int index = 1; index < 16; ++index)
            EXPECT_EQ(LastCall.kinds[index], VALUE_UNDEFINED);
        EXPECT_EQ(TextOf(result), "hello");
    };
    ScopedValue result;
    Function_CallBuiltin(nullptr, nullptr, result, 1, 0, pointers);
    expectOneArgument(result);

    RValue_Release(result);
    Script_CallMethod(GlobalObject, GlobalObject, result, 1, RValue::Real(0), pointers);
    expectOneArgument(result);

    ScopedValue method;
    ASSERT_TRUE(Method_Bind(method, nullptr, 0));
    RValue_Release(result);
    EXPECT_TRUE(Call_ScriptFunctionValue(GlobalObject, result, method, 1, &text));
    expectOneArgument(result);
    EXPECT_EQ(LastCall.self, GlobalObject);
    EXPECT_EQ(text.string->Holders(), 2); // the text itself and the result

    EXPECT_FALSE(Call_ScriptFunctionValue(GlobalObject, result, RValue::Real(0), 0, nullptr));
}

TEST_F(FunctionCalls, WhatNamesNoFunctionIsAnError) {
    ScopedValue result;
    const char invalid[] = "attempting to call invalid function with script index ";
    for (int id : {-1, 3, 99999, 100001})
        EXPECT_EQ(ErrorOf([&] { Function_CallBuiltin(nullptr, nullptr, result, 0, id, nullptr); }),
                  invalid + std::to_string(id));
    EXPECT_EQ(ErrorOf([&] { Script_CallMethod(nullptr, nullptr, result, 0, RValue::Int32(99999), nullptr); }),
              std::string(invalid) + "99999");
    EXPECT_EQ(ErrorOf([&] { Script_CallMethod(nullptr, nullptr, result, 0, ScopedValue("x"), nullptr); }),
              "argument is not a method, unable to call");
}
