#include "core/time/game_speed.h"

#include <algorithm>
#include <cmath>

#include "core/start_value.h"
#include "core/time/timing.h"

GameSpeedClock GameSpeed;
int Run_FramesLastSecond = 0;
const StartValue SpeedAtStart(GameSpeed, Run_FramesLastSecond);

double GameSpeed_GetFPS() {
    constexpr double BEFORE_THE_FIRST_FRAME = 30;
    if (GameSpeed.rate > 0) return GameSpeed.rate;
    return GameSpeed.lastDelta > 0 ? 1e6 / static_cast<double>(GameSpeed.lastDelta) : BEFORE_THE_FIRST_FRAME;
}

void GameSpeed_SetFPS(double framesPerSecond) {
    GameSpeed.rate = std::isnan(framesPerSecond) ? 0 : framesPerSecond;
    GameSpeed_Reset();
}

void GameSpeed_Reset() { GameSpeed = {.lastStamp = Timing_Time(), .rate = GameSpeed.rate}; }

void GameSpeed_Advance() {
    constexpr double LONGEST_STEP = 1e10; // microseconds; the clock has room for years of such frames
    const int64_t stamp =
        GameSpeed.rate > 0
            ? GameSpeed.lastStamp + static_cast<int64_t>(std::min(1e6 / GameSpeed.rate, LONGEST_STEP))
            : Timing_Time();
    GameSpeed.lastDelta = stamp - GameSpeed.lastStamp;
    GameSpeed.lastStamp = stamp;
    GameSpeed.totalTime += GameSpeed.lastDelta;
}
