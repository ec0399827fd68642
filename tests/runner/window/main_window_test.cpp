// What the game's window makes of its events.
#include "runner/window/main_window.h"

#include <gtest/gtest.h>

#include "graphics/window/window_services.h"
#include "host/desktop/events.h"
#include "input/input_state.h"
#include "support/played_game.h"

namespace {

packer::GameBuilder EmptyGame() {
    packer::GameBuilder game;
    game.rooms = {{.name = "room"}};
    return game;
}

constexpr int FRAMES_UNTIL_RESET = 12;

} // namespace

TEST(FullScreen, FollowsTheScreensResolution) {
    PlayedGame played(EmptyGame());
    Window_SetFullscreen(true);
    played.Frames(FRAMES_UNTIL_RESET);
    const HostSize screen = Host_ScreenSize();
    HostEvent event{.kind = HostEventKind::size, .window = GameDisplay.window, .size = screen};
    Runner_TakeEvent(event);
    EXPECT_EQ(GameDisplay.resetCountdown, 0);
    GameDisplay.windowSize = GameDisplay.backBufferSize = {800, 600}; // what the screen had until now
    Runner_TakeEvent(event);
    played.Frames(FRAMES_UNTIL_RESET);
    EXPECT_EQ(GameDisplay.backBufferSize, screen);
    EXPECT_EQ(GameDisplay.renderSize, screen);
}

TEST(MainWindow, AClickWithinOneFrameIsPressedAndThenReleased) {
    PlayedGame played(EmptyGame());
    played.Frames(1);
    for (HostEventKind kind : {HostEventKind::buttonDown, HostEventKind::buttonUp})
        Runner_TakeEvent({.kind = kind, .window = GameDisplay.window, .button = 1});
    played.Frames(1);
    EXPECT_TRUE(IO_ButtonPressed(1, 0) && IO_ButtonDown(1, 0) && !IO_ButtonReleased(1, 0));
    played.Frames(1);
    EXPECT_TRUE(!IO_ButtonPressed(1, 0) && !IO_ButtonDown(1, 0) && IO_ButtonReleased(1, 0));
}
