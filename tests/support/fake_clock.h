// A clock for tests. While one lives, the host's clock stands still for every thread and moves only by
// Advance and by sleeping, which then takes no time.
#pragma once

#include <cstdint>

class HostFakeClock {
  public:
    explicit HostFakeClock(int64_t calendarSeconds = 1'000'000'000);
    ~HostFakeClock();
    HostFakeClock(const HostFakeClock&) = delete;
    HostFakeClock& operator=(const HostFakeClock&) = delete;

    void Advance(int64_t microseconds);
    // From now on every look at the clock takes this long, so that work with a deadline meets it.
    void AdvanceAtEveryRead(int64_t microseconds);
};
