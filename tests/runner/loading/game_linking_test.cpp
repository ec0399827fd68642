#include <gtest/gtest.h>

#include "runner/loading/game_linking.h"
#include "runner/registration/function_registration.h"
#include "script/builtin_functions.h"
#include "script/link_record.h"
#include "script/variables.h"

TEST(GameLinking, FillsTheIdsOfACompiledGame) {
    LinkedVariableRef own[] = {{"acceleration", -1}, {"score_left", -1}}, late{"score_right", -1};
    LinkedVariableRef* variables[] = {&own[0], &own[1], &late, nullptr};
    LinkedFunctionRef clamp{"clamp", 0}, missing{"clump", 0};
    LinkedFunctionRef* functions[] = {&clamp, &missing, nullptr};
    LinkedCodeEntry step{"zvl_Object_obj_ball_Step_0", 100000};
    LinkedEvent events[] = {{step.name, nullptr, &step}};
    LinkRecord.instanceVariableCount = LinkRecord.globalVariableCount = 2;
    LinkRecord.variables = variables;
    LinkRecord.functions = functions;
    LinkRecord.events = events;
    LinkRecord.codeEntryCount = 1;
    InitZVLFunctions({});

    Link_RegisterVariables();
    EXPECT_EQ(own[0].id, FIRST_NAMED_VARIABLE);
    EXPECT_EQ(own[1].id, FIRST_NAMED_VARIABLE + 1);
    EXPECT_EQ(late.id, -1);
    Link_ResolveReferences();
    EXPECT_EQ(own[1].id, Code_Variable_Lookup("score_left"));
    EXPECT_EQ(late.id, FIRST_NAMED_VARIABLE + 2);
    EXPECT_EQ(BuiltinFunctions[clamp.id].name, "clamp");
    EXPECT_EQ(missing.id, -1);
    EXPECT_EQ(step.id, 100000); // nobody calls an event by its name

    LinkRecord = {};
    Function_FreeAll();
}
