// Time: a clock that only goes forward, sleeping, and the calendar. Any thread. Tests can put their own clock
// in place of the system's (tests/support).
#pragma once

#include <cstdint>
#include <ctime>

int64_t Host_Microseconds();  // since some moment in the past; never goes back
uint32_t Host_Milliseconds(); // the same clock; starts again at 0 after 49 days, so only differences count
void Host_Sleep(int64_t microseconds);

// Seconds since 1970 and their parts. Building up takes parts outside their range too, as mktime does, writes
// the normalised parts back, and answers false for what cannot be told in seconds.
int64_t Host_CalendarSeconds();
int64_t Host_CalendarMicroseconds();
bool Host_BreakDownTime(int64_t seconds, bool local, std::tm& parts);
bool Host_BuildTime(std::tm& parts, bool local, int64_t& seconds);

// A clock in place of the system's. It must outlive every thread that may still be reading it.
class HostClock {
  public:
    virtual int64_t Now() = 0; // microseconds since 1970; serves the calendar too
    virtual void Sleep(int64_t microseconds) = 0;

  protected:
    ~HostClock() = default;
};
void Host_ReplaceClock(HostClock* clock); // null: the system's again
