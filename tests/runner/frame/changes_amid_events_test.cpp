// Game code that upsets the world while a stage or a room change is under way.
#include "object/room_change_request.h"
#include "room/live_room.h"
#include "runner/games_of_both_kinds.h"
#include "support/played_game.h"

using packer::GameBuilder;

namespace {

// Turns all victims into others, with their events, makes one of a third kind and is gone.
constexpr char UPSET[] = R"(
        push.i obj_victim
        pushenv end
    each:
        push.i.e 1
        conv.i.v
        push.i obj_changed
        conv.i.v
        call.i instance_change 2
        popz.v
    end:
        popenv each
        push.i obj_late
        conv.i.v
        push.i.e 0
        conv.i.v
        push.i.e 5
        conv.i.v
        push.i.e -5
        conv.i.v
        call.i instance_create_depth 4
        popz.v
        call.i instance_destroy 0
        popz.v
    )";
constexpr char SET_ALARM[] = "push.i.e 1\nconv.i.v\npush.i.e 0\nconv.i.v\ncall.i alarm_set 2\npopz.v\n";

class ChangesAmidEvents : public GamesOfBothKinds {};
INSTANTIATE_TEST_SUITE_P(Kinds, ChangesAmidEvents, testing::Bool(), KindName);

} // namespace

// Whoever changes keeps its turn in the stage, as what it has become; whoever is new waits for the next
// frame.
TEST_P(ChangesAmidEvents, ReachNobodyTwiceAndForgetNobody) {
    for (const std::string event :
         {"BeginStep", "Alarm 0", "Keyboard None", "Step", "Boundary", "EndStep", "PreDraw", "DrawBegin",
          "Draw", "DrawEnd", "PostDraw", "DrawGuiBegin", "DrawGui", "DrawGuiEnd"}) {
        GameBuilder game{.layers = Layers()};
        game.objects = {
            {.name = "obj_upsetting", .depth = 10, .events = {{event, UPSET}}},
            {.name = "obj_victim",
             .events = {{event, Note("victim")}, {"Destroy", Note("d")}, {"CleanUp", Note("u")}}},
            {.name = "obj_changed",
             .events = {{event, Note("changed")}, {"PreCreate", Note("p")}, {"Create", Note("c")}}},
            {.name = "obj_late", .events = {{event, Note("late")}}}};
        if (event == "Alarm 0") // rings in every frame
            for (packer::Object& object : game.objects)
                object.events.push_back({"BeginStep", SET_ALARM});
        game.rooms = {RoomWith("room", {{"obj_upsetting", -5}, {"obj_victim", -5}, {"obj_victim", -5}})};
        PlayedGame played(game);
        EXPECT_EQ(played.FrameNotes(), "d u p c d u p c changed changed") << event;
        // On a layer of its own, which lies behind the other.
        const bool isBehind = Layers() && event.find("Draw") != std::string::npos;
        EXPECT_EQ(played.FrameNotes(), isBehind ? "late changed changed" : "changed changed late") << event;
    }
}

// Events of the whole room, too, and they reach the new ones as well.
TEST_P(ChangesAmidEvents, RoomEventsGoOn) {
    for (const std::string event : {"GameStart", "RoomStart", "RoomEnd"}) {
        GameBuilder game{.layers = Layers()};
        game.objects = {{.name = "obj_upsetting", .events = {{event, UPSET}}},
                        {.name = "obj_victim", .events = {{"Destroy", Note("d")}}},
                        {.name = "obj_changed", .events = {{event, Note("changed")}, {"Create", Note("c")}}},
                        {.name = "obj_late", .events = {{event, Note("late")}}}};
        game.rooms = {RoomWith("room", {{"obj_upsetting"}, {"obj_victim"}, {"obj_victim"}}),
                      RoomWith("room_next", {})};
        PlayedGame played(game);
        if (event == "RoomEnd") {
            RoomChangeRequest = 1;
            played.Frames(1);
        }
        EXPECT_EQ(played.TakeNotes(), "d c d c changed changed late") << event;
    }
}

TEST_P(ChangesAmidEvents, TheDeadAreNotCreated) {
    GameBuilder game{.layers = Layers()};
    const char killAll[] = "push.i obj_victim\nconv.i.v\ncall.i instance_destroy 1\npopz.v\n";
    game.objects = {{.name = "obj_killer", .events = {{"Create", killAll}}},
                    {.name = "obj_victim", .events = {{"Create", Note("c")}, {"Destroy", Note("d")}}},
                    {.name = "obj_last", .events = {{"Create", Note("last")}}}};
    game.rooms = {RoomWith("room", {{"obj_victim"}, {"obj_killer"}, {"obj_victim"}, {"obj_last"}})};
    PlayedGame played(game);
    EXPECT_EQ(played.TakeNotes(), "c d last") << "nor are there last events for them";
    EXPECT_EQ(Room_Current()->active.Count(), 2);
}

// Two lives of one instance of the design meet: the room goes on with the one that travelled.
TEST_P(ChangesAmidEvents, ATravellerTakesThePlaceOfItsTwin) {
    GameBuilder game{.layers = Layers()};
    game.objects = {{.name = "obj_traveller",
                     .persistent = true,
                     .events = {{"Create", Note("Create")},
                                {"RoomStart", Note("RoomStart")},
                                {"Step", Note("Step") + NoteValue("self.x")}}}};
    game.rooms = {RoomWith("room_home", {{"obj_traveller", 1, 1, 100001}}), RoomWith("room_kept", {})};
    game.rooms[1].persistent = true;
    PlayedGame played(game);
    RoomChangeRequest = 1;
    played.Frames(1);
    CInstance_FindById(100001)->Set(INSTANCE_PERSISTENT, false); // so it stays there
    RoomChangeRequest = 0;
    played.TakeNotes();
    EXPECT_EQ(played.FrameNotes(), "Create RoomStart");
    CInstance_FindById(100001)->SetPosition(7, 7);
    RoomChangeRequest = 1;
    EXPECT_EQ(played.FrameNotes(), "RoomStart");
    EXPECT_EQ(played.FrameNotes(), "Step 7");
    EXPECT_EQ(Room_Current()->active.Count(), 1);
}
