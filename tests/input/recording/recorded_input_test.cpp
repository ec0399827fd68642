// Input that does not come from the player as it is: recordings, and virtual keys.
#include "input/input_state.h"
#include "input/recording/input_file.h"
#include "input/virtual_keys/virtual_keys.h"
#include "support/function_cases.h"
#include "support/own_folder.h"
#include "support/played_game.h"

namespace {

namespace fs = std::filesystem;

packer::GameBuilder KeyGame() {
    packer::GameBuilder game;
    game.objects = {{.name = "obj",
                     .events = {{"KeyPress A", Note("+A")},
                                {"Keyboard A", Note("A")},
                                {"KeyRelease A", Note("-A")},
                                {"Mouse 54", Note("right")},
                                {"Other 75", Note("over")}}}};
    game.rooms = {{.name = "room", .layers = {{.name = "Instances", .instances = {{"obj"}}}}}};
    return game;
}

class OtherInput : public testing::Test {
  protected:
    OwnFolder folder;
    PlayedGame game{KeyGame()};

    OtherInput() { game.FrameNotes(); } // of the sound system
    std::string PlayThreeFrames() {
        IO_OnKeyDown('A', false);
        IO_OnChar(U'é');
        game.Frames(1);
        IO_OnButtonDown(2, 5, 6);
        game.Frames(1);
        IO_OnKeyUp('A');
        IO_OnButtonUp(2, 5, 6);
        return game.FrameNotes();
    }
};

TEST_F(OtherInput, AFilePlaysBackWhatWasRecordedUpToItsLastWholeFrame) {
    const std::string file = folder.path / "input";
    InputFiles = {.record = file};
    IO_Init();
    game.Frames(1);
    const std::string played = PlayThreeFrames();
    EXPECT_EQ(played, "A +A A right -A");
    EXPECT_EQ(fs::file_size(file), 4 * 5146);

    InputFiles.playback = file;
    IO_Init();
    IO_OnKeyDown('A', false); // the player has no say
    IO_OnMouseMove(70, 80);
    EXPECT_EQ(game.FrameNotes(6), played);
    Check({{"device_mouse_raw_x", {0}, "5"}, {"device_mouse_raw_y", {0}, "6"}});
    EXPECT_EQ(IO_GetKeyString(), "é");

    fs::resize_file(file, 2 * 5146 + 5000);
    IO_Init();
    EXPECT_EQ(game.FrameNotes(4), "A +A A A");
    InputFiles = {};
}

TEST_F(OtherInput, AGameReplaysItsOwnRecordingWithTheSameChance) {
    for (const auto& [flags, replayed] :
         {std::pair(4, "A +A A -A over"), std::pair(7, "A +A A right -A over")}) {
        Call("qdc_record_input_playback", {flags});
        const double drawn = Call("random", {1}).real;
        PlayThreeFrames();
        Call("qdc_save_input_playback", {"replay"});
        Call("qdc_input_playback", {"replay"});
        EXPECT_EQ(Call("random", {1}).real, drawn);
        EXPECT_EQ(game.FrameNotes(6), replayed);
    }
    const Value file = Call("file_text_open_write", {"junk"});
    Call("file_text_write_string", {file, "no recording"});
    Call("file_text_close", {file});
    for (const char* name : {"junk", "missing"})
        Call("qdc_input_playback", {name});
    EXPECT_EQ(game.FrameNotes(3), "");
}

TEST_F(OtherInput, VirtualKeysAreTouchedSavedAndForgotten) {
    Check({{"virtual_key_add", {10, 10, 20, 20, 'A'}, "1"},
           {"virtual_key_add", {0, 0, 99, 99, 7000}, "2"},
           {"virtual_key_show", {1}, "undefined"},
           {"virtual_key_delete", {0}, "error: Illegal virtual key handle"}});
    IO_OnButtonDown(1, 30, 15);
    EXPECT_EQ(game.FrameNotes(), "");
    IO_OnMouseMove(29, 15);
    EXPECT_EQ(game.FrameNotes(), "A +A");
    EXPECT_FALSE(IO_KeyDown('A'));
    EXPECT_EQ(game.FrameNotes(), "A");
    IO_OnButtonUp(1, 29, 15);
    EXPECT_EQ(game.FrameNotes(2), "-A");

    Call("game_save", {"saved"});
    Call("game_restart");
    game.Frames(1);
    EXPECT_EQ(VirtualKeys[0].flags, 0);
    Call("game_load", {"saved"});
    game.Frames(1);
    EXPECT_EQ(VirtualKeys[0].flags, 3);
    EXPECT_EQ(VirtualKeys[0].right, 30);
    Check({{"Wuzu_AddVirtualKey", {0, 0, 1, 1, 1}, "3"}});
}

} // namespace
