// Inputs, saved frames and the sessions that stay on one machine.
#include <cstdlib>

#include <gmock/gmock.h>

#include "session/fake_network.h"
#include "session/session_log.h"

using enum RollbackResult;
using testing::ElementsAre;

namespace {

int Push(InputQueue& queue, int frame, uint8_t byte) {
    GameInput input{frame, 1, {byte}};
    queue.PushInput(input);
    return input.frame;
}

// "5", or "5?" for a prediction.
std::string Fetch(InputQueue& queue, int frame) {
    GameInput input;
    const bool isConfirmed = queue.FetchInput(frame, input);
    EXPECT_EQ(input.frame, frame);
    return std::to_string(input.bits[0]) + (isConfirmed ? "" : "?");
}

TEST(InputQueue, ARaisedDelayPadsAndALoweredOneDrops) {
    InputQueue queue(1);
    queue.frameDelay = 2;
    EXPECT_EQ(Push(queue, 0, 7), 2);
    queue.frameDelay = 3;
    EXPECT_EQ(Push(queue, 1, 8), 4);
    queue.frameDelay = 1;
    EXPECT_EQ(Push(queue, 2, 1), -1);
    EXPECT_EQ(Push(queue, 3, 2), -1);
    EXPECT_EQ(Push(queue, 4, 9), 5);
    std::string all;
    for (int frame = 0; frame < 7; ++frame)
        all += Fetch(queue, frame) + " ";
    EXPECT_EQ(all, "0 0 7 7 8 9 9? ");
}

TEST(InputQueue, PredictsTheLastInputAndKeepsTheFirstWrongFrame) {
    InputQueue queue(1);
    EXPECT_EQ(Fetch(queue, 0), "0?");
    Push(queue, 0, 0);
    Push(queue, 1, 3);
    EXPECT_EQ(Fetch(queue, 1), "3"); // it was right, and has stopped guessing
    EXPECT_EQ(Fetch(queue, 5), "3?");
    Push(queue, 2, 3);
    EXPECT_EQ(queue.FirstWrongFrame(), -1);
    Push(queue, 3, 4);
    Push(queue, 4, 5);
    EXPECT_EQ(queue.FirstWrongFrame(), 3);
    queue.ClearPrediction(3);
    queue.DropConfirmedFrames(2);
    EXPECT_EQ(Fetch(queue, 3), "4");
    EXPECT_EQ(Fetch(queue, 5), "5?");
}

TEST(Sync, ChecksumsAreSumsOfSignedWords) {
    EXPECT_EQ(StateChecksum(Bytes{0x01, 0x80}), 0x80008000u);
    EXPECT_EQ(StateChecksum(Bytes{1, 0, 2}), 0x00040003u);
    Bytes block(5001, 0x7F); // the largest words, over several runs
    const uint32_t before = StateChecksum(block);
    block[3000] ^= 1;
    EXPECT_NE(StateChecksum(block), before);
}

TEST(Session, WhatCannotBeOpenedStaysClosed) {
    StirringGame game(1, 1);
    RollbackSession& session = game.session;
    EXPECT_EQ(RollbackSession_Open(session, game, "", 5, 1, 0), Unsupported);
    EXPECT_EQ(RollbackSession_Open(session, game, "", 2, 31, 0), Unsupported);
    EXPECT_EQ(game.Step(0, {1}), NoSession);
    EXPECT_EQ(RollbackSession_Open(session, game, "", 2, 1, 0), Ok);
    EXPECT_EQ(game.Step(0, {1}), NotSynchronized);
    EXPECT_EQ(RollbackSession_Close(session), Ok);
    EXPECT_EQ(RollbackSession_FrameDone(session), NoSession);
}

TEST(Session, OnePlayersInputsAddUpWithinAFrame) {
    StirringGame game(1, 1);
    RollbackSession& session = game.session;
    RollbackSession_Open(session, game, "", 1, 1, 0);
    int handle = -1;
    EXPECT_EQ(RollbackSession_RegisterPlayer(session, {.number = 2}, handle), PlayerOutOfRange);
    EXPECT_EQ(RollbackSession_SubmitInput(session, 0, Bytes{4}), NotSynchronized);
    RollbackSession_Service(session);
    RollbackSession_SubmitInput(session, 0, Bytes(100, 1));
    game.Step(0, {2});
    EXPECT_THAT(game.inputs, ElementsAre(3));
    game.Step(0, {0});
    EXPECT_THAT(game.inputs, ElementsAre(0));
    EXPECT_EQ(game.TakeNotes(), "1003:0");
    EXPECT_EQ(RollbackSession_SetInputDelay(session, 0, 2), Unsupported);
}

TEST(SyncTest, PlaysEveryFrameTwiceAndReportsWhenTheyDiffer) {
    StirringGame game(3, 4);
    RollbackSession_OpenSyncTest(game.session, game, "", 3, 4);
    testing::internal::CaptureStdout();
    for (int frame = 0; frame < 30; ++frame)
        game.Step(0, {1, 2, 3, 4});
    EXPECT_EQ(game.loads, 30);
    EXPECT_EQ(game.TakeNotes(), "1003:0");
    EXPECT_THAT(std::span(game.inputs).first(4).back(), 4);
    EXPECT_NE(Bytes(game.inputs.begin() + 4, game.inputs.end()), Bytes(8));

    RollbackSession_SetRandomInputs(game.session, false);
    game.isFickle = true;
    game.Step(0, {0, 0, 0, 0});
    EXPECT_EQ(game.inputs, Bytes(12));
    EXPECT_EQ(game.TakeNotes(), "state-original.log state-rollback.log compared");
    EXPECT_THAT(testing::internal::GetCapturedStdout(),
                testing::MatchesRegex("Checksum for frame 31 does not match saved \\([0-9]+ != [0-9]+\\)\n"));
    RollbackSession_Close(game.session);
    EXPECT_EQ(game.blocksOut, 0);
}

TEST(SessionLog, ReadsTheEnvironment) {
    const std::tuple<const char*, bool, int> cases[] = {
        {"0", false, 0}, {"no", false, 0}, {"7", true, 7}, {"TRUE", true, 0}, {" 120ms", true, 120}};
    for (const auto& [text, truth, number] : cases) {
        setenv("rollback_probe", text, 1);
        EXPECT_EQ(Env_GetBool("rollback_probe"), truth) << text;
        EXPECT_EQ(Env_GetInt("rollback_probe"), number) << text;
    }
    unsetenv("rollback_probe");
    EXPECT_FALSE(Env_GetBool("rollback_probe"));
}

// In a process of its own, since the log looks at the environment only once.
TEST(SessionLog, ABrokenInvariantIsLoggedAndEndsTheProcessAsAFailure) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto breakOne = [] {
        setenv("rollback_log", "1", 1);
        dup2(STDERR_FILENO, STDOUT_FILENO);
        HostFakeClock clock;
        InputQueue queue(1);
        Push(queue, 0, 0);
        clock.Advance(1'250'000);
        Push(queue, 2, 0);
    };
    EXPECT_EXIT(breakOne(), testing::ExitedWithCode(1),
                "0\\.000 : adding input frame number 0 .*1\\.250 : Assertion: _last_user_added_frame == ");
}

} // namespace
