#include "runner/frame/frame_timing.h"

#include <gtest/gtest.h>

#include "core/game_format.h"
#include "core/time/game_speed.h"
#include "core/time/timing.h"
#include "graphics/device/device.h"
#include "room/live_room.h"
#include "runner/frame/frame_loop.h"
#include "support/fake_clock.h"

namespace {

class FrameTimingTest : public testing::Test {
  protected:
    FrameTimingTest() { LayersEnabled = true; }
    ~FrameTimingTest() override {
        LayersEnabled = false;
        GamePacing = {};
        GameDisplay = {};
        GameSpeed = {};
        Room_SetCurrent(nullptr);
    }
    static int64_t WaitForFrame() {
        const int64_t start = Timing_Time();
        FrameTiming_Start();
        FrameTiming_WaitForFrame();
        return Timing_Time() - start;
    }
};

} // namespace

// The screen paces the game where their rates go together; else the game sleeps until its next frame is due.
TEST_F(FrameTimingTest, ChoosesWhoPacesTheGame) {
    const struct {
        float screenRate;
        double gameRate;
        bool vsync;
        int interval;
        bool sleeps;
    } cases[] = {
        {60, 60, true, 1, false},  {60, 60, false, 1, false}, {59.94f, 60, false, 1, false},
        {60, 30, false, 2, false}, {144, 60, true, 1, true},  {144, 60, false, 0, true},
        {60, 10, false, 0, true},  {60, 600, false, 0, true}, {60, 0, true, 1, false}, // as fast as it goes
    };
    for (const auto& c : cases) {
        GamePacing = {.refreshRate = c.screenRate};
        GameDisplay.vsync = c.vsync;
        GameSpeed_SetFPS(c.gameRate);
        const int64_t waited = WaitForFrame();
        EXPECT_EQ(GamePacing.vsyncInterval, c.interval) << c.gameRate << " on " << c.screenRate;
        const int64_t frame = c.gameRate > 0 ? static_cast<int64_t>(1e6 / c.gameRate) - 1 : 0;
        EXPECT_GE(waited, c.sleeps ? frame : 0);
        GamePacing.sleepFallback = true; // the screen has turned out to be of no use
        EXPECT_GE(WaitForFrame(), frame);
    }
}

TEST_F(FrameTimingTest, RoomsOfOlderGamesHaveASpeedOfTheirOwn) {
    LayersEnabled = false;
    EXPECT_EQ(FrameTiming_WantedRate(), 60);
    CRoom room;
    Room_SetCurrent(&room);
    EXPECT_EQ(FrameTiming_WantedRate(), 30);
    room.room_speed = -5;
    EXPECT_EQ(FrameTiming_WantedRate(), 1);
    EXPECT_EQ(room.room_speed, 1);
}

TEST_F(FrameTimingTest, CountsTheFramesOfWholeSeconds) {
    HostFakeClock clock;
    Timing_Init();
    clock.Advance(900'000);
    FrameTiming_Start();
    for (int frame = 0; frame < 5; ++frame)
        FrameTiming_CountFrame();
    EXPECT_EQ(Run_FramesLastSecond, 0);
    clock.Advance(100'000);
    FrameTiming_CountFrame();
    EXPECT_EQ(Run_FramesLastSecond, 5);
}
