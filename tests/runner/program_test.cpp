// The program as a whole, in this process: what its command line makes it do, what it prints, and what it
// ends with.
#include "runner/program.h"

#include <filesystem>
#include <fstream>

#include <gmock/gmock.h>

#include "core/consoles.h"
#include "host/desktop/events.h"
#include "host/os/process.h"
#include "rollback/upcalls.h"
#include "runner/loading/packed_names.h"
#include "support/own_folder.h"
#include "support/played_game.h"
#include "support/script_pieces.h"
#include "support/shown_game.h"
#include "support/started_host.h"
#include "value/collector/collector.h"

using packer::GameBuilder;
using testing::AllOf;
using testing::HasSubstr;
namespace fs = std::filesystem;

namespace {

struct Outcome {
    int exitCode;
    std::string output;
};

int StartProgram(const std::vector<std::string>& words) {
    const StartedHost host(words);
    return Runner_Main();
}

Outcome RunProgram(const std::vector<std::string>& words) {
    testing::internal::CaptureStdout();
    const int exitCode = StartProgram(words);
    return {exitCode, testing::internal::GetCapturedStdout()};
}

// Ends itself in its third step.
std::vector<uint8_t> GameThatEndsWith(int exitCode) {
    GameBuilder game{.name = "Game " + std::to_string(exitCode)};
    game.objects = {
        {.name = "obj",
         .events = {
             {"Create", "push.i.e 3\nconv.i.v\npush.i.e 0\nconv.i.v\ncall.i alarm_set 2\npopz.v"},
             {"Alarm 0", "push.i " + std::to_string(exitCode) + "\nconv.i.v\ncall.i game_end 1\npopz.v"}}}};
    game.rooms = {{.name = "room", .layers = {{.name = "Instances", .instances = {{"obj"}}}}}};
    return game.Pack();
}

class WholeProgram : public testing::Test {
  protected:
    ~WholeProgram() override {
        CommandLine = {};
        GC_On = true;
        Host_AllowDialogs(true);
        Console_SetOutputFile("");
        Console_SetDebugOutputFile("");
    }
};

} // namespace

TEST_F(WholeProgram, SaysWhyItCannotStart) {
    const std::vector<uint8_t> whole = GameThatEndsWith(0);
    const TemporaryFile cut({whole.begin(), whole.begin() + 500}), noise(std::vector<uint8_t>(3000, 0x5A)),
        empty({});
    GameBuilder outside;
    outside.name = "../elsewhere";
    const TemporaryFile escaping(outside.Pack());
    const struct {
        std::string game;
        const char* message;
    } cases[] = {
        {"/no/such/file.win", "Unable to find game!!: /no/such/file.win\n"},
        {"/tmp", "Unable to find game!!: /tmp\n"},
        {empty.path, "Unable to find game!!: "},
        {cut.path, "The game cannot start: data file is damaged at byte 8: the file is longer or shorter "
                   "than it says\n"},
        {noise.path, "The game cannot start: data file is damaged"},
        {escaping.path,
         "The game cannot start: its name, \"../elsewhere\", cannot be the name of a folder\n"},
    };
    for (const auto& c : cases) {
        const Outcome run = RunProgram({"-game", c.game});
        EXPECT_EQ(run.exitCode, 1) << c.game;
        EXPECT_THAT(run.output, HasSubstr(c.message));
    }
}

TEST_F(WholeProgram, PlaysOneGameAfterTheOther) {
    const TemporaryFile first(GameThatEndsWith(5)), second(GameThatEndsWith(6));
    for (int round = 0; round < 2; ++round) {
        const Outcome run = RunProgram({"-game", first.path, "-exit", second.path});
        EXPECT_EQ(run.exitCode, 6);
        const size_t firstEnd = run.output.find("###game_end###5\n"),
                     secondEnd = run.output.find("###game_end###6\n");
        EXPECT_LT(firstEnd, secondEnd);
        EXPECT_NE(secondEnd, std::string::npos);
    }
}

TEST_F(WholeProgram, AnErrorInItsLastEventsDoesNotKeepTheNextGameFromStarting) {
    const TemporaryFile second(GameThatEndsWith(6));
    for (const char* lastEvent : {"Other 5", "CleanUp"}) {
        GameBuilder broken;
        broken.objects = {{.name = "obj",
                           .events = {{"Create", CallCode("game_end")},
                                      {lastEvent, CallCode("@@throw@@", {"\"broken\""})}}}};
        broken.rooms = {{.name = "room", .layers = {{.name = "Instances", .instances = {{"obj"}}}}}};
        const TemporaryFile first(broken.Pack());
        const Outcome run = RunProgram({"-game", first.path, "-exit", second.path});
        EXPECT_EQ(run.exitCode, 6) << lastEvent;
        EXPECT_THAT(run.output, AllOf(HasSubstr("broken"), HasSubstr("###game_end###6\n")));
    }
}

TEST_F(WholeProgram, EveryGameHasItsLastEventsWhenASignalEndsIt) {
    GTEST_FLAG_SET(death_test_style, "threadsafe"); // the end of a game needs all of the engine's threads
    GameBuilder game;
    game.extensions = {
        {"System",
         {{"libc.so.6",
           "",
           "",
           {{"run", "system", packer::ExtensionType::number, {packer::ExtensionType::text}}}}}}};
    game.objects = {{.name = "obj",
                     .events = {{"Create", CallCode("run", {"\"kill $PPID\""})},
                                {"Other 3", CallCode("show_debug_message", {"\"The End\""})}}}};
    game.rooms = {{.name = "room", .layers = {{.name = "Instances", .instances = {{"obj"}}}}}};
    const TemporaryFile file(game.Pack());
    const auto play = [&] {
        dup2(2, 1); // where the test looks
        _exit(StartProgram({"-game", file.path, "-exit", file.path}));
    };
    EXPECT_EXIT(play(), testing::ExitedWithCode(0), "The End\n(.*\n)*.*The End\n");
}

TEST_F(WholeProgram, TheNextGameStartsAsItDoesAlone) {
    const auto set = [](const std::string& function, int value) {
        return "push.i " + std::to_string(value) + "\nconv.i.v\ncall.i " + function + " 1\npopz.v\n";
    };
    const auto gameThatRuns = [&](const std::string& code) {
        GameBuilder game;
        game.rooms = {{.name = "room", .creationCode = code + set("game_end", 0)}};
        return game.Pack();
    };
    std::string tell, change;
    for (const std::string variable : {"font_texture_page_size", "error_occurred"}) {
        change += "push.i 64\npop.v.i builtin." + variable + "\n";
        tell += "push.v builtin." + variable + "\ncall.i show_debug_message 1\npopz.v\n";
    }
    for (const auto& [setter, value, getter] : {std::tuple{"gc_enable", 0, "gc_is_enabled"},
                                                {"gc_target_frame_time", 7, "gc_get_target_frame_time"},
                                                {"surface_depth_disable", 1, "surface_get_depth_disable"},
                                                {"font_add_enable_aa", 0, "font_add_get_enable_aa"},
                                                {"draw_set_lighting", 1, "draw_get_lighting"},
                                                {"date_set_timezone", 1, "date_get_timezone"},
                                                {"display_set_sleep_margin", 50, "display_get_sleep_margin"},
                                                {"random_set_seed", 7, "random_get_seed"},
                                                {"draw_light_define_ambient", 5, "draw_light_get_ambient"}}) {
        change += set(setter, value);
        tell += std::string("call.i ") + getter + " 0\ncall.i show_debug_message 1\npopz.v\n";
    }
    // What these draw from or count on begins anew.
    for (const auto& [function, argument] : {std::pair{"irandom", 1000}, {"layer_create", 5}}) {
        change += set(function, argument);
        tell += "push.i " + std::to_string(argument) + "\nconv.i.v\ncall.i " + function +
                " 1\ncall.i show_debug_message 1\npopz.v\n";
    }
    change += "push.d 0.5\nconv.d.v\ncall.i math_set_epsilon 1\npopz.v\n" + set("ds_set_precision", 5);
    tell += "call.i math_get_epsilon 0\ncall.i show_debug_message 1\npopz.v\n";
    for (int argument : {1, 0, 0, 0, 0, 1, 1}) // whether the 0 in a new grid counts as 1
        tell += "push.i " + std::to_string(argument) + "\nconv.i.v\n";
    tell += "call.i ds_grid_create 2\ncall.i ds_grid_value_exists 6\ncall.i show_debug_message 1\npopz.v\n";
    const std::string begin = "push.s \"settings\"\nconv.s.v\ncall.i show_debug_message 1\npopz.v\n";
    const TemporaryFile first(gameThatRuns(change)), second(gameThatRuns(begin + tell));
    const auto told = [](const std::string& output) {
        const size_t from = output.find("settings\n");
        return output.substr(from, output.find("###game_end", from) - from);
    };
    const std::string alone = told(RunProgram({"-game", second.path}).output);
    EXPECT_THAT(alone, testing::Not(HasSubstr("ERROR")));
    EXPECT_EQ(told(RunProgram({"-game", first.path, "-exit", second.path}).output), alone);
}

TEST_F(WholeProgram, ACompiledGameNeedsItsOwnProgram) {
    GameBuilder game{.compiledFunctions = {"zvl_Object_obj_Step_0"}};
    game.objects = {{.name = "obj", .events = {{"Step"}}}};
    game.rooms = {{.name = "room"}};
    const TemporaryFile file(game.Pack());
    const Outcome run = RunProgram({"-game", file.path, "-headless"});
    EXPECT_EQ(run.exitCode, 1);
    EXPECT_THAT(run.output, HasSubstr("This game needs its own program."));
}

TEST_F(WholeProgram, AGameThatFailsHasSaidEverythingBefore) {
    GameBuilder game;
    game.objects = {
        {.name = "obj",
         .events = {{"Step", "push.s \"last words\"\nconv.s.v\ncall.i show_debug_message 1\npopz.v\n"
                             "push.s \"broken\"\nconv.s.v\ncall.i @@throw@@ 1\npopz.v"}}}};
    game.rooms = {{.name = "room", .layers = {{.name = "Instances", .instances = {{"obj"}}}}}};
    const TemporaryFile file(game.Pack());
    const auto play = [&] {
        dup2(2, 1); // where the test looks
        std::exit(StartProgram({"-game", file.path}) + 100);
    };
    EXPECT_EXIT(play(), testing::ExitedWithCode(1),
                AllOf(HasSubstr("last words\n"), HasSubstr("Step Event"), HasSubstr("broken")));
}

TEST_F(WholeProgram, ALibraryThatEndsTheProcessDestroysNothingUnderTheRunningGame) {
    const TemporaryFile file(GameThatEndsWith(0));
    const auto play = [&] {
        std::atexit(std::abort); // runs together with the destructors of static objects
        Run_SetStepHook([](const FrameFunctions&) { std::exit(7); });
        _exit(StartProgram({"-game", file.path}));
    };
    EXPECT_EXIT(play(), testing::ExitedWithCode(7), "");
}

TEST_F(WholeProgram, WhatTheGameHasSavedOutlivesEveryEnd) {
    const std::string save = CallCode("highscore_add", {"\"Ann\"", "9"}) +
                             CallCode("buffer_create", {"3", "0", "1"}) +
                             CallCode("buffer_save_async", {"0", "\"queued\"", "0", "3"});
    const std::pair<std::string, int> ends[] = {
        {CallCode("@@throw@@", {"\"broken\""}), 1}, // an error that nobody catches
        {"exit.i", 7},                              // a library that ends the process
    };
    for (const auto& [code, exitCode] : ends) {
        const OwnFolder folder;
        GameBuilder game{.name = "Saga"};
        game.objects = {{.name = "obj", .events = {{"Create", save + code}}}};
        game.rooms = {{.name = "room", .layers = {{.name = "Instances", .instances = {{"obj"}}}}}};
        const TemporaryFile file(game.Pack());
        const auto play = [&] {
            Run_SetStepHook([](const FrameFunctions&) { std::exit(7); });
            _exit(StartProgram({"-game", file.path}));
        };
        EXPECT_EXIT(play(), testing::ExitedWithCode(exitCode), "");
        for (const char* name : {"hiscore.dat", "default/queued"})
            EXPECT_TRUE(fs::exists(folder.path / "home/Saga" / name)) << exitCode << " " << name;
    }
}

TEST_F(WholeProgram, HalfASaveDoesNotReplaceAWholeOne) {
    using namespace pieces;
    const auto open = [](const char* name) {
        return Set(Global(name), pieces::Call("file_text_open_write", {name})) +
               Do(pieces::Call("file_text_write_string", {Global(name), "new"}));
    };
    const Statement bytes = Do(pieces::Call("file_bin_write_byte",
                                            {pieces::Call("file_bin_open", {"bytes", 2}), 'n'})),
                    save = open("text") + bytes + open("report") + Do(pieces::Call("@@throw@@", {"broken"})),
                    end = Do(pieces::Call("game_end"));
    const TemporaryFile next(GameThatEndsWith(6));
    for (const bool atTheEnd : {false, true}) { // where the next game follows
        const OwnFolder folder;
        const fs::path saves = folder.path / "home/Saga";
        fs::create_directories(saves);
        for (const char* name : {"text", "bytes", "report"})
            std::ofstream(saves / name) << "old";
        GameBuilder game{.name = "Saga"};
        game.scripts = {{"handler", Do(pieces::Call("file_text_close", {Global("report")}))}};
        game.globalCode = {
            {"prepare", Do(pieces::Call("exception_unhandled_handler", {Function("handler")}))}};
        game.objects = {{.name = "obj", .events = {{"Create", atTheEnd ? end : save}, {"Other 5", save}}}};
        game.rooms = {{.name = "room", .layers = {{.name = "Instances", .instances = {{"obj"}}}}}};
        const TemporaryFile file(game.Pack());
        const std::vector<std::string> words = {"-game", file.path, "-exit", next.path};
        if (atTheEnd)
            EXPECT_EQ(RunProgram(words).exitCode, 6);
        else
            EXPECT_EXIT(_exit(StartProgram(words)), testing::ExitedWithCode(1), "");
        for (const auto& [name, content] : {std::pair{"text", "old"}, {"bytes", "old"}, {"report", "new"}}) {
            std::string found;
            std::ifstream(saves / name) >> found;
            EXPECT_EQ(found, content) << name << " " << atTheEnd;
        }
    }
}

TEST_F(WholeProgram, PlaysWithoutDamagedSkeletons) {
    GameBuilder game;
    const packer::Skeleton damaged{"{\"bones\": 3}", "page.png"};
    game.sprites = {{.name = "spr_first", .skeleton = damaged}, {.name = "spr_last", .skeleton = damaged}};
    game.objects = {{.name = "obj",
                     .sprite = "spr_last",
                     .events = {{"Draw", CallCode("draw_self")}, {"Other 7", CallCode("game_end")}}}};
    game.rooms = {{.name = "room", .layers = {{.name = "Instances", .instances = {{"obj"}}}}}};
    const TemporaryFile file(game.Pack());
    const Outcome run = RunProgram({"-game", file.path});
    EXPECT_EQ(run.exitCode, 0);
    EXPECT_THAT(run.output, AllOf(HasSubstr("Detected: spr_first - "),
                                  testing::ContainsRegex("2 errors found - last error:\n[^\n]*spr_last - ")));
}

TEST_F(WholeProgram, AWindowClosedWhileTheGameLoadsStaysClosed) {
    const TemporaryFile file(GameThatEndsWith(5));
    setenv("SDL_VIDEODRIVER", "offscreen", 1);
    Host_Start(0, nullptr, "test");
    Host_PostQuit();
    Runner_ParseCommandLine({"zorvane", "-game", file.path});
    Runner_EarlyInit();
    EXPECT_TRUE(Runner_Init());
    EXPECT_FALSE(GameRunning);
    Run_EndGame();
    Runner_Shutdown();
    Runner_ResetGlobals();
    Host_Stop();
}

TEST_F(WholeProgram, HeadlessRunsPlayNoFrame) {
    const TemporaryFile game(GameThatEndsWith(5)), log({}, ".txt");
    const Outcome run = RunProgram({"-game", game.path, "-headless", "-debugoutput", log.path});
    EXPECT_EQ(run.exitCode, 0);
    EXPECT_THAT(run.output, testing::Not(HasSubstr("game_end")));
    std::stringstream text;
    text << std::ifstream(log.path).rdbuf();
    EXPECT_THAT(text.str(), AllOf(HasSubstr("Create Window\n"), HasSubstr("Process Chunk: OBJT"),
                                  HasSubstr("Run_Start\n")));
}

TEST_F(WholeProgram, HeadlessRunsKeepWhoRanTheCodeOfARoom) {
    using namespace pieces;
    GameBuilder game;
    game.objects = {
        {.name = "obj",
         .events = {{"Other 4", Do(pieces::Call("show_debug_message", {Global("me")("name")}))}}}};
    game.rooms = {
        {.name = "room",
         .creationCode = Set(Self("name"), "the room") + Set(Global("me"), pieces::Call("@@This@@")),
         .layers = {{.name = "Instances", .instances = {{"obj"}}}}}};
    const TemporaryFile file(game.Pack());
    EXPECT_THAT(RunProgram({"-game", file.path, "-headless"}).output, HasSubstr("the room\n"));
}

TEST(PackedNames, AreUnpackedWithoutHarm) {
    std::string name = (fs::temp_directory_path() / "packed-XXXXXX").string();
    const fs::path folder = mkdtemp(name.data());
    const auto write = [&](const char* file) { std::ofstream(folder / file) << file; };
    for (const char* file :
         {"maps@desert@one.txt", "plain.txt", "..@out.txt", "@empty", ".hidden@file", "taken@one.txt"})
        write(file);
    fs::create_directory(folder / "taken");
    write("taken/one.txt");
    UnpackFileNames(folder);
    EXPECT_TRUE(fs::exists(folder / "maps/desert/one.txt"));
    for (const char* file : {"plain.txt", "..@out.txt", "@empty", ".hidden@file", "taken@one.txt"})
        EXPECT_TRUE(fs::exists(folder / file)) << file;
    std::string kept;
    std::ifstream(folder / "taken/one.txt") >> kept;
    EXPECT_EQ(kept, "taken/one.txt");
    fs::remove_all(folder);
}
