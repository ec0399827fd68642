// Little games of both kinds, judged by the notes that their events leave.
#include <gmock/gmock.h>

#include "graphics/drawing/primitives.h"
#include "host/desktop/events.h"
#include "host/desktop/window_native.h"
#include "object/objects.h"
#include "object/room_change_request.h"
#include "room/live_room.h"
#include "runner/games_of_both_kinds.h"
#include "runner/program.h"
#include "support/played_game.h"

using packer::Event;
using packer::GameBuilder;
using packer::Object;
using packer::Room;

namespace {

// Notes each of these events, with a name in front.
std::vector<Event> Noted(const std::vector<std::string>& events, const std::string& name = "") {
    std::vector<Event> noted;
    for (const std::string& event : events)
        noted.push_back({event, Note(name + event)});
    return noted;
}
std::vector<Event> operator+(std::vector<Event> first, const std::vector<Event>& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

std::string Call(const std::string& function, const std::vector<int>& arguments = {}) {
    std::string code;
    for (size_t left = arguments.size(); left > 0; --left)
        code += "push.i " + std::to_string(arguments[left - 1]) + "\nconv.i.v\n";
    return code + "call.i " + function + " " + std::to_string(arguments.size()) + "\npopz.v\n";
}
std::string Set(const std::string& variable, int value) {
    return "push.i " + std::to_string(value) + "\npop.v.i " + variable + "\n";
}

const std::vector<std::string> LIFE = {"PreCreate", "Create", "RoomStart", "RoomEnd", "GameEnd", "CleanUp"};

INSTANTIATE_TEST_SUITE_P(Kinds, GamesOfBothKinds, testing::Bool(), KindName);

} // namespace

TEST_P(GamesOfBothKinds, RunTheirStagesInOrder) {
    GameBuilder game{.layers = Layers()};
    game.objects = {
        {.name = "obj",
         .events = Noted({"PreCreate", "GameStart", "RoomStart", "BeginStep", "Step", "EndStep", "Alarm 0",
                          "OutsideRoom", "Boundary", "PreDraw", "DrawBegin", "Draw", "DrawEnd", "PostDraw",
                          "DrawGui", "AnimationEnd"}) +
                   std::vector<Event>{
                       {"Create",
                        Note("Create") + Set("self.hspeed", 60) +
                            "push.i.e 2\nconv.i.v\npush.i.e 0\nconv.i.v\ncall.i alarm_set 2\npopz.v\n"}}}};
    game.rooms = {
        RoomWith("room", {{.object = "obj", .x = 10, .y = 10, .creationCode = Note("InstanceCode")}})};
    game.rooms[0].creationCode = Note("RoomCode");
    PlayedGame played(game);
    EXPECT_EQ(played.TakeNotes(), "PreCreate Create InstanceCode GameStart RoomCode RoomStart");
    EXPECT_EQ(played.FrameNotes(),
              "AnimationEnd BeginStep Step EndStep PreDraw DrawBegin Draw DrawEnd PostDraw DrawGui");
    EXPECT_EQ(played.FrameNotes(), "AnimationEnd BeginStep Alarm 0 Step OutsideRoom Boundary EndStep PreDraw "
                                   "DrawBegin Draw DrawEnd PostDraw DrawGui");
}

// Room changes of every kind, with one instance that travels and one that stays.
TEST_P(GamesOfBothKinds, TakePersistentInstancesFromRoomToRoom) {
    GameBuilder game{.layers = Layers()};
    game.objects = {{.name = "obj_traveller", .persistent = true, .events = Noted(LIFE, "traveller.")},
                    {.name = "obj_resident", .events = Noted(LIFE, "resident.")},
                    {.name = "obj_guide", .events = Noted({"RoomStart"}, "guide.")}};
    game.rooms = {RoomWith("room_plain", {{"obj_traveller", 1, 1, 100001}, {"obj_resident"}}),
                  RoomWith("room_kept", {{"obj_guide"}, {"obj_resident"}})};
    game.rooms[1].persistent = true;
    game.rooms[1].creationCode = Note("code");
    PlayedGame played(game);
    EXPECT_EQ(played.TakeNotes(), "traveller.PreCreate traveller.Create resident.PreCreate resident.Create "
                                  "traveller.RoomStart resident.RoomStart");
    RoomChangeRequest = 1;
    const std::string cleanUp = Layers() ? "resident.CleanUp " : "";
    EXPECT_EQ(played.FrameNotes(), "traveller.RoomEnd resident.RoomEnd " + cleanUp +
                                       "resident.PreCreate resident.Create code guide.RoomStart "
                                       "resident.RoomStart traveller.RoomStart");
    RoomChangeRequest = 0;
    EXPECT_EQ(played.FrameNotes(), "resident.RoomEnd traveller.RoomEnd resident.PreCreate resident.Create "
                                   "resident.RoomStart traveller.RoomStart");
    RoomChangeRequest = 1;
    EXPECT_EQ(played.FrameNotes(), "resident.RoomEnd traveller.RoomEnd " + cleanUp +
                                       "guide.RoomStart resident.RoomStart traveller.RoomStart");
    EXPECT_EQ(Room_Current()->active.Count(), 3);
}

// What an event makes waits for the next stage, what it destroys is gone at once.
TEST_P(GamesOfBothKinds, LetNewInstancesWaitForTheNextStage) {
    GameBuilder game{.layers = Layers()};
    game.objects = {
        {.name = "obj_maker",
         .events = {{"BeginStep", Call("instance_create_depth", {5, 5, 0, 1}) + Call("instance_destroy")}}},
        {.name = "obj_made", .events = Noted({"Create", "BeginStep", "Step", "EndStep", "Draw"})}};
    game.rooms = {RoomWith("room", {{"obj_maker"}, {"obj_maker"}})};
    PlayedGame played(game);
    EXPECT_EQ(played.FrameNotes(), "Create Create Step Step EndStep EndStep Draw Draw");
    EXPECT_EQ(played.FrameNotes(), "BeginStep BeginStep Step Step EndStep EndStep Draw Draw");
}

TEST_P(GamesOfBothKinds, StopTheStepWhenAnotherRoomIsWanted) {
    GameBuilder game{.layers = Layers()};
    game.objects = {{.name = "obj_first",
                     .events = Noted({"EndStep", "Draw", "RoomEnd"}) +
                               std::vector<Event>{{"Step", Note("Step") + Call("room_goto", {1})}}},
                    {.name = "obj_hasty", .events = {{"Create", Note("hasty") + Call("room_goto", {2})}}},
                    {.name = "obj_last", .events = Noted({"RoomStart", "Step"}, "last.")}};
    game.rooms = {RoomWith("room_first", {{"obj_first"}}), RoomWith("room_hasty", {{"obj_hasty"}}),
                  RoomWith("room_last", {{"obj_last"}})};
    PlayedGame played(game);
    EXPECT_EQ(played.FrameNotes(), "Step RoomEnd hasty");
    EXPECT_EQ(Room_Current()->name, "room_hasty");
    EXPECT_EQ(played.FrameNotes(), "last.RoomStart");
    EXPECT_EQ(played.FrameNotes(), "last.Step");
}

TEST_P(GamesOfBothKinds, DrawTheGreatestDepthFirst) {
    GameBuilder game{.layers = Layers()};
    game.objects = {{.name = "obj_a", .depth = 10, .events = Noted({"Draw"}, "a.")},
                    {.name = "obj_b", .depth = 0, .events = Noted({"Draw"}, "b.")},
                    {.name = "obj_c", .depth = 0, .events = Noted({"Draw"}, "c.")}};
    game.rooms = {RoomWith("room", {{"obj_a"}, {"obj_b"}, {"obj_c"}})};
    PlayedGame played(game);
    CInstance* a = Object_Get(0)->instances.First();
    CInstance* b = Object_Get(1)->instances.First();
    a->SetDepth(10);
    EXPECT_THAT(played.FrameNotes(), testing::StartsWith("a.Draw "));
    a->SetDepth(-5);
    b->SetDepth(-7);
    EXPECT_EQ(played.FrameNotes(), "c.Draw a.Draw b.Draw");
}

// Damaged files and old tools give ids that belong to nobody, or to two at once.
TEST_P(GamesOfBothKinds, LiveWithStrangeIds) {
    GameBuilder game{.layers = Layers()};
    game.objects = {{.name = "obj", .events = Noted({"Step"})}};
    game.rooms = {RoomWith("room", {{"obj", 1, 1, -5}, {"obj", 2, 2, 100007}, {"obj", 3, 3, 100007}})};
    PlayedGame played(game);
    EXPECT_EQ(played.FrameNotes(), "Step Step Step");
    RoomChangeRequest = 0;
    played.Frames(1);
    EXPECT_EQ(played.FrameNotes(), "Step Step Step");
}

// A restart is an end and a start in one process: nothing of the first run may be left.
TEST_P(GamesOfBothKinds, StartAgainFromTheFirstRoom) {
    GameBuilder game{.layers = Layers()};
    game.objects = {
        {.name = "obj", .persistent = true, .events = Noted({"Create", "GameStart", "GameEnd", "RoomEnd"})},
        {.name = "obj_ending", .events = {{"Step", Call("game_restart")}}}};
    game.rooms = {RoomWith("room_first", {{"obj"}}), RoomWith("room_second", {{"obj_ending"}})};
    PlayedGame played(game);
    const uint32_t colour = GR_Draw_GetColour();
    EXPECT_EQ(colour, Layers() ? 0xFFFFFFFF : 0xFF000000);
    GR_Draw_SetColour(0x0000FF);
    RoomChangeRequest = 1;
    played.Frames(1);
    played.TakeNotes();
    EXPECT_EQ(played.FrameNotes(), "RoomEnd GameEnd Create GameStart");
    EXPECT_EQ(GR_Draw_GetColour(), colour);
    EXPECT_EQ(Room_Current()->name, "room_first");
    EXPECT_EQ(Room_Current()->active.Count(), 1);
}

// The game's own last code runs once, whatever it asks for itself.
TEST(PlayedGames, EndWithTheirLastCodeAndTheirExitCode) {
    GameBuilder game;
    game.objects = {
        {.name = "obj", .events = {{"Step", Call("game_end", {3})}, {"GameEnd", Note("GameEnd")}}}};
    game.rooms = {{.name = "room", .layers = {{.name = "Instances", .instances = {{"obj"}}}}}};
    game.gameEndCode = {{"last", Note("last") + Call("game_end")}};
    PlayedGame played(game);
    EXPECT_EQ(played.FrameNotes(), "last");
    EXPECT_FALSE(GameRunning);
    EXPECT_EQ(ExitCode, 3);
}

// The picture follows once the player has let go of the window.
TEST(PlayedGames, InstancesAreToldOfANewWindowSize) {
    GameBuilder game;
    game.objects = {{.name = "obj", .events = Noted({"WindowResize", "Step"})}};
    game.rooms = {{.name = "room", .layers = {{.name = "Instances", .instances = {{"obj"}}}}}};
    PlayedGame played(game);
    // Without a display, newer libraries forget the place of a window that is shown. There it stays hidden.
    if (WindowLibrary_IsLayer()) GameDisplay.firstPresent = false;
    Host_SetWindowPosition(GameDisplay.window, {7, 9});
    Host_SetWindowSize(GameDisplay.window, {500, 300});
    Runner_ProcessMessages();
    EXPECT_EQ(played.FrameNotes(), "WindowResize Step");
    EXPECT_EQ(played.FrameNotes(), "Step");
    played.Frames(10);
    EXPECT_EQ(GameDisplay.windowSize, (HostSize{500, 300}));
    EXPECT_EQ(Host_GetWindowPosition(GameDisplay.window).x, 7);
}

TEST(PlayedGames, AnimationsWrapAndTellOfIt) {
    GameBuilder game;
    const packer::Picture dot = packer::DrawPicture({"#"});
    game.sprites = {{.name = "spr", .frames = {dot, dot, dot, dot}, .speed = 2, .speedPerGameFrame = true},
                    {.name = "spr_timed", .frames = {dot, dot, dot, dot}, .speed = 30}};
    game.objects = {{.name = "obj", .sprite = "spr", .events = Noted({"AnimationEnd"})}};
    game.rooms = {{.name = "room", .layers = {{.name = "Instances", .instances = {{"obj"}}}}}};
    PlayedGame played(game);
    CInstance* instance = Room_Current()->active.First();
    instance->image_speed = -1.5f;
    instance->image_index = 2.5f;
    EXPECT_EQ(played.FrameNotes(), "AnimationEnd");
    EXPECT_EQ(instance->image_index, 3.5f);
    instance->SetSpriteIndex(1);
    instance->image_speed = 1;
    EXPECT_EQ(played.FrameNotes(), "AnimationEnd"); // 30 a second, at 60 frames a second
    EXPECT_EQ(instance->image_index, 0);
}
// The edges of rooms and views belong to both sides.
TEST(PlayedGames, InstancesAreToldWhenTheyLeaveTheRoomOrAView) {
    GameBuilder game;
    game.objects = {{.name = "obj", .events = Noted({"OutsideRoom", "Boundary", "Other 40", "Other 50"})}};
    game.sprites = {{.name = "spr", .frames = {packer::DrawPicture({"####", "####"})}}};
    game.objects[0].sprite = "spr";
    game.rooms = {{.name = "room",
                   .width = 100,
                   .height = 100,
                   .layers = {{.name = "Instances", .instances = {{"obj", 40, 40}}}}}};
    game.rooms[0].views = {{.x = 20, .y = 20, .width = 60, .height = 60}};
    PlayedGame played(game);
    CInstance* instance = Room_Current()->active.First();
    const struct {
        float x, y;
        const char* notes;
    } cases[] = {
        {40, 40, ""},
        {78, 40, "Other 50"},          // half out of the view
        {90, 40, "Other 40"},          // out of it
        {98, 40, "Boundary Other 40"}, // half out of the room
        {200, 40, "OutsideRoom Boundary Other 40"},
        {300, 40, "Boundary Other 40"}, // still outside
        {40, 40, ""},
        {40, -50, "OutsideRoom Boundary Other 40"},
    };
    for (const auto& c : cases) {
        instance->SetPosition(c.x, c.y);
        EXPECT_EQ(played.FrameNotes(), c.notes) << c.x << " " << c.y;
    }
}

// The collector calls dispose methods only while it knows that the game runs.
TEST_P(GamesOfBothKinds, DisposeOfTheirDeadStructs) {
    GameBuilder game{.layers = Layers()};
    game.scripts = {{"last_words", Note("disposed")}};
    game.objects = {{.name = "obj",
                     .events = {{"Create", "push.i function last_words\nconv.i.v\ncall.i @@NullObject@@ 0\n"
                                           "call.i method 2\npush.s \"@@Dispose@@\"\nconv.s.v\n"
                                           "call.i @@NewObject@@ 2\npopz.v\n"}}}};
    game.rooms = {RoomWith("room", {{.object = "obj"}})};
    PlayedGame played(game);
    EXPECT_EQ(played.FrameNotes(3), "disposed");
}
