// The profiler, the overlay and crash dumps. Work takes its time on the tests' own clock.
#include "debug/debug_client.h"

#include <unistd.h>

#include "core/profiler_marks.h"
#include "core/time/timing.h"
#include "debug/crash_dumps.h"
#include "debug/debug_text.h"
#include "debug/overlay.h"
#include "debug/profiler.h"
#include "graphics/device/render_state.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/view/matrices.h"
#include "graphics/view/view.h"
#include "host/os/threads.h"
#include "input/input_state.h"
#include "script/builtin_functions.h"
#include "script/builtin_variables.h"
#include "script/scripts.h"
#include "support/pictured_game.h"
#include "value/conversions.h"

using testing::AllOf;
using testing::ContainsRegex;
using testing::HasSubstr;
namespace fs = std::filesystem;

namespace {

// Game code calls `sqrt` to spend so many milliseconds.
std::string Work(int milliseconds) {
    return "push.i.e " + std::to_string(milliseconds) + "\nconv.i.v\ncall.i sqrt 1\npopz.v\n";
}
void OfferWork() {
    Function_Replace("sqrt", [](RValue&, CInstance*, CInstance*, int, RValue* args) {
        Thread_Sleep(static_cast<int>(RValue_ToReal(args[0])));
    });
}

// Ten milliseconds a frame, of which `chore` takes three in two events.
packer::GameBuilder BusyGame() {
    const std::string chore = "call.i chore 0\npopz.v\n";
    return GameOfOneObject({{"Step", Work(5) + chore + chore}, {"Draw", Work(2) + chore}},
                           {{"chore", Work(1)}});
}

std::string TextOfFile(const fs::path& path) {
    return (std::ostringstream() << std::ifstream(path).rdbuf()).str();
}

} // namespace

// --- the profiler ------------------------------------------------------------------------------------------

TEST(Profiler, TheDumpHasEachFunctionOnceWithItsCallsAndTimes) {
    const TemporaryFile file({}, ".txt");
    PlayedGame game(BusyGame());
    OfferWork();
    Profiler::Init(file.path, 1);
    Profiler::DumpIfRequested();
    EXPECT_THAT(TextOfFile(file.path), ContainsRegex("Average frame time\\(ms\\): +0.00\n"));

    game.Frames(101, 0);
    EXPECT_THAT(TextOfFile(file.path), ContainsRegex("Frame Count: +0\n"));
    game.Frames(1, 0);
    const std::string dump = TextOfFile(file.path);
    EXPECT_THAT(dump,
                ContainsRegex("win \\(Win32\\)\n\nFrame Count: +102\nFrame total ms: +1020\n"
                              "Average frame time\\(ms\\): +10.00\nAverage step time\\(ms\\): +10.00\n\n"
                              "CALL +MS/FRAME +MS/CALL +CALLS/FRAME\n"
                              "\\[DoAStep\\] +10.000 +10.000 +1.000\n"
                              "sqrt +10.000 +2.000 +5.000\n"
                              "\\[HandleStep\\] +7.000 .*\n"
                              "zvl_Object_obj_Step_0 +7.000 +7.000 +1.000\n.*"
                              "zvl_Script_chore +3.000 +1.000 +3.000\n"));
}

TEST(Profiler, TheDebuggerGetsATreeWhoseTopAddsUpToTheFrames) {
    DebuggedGame game(BusyGame());
    OfferWork();
    game.Ask(DEBUG_STATUS, {0, 1 | 2});
    game.Frames(20, 0);
    Answer status = game.Ask(DEBUG_STATUS, {0, 1});
    status.Skip(8);
    status.Skip(4 * status.ReadInt32() + 4 + 12);
    ASSERT_EQ(status.ReadUInt16(), 0);
    status.String();
    EXPECT_EQ(status.ReadInt32(), 20);
    const float frames = status.ReadFloat();
    EXPECT_GE(frames, 200);
    EXPECT_NEAR(status.ReadFloat(), 200, 1);
    status.Skip(4);
    enum { NUMBER, CALLS, TIME, CHILD, SIBLING };
    std::vector<std::vector<int32_t>> nodes(status.ReadInt32());
    for (auto& node : nodes)
        node = status.Words(5);
    int top = 0;
    std::vector<int> numbers, choreCalls;
    for (int node = nodes[0][CHILD]; node != -1; node = nodes[node][SIBLING]) {
        top += nodes[node][TIME];
        numbers.push_back(nodes[node][NUMBER]);
    }
    EXPECT_NEAR(top / 1000.0, frames, frames / 50);
    EXPECT_THAT(numbers, testing::Contains(600021));
    for (const auto& node : nodes)
        if (node[NUMBER] == 100000 + Script_Get(0)->code->index) choreCalls.push_back(node[CALLS]);
    EXPECT_THAT(choreCalls, testing::ElementsAre(40, 20));

    Answer again = game.Ask(DEBUG_STATUS, {0, 1});
    EXPECT_EQ(again.At(again.End() - 5).ReadText(5), std::string(5, 0)); // no text, and no frames
}

TEST(Profiler, ItsOwnTimeIsInNoFigure) {
    const TemporaryFile file({}, ".txt");
    HostFakeClock clock;
    Profiler::Init(file.path, 0);
    Profiler::BeginFrame();
    Profiler_Pop(); // of nothing
    Profiler::BeginStep();
    clock.AdvanceAtEveryRead(1000);
    for (int i = 0; i < 10; ++i)
        Profiler_Push(PROFILER_BUILTIN, 999'999);
    clock.AdvanceAtEveryRead(0);
    for (int i = 0; i < 10; ++i)
        Profiler_Pop();
    Profiler::EndStep();
    Profiler::EndFrame();
    Profiler::BeginFrame();
    EXPECT_EQ(Profiler::LastFrameOverhead(), 10'000); // between the two looks at the clock in each push
    Profiler::DumpIfRequested();
    Profiler::Free();
    EXPECT_THAT(TextOfFile(file.path), AllOf(ContainsRegex("step time\\(ms\\): +10.00\n"), HasSubstr("<?>")));
}

// --- the overlay -------------------------------------------------------------------------------------------

namespace {

packer::GameBuilder SmallGame(int milliseconds) {
    packer::GameBuilder game = GameOfOneObject({{"Step", Work(milliseconds)}, {"Draw", Work(15)}});
    game.rooms[0].width = 400;
    game.rooms[0].height = 160;
    game.rooms[0].colour = 0x806040;
    return game;
}

double RealFrameRate() {
    ScopedValue rate;
    Variable_BuiltIn_Get(nullptr, Variable_BuiltIn_Find("fps_real"), WHOLE_VALUE, rate);
    return rate.real;
}

} // namespace

TEST(Overlay, LiesOverTheGameAndLeavesItsDrawingStateAlone) {
    PicturedGame game(SmallGame(25));
    OfferWork();
    const auto drawingState = [] {
        return std::tuple(RenderStates.DebugState(), GR_AllMatrices(), CurrentViewport);
    };
    const auto screen = [] {
        Picture picture(400, 160);
        const auto pixels = GR_Texture_ReadPixels(GR_D3D_GetDisplayTarget(), 0, 0, 400, 160);
        std::ranges::transform(std::span(pixels.get(), 400 * 160), picture.pixels.begin(),
                               [](uint32_t pixel) { return pixel | 0xFF000000; });
        return picture;
    };
    Call("gpu_set_blendenable", {0});
    Call("gpu_set_cullmode", {1});
    game.Frames(2);
    const auto before = drawingState();
    Call("show_debug_overlay", {1});
    game.Frames(1);
    EXPECT_EQ(drawingState(), before);
    EXPECT_TRUE(MatchesStored(screen(), "bars")); // 40 of the 66.7 milliseconds

    DebugOverlayFlags = OVERLAY_TITLE | OVERLAY_MENU;
    game.Frames(1);
    EXPECT_TRUE(MatchesStored(screen(), "title"));
    EXPECT_EQ(DebugText_PrintfOutlined(0, 0, 0, 0, "12"), DebugText_Width("12", 9) + 2);
    EXPECT_EQ(DebugText_Draw(0, 0, 1, 1, 0, "a\tb\xF0", 3), 64 + DebugText_Width("b", 1));
}

TEST(Overlay, TheRealFrameRateIsThatOfTheWorkHoweverManySectionsItHas) {
    PlayedGame game(SmallGame(5));
    OfferWork();
    game.Frames(2, 500'000); // the first has begun while the game was loaded
    EXPECT_EQ(RealFrameRate(), 50);

    Call("show_debug_overlay", {1});
    Start_Frame();
    for (int i = 0; i < 2000; ++i)
        const OverlaySection section(0, "Text");
    DebugOverlay_EndSection(); // of nothing
    Thread_Sleep(10);
    End_Frame(false);
    EXPECT_EQ(RealFrameRate(), 100);
}

TEST(Overlay, ClicksOpenTheTitleAndItsMenu) {
    PlayedGame game(SmallGame(0));
    using Clicks = std::vector<std::pair<int, int>>;
    const auto click = [&](const Clicks& places) {
        for (const auto& [x, y] : places) {
            IO_OnMouseMove(x, y);
            IO_OnButtonDown(1, x, y);
            game.Frames(1);
            IO_OnButtonUp(1, x, y);
            game.Frames(1);
        }
        return DebugOverlayFlags;
    };
    const std::pair topLeft{2, 2}, topRight{398, 2}, bottomLeft{2, 158}, bottomRight{398, 158},
        middle{200, 80};
    const Clicks title{topLeft, topRight, bottomRight, bottomLeft, topLeft, bottomRight, middle};
    const Clicks menu{topLeft, topLeft, middle, middle, bottomLeft, bottomLeft, bottomRight, bottomRight};
    EXPECT_EQ(click({topLeft, topRight, middle, bottomLeft, topLeft, bottomRight, middle}), 0u);
    EXPECT_EQ(click(title), OVERLAY_TITLE);
    // The title goes with one tap of the longer pattern left.
    click({menu.begin(), menu.end() - 1});
    Call("audio_debug", {0});
    EXPECT_EQ(click(title), OVERLAY_TITLE);
    EXPECT_EQ(click(menu), OVERLAY_TITLE | OVERLAY_MENU);
    EXPECT_EQ(click({{20, 20}, {20, 40}}), OVERLAY_TITLE | OVERLAY_MENU | OVERLAY_BARS | 16);
    EXPECT_EQ(click({{350, 90}}), OVERLAY_BARS | 16);
}

// --- crashes -----------------------------------------------------------------------------------------------

namespace {

int Descend(volatile int* depth) {
    volatile int mine = *depth + 1;
    return mine < 0 ? 0 : Descend(&mine) + mine;
}

void RunOutOfStack() {
    volatile int depth = 0;
    Descend(&depth);
}

void (*Crash)();

// No destructor will.
void RemoveGameFiles() {
    fs::remove(CommandLine.gameFile);
    fs::remove(fs::path(CommandLine.gameFile).replace_extension(".wzdebug"));
}

[[noreturn]] void CrashInAScript(void (*crash)(), bool full, const std::string& folder) {
    dup2(STDERR_FILENO, STDOUT_FILENO); // where the test looks
    CrashDump_Install(full, folder);
    PlayedGame game(BusyGame());
    Crash = crash;
    Function_Replace("sqrt", [](RValue&, CInstance*, CInstance*, int, RValue* args) {
        if (RValue_ToReal(args[0]) == 1) Crash();
    });
    RemoveGameFiles();
    game.Frames(1);
    std::exit(0);
}

class CrashDeathTest : public testing::Test {
  protected:
    CrashDeathTest() {
        GTEST_FLAG_SET(death_test_style, "threadsafe"); // which starts the program again, with this folder
        if (!std::getenv("CRASH_TEST_FOLDER"))
            setenv("CRASH_TEST_FOLDER", (fs::temp_directory_path() / Host_NewUuid()).c_str(), 1);
        folder = std::getenv("CRASH_TEST_FOLDER");
    }
    ~CrashDeathTest() override { fs::remove_all(folder); }
    void SetUp() override {
#ifdef __SANITIZE_THREAD__
        GTEST_SKIP() << "the thread sanitizer handles signals itself";
#endif
    }

    std::string Report(const std::string& signal) const {
        return "ZVL stack frame is!\nsqrt\nzvl_Script_chore\nzvl_Object_obj_Step_0\n"
               "Failing function is\nzvl_Script_chore\n.*Minidump created.\nMinidump filepath is " +
               folder + "/dumps/[-0-9a-f]{36}\\.dmp.\nException happened code=0000000" + signal;
    }
    std::string Dump() const {
        std::string text;
        for (const fs::directory_entry& dump : fs::directory_iterator(folder + "/dumps"))
            text += TextOfFile(dump);
        EXPECT_THAT(
            text, ContainsRegex("Native stack:\n.*test_debug\\(.*Script stack:\nsqrt\nzvl_Script_chore:3\n"));
        return text;
    }

    std::string folder;
};

} // namespace

TEST_F(CrashDeathTest, AStackThatRanOutPrintsTheScriptsLeavesADumpAndEndsWithOne) {
    EXPECT_EXIT(CrashInAScript(RunOutOfStack, false, folder + "/dumps"), testing::ExitedWithCode(1),
                Report("b"));
    EXPECT_THAT(Dump(), AllOf(HasSubstr("(segmentation fault)"), HasSubstr("libc.so"),
                              testing::Not(HasSubstr("Stack memory"))));
}

TEST_F(CrashDeathTest, AScriptThatCallsItselfWithoutEndIsReportedLikeACrash) {
    const auto play = [&] {
        dup2(STDERR_FILENO, STDOUT_FILENO);
        CrashDump_Install(false, folder);
        PlayedGame game(GameOfOneObject({{"Step", "call.i endless 0\npopz.v"}},
                                        {{"endless", "call.i endless 0\nret.v"}}));
        RemoveGameFiles();
        game.Frames(1);
    };
    EXPECT_EXIT(
        play(), testing::ExitedWithCode(1),
        "Stack Overflow detected!!!.*is!\nzvl_Script_endless\nzvl_Script_endless\n.*Minidump created");
}

TEST_F(CrashDeathTest, AFullDumpHasTheBytesOnTheStack) {
    EXPECT_EXIT(CrashInAScript(std::abort, true, folder + "/dumps\\"), testing::ExitedWithCode(1),
                Report("6"));
    EXPECT_THAT(Dump(), ContainsRegex("Stack memory:\n[0-9a-f]{16}: "));
}

TEST_F(CrashDeathTest, AlsoOnAnotherThreadAndWithoutAPlaceForTheDump) {
    const auto onThread = [] {
        HostThread thread;
        if (thread.Start(
                "worker", HostPriority::normal, [](void*) { return RunOutOfStack(), int64_t{0}; }, nullptr))
            thread.Join();
    };
    EXPECT_EXIT(CrashInAScript(onThread, false, "/dev/null/dumps"), testing::ExitedWithCode(1),
                "CreateFile /dev/null/dumps/.*dmp failed. Error: 20 \nException happened");
}
