#include "core/time/timing.h"

#include <algorithm>
#include <atomic>

#include "core/consoles.h"
#include "core/start_value.h"
#include "host/desktop/events.h"
#include "host/os/clock.h"

namespace {

constexpr int64_t LONGEST_SLEEP = 3'000'000;
constexpr int LONGEST_PERIOD = 1'000'000;

std::atomic<int64_t> startStamp = 0;

int schedulerPeriod = -1;
int32_t marginBefore = 0; // the period was set

} // namespace

int32_t SleepMargin = 10;
const StartValue MarginAtStart(SleepMargin);

void Timing_Init() { startStamp = Host_Microseconds(); }

int64_t Timing_StartStamp() { return startStamp; }

int64_t Timing_Time() { return Host_Microseconds() - startStamp.load(std::memory_order_relaxed); }

void Timing_Sleep(int64_t microseconds, bool precise) {
    if (microseconds < 1) return;
    microseconds = std::min(microseconds, LONGEST_SLEEP);
    if (!precise) {
        Host_Sleep(microseconds);
        return;
    }
    const int64_t start = Timing_Time();
    const int64_t end = start + microseconds;
    const int64_t coarse = microseconds - int64_t{SleepMargin} * 1000;
    if (coarse > 0) Host_Sleep(coarse);
    // A clock that was set back while we slept (another game has started) ends the wait too.
    int64_t now;
    do {
        Runner_ProcessMessages();
        now = Timing_Time();
    } while (start <= now && now < end);
}

void Timing_SleepPrecise(int64_t microseconds, bool precise) { Timing_Sleep(microseconds, precise); }

// --- the scheduler's resolution ---

int Runner_GetSchedulerPeriod() { return schedulerPeriod; }

void Timing_SetSchedulerResolution(int period) {
    if (schedulerPeriod >= 0) {
        DebugConsole.Output("Unsetting previous scheduler resolution of %d\n", schedulerPeriod);
        schedulerPeriod = -1;
        SleepMargin = marginBefore;
    }
    if (period < 1) return;
    schedulerPeriod = period = std::min(period, LONGEST_PERIOD);
    DebugConsole.Output("Setting scheduler resolution to %d\n", period);
    marginBefore = SleepMargin;
    SleepMargin = std::min(SleepMargin, period);
}
