// What the game's window makes of its events.
#include "runner/window/main_window.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "graphics/window/window_services.h"
#include "host/desktop/events.h"
#include "host/os/clock.h"
#include "input/input_state.h"
#include "script/builtin_functions.h"
#include "support/played_game.h"
#include "support/script_pieces.h"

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

// --- clicks ------------------------------------------------------------------------------------------------

namespace {

class Clicks : public testing::Test {
  protected:
    void SetUp() override {
        Step(); // which looks for the mouse
        Mouse(HostEventKind::mouseMove, 0);
    }

    static void Mouse(HostEventKind kind, int x, int button = 1) {
        Runner_TakeEvent({.kind = kind, .window = GameDisplay.window, .position = {x, 0}, .button = button});
    }
    static void Click(int x) {
        Mouse(HostEventKind::buttonDown, x);
        Mouse(HostEventKind::buttonUp, x);
    }

    // What the game sees of buttons and mouse.
    std::string Step(int64_t microseconds = 16'667) {
        played.Frames(1, microseconds);
        std::string seen;
        for (int button = 1; button <= 5; ++button) {
            if (IO_ButtonPressed(button, 0)) seen += "+" + std::to_string(button) + " ";
            if (IO_ButtonReleased(button, 0)) seen += "-" + std::to_string(button) + " ";
        }
        return seen + std::to_string(Window_MouseGetX());
    }

    PlayedGame played{EmptyGame()};
    static constexpr int64_t SLOW = 60'000;
};

} // namespace

TEST_F(Clicks, ComeOneAfterTheOtherAndAfterASlowStepAtTheirPlaces) {
    using enum HostEventKind;
    const auto drag = [] {
        Mouse(mouseMove, 100);
        Mouse(buttonDown, 100);
        Mouse(mouseMove, 200);
        Mouse(buttonUp, 200);
        Mouse(buttonDown, 200);
        Mouse(mouseMove, 300);
    };
    drag();
    for (const char* seen : {"+1 300", "-1 300", "+1 300", "300"})
        EXPECT_EQ(Step(), seen);
    Mouse(buttonUp, 300);
    EXPECT_EQ(Step(), "-1 300");

    drag();
    EXPECT_EQ(Step(SLOW), "+1 100");
    Mouse(buttonUp, 300);
    Mouse(mouseMove, 400);
    for (const char* seen : {"-1 200", "+1 200", "-1 400", "400"})
        EXPECT_EQ(Step(), seen);

    for (HostEventKind kind : {buttonDown, buttonUp})
        for (int button : {1, 2})
            Mouse(kind, 400, button);
    EXPECT_EQ(Step(), "+1 +2 400") << "together";
    EXPECT_EQ(Step(), "-1 -2 400");
}

TEST_F(Clicks, LoseNoWayOfTheMouseWhereTheGamePutsItBack) {
    Runner_TakeEvent({.kind = HostEventKind::focusGained});
    Window_MouseSet(50, 0);
    Click(100);
    Mouse(HostEventKind::mouseMove, 300);
    EXPECT_EQ(Step(SLOW), "+1 300");
}

TEST_F(Clicks, AreForgottenWhileTheyWait) {
    Click(0);
    EXPECT_EQ(Step(), "+1 0");
    Click(0);
    IO_ClearButton(1, 0);
    EXPECT_EQ(Step(), "-1 0") << "of the press that the game has seen";
    EXPECT_EQ(Step(), "0");

    Click(0);
    Click(0);
    Step();
    Runner_TakeEvent({.kind = HostEventKind::deactivated});
    EXPECT_EQ(Step(), "0");

    for (int click = 0; click < 100; ++click)
        Click(0);
    played.Frames(50);
    EXPECT_EQ(Step(), "0") << "the player has long stopped";
}

TEST_F(Clicks, AreNotLostWhereOnlyFewStepsWereLong) {
    for (int x = 0; x < 10; ++x)
        Click(x);
    for (int x = 0; x < 10; ++x) {
        EXPECT_EQ(Step(x == 0 ? 1'000'000 : x == 1 ? 100'000 : 16'667), "+1 " + std::to_string(x));
        EXPECT_EQ(Step(), "-1 " + std::to_string(x));
    }
}

TEST_F(Clicks, WaitForNoDozensOfOthersInASlowGame) {
    using enum HostEventKind;
    const auto count = [](const std::string& seen, const char* what) { return seen.find(what) != seen.npos; };
    int pressed = 0;
    for (int step = 0; step < 50; ++step) {
        Click(0);
        pressed += count(Step(SLOW), "+1");
    }
    for (int step = 0; step < 5; ++step)
        pressed += count(Step(SLOW), "+1");
    EXPECT_EQ(pressed, 50);

    for (int step = 0; step < 50; ++step) { // the thumb goes down before the finger is up
        Mouse(buttonDown, 0, 1);
        Mouse(buttonDown, 0, 2);
        Mouse(buttonUp, 0, 1);
        Mouse(buttonUp, 0, 2);
        Click(0);
        Step(SLOW);
    }
    Mouse(buttonDown, 0, 3);
    int steps = 1;
    while (!count(Step(SLOW), "+3"))
        ++steps;
    EXPECT_LE(steps, 9);
    EXPECT_EQ(Step(SLOW), "0");
}

// --- closing the window ------------------------------------------------------------------------------------

namespace {

constexpr HostEvent CLOSE{.kind = HostEventKind::close};
int SecondsLeft = 0, RequestsLeft = 0;

// An event that goes on for so many seconds. In each of the first ones the player asks to close the window.
void PlayBusyEvent(const std::string& event, int seconds, int requests) {
    SecondsLeft = seconds;
    RequestsLeft = requests;
    const std::string again = "again:\n" + pieces::Call("sqrt", {0}).As('b') + "bt again\n";
    packer::GameBuilder game = EmptyGame();
    game.objects = {
        {.name = "obj",
         .events = {{event, pieces::Try({again}, pieces::Self("error"), {Note("caught")}) + Note("done")}}}};
    game.rooms[0].layers = {{.name = "Instances", .instances = {{"obj"}}}};
    PlayedGame played(game);
    Function_Replace("sqrt", [](RValue& result, CInstance*, CInstance*, int, RValue*) {
        static int rounds = 0;
        if (++rounds % 5000 == 0) { // the window is served more often than that
            Host_Sleep(1'000'000);
            if (RequestsLeft-- > 0) Runner_TakeEvent(CLOSE);
            --SecondsLeft;
        }
        result = RValue::Bool(SecondsLeft > 0);
    });
    if (event != "Step") Runner_TakeEvent(CLOSE);
    played.Frames(1);
    EXPECT_FALSE(GameRunning);
    Runner_BeginLastEvents();
    Run_EndGame();
    EXPECT_EQ(PlayedGame::TakeNotes(), "done") << event;
}

} // namespace

TEST(ClosingAGame, WaitsForWhatTakesLong) {
    PlayBusyEvent("Step", 20, 1);
    PlayBusyEvent("Step", 9, 2);
    PlayBusyEvent("GameEnd", 20, 1);
}

TEST(ClosingAGame, EndsOneThatHangsWhenThePlayerAsksAgain) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto play = [](const char* event, int requests) {
        dup2(STDERR_FILENO, STDOUT_FILENO); // where the test looks
        PlayBusyEvent(event, 1000, requests);
    };
    EXPECT_EXIT(play("Step", 2), testing::ExitedWithCode(1),
                "ERROR!!! ::(.*\n)*of  Step Event0\nfor object obj:(.*\n)* at zvl_Object_obj_Step_0 ");
    EXPECT_EXIT(play("GameEnd", 2), testing::ExitedWithCode(1), "of Other Event: Game End\nfor object obj:");
}
