// Threads, what they meet at, and time.
#include <gtest/gtest.h>

#include <climits>

#include "host/os/clock.h"
#include "host/os/process.h"
#include "host/os/threads.h"
#include "support/fake_clock.h"

TEST(Threads, RunReportAndEnd) {
    HostThread thread;
    HostSignal go;
    EXPECT_FALSE(thread.Finished());
    const HostThread::Routine waitThenAnswer = [](void* data) -> int64_t {
        static_cast<HostSignal*>(data)->Wait();
        return Host_IsMainThread() ? 0 : int64_t(1) << 40;
    };
    for (HostPriority priority : {HostPriority::belowNormal, HostPriority::timeCritical}) {
        ASSERT_TRUE(
            thread.Start("a name that is longer than the system takes", priority, waitThenAnswer, &go));
        EXPECT_FALSE(thread.Start("second", priority, waitThenAnswer, &go)) << "one at a time";
        EXPECT_FALSE(thread.Finished());
        go.Set();
        EXPECT_EQ(thread.Join(), int64_t(1) << 40);
    }

    // Nobody joins this one: it must outlive its HostThread unharmed.
    static HostSignal finish, finished;
    {
        HostThread left;
        ASSERT_TRUE(left.Start(
            "left", HostPriority::normal,
            [](void*) -> int64_t {
                finish.Wait();
                finished.Set();
                return 0;
            },
            nullptr));
    }
    finish.Set();
    EXPECT_TRUE(finished.Wait(10'000'000));
}

TEST(Threads, SignalsLetOneThroughAndWaitsEndInTime) {
    HostSignal signal;
    signal.Set();
    signal.Set();
    EXPECT_TRUE(signal.Wait(0));
    const int64_t start = Host_Microseconds();
    EXPECT_FALSE(signal.Wait(20'000));
    EXPECT_GE(Host_Microseconds() - start, 20'000);

    // Two threads that hand the turn to each other; a lost wake-up would hang here.
    struct Turns {
        HostSignal odd, even;
        int turn = 0;
    } turns;
    HostThread other;
    ASSERT_TRUE(other.Start(
        "odd turns", HostPriority::normal,
        [](void* data) -> int64_t {
            Turns& turns = *static_cast<Turns*>(data);
            while (turns.odd.Wait() && ++turns.turn < 2000)
                turns.even.Set();
            return 0;
        },
        &turns));
    for (; turns.turn < 2000; ++turns.turn) {
        turns.odd.Set();
        EXPECT_TRUE(turns.even.Wait(INT64_MAX));
    }
    turns.odd.Set();
    other.Join();
}

TEST(Clock, SleepsAreLongEnoughAndTestsCanStopTime) {
    const int64_t start = Host_Microseconds();
    Host_Sleep(3000);
    Host_Sleep(0);
    Host_Sleep(INT64_MIN);
    EXPECT_GE(Host_Microseconds() - start, 3000);
    {
        HostFakeClock clock(86400);
        const int64_t stopped = Host_Microseconds();
        const uint32_t milliseconds = Host_Milliseconds();
        Host_Sleep(3'600'000'000);
        clock.Advance(500'000);
        EXPECT_EQ(Host_Microseconds() - stopped, 3'600'500'000);
        EXPECT_EQ(Host_Milliseconds() - milliseconds, 3'600'500u);
        EXPECT_EQ(Host_CalendarSeconds(), 86400 + 3600);
    }
    EXPECT_LT(Host_Microseconds() - start, 3'600'000'000);
}

TEST(Clock, CalendarTimesAreBuiltAndBrokenDown) {
    std::tm parts{};
    int64_t seconds = 0;
    parts.tm_year = 120;
    parts.tm_mon = 13; // February of the next year
    parts.tm_mday = 29;
    EXPECT_TRUE(Host_BuildTime(parts, false, seconds));
    EXPECT_EQ(seconds, 1'614'556'800); // 1 March 2021
    EXPECT_TRUE(parts.tm_mon == 2 && parts.tm_mday == 1 && parts.tm_wday == 1);

    EXPECT_TRUE(Host_BreakDownTime(-1, false, parts));
    EXPECT_TRUE(Host_BuildTime(parts, false, seconds)) << "the last second of 1969 is no failure";
    EXPECT_EQ(seconds, -1);
    parts.tm_year = INT_MAX;
    parts.tm_mon = INT_MAX;
    EXPECT_FALSE(Host_BuildTime(parts, true, seconds));
    EXPECT_FALSE(Host_BreakDownTime(INT64_MAX, true, parts));
}
