// Which events begin and end a room, and who gets them, when game code asks for another room meanwhile.
#include "object/room_change_request.h"
#include "room/live_room.h"
#include "runner/games_of_both_kinds.h"
#include "support/played_game.h"
#include "support/script_pieces.h"

using packer::GameBuilder;

namespace {

using namespace pieces;

class RoomEvents : public GamesOfBothKinds {
  protected:
    // The room that is left cleans up only in games with layers.
    std::string CleanedUp(const std::string& notes) const { return Layers() ? " " + notes : ""; }
};
INSTANTIATE_TEST_SUITE_P(Kinds, RoomEvents, testing::Bool(), KindName);

std::vector<packer::Event> WholeLife() {
    std::vector<packer::Event> events;
    for (const std::string name :
         {"Create", "GameStart", "RoomStart", "RoomEnd", "GameEnd", "Destroy", "CleanUp"})
        events.push_back({name, Note(name)});
    return events;
}

} // namespace

TEST_P(RoomEvents, OfARoomThatLeadsOnAtOnceAllRun) {
    GameBuilder game{.layers = Layers()};
    game.objects = {{.name = "obj_hasty", .events = {{"Create", Do(Call("room_goto", {1}))}}},
                    {.name = "obj", .events = WholeLife()}};
    game.rooms = {RoomWith("room", {{"obj_hasty"}, {.object = "obj", .creationCode = Note("placed")}}),
                  RoomWith("room_next", {})};
    game.rooms[0].creationCode = Do(Call("instance_create_depth", {0, 0, 0, 1}));
    game.rooms[1].creationCode = Note("next");
    PlayedGame played(game);
    EXPECT_EQ(played.TakeNotes(), "Create placed GameStart Create RoomStart RoomStart RoomEnd RoomEnd" +
                                      CleanedUp("CleanUp CleanUp") + " next");
}

TEST_P(RoomEvents, OfAGameThatEndsAtOnceReachNobodyWhoHasNotBegun) {
    for (const std::string ending : {"game_end", "game_restart"}) {
        GameBuilder game{.layers = Layers()};
        const Place again = Global("again");
        game.globalCode = {{"again", Set(again, 0)}};
        game.objects = {{.name = "obj_ending",
                         .events = {{"Create", If(Equal(again, 0), {Set(again, 1), Do(Call(ending))})}}},
                        {.name = "obj", .events = WholeLife()}};
        game.rooms = {RoomWith("room", {{"obj_ending"}, {.object = "obj", .creationCode = Note("placed")}})};
        PlayedGame played(game);
        EXPECT_EQ(played.FrameNotes(), ending == "game_end" ? "" : "Create placed GameStart RoomStart");
        if (ending == "game_end") Run_EndGame();
        EXPECT_EQ(played.TakeNotes(), "");
    }
}

TEST_P(RoomEvents, ReachNobodyWhoWasMadeTooLate) {
    GameBuilder game{.layers = Layers()};
    const Statements late = {Do(Call("room_goto", {1})), Do(Call("instance_create_depth", {0, 0, 0, 1})),
                             With("obj_other", {Do(Call("instance_change", {1, 1}))}),
                             Do(Call("instance_copy", {0}))};
    game.objects = {{.name = "obj_late", .events = {{"Step", Joined(late)}, {"RoomEnd", Note("end")}}},
                    {.name = "obj", .events = WholeLife()},
                    {.name = "obj_other", .events = {{"CleanUp", Note("other")}}}};
    game.rooms = {RoomWith("room", {{"obj_late"}, {"obj_other"}}), RoomWith("room_next", {})};
    PlayedGame played(game);
    EXPECT_EQ(played.FrameNotes(), "other end end") << "a copy has begun with the original";
}

// Whatever else it sets off would hand out points and explosions at every change of rooms.
TEST_P(RoomEvents, ThatCleanUpPerformOthersOfTheirInstance) {
    GameBuilder game{.layers = Layers()};
    const Statements cleanUp = {
        Do(Call("instance_destroy", {1})), Do(Call("instance_create_depth", {0, 0, 0, 1})),
        With("obj_friend", {Do(Call("event_user", {0}))}), Do(Call("event_user", {0}))};
    game.objects = {{.name = "obj",
                     .events = {{"CleanUp", Joined(cleanUp)},
                                {"Other 10", Do(Call("event_user", {1}))},
                                {"Other 11", Note("saved")}}},
                    {.name = "obj_friend", .events = WholeLife()}};
    game.objects[1].events.push_back({"Other 10", Note("user")});
    game.rooms = {RoomWith("room", {{"obj"}, {"obj_friend"}}), RoomWith("room_next", {})};
    PlayedGame played(game);
    played.TakeNotes();
    RoomChangeRequest = 1;
    EXPECT_EQ(played.FrameNotes(), "RoomEnd" + CleanedUp("CleanUp saved"));
}

// Each of them hears of the end, whatever the others ask for then.
TEST_P(RoomEvents, OfTheEndAskForAnotherRoomInVain) {
    GameBuilder game{.layers = Layers()};
    game.objects = {{.name = "obj", .events = {{"RoomEnd", Note("end") + Do(Call("room_goto", {0}))}}}};
    game.rooms = {RoomWith("room", {{"obj"}, {"obj"}}), RoomWith("room_next", {})};
    PlayedGame played(game);
    RoomChangeRequest = 1;
    EXPECT_EQ(played.FrameNotes(), "end end");
    EXPECT_EQ(CurrentRoomIndex, 1);
}
