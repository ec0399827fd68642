// Sessions as game code meets them: starting and leaving, inputs, and what may not happen in one.
#include <gmock/gmock.h>

#include "input/gamepads/gamepad_slots.h"
#include "input/input_state.h"
#include "object/instance.h"
#include "object/session_frame.h"
#include "rollback/input_records.h"
#include "rollback/rollback.h"
#include "rollback/skirmish.h"
#include "room/live_room.h"
#include "support/function_cases.h"
#include "support/played_game.h"
#include "support/script_pieces.h"

using namespace skirmish;
using testing::ElementsAre;

namespace {

packer::GameBuilder GameOf(std::vector<packer::Event> playerEvents, const Code& start = "") {
    packer::GameBuilder game;
    game.objects = {{.name = "obj_player", .managed = true, .events = std::move(playerEvents)}};
    game.rooms = {{.name = "first", .creationCode = start, .layers = {{.name = "instances"}}},
                  {.name = "second"}};
    return game;
}

Value StructOf(const std::vector<Value>& namesAndValues) { return Call("@@NewObject@@", namesAndValues); }

// "1 0", of the labels in that order.
std::string Input(int player, const std::vector<const char*>& labels) {
    const Value inputs = Call("rollback_get_input", {player});
    std::string text;
    for (const char* label : labels)
        text += (text.empty() ? "" : " ") + Show(inputs.object->GetVarByName(label));
    return text;
}

TEST(Rollback, ASessionCreatesItsPlayersAndEndsWhenTheGameLeaves) {
    const Code onStart = Put("local.event", Get("builtin.rollback_event_param")) +
                         Put("global.players", Get("local.event") + Get("value.num_players")) +
                         NoteValue("global.players");
    PlayedGame game(GameOf({{"Create", NoteValue("self.player_id") + NoteValue("self.player_local")},
                            {"Other 77", onStart},
                            {"Step", NoteValue("builtin.rollback_current_frame")}}));
    const std::string tooLate = " must be called before rollback_start_game and rollback_join_game";
    Check({
        {"rollback_get_input",
         {0},
         "error: Do not read player input before the game has started. Call to rollback_get_input()."},
        {"rollback_define_player", {0}, "undefined"},
        {"rollback_start_game",
         {5},
         "error: rollback_start_game, number of players set to 5 but must be in the range 1 to 4"},
        {"rollback_start_game",
         {2, false},
         "error: Multiplayer rollback is only supported in the tivraqd target."},
        {"rollback_join_game", {}, "false"},
        {"rollback_start_game", {2}, "undefined"},
        {"rollback_define_player", {0}, "undefined"},
        {"rollback_define_player", {1}, "error: rollback_define_player" + tooLate},
        {"rollback_define_input", {0}, "error: rollback_define_input" + tooLate},
        {"rollback_define_mock_input", {0, 0}, "error: rollback_define_mock_input" + tooLate},
        {"rollback_define_input_frame_delay", {2}, "error: rollback_define_input_frame_delay" + tooLate},
    });
    EXPECT_EQ(game.FrameNotes(), "0 1 1 0 2 2 0 0 0 0"); // every frame is played twice
    EXPECT_EQ(game.FrameNotes(), "1 1 1 1");
    Check({
        {"rollback_get_input", {2}, "error: Input player_id 2 is out of range."},
        {"rollback_get_input",
         {},
         "error: Could not find player_id on this instance, you need to pass it in to rollback_get_input()."},
        {"rollback_leave_game", {}, "undefined"},
    });
    EXPECT_EQ(game.FrameNotes(), "");
    EXPECT_EQ(game.FrameNotes(), "0 0");
    Check({{"rollback_define_input_frame_delay", {2}, "undefined"}});
}

TEST(Rollback, WhoeverIsRefusedASessionMayStillDefineTheNextOne) {
    PlayedGame game(GameOf({}));
    Check({
        {"rollback_join_game", {}, "false"},
        {"rollback_define_player", {0}, "undefined"},
        {"rollback_start_game",
         {2, false},
         "error: Multiplayer rollback is only supported in the tivraqd target."},
        {"rollback_define_input", {StructOf({"jump", 32})}, "undefined"},
        {"rollback_start_game", {1, false}, "undefined"},
    });
    game.Frames(1);
    EXPECT_EQ(Input(0, {"jump"}), "0");
}

// Two levels, a rematch with other inputs in the second one, and the end. The referee is not managed: in a
// sync test it takes part in both runs of a frame, and either may be the one in which it leaves.
std::string PlayTwoLevels(int frames, const Code& startGame) {
    const auto start = [&](const char* label) {
        return Do("rollback_define_player", {0}) +
               Tell("rollback_define_input", {Ask("@@NewObject@@", {Text(label), Number(32)})}) + startGame +
               Do("alarm_set", {0, frames});
    };
    const auto read = [](const std::string& label) {
        return Put("global.input", Ask("rollback_get_input", {Number(0)}) + Get("value." + label));
    };
    const auto in = [](int match, const Code& then) {
        return When(Get("global.match"), Number(match), then);
    };
    const Code leave = Do("rollback_leave_game");
    const Code goOn = leave + Do("room_goto", {1}) + read("jump") + Set("global.match", 2);
    const Code rematch =
        Do("instance_destroy", {0}) + leave + start("duck") + read("jump") + Set("global.match", 3);

    packer::GameBuilder game = GameOf({{"Create", Note("player")}, {"Destroy", Note("gone") + leave}});
    game.globalCode = {{"match", Set("global.match", 1)}};
    game.objects.push_back(
        {.name = "obj_referee",
         .events = {{"Create", start("jump")},
                    {"Other 77", NoteValue("global.match")},
                    {"Alarm 0", in(3, read("duck") + leave) + in(2, rematch) + in(1, goOn)}}});
    for (packer::Room& room : game.rooms)
        room.layers = {{.name = "Instances", .instances = {{"obj_referee"}}}};
    PlayedGame played(game);
    testing::internal::CaptureStdout();
    const std::string notes = played.FrameNotes(40);
    EXPECT_THAT(testing::internal::GetCapturedStdout(),
                testing::Not(testing::AnyOf(testing::HasSubstr("ERROR"), testing::HasSubstr("match"))));
    EXPECT_FALSE(Rollback.session);
    return notes;
}

TEST(Rollback, ALevelOrARematchFollowsTheSessionThatTheGameHasLeft) {
    const std::string course = "player 1 player 2 gone player 3";
    for (int frames : {5, 6}) {
        EXPECT_EQ(PlayTwoLevels(frames, Do("rollback_start_game", {1, 0})), course);
        EXPECT_EQ(PlayTwoLevels(frames, Do("rollback_start_game", {1})), course);
    }
}

TEST(Rollback, WhatHasJustBeenStartedCanBeLeftAgain) {
    PlayedGame game(GameOf({}));
    const auto runsAfter = [&](const std::vector<const char*>& calls) {
        for (const char* call : calls)
            Call(call, {1, false});
        game.Frames(3);
        return Rollback.running;
    };
    EXPECT_FALSE(runsAfter({"rollback_start_game", "rollback_leave_game"}));
    EXPECT_TRUE(runsAfter({"rollback_start_game"}));
    EXPECT_TRUE(runsAfter({"rollback_leave_game", "rollback_start_game"}));
    EXPECT_FALSE(runsAfter({"rollback_leave_game", "rollback_start_game", "rollback_leave_game"}));
}

TEST(Rollback, ALateDestroyEventMaySetItsVariables) {
    const Code destroy = Set("self.left", 7) + NoteValue("self.left") + Do("random", {1});
    PlayedGame game(GameOf({{"Step", Do("instance_destroy")}, {"Destroy", destroy}},
                           Do("rollback_define_player", {0}) + Do("rollback_start_game", {2})));
    testing::internal::CaptureStdout();
    EXPECT_EQ(game.FrameNotes(70), "7 7"); // for each player one
    EXPECT_THAT(testing::internal::GetCapturedStdout(), testing::Not(testing::HasSubstr("does not match")));
}

TEST(Rollback, LeavingEndsTheInstancesThatWereHeldBack) {
    PlayedGame game(GameOf({{"Step", Do("instance_destroy")}, {"Destroy", Note("destroyed")}},
                           Do("rollback_define_player", {0}) + Do("rollback_start_game", {2})));
    EXPECT_EQ(game.FrameNotes(3), "");
    Call("rollback_leave_game");
    EXPECT_EQ(game.FrameNotes(), "destroyed destroyed");
    EXPECT_EQ(PendingDestroyCount, 0);
}

TEST(Rollback, TheEndOfTheRoomEndsThemToo) {
    const Code goOn = Do("rollback_leave_game") + Do("room_goto", {1});
    const Code step = Every(9, 2,
                            When(Get("self.player_id"), Number(0), Do("instance_destroy") + goOn) +
                                When(Get("self.player_id"), Number(1), Do("instance_destroy")));
    PlayedGame game(GameOf({{"Step", step}, {"Destroy", NoteValue("self.player_id")}},
                           Do("rollback_define_player", {0}) + Do("rollback_start_game", {2})));
    EXPECT_EQ(game.FrameNotes(6), "0") << "the other one was destroyed when the room was already being left";
    EXPECT_EQ(CurrentRoomIndex, 1);
}

TEST(Rollback, LeavingWithoutASessionDoesNotEndTheNextOne) {
    PlayedGame game(GameOf({}, Do("rollback_leave_game") + Do("rollback_start_game", {2})));
    game.Frames(3);
    EXPECT_EQ(PlayedFrame.number, 3);
}

TEST(Rollback, ARestartedGameFindsNoSession) {
    const Code start = Do("rollback_define_player", {0}) + Do("rollback_define_input_frame_delay", {1}) +
                       Do("rollback_start_game", {1});
    PlayedGame game(GameOf({{"Create", Note("new")}, {"Step", Every(9, 2, Do("game_restart"))}}, start));
    testing::internal::CaptureStdout();
    EXPECT_EQ(game.FrameNotes(5), "new new");
    EXPECT_THAT(testing::internal::GetCapturedStdout(),
                testing::HasSubstr("ERROR: We currently do not support changing rooms"));
    EXPECT_EQ(PlayedFrame.number, 2);
    Call("game_restart"); // this one is found in the middle of the session's step
    EXPECT_EQ(game.FrameNotes(2), "new");
    EXPECT_EQ(PlayedFrame.number, 1);
}

TEST(Rollback, DrawingChangesNeitherManagedInstancesNorTheGamesChances) {
    const auto play = [](const Code& draw) {
        PlayedGame game(
            GameOf({{"Create", Set("self.kept", 1)},
                    {"Step", Put("global.luck", Ask("irandom", {Number(1000)})) + NoteValue("global.luck") +
                                 NoteValue("self.kept") + NoteValue("self.x")},
                    {"Draw", draw}},
                   Do("rollback_define_player", {0}) + Do("rollback_start_game", {1, 0})));
        return game.FrameNotes(5);
    };
    EXPECT_EQ(play(Do("random", {1}) +
                   Tell("variable_instance_set", {Get("self.id"), Text("kept"), Number(2)}) +
                   pieces::Try({pieces::Increase(pieces::Self("kept"), 1)}, pieces::Local("refused"), {})),
              play("exit.i"));
}

TEST(Rollback, DestroyingAManagedInstanceWhileDrawingIsAnError) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto play = [] {
        dup2(STDERR_FILENO, STDOUT_FILENO);
        PlayedGame game(GameOf({{"Draw", Do("instance_destroy")}},
                               Do("rollback_define_player", {0}) + Do("rollback_start_game", {1})));
        game.Frames(1);
    };
    EXPECT_DEATH(play(), "Unable to destroy managed object during draw event");
}

// --- inputs ---

TEST(RollbackInput, KeysArriveWithTheirEdges) {
    PlayedGame game(GameOf({}));
    Call("rollback_define_input", {StructOf({"left", ArrayOf({37, 'A'})})});
    Call("rollback_start_game", {1, false});
    game.Frames(1);
    const auto after = [&](auto change, int key) {
        change(key);
        game.Frames(1);
        return Input(0, {"left", "left_pressed", "left_released"});
    };
    const auto press = [](int key) { IO_OnKeyDown(key, false); };
    const auto release = [](int key) { IO_OnKeyUp(key); };
    EXPECT_EQ(after(press, 37), "1 1 0");
    EXPECT_EQ(after(press, 'Q'), "1 0 0");
    EXPECT_EQ(after(press, 'A'), "1 1 0");
    EXPECT_EQ(after(release, 37), "1 0 1");
    EXPECT_EQ(after(release, 'A'), "0 0 1");
    EXPECT_EQ(after(release, 'Q'), "0 0 0");
}

TEST(RollbackInput, AxesTriggersAndTheMouseArePackedHighestBitFirst) {
    PlayedGame game(GameOf({}));
    Call("rollback_define_input", {StructOf({"all", ArrayOf({32785, 40962, 1})})});
    RollbackInput_Allocate(1);
    CGamepad& pad = *Gamepad_Get(0);
    const auto record = [&](float axis, int mouseX) {
        IO_OnMouseMove(mouseX, 7);
        IO_Update();
        pad.SetConnected(true);
        pad.Update({.buttons = std::vector<float>(16, 0.5f), .axes = {axis, 0, 0, 0}});
        const std::span<const uint8_t> bytes = RollbackInput_ReadLocal();
        return std::vector(bytes.begin(), bytes.end());
    };
    EXPECT_THAT(record(-1, -5), ElementsAre(0, 0, 0));
    EXPECT_THAT(record(0, 1), ElementsAre(0xBE, 0, 0x40));
    EXPECT_THAT(record(1, 20000), ElementsAre(0x5F, 0xFE, 0x7F));

    Call("rollback_define_input",
         {StructOf({"stick", 32785, "trigger", 32775, "x", 40960, "y", 40963, "a", 32769})});
    RollbackInput_Allocate(1);
    std::ranges::copy(record(-0.5f, 30), RollbackInput_FrameInputs().begin());
    RollbackInput_ShiftFrames();
    Rollback.running = true;
    EXPECT_EQ(Input(0, {"stick", "trigger", "x", "y", "a_pressed"}), "-0.5 0.5 30 7 1");

    pad.SetConnected(false); // all is at rest
    std::ranges::copy(RollbackInput_ReadLocal(), RollbackInput_FrameInputs().begin());
    RollbackInput_ShiftFrames();
    EXPECT_EQ(Input(0, {"stick", "trigger", "a"}), "0 0 0");
}

TEST(RollbackInput, ASyncTestReadsMockedPlayersFromTheDevices) {
    PlayedGame game(GameOf({}));
    Call("rollback_define_mock_input", {1, StructOf({"w", 'I'})});
    Call("rollback_use_random_input", {false});
    Call("rollback_start_game", {3});
    game.Frames(1);
    IO_OnKeyDown('I', false);
    IO_OnKeyDown('A', false);
    game.Frames(1);
    EXPECT_EQ(Input(0, {"w", "w_pressed", "a"}), "0 0 1");
    EXPECT_EQ(Input(1, {"w", "w_pressed", "a"}), "true true 0");
    EXPECT_THAT(std::vector(RollbackInput_LastInputs().begin(), RollbackInput_LastInputs().end()),
                ElementsAre(2, 0, 0, 0, 0, 0));
}

TEST(RollbackInput, DefinitionsThatMakeNoSenseAreRefused) {
    PlayedGame game(GameOf({}));
    std::vector<Value> manyKeys;
    for (int key = 10; key <= 250; ++key)
        manyKeys.push_back(key);
    Check({
        {"rollback_define_input", {StructOf({})}, "error: Empty input definition"},
        {"rollback_define_input",
         {StructOf({"up", ArrayOf({1, "w"})})},
         "error: Input definition with label up is not a real value or array of reals"},
        {"rollback_define_input",
         {StructOf({"up", 38, "down", 38})},
         "error: Input definition contains constant 38 twice which is not allowed"},
        {"rollback_define_input",
         {StructOf({"any", ArrayOf(manyKeys)})},
         "error: Input definition needs more than 30 bytes which is not allowed"},
        {"rollback_define_mock_input",
         {2, StructOf({})},
         "error: Empty mock input definition for player_id 2"},
        {"rollback_define_mock_input",
         {2, StructOf({"up", "w"})},
         "error: Mock definition contains non-real value"},
    });
}

} // namespace
