// Stopping a game and steering it: breakpoints, steps, watches, pauses, restarts.
#include "debug/debug_client.h"

#include "network/async_events.h"
#include "runner/loading/game_files.h"
#include "script/builtin_functions.h"
#include "script/reports/error_report.h"
#include "support/fake_dialogs.h"
#include "value/collector/collector.h"
#include "vm/debugging/debugging.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::Pair;

namespace {

const std::string STEP = "zvl_Object_obj_Step_0", OUTER = "zvl_Script_outer", TWICE = "zvl_Script_twice";
const std::string UNABLE = "Unable to evaluate";

// Counts its frames in `n`, and notes twice that and one more.
packer::GameBuilder CountingGame() {
    return GameOfOneObject(
        {{"Create", "push.i.e 0\npop.v.i self.n\n" + Note("created")}, {"Step", R"(push.v self.n
                                        push.i.e 1
                                        add.i.v
                                        pop.v.v self.n
                                        push.v self.n
                                        call.i outer 1
                                        pop.v.v self.answer
                                     )" + NoteValue("self.answer")}},
        {{"outer", R"(push.i.e 1
                                         pop.v.i local.more
                                         push.v argument0
                                         call.i twice 1
                                         push.l.v local.more
                                         add.v.v
                                         ret.v)"},
         {"twice", R"(push.v argument0
                                         push.i.e 2
                                         mul.i.v
                                         pop.v.v local.doubled
                                         push.l.v local.doubled
                                         ret.v)"},
         {"endless", "call.i endless 0\nret.v"}});
}

std::string NIs(int number) { return "push.v self.n\npush.i.e " + std::to_string(number) + "\nset.i.v =="; }

// Game code of these tests calls it as `gc_collect`.
void OfferToGame(BuiltinRoutine routine) { Function_Replace("gc_collect", routine); }
const std::string CALL_OFFERED = "call.i gc_collect 0\npopz.v\n";

} // namespace

TEST(Stepping, StopsWhenAConditionHoldsAndShowsTheCalls) {
    DebuggedGame game(CountingGame());
    game.SetBreakpoint(game.AddressOf(TWICE, 5), "push.v self.n\ncall.i abs 1\npush.i.e 3\nset.i.v ==");
    game.Debug(4, [&] {
        const std::vector<StoppedCall> calls = game.AwaitStop();
        ASSERT_EQ(calls.size(), 3u);
        EXPECT_EQ(calls[0].place, TWICE + ":5");
        EXPECT_EQ(calls[0].arguments, "3");
        EXPECT_THAT(calls[0].locals, ElementsAre(Pair("doubled", "6")));
        EXPECT_EQ(calls[1].place, OUTER + ":4");
        EXPECT_THAT(calls[1].locals, ElementsAre(Pair("more", "1")));
        EXPECT_EQ(calls[2].place, STEP + ":6");
        EXPECT_EQ(calls[2].self, 100001);
    });
    EXPECT_EQ(game.TakeNotes(), "created 3 5 7 9"); // as if it had never stopped
}

TEST(Stepping, GoesIntoOverAndOutOfCalls) {
    DebuggedGame game(CountingGame());
    game.SetBreakpoint(game.AddressOf(STEP, 5));
    game.Debug(3, [&] {
        EXPECT_EQ(game.AwaitStop()[0].place, STEP + ":5");
        EXPECT_EQ(game.Step(VMSTEPPING_OVER), STEP + ":6");
        EXPECT_EQ(game.Step(VMSTEPPING_OVER), STEP + ":7");
        game.Send(DEBUG_RUN);
        EXPECT_EQ(game.AwaitStop()[0].place, STEP + ":5");
        EXPECT_EQ(game.Step(VMSTEPPING_INTO), STEP + ":6");
        for (const std::string& place :
             {OUTER + ":1", OUTER + ":2", OUTER + ":3", OUTER + ":4", TWICE + ":1"})
            EXPECT_EQ(game.Step(VMSTEPPING_INTO), place);
        EXPECT_EQ(game.Step(VMSTEPPING_OUT), OUTER + ":5");
        EXPECT_EQ(game.Step(VMSTEPPING_OUT), STEP + ":7");

        // A breakpoint inside a call ends the step over it.
        game.SetBreakpoint(game.AddressOf(TWICE, 2));
        game.Send(DEBUG_RUN);
        game.AwaitStop();
        game.Step(VMSTEPPING_OVER);
        EXPECT_EQ(game.Step(VMSTEPPING_OVER), TWICE + ":2");
        EXPECT_EQ(game.AwaitStop()[0].place, TWICE + ":2");
    });
    EXPECT_EQ(game.TakeNotes(), "created 3 5 7");
}

TEST(Stepping, LeavesAFunctionThatCallsItself) {
    DebuggedGame game(GameOfOneObject({{"Step", "push.i.e 2\nconv.i.v\ncall.i down 1\npopz.v"}},
                                      {{"down", R"(push.v argument0
                                                   conv.v.b
                                                   bf end
                                                   push.v argument0
                                                   push.i.e 1
                                                   sub.i.v
                                                   call.i down 1
                                                   popz.v
                                              end: exit.i)"}}));
    game.SetBreakpoint(game.AddressOf("zvl_Script_down", 1), "push.v argument0\npush.i.e 0\nset.i.v ==");
    game.Debug(1, [&] {
        EXPECT_EQ(game.AwaitStop().size(), 4u);
        EXPECT_EQ(game.Step(VMSTEPPING_OUT), "zvl_Script_down:8");
        EXPECT_EQ(game.AwaitStop()[0].arguments, "1");
    });
}

TEST(Breakpoints, DifferFromTheFileByOneWordEach) {
    std::string manyLines;
    for (int i = 0; i < 150; ++i)
        manyLines += "push.i 70000\npopz.i\n";
    DebuggedGame game(GameOfOneObject({{"Step", manyLines + Note("ran")}}));
    const std::vector<uint8_t> loaded(GameFile.begin(), GameFile.end());
    const auto changedWords = [&] {
        int count = 0;
        for (size_t at = 0; at + 4 <= loaded.size(); at += 4)
            count += std::memcmp(&loaded[at], &GameFile[at], 4) != 0;
        return count;
    };
    const uint64_t first = game.AddressOf(STEP, 1);
    for (uint64_t noInstruction : {uint64_t(0), first + 1, first + 4, uint64_t(GameFile.data()), UINT64_MAX})
        game.SetBreakpoint(noInstruction);
    EXPECT_EQ(changedWords(), 0);

    game.SetBreakpoint(first, "push.b false");
    game.SetBreakpoint(first); // the first condition stays
    EXPECT_EQ(changedWords(), 1);
    EXPECT_EQ(game.FrameNotes(), "ran");
    game.SetBreakpoint(first, "", false);
    EXPECT_EQ(changedWords(), 0);

    for (int line = 1; line <= 257; ++line)
        game.SetBreakpoint(game.AddressOf(STEP, line));
    EXPECT_EQ(changedWords(), 256);
    game.Debug(0, [] {});
    EXPECT_EQ(changedWords(), 0);
}

TEST(Breakpoints, StopWhenTheirConditionFails) {
    for (const char* condition : {"push.v self.answer", "call.i no_such_function 0", "again: b again",
                                  "push.s \"word\"", "push.s \"x\"\nconv.s.v\ncall.i @@throw@@ 1"}) {
        DebuggedGame game(CountingGame());
        game.SetBreakpoint(game.AddressOf(STEP, 1), condition);
        game.Debug(1, [&] { EXPECT_EQ(game.AwaitStop()[0].place, STEP + ":1") << condition; });
        EXPECT_EQ(game.TakeNotes(), "created 3");
    }
}

TEST(Watches, ReadAndChangeWhatTheStoppedFunctionSees) {
    DebuggedGame game(CountingGame());
    game.SetBreakpoint(game.AddressOf(TWICE, 5), NIs(1));
    game.Debug(2, [&] {
        game.AwaitStop();
        EXPECT_EQ(game.Watch("push.l.v local.doubled"), "2");
        EXPECT_EQ(game.Watch("push.s \"x is \"\npush.v self.x\ncall.i string 1\nadd.v.s"), "x is 30");
        EXPECT_EQ(game.Watch("push.i.e 8\nconv.i.v\ncall.i zvl_Script_twice 1"), "16"); // past its breakpoint
        game.Watch("push.i.e 100\npop.v.i local.doubled");
        game.Watch("push.i.e 10\npop.v.i self.n");
    });
    EXPECT_EQ(game.TakeNotes(), "created 101 23");
}

TEST(Watches, FailByThemselvesAndLeaveTheGameAlone) {
    DebuggedGame game(GameOfOneObject(
        {{"Step", R"(push.i -1
                                                   conv.i.v
                                                   push.i position caught
                                                   conv.i.v
                                                   call.i @@try_hook@@ 2
                                                   popz.v
                                                )" +
                      Note("tried") + "call.i @@try_unhook@@ 0\npopz.v\nexit.i\ncaught: popz.v\n" +
                      Note("caught")}},
        CountingGame().scripts));
    game.SetBreakpoint(game.AddressOf(STEP, 7));
    game.Debug(1, [&] {
        game.AwaitStop();
        for (const char* watch : {"push.v self.nobody_knows_this", "push.v self.doubled", "again: b again",
                                  "call.i zvl_Script_endless 0", "push.s \"x\"\nconv.s.v\ncall.i @@throw@@ 1",
                                  "add.v.v", "push.i.e 99\nconv.i.v\ncall.i ds_list_size 1"})
            EXPECT_EQ(game.Watch(watch), UNABLE) << watch;

        // Whichever byte is damaged, the link goes on.
        const std::string whole = CodeBlock("push.s \"a\"\npush.v self.x\ncall.i string 1\nadd.v.s", 0);
        for (size_t at = 0; at < whole.size(); ++at) {
            std::string damaged = whole;
            damaged[at] ^= 0x70;
            game.Send(DEBUG_WATCHES, Fields{1, 0}.Bytes(damaged));
        }
        game.Send(DEBUG_PICKED_INSTANCE);
        game.SkipAnswersUpTo(DEBUG_PICKED_INSTANCE);
    });
    EXPECT_EQ(game.TakeNotes(), "tried");
}

TEST(Watches, HaveAnInstanceOfTheirOwnBetweenFrames) {
    DebuggedGame game(CountingGame());
    game.Watch("push.i.e 5\npop.v.i self.n");
    game.Send(DEBUG_RESTART);
    game.Settle();
    game.Frames(2);
    GC_Collect();
    EXPECT_EQ(game.Watch("push.v self.n"), "5");
}

TEST(Pausing, HoldsFramesUntilTheDebuggerRunsStepsOrGoes) {
    DebuggedGame game(CountingGame());
    const auto pause = [&] {
        game.Send(DEBUG_PAUSE);
        game.Settle();
        game.TakeNotes();
        EXPECT_EQ(game.FrameNotes(3), "");
    };
    pause();
    game.Send(DEBUG_RUN);
    game.Settle();
    EXPECT_EQ(game.FrameNotes(), "3"); // and does not stop again at once
    pause();
    game.Send(DEBUG_RESTART);
    game.Settle();
    EXPECT_THAT(game.FrameNotes(2), testing::EndsWith("created 3"));
    pause();
    game.Send(DEBUG_STEP, {VMSTEPPING_INTO});
    game.Settle();
    game.Debug(1, [&] { EXPECT_EQ(game.AwaitStop()[0].place, STEP + ":1"); });
    EXPECT_EQ(game.FrameNotes(), "5 7");
}

TEST(Pausing, StopsAScriptThatLoopsForEver) {
    static std::atomic<bool> looping;
    looping = false;
    DebuggedGame game(GameOfOneObject({{"Step", CALL_OFFERED + R"(push.b true
                                                                  pop.v.b self.busy
                                                           again: push.v self.busy
                                                                  conv.v.b
                                                                  bt again
                                                               )" +
                                                    Note("free")}}));
    OfferToGame([](RValue&, CInstance*, CInstance*, int, RValue*) { looping = true; });
    game.Debug(1, [&] {
        while (!looping)
            std::this_thread::yield();
        game.Send(DEBUG_PAUSE);
        EXPECT_THAT(game.AwaitStop()[0].place, HasSubstr(STEP));
        game.Watch("push.b false\npop.v.b self.busy");
    });
    EXPECT_EQ(game.TakeNotes(), "free");
}

TEST(Pausing, ARestartPassesBreakpointsAndTheGamesOwnWishes) {
    packer::GameBuilder builder = GameOfOneObject(
        {{"Create", Note("created")},
         {"Step", Note("step") + "call.i game_end 0\npopz.v\ncall.i room_restart 0\npopz.v\n" + Note("on")}});
    builder.gameEndCode = {{"last", Note("last")}};
    DebuggedGame game(builder);
    for (uint64_t address :
         {game.AddressOf(STEP, 1), game.AddressOf(STEP, 9), game.AddressOf("zvl_Object_obj_Create_0", 1)})
        game.SetBreakpoint(address);
    game.Debug(1, [&] {
        game.AwaitStop();
        game.Send(DEBUG_RESTART);
        EXPECT_EQ(game.AwaitStop()[0].place, "zvl_Object_obj_Create_0:1");
    });
    EXPECT_TRUE(GameRunning);
    EXPECT_EQ(game.TakeNotes(), "created step on created");
}

TEST(Pausing, AnErrorIsShownInTheDebuggerInPlaceOfTheDialog) {
    HostFakeDialogs dialogs;
    DebuggedGame game(GameOfOneObject({{"Step", CALL_OFFERED + Note("on")}}));
    OfferToGame([](RValue&, CInstance*, CInstance*, int, RValue*) { Error_Show("out of cheese", false); });
    game.Debug(1, [&] {
        for (;;) {
            Answer state = game.Ask(DEBUG_GAME_STATE, {0});
            if (!state.ReadBool32()) continue;
            EXPECT_THAT(std::string(state.ReadText(state.Remaining())), HasSubstr("_\r\nout of cheese"));
            return game.Send(DEBUG_RUN);
        }
    });
    EXPECT_EQ(game.TakeNotes(), "on");
    EXPECT_TRUE(dialogs.asked.empty());
}

// As in a dialog that an asynchronous event has opened: the main thread holds the events' lock.
TEST(Pausing, AnotherThreadServesTheLinkBesideADialog) {
    static std::atomic<bool> open;
    open = false;
    struct Dialogs : HostFakeDialogs {
        int ShowMessage(const HostMessage&) override {
            ScopedLock events(HttpMutex);
            for (open = true; open;)
                std::this_thread::yield();
            return 0;
        }
    } dialogs;
    DebuggedGame game(
        GameOfOneObject({{"Step", "push.v self.x\ncall.i show_message 1\npopz.v\n" + Note("on")}}));
    game.Debug(1, [&] {
        while (!open)
            std::this_thread::yield();
        EXPECT_EQ(game.Watch("push.v self.x"), "30");
        EXPECT_EQ(game.Watch("push.v self.x\ncall.i abs 1"), UNABLE);
        EXPECT_THAT(game.Ask(DEBUG_IMAGES, {1, 0, 1}).Words(2), ElementsAre(1, -1));
        game.SendBytes(DebugPacket(DEBUG_PICKED_INSTANCE, {}) + Fields{int(PACKET_MAGIC), 12, 4, 0}.bytes);
        game.NextAnswer(DEBUG_PICKED_INSTANCE);
        open = false;
        EXPECT_EQ(game.Watch("push.i.e -2\nconv.i.v\ncall.i abs 1"), "2");
    });
    EXPECT_EQ(game.TakeNotes(), "on");
}

TEST(Pausing, NoCodeRunsBeforeAnAwaitedDebuggerHasSentItsBreakpoints) {
    HostSocket spare; // finds a free port
    ASSERT_TRUE(spare.Open(HostSocket::TCP) && spare.Bind({HostAddress::LOOPBACK, 0}));
    const DebugServerOption option;
    const int port = spare.LocalAddress()->port;
    CommandLine.debugPort = port;
    CommandLine.debugWait = true;
    HostSocket pings;
    ASSERT_TRUE(pings.Open(HostSocket::UDP) && pings.Bind({HostAddress::LOOPBACK, uint16_t(port)}));
    spare.Close();

    packer::GameBuilder builder = CountingGame();
    builder.globalCode = {{"first", "push.s \"\"\npop.v.s global.notes"}};
    std::jthread debugger([&] {
        uint8_t ping[64];
        HostAddress sender;
        ASSERT_TRUE(pings.WaitReadable(120'000));
        EXPECT_EQ(TextOfBytes({ping, pings.ReceiveFrom(ping, sender).count}),
                  (Fields{int(PACKET_MAGIC), 12, 8}.bytes + "ZVS:Ping"));
        DebugClient client(port);
        client.SetBreakpoint(client.AddressOf("zvl_Object_obj_Create_0", 2));
        EXPECT_EQ(client.AwaitStop()[0].place, "zvl_Object_obj_Create_0:2");
    });
    const StartedGame game(builder);
    debugger.join(); // it looks at the game's code
    EXPECT_EQ(PlayedGame::TakeNotes(), "created");
}
