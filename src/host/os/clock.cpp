#include "host/os/clock.h"

#include <atomic>
#include <cerrno>
#include <ctime>

namespace {

constexpr int64_t MILLION = 1'000'000;

std::atomic<HostClock*> replacement{nullptr};

int64_t Read(clockid_t clock) {
    if (HostClock* other = replacement) return other->Now();
    timespec now;
    clock_gettime(clock, &now);
    return now.tv_sec * MILLION + now.tv_nsec / 1000;
}

} // namespace

int64_t Host_Microseconds() { return Read(CLOCK_MONOTONIC); }
uint32_t Host_Milliseconds() { return uint32_t(Host_Microseconds() / 1000); }

void Host_Sleep(int64_t microseconds) {
    if (microseconds <= 0) return;
    if (HostClock* other = replacement) return other->Sleep(microseconds);
    // Until a moment, not for a while: a signal that interrupts the sleep then cannot lengthen it.
    const int64_t end = Read(CLOCK_MONOTONIC) + microseconds;
    const timespec until{time_t(end / MILLION), long(end % MILLION * 1000)};
    while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &until, nullptr) == EINTR) {
    }
}

int64_t Host_CalendarMicroseconds() { return Read(CLOCK_REALTIME); }
int64_t Host_CalendarSeconds() { return Host_CalendarMicroseconds() / MILLION; }

bool Host_BreakDownTime(int64_t seconds, bool local, std::tm& parts) {
    const time_t time = time_t(seconds);
    return (local ? localtime_r(&time, &parts) : gmtime_r(&time, &parts)) != nullptr;
}

bool Host_BuildTime(std::tm& parts, bool local, int64_t& seconds) {
    // -1 is also the last second of 1969; only a success fills in the day of the week.
    parts.tm_wday = -1;
    seconds = local ? mktime(&parts) : timegm(&parts);
    return parts.tm_wday != -1;
}

void Host_ReplaceClock(HostClock* clock) { replacement = clock; }
