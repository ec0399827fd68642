// When the next frame is due, and the waiting for it: by the screen's own rhythm where that fits the game's,
// else by sleeping.
#pragma once

#include <cstdint>

void FrameTiming_Start();        // the game begins now
void FrameTiming_WaitForFrame(); // as GamePacing.targetRate says afterwards
void FrameTiming_CountFrame();   // a frame begins
int FrameTiming_WantedRate();    // frames a second, at least 1
extern bool FrameLimiting;       // the debugger switches it off to let the game run as fast as it can
