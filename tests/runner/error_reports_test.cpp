// What error reports say about the place where game code fails.
#include <iostream>

#include <gmock/gmock.h>
#include <unistd.h>

#include "host/desktop/dialogs.h"
#include "room/cameras/cameras.h"
#include "room/layers/layers.h"
#include "room/live_room.h"
#include "script/reports/running_part.h"
#include "script/scripts.h"
#include "support/played_game.h"
#include "support/script_pieces.h"

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;

namespace {

// Reads a variable that nobody has set, and notes the report.
constexpr char FAIL[] = R"(
        push.i.e -1
        conv.i.v
        push.i position caught
        conv.i.v
        call.i @@try_hook@@ 2
        popz.v
        push.v self.missing
        exit.i
    caught:
        push.v value.longMessage
        push.v global.notes
        add.v.v
        pop.v.v global.notes
        call.i @@finish_catch@@ 0
        popz.v)";

} // namespace

TEST(ErrorReports, NameWhatWasGoingOn) {
    packer::GameBuilder game;
    game.objects = {{.name = "obj_parent", .events = {{"Step", FAIL}}},
                    {.name = "obj_child", .parent = "obj_parent"}};
    game.rooms = {
        {.name = "room_start",
         .creationCode = FAIL,
         .layers = {{.name = "Instances", .instances = {{.object = "obj_child", .creationCode = FAIL}}}}}};
    PlayedGame played(game);
    const std::string start = played.TakeNotes();
    // The code of an instance is no event, but the report knows whose it is.
    EXPECT_THAT(start,
                HasSubstr("ERROR in\naction number 1\nof Create Event\nfor object obj_child:\n\n\nVariable "
                          "obj_child.missing("));
    EXPECT_THAT(start, HasSubstr("FATAL ERROR in Room Creation Code for room room_start\n\n\nVariable "));
    EXPECT_THAT(start, HasSubstr("\n at zvl_Room_room_start_Create (line -1) - <unknown source line>\n"));
    EXPECT_THAT(played.FrameNotes(),
                AllOf(HasSubstr("of  Step Event0\nfor object obj_parent:\n\n\nVariable "),
                      EndsWith("\n for an instance of obj_child")));
}

TEST(ErrorReports, NameTheCallers) {
    packer::GameBuilder game;
    game.scripts = {{"failing", FAIL}, {"between", "call.i failing 0\npopz.v"}};
    game.objects = {{.name = "obj", .events = {{"Step", "call.i between 0\npopz.v"}}}};
    game.rooms = {{.name = "room", .layers = {{.name = "Instances", .instances = {{"obj"}}}}}};
    PlayedGame played(game);
    EXPECT_THAT(played.FrameNotes(),
                EndsWith("<unknown source line>\n called from zvl_Script_between\n called from "
                         "zvl_Object_obj_Step_0"));
}

TEST(ErrorReports, NameTheInstanceBehindAStructInAnInheritedEvent) {
    using namespace pieces;
    packer::GameBuilder game;
    game.scripts = {{"failing", FAIL}};
    game.objects = {
        {.name = "obj_parent",
         .events = {{"Step", Do(CallValue(Call("method", {Call("@@NewObject@@"), Function("failing")})))}}},
        {.name = "obj_child", .parent = "obj_parent"}};
    game.rooms = {{.name = "room", .layers = {{.name = "Instances", .instances = {{"obj_child"}}}}}};
    PlayedGame played(game);
    EXPECT_THAT(played.FrameNotes(),
                AllOf(HasSubstr("\nfor object obj_parent:\n"), EndsWith("\n for an instance of obj_child")));
}

TEST(ErrorReports, NameTheFunctionsThatCallEachOtherWithoutEnd) {
    struct PrintedDialogs final : HostDialogs {
        PrintedDialogs() { Host_ReplaceDialogs(this); }
        int ShowMessage(const HostMessage& message) override {
            std::cout << message.caption << ": " << message.text << std::endl;
            return 0;
        }
        HostAnswer Ask(const HostQuestion&) override { return {}; }
    };
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto play = [] {
        dup2(STDERR_FILENO, STDOUT_FILENO); // where the test looks
        packer::GameBuilder game{.debugInformation = true};
        game.scripts = {{"helper", "exit.i"},
                        {"endless", "call.i helper 0\npopz.v\ncall.i endless 0\npopz.v"}};
        game.objects = {{.name = "obj", .events = {{"Step", "call.i endless 0\npopz.v"}}}};
        game.rooms = {{.name = "room", .layers = {{.name = "Instances", .instances = {{"obj"}}}}}};
        PlayedGame played(game);
        PrintedDialogs dialogs;
        played.Frames(1);
    };
    const std::string circle = "Functions call each other without end:\n zvl_Script_endless\n called from "
                               "zvl_Script_endless \\(line 3\\)\n";
    EXPECT_EXIT(play(), testing::ExitedWithCode(1),
                circle + ".*Stack overflow...: zvl_Script_[a-z]*\n\n" + circle);
}

// Nothing of an event may be made up.
TEST(ErrorReports, SayWhatRunsOutsideOfEvents) {
    packer::GameBuilder game;
    game.scripts = {{"failing", FAIL}};
    game.globalCode = {{"global", FAIL}};
    game.rooms = {{.name = "room"}};
    PlayedGame played(game);
    EXPECT_THAT(played.TakeNotes(), HasSubstr("ERROR in\naction number 1\nof a global script:\n\n\nVar"));
    ScopedValue result;
    ArgumentList none{};
    const RunningPart part("a sequence's moment");
    Script_Perform(Script_FindByName("failing"), GlobalObject, GlobalObject, 0, result, none);
    EXPECT_THAT(played.TakeNotes(), HasSubstr("\nof a sequence's moment:\n\n\nVariable "));
}

// Their ids stand where an object's would, so that the report could take them for one.
TEST(ErrorReports, BlameNoObjectForTheScriptsOfLayersAndCameras) {
    packer::GameBuilder game;
    game.scripts = {{"failing", FAIL}};
    game.objects = {{.name = "obj_first"}, {.name = "obj_second"}};
    game.rooms = {{.name = "room", .layers = {{.name = "Instances", .instances = {{"obj_second"}}}}}};
    PlayedGame played(game);
    const RValue script = RValue::Real(Script_FindByName("failing"));
    const int32_t camera = Cameras.CreateCamera().id;
    Cameras.GetCamera(camera)->beginScript.Set(script);
    Cameras.RunBeginScript(camera);
    EXPECT_THAT(played.TakeNotes(), HasSubstr("\nof a camera's script:\n\n\nVariable "));
    Layer_FindByName(Room_Current(), "Instances")->SetBeginScript(script);
    EXPECT_THAT(played.FrameNotes(), HasSubstr("\nof a layer's script:\n\n\nVariable "));
}
