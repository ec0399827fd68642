// The engine's clock, and the sleep that paces the frames.
#pragma once

#include <cstdint>

void Timing_Init();          // the clock starts again at 0, as it does when another game is started
int64_t Timing_Time();       // microseconds since Timing_Init
int64_t Timing_StartStamp(); // the system's clock at that moment, for seeding random numbers

// Sleeps at most 3 seconds. A precise sleep keeps the window's messages flowing while it waits out its last
// milliseconds, and ends within one look at them of its deadline.
void Timing_Sleep(int64_t microseconds, bool precise);
// The same, under the name that extension packages know.
void Timing_SleepPrecise(int64_t microseconds, bool precise);

// How many milliseconds of a precise sleep are waited out awake. More costs more of the processor.
extern int32_t SleepMargin;

// The finest step, in milliseconds, that games believe sleeps to have. The system's sleeps are precise
// without it: it only limits the sleep margin. Below 1 the old one is given up, and the margin is as it was
// before.
constexpr int FINEST_SCHEDULER_RESOLUTION = 1;
void Timing_SetSchedulerResolution(int period);
int Runner_GetSchedulerPeriod(); // -1 when none is set
