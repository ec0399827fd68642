// Going back in time: by the sync test, by single saves and loads, and between two processes.
#include <chrono>
#include <random>
#include <thread>

#include <gmock/gmock.h>

#include "input/input_state.h"
#include "object/instances/instance_services.h"
#include "object/objects.h"
#include "object/session_frame.h"
#include "rollback/input_records.h"
#include "rollback/rollback.h"
#include "rollback/skirmish.h"
#include "rollback/state/room_state.h"
#include "room/live_room.h"
#include "runner/frame/update_stages.h"
#include "session/peers/peer_backend.h"
#include "support/function_cases.h"
#include "support/played_game.h"
#include "support/runtime_error.h"
#include "value/collector/collector.h"

using namespace skirmish;
using testing::HasSubstr;

namespace {

std::string OutputOf(PlayedGame& game, int frames) {
    testing::internal::CaptureStdout();
    game.Frames(frames);
    return testing::internal::GetCapturedStdout();
}

// What the first comparison has found; empty when there was none.
std::string FirstDifference(const std::string& output) {
    const size_t begin = std::min(output.find("= Diff ="), output.size());
    return output.substr(begin, output.find("Checksum") - begin);
}

CInstance& FirstOf(int object) { return *Object_Get(object)->instances.First(); }

size_t MemoryInUse() {
    GC_Collect();
    int64_t used, inPools;
    MemoryManager_GetUsage(used, inPools);
    return static_cast<size_t>(used);
}

TEST(SyncTest, FindsNoDifferenceAndNeedsNoMoreMemoryInTenThousandFrames) {
    for (bool layers : {true, false}) {
        PlayedGame game(Skirmish(Do("rollback_start_game", {4}), layers));
        GC_SetMultithreaded(false); // or the tables grow by however far its thread happens to fall behind
        ASSERT_EQ(FirstDifference(OutputOf(game, 2000)), "");
        const size_t memory = MemoryInUse();
        ASSERT_EQ(FirstDifference(OutputOf(game, 8000)), "");
        EXPECT_LT(MemoryInUse(), memory + (1 << 20));
        EXPECT_EQ(PlayedFrame.number, 10'000);
        EXPECT_NE(FirstOf(REFEREE).GetVarByName("verdict").real, 0);
        int pending = 0;
        for (const RoomInstanceList* list : {&Room_Current()->active, &Room_Current()->deactivated})
            for (const CInstance* instance : *list)
                pending += instance->Has(INSTANCE_DESTROY_PENDING);
        EXPECT_EQ(PendingDestroyCount, pending);
        EXPECT_THAT(pending, testing::AllOf(testing::Gt(0), testing::Lt(200)));
    }
}

TEST(SyncTest, NamesWhatDependsOnSomethingThatIsNotSaved) {
    packer::GameBuilder skirmish = Skirmish(Set("global.unsaved", 0) + Do("rollback_start_game", {1}));
    const Code unsaved = Get("global.unsaved");
    const Code plant =
        Put("global.unsaved", Op(unsaved, "add", Number(1))) + Put("self.image_alpha", unsaved) +
        Tell("variable_struct_set",
             {Get("self.bag"), Text("mood"), Ask("@@NewZVLArray@@", {Ask("string", {unsaved})})}) +
        Put("self.fickle", unsaved) + When(unsaved, Number(1), Put("self.fickle", Get("self.list")));
    skirmish.objects[PLAYER].events.push_back({"EndStep", Every(100, 7, plant)});
    PlayedGame game(skirmish);
    const std::string output = OutputOf(game, 10), difference = FirstDifference(output);
    EXPECT_THAT(difference, HasSubstr("(obj_player) diff in i_imagealpha: 1.000000 2.000000\n"));
    EXPECT_THAT(difference, HasSubstr(".varMap.mood[0]: 1 2\n"));
    EXPECT_THAT(difference, HasSubstr("diff in kind of rvalues of varMap.fickle: 2 0\n"));
    EXPECT_THAT(difference, testing::Not(HasSubstr("count")));
    EXPECT_THAT(output, HasSubstr("Checksum for frame 8 does not match saved"));
    EXPECT_EQ(PlayedFrame.number, 10);
}

// --- single saves and loads ---

struct Saved {
    Saved() { EXPECT_TRUE(Rollback_GetListener().SaveState(state, extra)); }
    ~Saved() {
        Rollback_GetListener().FreeState(state);
        Rollback_GetListener().FreeState(extra);
    }
    bool Load() const { return Rollback_GetListener().LoadState(state, extra); }
    StateBlock state, extra;
};

// As the session plays them, but without its saves and loads.
double TrailAfter(int frames) {
    for (; frames > 0; --frames) {
        RollbackState_ForgetHistory();
        Run_Update();
        ++PlayedFrame.number;
    }
    return FirstOf(REFEREE).GetVarByName("trail").real;
}

TEST(RollbackState, AfterALoadTheGameGoesOnAsItDidThoughOtherThingsHaveHappened) {
    for (bool layers : {true, false}) {
        PlayedGame game(
            Skirmish(Do("rollback_use_random_input", {0}) + Do("rollback_start_game", {2}), layers));
        game.Frames(1);
        for (int round = 0; round < 60; ++round) {
            const Saved before;
            const double trail = TrailAfter(8);
            ASSERT_TRUE(before.Load());
            Call("instance_deactivate_object", {int(SPARK)});
            Call("instance_create_depth", {30, 30, 0, int(BULLET)});
            Call("instance_destroy", {int(PLAYER)});
            TrailAfter(8);
            Run_Draw();
            ASSERT_TRUE(before.Load());
            ASSERT_EQ(TrailAfter(8), trail) << round;
            Run_Draw();
        }
    }
}

TEST(RollbackState, WhatWasSharedIsSharedAgainAndTheDeadComeBack) {
    PlayedGame game(Skirmish(Do("rollback_start_game", {1, 0})));
    game.Frames(2);
    CInstance& referee = FirstOf(REFEREE);
    const int32_t id = FirstOf(PLAYER).id;
    referee.Add("friend", RValue::Object(&FirstOf(PLAYER)), PROPERTY_NORMAL);
    referee.Add("bag", FirstOf(PLAYER).GetVarByName("bag"), PROPERTY_NORMAL);
    referee.Add("nothing", RValue::Array(nullptr), PROPERTY_NORMAL);
    const Saved saved;
    Call("instance_destroy", {int(PLAYER)});
    game.Frames(1);
    GC_Collect();
    ASSERT_EQ(CInstance_FindById(id), nullptr);

    ASSERT_TRUE(saved.Load());
    GC_Collect();
    CInstance* player = CInstance_FindById(id);
    ASSERT_NE(player, nullptr);
    WZObjectBase* bag = player->GetVarByName("bag").object;
    EXPECT_EQ(PlayedFrame.number, 2);
    EXPECT_EQ(referee.GetVarByName("friend").object, player);
    EXPECT_EQ(referee.GetVarByName("bag").object, bag);
    EXPECT_EQ(bag->GetVarByName("itself").object, bag);
    EXPECT_EQ(bag->GetVarByName("list").array, player->GetVarByName("list").array);
    EXPECT_EQ(Show(player->GetVarByName("list")), "[1 'two' 3L]");
    EXPECT_EQ(referee.GetVarByName("nothing").array, nullptr);
    Check({{"instance_position", {22, 42, int(PLAYER)}, std::to_string(id)},
           {"layer_has_instance", {"Instances", id}, "1"}});
}

TEST(RollbackState, ValuesThatAreNestedTooDeeplyAreAnError) {
    PlayedGame game(Skirmish(Do("rollback_start_game", {1, 0})));
    game.Frames(1);
    Value deep = 0;
    for (int depth = 0; depth < 400'000; ++depth)
        deep = ArrayOf({deep});
    FirstOf(REFEREE).Add("odd", deep, PROPERTY_NORMAL);
    StateBlock state, extra;
    EXPECT_EQ(ErrorOf([&] { Rollback_GetListener().SaveState(state, extra); }),
              "Values are nested too deeply for rollback");
}

// --- two processes ---

struct Outcome {
    double verdict = 0;
    int framesPlayedAgain = 0;
};

Outcome PlayAgainst(uint16_t port, std::unique_ptr<UdpSocket> socket, int player) {
    packer::GameBuilder skirmish = Skirmish("");
    skirmish.objects[REFEREE].events.push_back({"Other 78", NoteValue("builtin.rollback_event_id")});
    PlayedGame game(skirmish);
    RollbackInput_SetDefaults();
    auto session = std::make_shared<RollbackSession>();
    session->backend = std::make_unique<Peer2PeerBackend>(Rollback_GetListener(), std::move(socket), 2,
                                                          RollbackInput_Size());
    session->backend->SetPeerTimeout(0); // the two clocks know nothing of each other
    int handle;
    RollbackSession_RegisterPlayer(*session, {RollbackPlayerKind::Local, 1 + player}, handle);
    RollbackSession_RegisterPlayer(
        *session, {RollbackPlayerKind::Remote, 2 - player, {HostAddress::LOOPBACK, port}}, handle);
    Rollback_BeginSession(session, 2, player, true);

    std::minstd_rand whim(player + 1);
    for (int waits = 0; PlayedFrame.number < VERDICT_FRAME + 20 && waits < 120'000;) {
        const int key = std::array<int, 4>{37, 39, ' ', 'Z'}[whim() % 4];
        whim() % 2 ? IO_OnKeyDown(key, false) : IO_OnKeyUp(key);
        const int64_t before = PlayedFrame.number;
        game.Frames(1);
        if (PlayedFrame.number > before) continue;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        ++waits;
    }
    EXPECT_EQ(game.TakeNotes(), "1000 1001 1001 1001 1001 1002");
    return {FirstOf(REFEREE).GetVarByName("verdict").real, session->stats.resimulatedFrames};
}

// The test starts itself once more as the guest, who answers in lines of its output.
TEST(TwoProcesses, RollBackAndEndInTheSameState) {
    auto socket = std::make_unique<UdpSocket>(0);
    if (const char* hostPort = std::getenv("ROLLBACK_TEST_HOST")) {
        std::printf("\nguest port %d\n", socket->Port());
        std::fflush(stdout);
        testing::internal::CaptureStdout(); // nobody reads the pipe meanwhile
        const Outcome outcome = PlayAgainst(uint16_t(std::atoi(hostPort)), std::move(socket), 1);
        testing::internal::GetCapturedStdout();
        std::printf("\nguest outcome %a %d\n", outcome.verdict, outcome.framesPlayedAgain);
        return;
    }
    const std::string command = "ROLLBACK_TEST_HOST=" + std::to_string(socket->Port()) + " '" +
                                Host_ProgramPath() + "' --gtest_filter=TwoProcesses.*";
    std::FILE* guest = popen(command.c_str(), "r");
    const auto hear = [&](const char* format, auto*... values) {
        for (char line[256]; std::fgets(line, sizeof line, guest);)
            if (std::sscanf(line, format, values...) == sizeof...(values)) return true;
        return false;
    };
    int port = 0;
    ASSERT_TRUE(hear("guest port %d", &port));
    const Outcome ours = PlayAgainst(uint16_t(port), std::move(socket), 0);
    Outcome theirs;
    EXPECT_TRUE(hear("guest outcome %la %d", &theirs.verdict, &theirs.framesPlayedAgain));
    hear("no more %d", &port);
    EXPECT_EQ(pclose(guest), 0);
    EXPECT_NE(ours.verdict, 0);
    EXPECT_EQ(ours.verdict, theirs.verdict);
    EXPECT_GT(ours.framesPlayedAgain + theirs.framesPlayedAgain, 0);
}

} // namespace
