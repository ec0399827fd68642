// What the game's window makes of its events.
#include "runner/window/main_window.h"

#include <gtest/gtest.h>

#include "graphics/window/window_services.h"
#include "host/desktop/events.h"
#include "input/input_state.h"
#include "rollback/upcalls.h"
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

TEST(FullScreen, IsThereBeforeTheWindowIsShown) {
    packer::GameBuilder game = EmptyGame();
    game.options.fullScreen = true;
    game.rooms[0].creationCode =
        "call.i window_get_width 0\npop.v.v global.width\n" + NoteValue("global.width");
    const PlayedGame played(game);
    EXPECT_EQ(PlayedGame::TakeNotes(), std::to_string(Host_ScreenSize().width));
}

TEST(MainWindow, OnlySizesThatThePlayerHasChosenAreHis) {
    PlayedGame played(EmptyGame());
    Window_SetSize(400, 300);
    HostEvent sized{.kind = HostEventKind::sizingEnd, .window = GameDisplay.window, .size = {400, 300}};
    Runner_TakeEvent(sized); // the window manager has obeyed
    EXPECT_FALSE(GameDisplay.skipReposition);
    played.Frames(FRAMES_UNTIL_RESET);
    Runner_TakeEvent(sized);
    EXPECT_EQ(GameDisplay.resetCountdown, 0);
    sized.size = {500, 300};
    Runner_TakeEvent(sized);
    EXPECT_TRUE(GameDisplay.skipReposition);
    EXPECT_EQ(GameDisplay.pendingSize, sized.size);
    Runner_TakeEvent({.kind = HostEventKind::size, .size = {500, 400}, .sizing = true});
    EXPECT_EQ(GameDisplay.pendingSize, (HostSize{500, 400})) << "the window would go back to the old one";
}

TEST(MainWindow, TheMouseStaysInAnEnlargedViewUpToItsEdges) {
    packer::GameBuilder game = EmptyGame();
    game.layers = false;
    game.windowWidth = 640;
    game.windowHeight = 480;
    game.rooms[0].views = {{.width = 320, .height = 480, .portWidth = 320},
                           {.x = 10, .y = 10, .width = 80, .height = 120, .portX = 320, .portWidth = 320}};
    PlayedGame played(game);
    const std::pair<HostPoint, HostPoint> cases[] = {
        {{319, 0}, {319, 0}}, {{320, 0}, {10, 10}}, {{638, 479}, {90, 130}}};
    for (const auto& [window, room] : cases) {
        IO_OnMouseMove(window.x, window.y);
        played.Frames(2);
        EXPECT_EQ((HostPoint{Window_ViewsMouseGetX(0), Window_ViewsMouseGetY(0)}), room) << window.x;
    }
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

TEST(MainWindow, ClicksThatEndBeforeTheStepDoesAreSeenByTheNext) {
    PlayedGame played(EmptyGame());
    static std::vector<HostEventKind> meanwhile;
    Run_SetStepHook([](const FrameFunctions& stages) {
        stages.readInput();
        for (HostEventKind kind : std::exchange(meanwhile, {}))
            Runner_TakeEvent({.kind = kind, .window = GameDisplay.window, .button = 1});
    });
    const auto frame = [&played] {
        played.Frames(1);
        return std::string(IO_ButtonPressed(1, 0) ? "pressed " : "") + (IO_ButtonDown(1, 0) ? "down " : "") +
               (IO_ButtonReleased(1, 0) ? "released" : "");
    };
    using enum HostEventKind;
    frame();
    meanwhile = {buttonDown, buttonUp};
    EXPECT_EQ(frame(), "");
    EXPECT_EQ(frame(), "pressed down ");
    EXPECT_EQ(frame(), "released");
    EXPECT_EQ(frame(), "");

    meanwhile = {buttonDown, buttonUp, buttonDown};
    frame();
    EXPECT_EQ(frame(), "pressed down ");
    EXPECT_EQ(frame(), "down ") << "it is held since the second click";
    meanwhile = {buttonUp};
    frame();
    EXPECT_EQ(frame(), "released");
    Run_SetStepHook(nullptr);
}
