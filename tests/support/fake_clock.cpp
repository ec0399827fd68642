#include "support/fake_clock.h"

#include <atomic>

#include "host/os/clock.h"

namespace {

// Not a member: another thread may be reading it while the test's clock goes out of scope.
struct StoppedClock final : HostClock {
    int64_t Now() override { return time += costOfRead; }
    void Sleep(int64_t microseconds) override { time += microseconds; }

    std::atomic<int64_t> time{0}, costOfRead{0};
} Stopped;

} // namespace

HostFakeClock::HostFakeClock(int64_t calendarSeconds) {
    Stopped.time = calendarSeconds * 1'000'000;
    Stopped.costOfRead = 0;
    Host_ReplaceClock(&Stopped);
}
HostFakeClock::~HostFakeClock() { Host_ReplaceClock(nullptr); }

void HostFakeClock::Advance(int64_t microseconds) { Stopped.time += microseconds; }
void HostFakeClock::AdvanceAtEveryRead(int64_t microseconds) { Stopped.costOfRead = microseconds; }
