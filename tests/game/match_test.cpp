// The game that ships, as a whole: its description is packed, its compiled functions run.
#include <gtest/gtest.h>

#include <cmath>
#include <numeric>

#include "game/events.h"
#include "host/desktop/events.h"
#include "host/os/process.h"
#include "host/test_display.h"
#include "object/instance.h"
#include "object/objects.h"
#include "packer/description/description.h"
#include "runner/window/main_window.h"
#include "script/variables.h"
#include "support/played_game.h"
#include "value/collector/collector.h"
#include "value/conversions.h"

namespace {

enum { OBJECT_PLAYER = 1, OBJECT_COMPUTER = 2 };

const packer::GameBuilder& BatAndBall() {
    static const packer::GameBuilder game = packer::ReadDescription(BAT_AND_BALL_ASSETS "/game.txt");
    return game;
}

CInstance& The(int object) {
    CInstance* instance = Object_Get(object)->instances.First();
    if (!instance) throw std::runtime_error("the room has no such instance");
    return *instance;
}

double Own(CInstance& instance, const char* variable) {
    return RValue_ToReal(instance.GetVarByName(variable));
}
double Points(const char* side) { return RValue_ToReal(GlobalObject->GetVarByName(side)); }

int LiveObjects() {
    const GCStatistics statistics = GC_GetStatistics();
    return std::accumulate(std::begin(statistics.objectsInGeneration),
                           std::end(statistics.objectsInGeneration), 0);
}

class Match {
  public:
    Match() { FrameLimiting = false; }
    ~Match() { FrameLimiting = true; }

    void Frames(int count) {
        for (; count > 0; --count) {
            clock.Advance(16'667);
            Run_Frame();
        }
    }

  private:
    HostFakeClock clock; // before the game, which takes its seed from the time
    StartedGame game{BatAndBall()};
};

// In a real window, at the pace of the player.
class ShownMatch {
  public:
    ShownMatch() {
        unsetenv("SDL_VIDEODRIVER");
        Host_Start(0, nullptr, "test");
        Runner_ParseCommandLine({"test", "-game", file.path});
        Runner_EarlyInit();
        if (!Runner_Init()) throw std::runtime_error("the game does not start");
        for (int count = 0; count < 5; ++count)
            Frame();
    }
    ~ShownMatch() {
        Run_EndGame();
        Runner_Shutdown();
        Runner_ResetGlobals();
        Host_Stop();
    }
    ShownMatch(const ShownMatch&) = delete;
    ShownMatch& operator=(const ShownMatch&) = delete;

    static void Frame() {
        Run_Frame();
        Runner_ProcessMessages();
    }

    TestDisplay display;

  private:
    const TemporaryFile file{BatAndBall().Pack()};
};

} // namespace

TEST(BatAndBall, TheBallBouncesOffBatsAndEdgesAndGivesPoints) {
    Match match;
    match.Frames(1);
    CInstance* ball = &The(OBJECT_BALL);

    // Back along the line from the bat's position through its own.
    CInstance& bat = The(OBJECT_PLAYER);
    ball->SetPosition(bat.x + 12, bat.y + 12);
    ball->SetSpeed(0);
    match.Frames(1);
    EXPECT_NEAR(ball->direction, 315, 0.2); // the ball had moved a tenth of a pixel

    // Off the upper edge, and back to where the whole ball is in the room.
    ball->SetPosition(500, 10);
    ball->SetDirection(45);
    ball->SetSpeed(10);
    match.Frames(1);
    EXPECT_EQ(ball->y, 12);
    EXPECT_NEAR(ball->direction, 315, 1e-3);

    // Whoever lets the ball pass gives a point, and the match goes on in a fresh room.
    EXPECT_EQ(Points("player_score"), 0);
    ball->SetPosition(-60, 300);
    match.Frames(2);
    EXPECT_EQ(Points("ai_score"), 1);
    EXPECT_EQ(The(OBJECT_BALL).xstart, The(OBJECT_BALL).xprevious);
    The(OBJECT_BALL).SetPosition(1100, 300);
    match.Frames(2);
    EXPECT_EQ(Points("player_score"), 1);
    EXPECT_EQ(Points("ai_score"), 1);
}

TEST(BatAndBall, TheComputerFollowsTheBallThatComesCloser) {
    Match match;
    match.Frames(1);
    CInstance &ball = The(OBJECT_BALL), &bat = The(OBJECT_COMPUTER);
    ball.SetSpeed(0);
    const struct {
        float direction, ballY;
        double speed; // of the bat, after five steps from rest
    } cases[] = {{0, 700, 5}, {90, 100, -5}, {270, 700, 5}, {180, 700, 0}, {91, 100, 0}};
    for (const auto& [direction, ballY, speed] : cases) {
        SCOPED_TRACE(direction);
        bat.SetPosition(960, 384);
        bat.GetVarByName("vspd").real = 0;
        for (int step = 0; step < 5; ++step) {
            ball.SetPosition(512, ballY);
            ball.SetSpeed(0);
            ball.direction = direction;
            match.Frames(1);
        }
        EXPECT_EQ(Own(bat, "vspd"), speed);
    }
}

TEST(BatAndBall, TenThousandFramesLeaveNothingBehindAndRepeatThemselves) {
    const auto play = [] {
        Match match;
        match.Frames(2'000);
        GC_Collect();
        const int objects = LiveObjects();
        const int32_t instances = CurrentInstances->active.Count();
        match.Frames(8'000);
        GC_Collect();
        EXPECT_NEAR(LiveObjects(), objects, 20);
        EXPECT_EQ(CurrentInstances->active.Count(), instances);
        EXPECT_GT(Points("ai_score"), 5);
        return std::vector<double>{Points("ai_score"), Points("player_score"), The(OBJECT_BALL).x,
                                   The(OBJECT_BALL).y, The(OBJECT_COMPUTER).y};
    };
    const std::vector<double> first = play();
    EXPECT_EQ(play(), first);
}

TEST(BatAndBall, ThePlayerSteersWithRealKeys) {
    ShownMatch match;
    CInstance* bat = &The(OBJECT_PLAYER);
    const auto hold = [&](const char* key, double limit) {
        match.display.Play(std::string("keydown ") + key);
        for (int count = 0; count < 60 && Own(*bat, "vspd") != limit; ++count) {
            const double before = Own(*bat, "vspd");
            match.Frame();
            EXPECT_LE(std::abs(Own(*bat, "vspd") - before), 1);
            The(OBJECT_BALL).SetPosition(512, 384); // nobody scores meanwhile
            bat->SetPosition(64, 384);
        }
        EXPECT_EQ(Own(*bat, "vspd"), limit);
        match.display.Play(std::string("keyup ") + key);
        for (int count = 0; count < 60 && Own(*bat, "vspd") != 0; ++count) {
            match.Frame();
            The(OBJECT_BALL).SetPosition(512, 384);
            bat->SetPosition(64, 384);
        }
        EXPECT_EQ(Own(*bat, "vspd"), 0);
    };
    hold("Up", -16);
    hold("Down", 16);

    EXPECT_TRUE(GameRunning);
    match.display.Play("keydown alt keydown F4 keyup F4 keyup alt");
    for (int count = 0; count < 60 && GameRunning; ++count)
        match.Frame();
    EXPECT_FALSE(GameRunning);
}

// It stands still then, and could not draw another.
TEST(BatAndBall, AResizedWindowKeepsItsPictureWhileThePlayerIsElsewhere) {
    ShownMatch match;
    for (int count = 0; count < 600 && !GameDisplay.focused; ++count) // the display is still about to tell
        match.Frame();
    const HostSize before = GameDisplay.windowSize, after = {700, 500};
    Runner_TakeEvent({.kind = HostEventKind::focusLost});
    Runner_TakeEvent({.kind = HostEventKind::sizingEnd, .size = after});
    for (int count = 0; count < 20; ++count)
        match.Frame();
    EXPECT_EQ(GameDisplay.windowSize, before);
    Runner_TakeEvent({.kind = HostEventKind::focusGained});
    for (int count = 0; count < 2; ++count)
        match.Frame();
    EXPECT_EQ(GameDisplay.windowSize, after);
}
