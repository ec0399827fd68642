#include "runner/loading/game_options.h"

#include <gtest/gtest.h>

#include "core/game_format.h"
#include "core/start_value.h"
#include "core/time/timing.h"
#include "files/sandbox.h"
#include "graphics/drawing/primitives.h"
#include "graphics/window/window_services.h"
#include "packer/data_writer.h"
#include "runner/command_line.h"
#include "runner/loading/game_header.h"
#include "runner/loading/languages.h"
#include "script/code.h"
#include "script/reports/error_report.h"
#include "sprite/sprite_masks.h"
#include "support/packed_game.h"
#include "support/played_game.h"
#include "system/extensions/library_calls.h"
#include "value/ref_array.h"
#include "vm/interpreter.h"

using packer::GameBuilder;

namespace {

class GameOptions : public testing::Test {
  protected:
    ~GameOptions() override {
        StartValue::PutAllBack();
        CommandLine = {};
    }
};

} // namespace

TEST_F(GameOptions, AreTakenFromTheDataFile) {
    GameBuilder game;
    game.options = {
        .showCursor = false,
        .altEnterSwitchesFullScreen = false,
        .freezeWhenInactive = true,
        .errorsEndGame = true,
        .inclusiveBoxes = true,
        .fileSandboxOff = true,
        .copyOnWriteArrays = false,
        .windowColour = 0x102030,
        .constants = {
            {"@@SleepMargin", "3"}, {"@@DrawColour", "0xff"}, {"VersionMajor", "4"}, {"Other", "x"}}};
    const PackedGame packed(game);
    ASSERT_TRUE(Option_Load(packed.Chunk("OPTN"), packed.File()));
    EXPECT_FALSE(GameOptions_ShowCursor || GameOptions_AltEnterSwitches || ArrayCopyOnWrite);
    EXPECT_TRUE(GameOptions_FreezeWhenInactive && GameOptions_AbortOnError && InclusiveBBoxCollision);
    EXPECT_TRUE(SandboxSwitchedOff);
    EXPECT_EQ(Window_GetColour(), 0x102030);
    EXPECT_EQ(SleepMargin, 3);
    EXPECT_EQ(DefaultDrawColour, 0xFF0000FF);
    EXPECT_EQ(GameVersionMajor, 4);
}

TEST_F(GameOptions, HadAnotherLayoutOnce) {
    packer::DataWriter writer;
    writer.Chunk("OPTN", [&] {
        for (int position = 0; position < 140; position += 4)
            writer.Int32(position == 32 ? 0x123456 : position == 60 || position == 88);
        writer.UInt32(1);
        writer.Text("VersionMinor");
        writer.Text("12");
    });
    const PackedGame packed(writer.Finish());
    ASSERT_TRUE(Option_Load(packed.Chunk("OPTN"), packed.File()));
    EXPECT_TRUE(GameOptions_FreezeWhenInactive && GameOptions_AltEnterSwitches);
    EXPECT_FALSE(GameOptions_ShowCursor || GameOptions_AbortOnError);
    EXPECT_EQ(Window_GetColour(), 0x123456);
    EXPECT_EQ(GameVersionMinor, 12);
}

TEST_F(GameOptions, LanguagesBringTheirTexts) {
    GameBuilder game;
    game.languageTexts = {"hello", "bye"};
    game.languages = {{"English", "US", {"Hello", "Goodbye"}},
                      {"Deutsch", "DE", {"Hallo", "Auf Wiedersehen"}}};
    PackedGame packed(game);
    ASSERT_TRUE(Language_Load(packed.Chunk("LANG"), packed.File()));
    ASSERT_EQ(Languages.languages.size(), 2u);
    EXPECT_EQ(Languages.current, 0);
    EXPECT_STREQ(Languages.languages[1].texts[1], "Auf Wiedersehen");
    EXPECT_STREQ(Languages.entries[1], "bye");

    // A count that the data cannot hold ends the load, not the program.
    const size_t chunk = packed.Chunk("LANG").Begin();
    for (size_t count : {4, 8}) {
        PackedGame damaged(packed.bytes);
        damaged.bytes[chunk + count + 3] = 0x7F;
        EXPECT_THROW(Language_Load(damaged.Chunk("LANG"), damaged.File()), DamagedData);
    }
}

TEST_F(GameOptions, AFileBesideTheGameCounts) {
    const std::string text = "[DEFAULT]\nTrace=1\nOrientLandscape=True\n[Windows]\nSleepMargin=-3\n";
    const TemporaryFile ini({text.begin(), text.end()}, ".ini");
    Options_ReadIni("/no/such/options.ini");
    EXPECT_EQ(SleepMargin, 10);
    Options_ReadIni(ini.path);
    EXPECT_EQ(SleepMargin, 0);
    EXPECT_TRUE(VM_TraceCalls);
    VM_TraceCalls = false;
    Runner_ParseCommandLine({"zorvane", "-sleepmargin", "5"});
    Options_ReadIni(ini.path);
    EXPECT_EQ(SleepMargin, 5);
    VM_TraceCalls = false;
}

TEST_F(GameOptions, TheCommandLineWins) {
    Runner_ParseCommandLine({"zorvane", "-game", "with blank.win", "-noerrors", "-inawindow", "unknown",
                             "-sleepmargin", "5", "-profiledump", "-noaudio", "-oldexec", "-exit"});
    EXPECT_EQ(CommandLine.gameFile, "with blank.win");
    EXPECT_EQ(CommandLine.nextGame, ""); // its word is missing
    EXPECT_EQ(SleepMargin, 5);
    EXPECT_TRUE(Runner_InAWindow && CommandLine.sleepMargin);
    EXPECT_FALSE(CommandLine.audioOff || Code_ExecutionOff); // the two words of -profiledump
    EXPECT_FALSE(ErrorDialogsEnabled);
    Runner_ParseCommandLine({"zorvane", "-ext"});
    EXPECT_TRUE(LibraryCallsSkipped);
    Runner_ParseCommandLine({"zorvane"});
    EXPECT_FALSE(Runner_InAWindow || LibraryCallsSkipped);
}
