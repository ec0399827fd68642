#include "core/time/game_speed.h"

#include <cmath>
#include <gtest/gtest.h>

#include "core/time/timing.h"
#include "support/fake_clock.h"

TEST(GameSpeed, MovesEvenlyAtARateAndWithTheClockWithoutOne) {
    HostFakeClock clock;
    Timing_Init();
    GameSpeed = {};
    EXPECT_EQ(GameSpeed_GetFPS(), 30); // nothing is known yet

    GameSpeed_SetFPS(60);
    for (int frame = 0; frame < 3; ++frame) {
        clock.Advance(50'000);
        GameSpeed_Advance();
        EXPECT_EQ(GameSpeed.lastDelta, 16'666);
    }
    EXPECT_EQ(GameSpeed.totalTime, 3 * 16'666);
    EXPECT_EQ(GameSpeed_GetFPS(), 60);

    GameSpeed_SetFPS(NAN);
    EXPECT_EQ(GameSpeed.rate, 0);
    clock.Advance(20'000);
    GameSpeed_Advance();
    EXPECT_EQ(GameSpeed_GetFPS(), 50);

    GameSpeed_SetFPS(1e-18);
    for (int frame = 0; frame < 3; ++frame)
        GameSpeed_Advance();
    EXPECT_GT(GameSpeed.totalTime, GameSpeed.lastDelta) << "however slow, time runs forwards";
}

TEST(Timing, ASchedulerPeriodLowersTheSleepMarginWhileItIsSet) {
    SleepMargin = 10;
    Timing_SetSchedulerResolution(1);
    EXPECT_EQ(Runner_GetSchedulerPeriod(), 1);
    EXPECT_EQ(SleepMargin, 1);
    Timing_SetSchedulerResolution(5);
    EXPECT_EQ(SleepMargin, 5);
    Timing_SetSchedulerResolution(0);
    EXPECT_EQ(Runner_GetSchedulerPeriod(), -1);
    EXPECT_EQ(SleepMargin, 10);
}
