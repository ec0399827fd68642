// From the host's events to what game code sees.
#include "host/desktop/events.h"
#include "input/input_state.h"
#include "support/played_game.h"

#include <gtest/gtest.h>

namespace {

std::string FrameKeys(PlayedGame& game) {
    Runner_ProcessMessages();
    game.Frames(1);
    std::string keys;
    for (int key = 0; key < 256; ++key) {
        if (IO_KeyPressed(key)) keys += "+" + std::to_string(key) + " ";
        if (IO_KeyReleased(key)) keys += "-" + std::to_string(key) + " ";
    }
    return keys;
}

TEST(PlayedInput, KeysWithTwoSidesAreSeenAsBoth) {
    packer::GameBuilder game;
    game.objects = {{.name = "obj", .events = {{"KeyPress Control", Note("Control")}}}};
    game.rooms = {{.name = "room", .layers = {{.name = "Instances", .instances = {{"obj"}}}}}};
    PlayedGame played(game);
    EXPECT_EQ(FrameKeys(played), "");
    for (int key : {KEY_RIGHT_SHIFT, KEY_RIGHT_CONTROL})
        Host_SendKey(key, true);
    EXPECT_EQ(FrameKeys(played), "+16 +17 +161 +163 ");
    EXPECT_EQ(played.TakeNotes(), "Control");
    Host_SendKey(KEY_LEFT_SHIFT, true);
    EXPECT_EQ(FrameKeys(played), "+160 ");

    Host_SendKey(KEY_RIGHT_SHIFT, false);
    EXPECT_EQ(FrameKeys(played), "-161 ");

    for (int key : {KEY_LEFT_CONTROL, KEY_LEFT_ALT, KEY_RIGHT_ALT})
        Host_SendKey(key, true);
    FrameKeys(played);
    for (int key : {KEY_LEFT_CONTROL, KEY_LEFT_ALT})
        Host_SendKey(key, false);
    EXPECT_EQ(FrameKeys(played), "-162 -164 ") << "the other one is still held";
    EXPECT_TRUE(IO_KeyDown(KEY_CONTROL) && IO_KeyDown(KEY_ALT));
    Host_SendKey(KEY_RIGHT_ALT, false);
    EXPECT_EQ(FrameKeys(played), "-18 -165 ");

    // Cleared keys are not let go again in every frame to come.
    IO_Clear();
    EXPECT_EQ(FrameKeys(played), "");
    for (int key : {KEY_LEFT_SHIFT, KEY_RIGHT_CONTROL})
        Host_SendKey(key, false);
    EXPECT_EQ(FrameKeys(played), "-16 -17 -163 ");
}

} // namespace
