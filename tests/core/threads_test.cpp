#include "core/threads.h"

#include <stdexcept>
#include <thread>
#include <vector>

#include <gtest/gtest.h>

#include "core/containers/ring_buffer.h"
#include "core/favouring_mutex.h"
#include "core/time/timing.h"
#include "support/fake_clock.h"

namespace {

TEST(Mutex, IsReentrantAndLetsGoWhenAScopeIsLeft) {
    Mutex mutex("test");
    auto freeForOthers = [&] {
        bool locked = false;
        std::thread([&] {
            locked = mutex.TryLock();
            if (locked) mutex.Unlock();
        }).join();
        return locked;
    };
    try {
        ScopedLock outer(mutex);
        ScopedLock inner(mutex);
        inner.Unlock();
        EXPECT_FALSE(freeForOthers());
        throw std::runtime_error("");
    } catch (const std::runtime_error&) {
    }
    EXPECT_TRUE(freeForOthers());
}

TEST(Mutex, KeepsOthersOutUntilTheLastUnlock) {
    constexpr int THREADS = 4, HOLDS = 20'000;
    Mutex mutex("test");
    int count = 0;
    std::vector<std::thread> threads;
    for (int thread = 0; thread < THREADS; ++thread)
        threads.emplace_back([&] {
            for (int hold = 0; hold < HOLDS; ++hold) {
                ScopedLock outer(mutex);
                ScopedLock inner(mutex);
                const int before = count;
                inner.Unlock();
                count = before + 1;
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(count, THREADS * HOLDS);
}

void ExpectHoldsApart(FavouringMutex& mutex) {
    constexpr int VISITORS = 3, VISITS = 1000;
    volatile int64_t count = 0;
    const auto addOne = [&] {
        ScopedLock outer(mutex);
        const int64_t before = count;
        ScopedLock inner(mutex);
        inner.Unlock();
        count = before + 1;
    };
    std::atomic<int> finished = 0;
    std::vector<std::thread> visitors;
    for (int visitor = 0; visitor < VISITORS; ++visitor)
        visitors.emplace_back([&] {
            for (int visit = 0; visit < VISITS; ++visit) {
                addOne();
                EXPECT_FALSE(mutex.TryLockAsFavoured());
            }
            ++finished;
        });
    int64_t own = 0;
    for (; finished < VISITORS; ++own)
        addOne();
    for (std::thread& visitor : visitors)
        visitor.join();
    EXPECT_EQ(int64_t{count}, own + VISITORS * VISITS);
}

TEST(FavouringMutex, KeepsItsThreadAndVisitorsApart) {
    for (const bool hasBarrier : {Host_PrepareBarrierInAllThreads(), false}) {
        SCOPED_TRACE(hasBarrier);
        FavouringMutex mutex(hasBarrier);
        ExpectHoldsApart(mutex);
        mutex.Lock(); // takes the favour back, where there is one
        mutex.Unlock();
        const bool isFavoured = mutex.TryLockAsFavoured();
        EXPECT_EQ(isFavoured, hasBarrier);
        if (isFavoured) mutex.UnlockAsFavoured();
    }
}

TEST(Threads, WorkUntilTheyAreAskedToStop) {
    ThreadRecord record;
    EXPECT_EQ(Thread_Wait(record), 0); // never started
    std::atomic<int> passes = 0;
    auto work = [](ThreadRecord* self) -> int64_t {
        auto& count = *static_cast<std::atomic<int>*>(self->userData);
        while (!self->stopRequested) {
            ++count;
            Thread_Sleep(1);
        }
        return 1'000'000'000'000;
    };
    for (int priority : {0, 1, 2, 3}) { // a record may be used again, and 3 is no priority
        passes = 0;
        ASSERT_TRUE(Thread_Start(record, work, &passes, "worker", priority));
        while (passes < 3)
            std::this_thread::yield();
        EXPECT_TRUE(record.running);
        Thread_RequestStop(record);
        EXPECT_EQ(Thread_Wait(record), 1'000'000'000'000);
        EXPECT_FALSE(record.running);
    }
}

TEST(Timing, SleepsAsLongAsAsked) {
    Timing_Init();
    const struct {
        int64_t asked;
        bool precise;
        int32_t margin;
        int64_t atLeast;
    } cases[] = {
        {0, true, 10, 0},       {-5000, false, 10, 0},   {3000, false, 10, 3000},
        {3000, true, 10, 3000}, {15000, true, 2, 15000},
    };
    for (auto [asked, precise, margin, atLeast] : cases) {
        SleepMargin = margin;
        const int64_t start = Timing_Time();
        Timing_Sleep(asked, precise);
        EXPECT_GE(Timing_Time() - start, atLeast);
    }
    SleepMargin = 10;
}

TEST(Timing, CountsMicrosecondsFromItsStart) {
    HostFakeClock clock;
    Timing_Init();
    EXPECT_EQ(Timing_Time(), 0);
    Timing_Sleep(3000, false);
    EXPECT_EQ(Timing_Time(), 3000);
}

TEST(RingBuffer, KeepsOneByteFreeAndWrapsAround) {
    RingBuffer ring(8);
    EXPECT_EQ(ring.Available(), 0);
    EXPECT_EQ(ring.Write("abcdefghij", 10), 7u);
    EXPECT_EQ(ring.Write("x", 1), 0u);
    char out[16] = {};
    EXPECT_EQ(ring.Read(out, 5), 5u);
    EXPECT_STREQ(out, "abcde");
    EXPECT_EQ(ring.Write("ABCDEF", 6), 5u);
    EXPECT_EQ(ring.Available(), 7);
    EXPECT_EQ(ring.Read(out, 16), 7u);
    EXPECT_EQ(std::string(out, 7), "fgABCDE");
    EXPECT_EQ(ring.Read(out, 16), 0u);
    EXPECT_EQ(RingBuffer(0).Write("x", 1), 0u);
}

TEST(RingBuffer, CarriesBytesFromThreadToThread) {
    constexpr uint32_t TOTAL = 200000;
    RingBuffer ring(1000);
    std::thread writer([&] {
        uint8_t piece[300];
        for (uint32_t sent = 0; sent < TOTAL;) {
            const uint32_t count = std::min<uint32_t>(1 + sent % 300, TOTAL - sent);
            for (uint32_t i = 0; i < count; ++i)
                piece[i] = static_cast<uint8_t>((sent + i) * 7);
            sent += ring.Write(piece, count);
        }
    });
    uint32_t received = 0, wrong = 0;
    while (received < TOTAL) {
        uint8_t piece[170];
        const uint32_t count = ring.Read(piece, sizeof piece);
        for (uint32_t i = 0; i < count; ++i)
            wrong += piece[i] != static_cast<uint8_t>((received + i) * 7);
        received += count;
    }
    writer.join();
    EXPECT_EQ(wrong, 0u);
}

} // namespace
