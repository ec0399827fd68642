#include "script/code.h"
#include "script/intrinsics/builtin_tables.h"
#include "script/methods.h"
#include "script/script_world.h"
#include "script/variables.h"
#include "support/call_builtin.h"
#include "value/ref_array.h"

namespace {

std::vector<double> Received;
int SeenCount; // what argument_count would say

void Script(CInstance*, CInstance*, RValue& result, int argc, RValue** args) {
    Received.clear();
    for (int index = 0; index < argc; ++index)
        Received.push_back(args[index]->real);
    SeenCount = VM_ArgumentCount;
    result = RValue::String("done");
}
void PrepareGame(CInstance*, CInstance*, RValue& result, int, RValue**) { result = RValue::String("set up"); }
void Event(CInstance*, CInstance*) { Received = {-1}; }

void Builtin(RValue& result, CInstance*, CInstance*, int argc, RValue*) { result = RValue::Real(argc); }

} // namespace

class Scripts : public ScriptWorld {
  protected:
    Scripts() {
        Function_Add("builtin", Builtin, -1);
        Compile({{"zvl_Script_jump", reinterpret_cast<void (*)()>(Script), nullptr},
                 {"zvl_Object_obj_ball_Step_0", reinterpret_cast<void (*)()>(Event), nullptr},
                 {"zvl_GlobalScript_setup", reinterpret_cast<void (*)()>(PrepareGame), nullptr}});
        LoadScripts({"zvl_Script_jump", "", "plain"});
    }

    // Calls one of the script functions as game code does.
    static ScopedValue Call(const char* name, std::vector<RValue> args) {
        return CallBuiltinFor(nullptr, Script_Builtins(), name, std::move(args));
    }
};

TEST_F(Scripts, OneInAGameWithoutCodeStopsTheLoad) {
    LinkRecord = {};
    EXPECT_EQ(ErrorOf([] { LoadScripts({"lost"}); }), "COMPILATION ERROR in Script: lost\n");
}

TEST_F(Scripts, AreFoundByEveryNameTheyHave) {
    EXPECT_EQ(Script_FindByName("jump"), FIRST_SCRIPT_ID);
    EXPECT_EQ(Script_FindByName("zvl_Script_jump"), FIRST_SCRIPT_ID);
    EXPECT_EQ(Script_FindByName("plain"), FIRST_SCRIPT_ID + 2);
    EXPECT_EQ(Script_FindByName("walk"), -1);
    EXPECT_EQ(Script_FindIndex("jump"), -1);
    EXPECT_FALSE(Script_Exists(1)); // the empty place
    EXPECT_TRUE(Script_Exists(FIRST_SCRIPT_ID + 2));

    EXPECT_EQ(TextOf(Call("script_get_name", {RValue::Real(FIRST_SCRIPT_ID)})), "jump");
    ScopedValue method;
    Method_Bind(method, nullptr, FIRST_SCRIPT_ID);
    EXPECT_EQ(TextOf(Call("script_get_name", {method})), "zvl_Script_jump");
    EXPECT_EQ(Method_GetFunctionId(RValue_GetMethod(method)), FIRST_SCRIPT_ID);
    EXPECT_EQ(TextOf(Call("script_get_name", {RValue::Real(0)})), "builtin");
    EXPECT_EQ(TextOf(Call("script_get_name", {RValue::Real(77)})), "<unknown>");
    EXPECT_EQ(TextOf(Call("script_get_name", {RValue::Real(-3)})), "<undefined>");
}

TEST_F(Scripts, RunWithTheirArguments) {
    const RValue jump = RValue::Real(FIRST_SCRIPT_ID);
    EXPECT_EQ(TextOf(Call("script_execute", {jump, RValue::Real(1), RValue::Real(2)})), "done");
    EXPECT_EQ(Received, (std::vector<double>{1, 2}));
    EXPECT_EQ(SeenCount, 2);
    EXPECT_EQ(VM_ArgumentCount, 0);
    EXPECT_EQ(Call("script_execute", {RValue::Real(0), jump, jump, jump}).real, 3);
    EXPECT_EQ(ErrorOf([&] { Call("script_execute", {RValue::Real(FIRST_SCRIPT_ID + 1)}); }),
              "Trying to execute non-existing script.");
}

TEST_F(Scripts, TakeArgumentsFromAnArray) {
    ScopedValue array;
    Array_CreateReals(array, 5, 10.0, 11.0, 12.0, 13.0, 14.0);
    const struct {
        double offset, count;
        std::vector<double> received;
    } cases[] = {
        {2, 10, {12, 13, 14}},
        {1, 2, {11, 12}},
        {5, 1, {}},
        {0, -1, {}},
    };
    const RValue jump = RValue::Real(FIRST_SCRIPT_ID);
    for (const auto& c : cases) {
        Call("script_execute_ext", {jump, array, RValue::Real(c.offset), RValue::Real(c.count)});
        EXPECT_EQ(Received, c.received) << c.offset << ", " << c.count;
    }
    EXPECT_EQ(ErrorOf([&] {
                  Call("script_execute_ext", {jump, array, RValue::Real(6)});
              }),
              "array base offset 6 is out of range 0..5");
    EXPECT_EQ(ErrorOf([&] {
                  Call("script_execute_ext", {jump, jump});
              }),
              "script_execute_ext : argument 2 is not an array");

    // More than any native stack would hold.
    ScopedValue longArray = ScopedValue::Owning(RValue::Array(RefDynamicArrayOfRValue_Create()));
    longArray.array->SetLength(1000000);
    Call("script_execute_ext", {jump, longArray});
    EXPECT_EQ(Received.size(), 1000000u);
}

TEST_F(Scripts, CompiledEntriesAreCalledAsTheirNamesSay) {
    ScopedValue result;
    CCode event(1);
    Code_Run(GlobalObject, GlobalObject, &event, result);
    EXPECT_EQ(Received, std::vector<double>{-1});
    CCode globalScript(2 | 0x80000000);
    EXPECT_EQ(globalScript.index, 2);
    Code_Run(GlobalObject, GlobalObject, &globalScript, result);
    EXPECT_EQ(TextOf(result), "set up");

    Code_ExecutionOff = true;
    Received = {5};
    EXPECT_TRUE(Code_Run(GlobalObject, GlobalObject, &event, result));
    Code_ExecutionOff = false;
    EXPECT_EQ(Received, std::vector<double>{5});

    EXPECT_EQ(Code_GetCode(Code_AddCode(-1)), nullptr);
    const int position = Code_AddCode(1);
    EXPECT_STREQ(Code_GetCode(position)->Name(), "zvl_Object_obj_ball_Step_0");
    EXPECT_EQ(Code_GetCode(position + 1), nullptr);
    Code_FreeList();
}
