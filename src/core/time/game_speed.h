// How fast a game with layers runs. Frames follow each other at a fixed rate, and the clock here then moves
// by exactly one period a frame, so that whatever moves by time moves evenly; without a rate it follows real
// time. Everybody who turns frames into time asks for the rate.
#pragma once

#include <cstdint>

struct GameSpeedClock {
    int64_t totalTime = 0; // microseconds since the rate was set
    int64_t lastStamp = 0; // when the running frame began
    double rate = 0;       // frames a second; none when 0 or less
    int64_t lastDelta = 0; // from the frame before to the running one
};
extern GameSpeedClock GameSpeed;
extern int Run_FramesLastSecond; // the frames that began in the last whole second

double GameSpeed_GetFPS(); // never 0: without a rate the measured one
void GameSpeed_SetFPS(double framesPerSecond);
void GameSpeed_Reset();   // the rate stays
void GameSpeed_Advance(); // a frame begins
