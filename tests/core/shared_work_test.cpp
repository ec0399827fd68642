#include "core/shared_work.h"

#include <atomic>
#include <gtest/gtest.h>
#include <set>
#include <stdexcept>
#include <thread>
#include <vector>

#include "core/consoles.h"
#include "core/threads.h"

namespace {

// Each piece takes its time, the first ones the longest, so that they are ready in another order.
void TakeTime(size_t piece) { Thread_Sleep(piece < 4 ? 8 - 2 * static_cast<int>(piece) : 0); }

TEST(SharedWork, IsFinishedInOrderWithTheLinesThatItWrote) {
    constexpr size_t PIECES = 50;
    for (const size_t most : {SIZE_MAX, size_t{3}, size_t{1}}) {
        SCOPED_TRACE(most);
        std::atomic<size_t> open = 0, mostOpen = 0;
        std::vector<size_t> results(PIECES);
        std::string expected;
        const auto work = [&](size_t piece) {
            const size_t now = ++open;
            for (size_t before = mostOpen; before < now && !mostOpen.compare_exchange_weak(before, now);) {
            }
            OutputConsole.Output("%zu begins\n", piece);
            TakeTime(piece);
            results[piece] = piece * piece;
            DebugConsole.Output("%zu ends\n", piece);
        };
        const std::thread::id caller = std::this_thread::get_id();
        const auto finish = [&](size_t piece) {
            EXPECT_EQ(std::this_thread::get_id(), caller);
            OutputConsole.Output("%zu is %zu\n", piece, results[piece]);
            --open;
        };
        for (size_t piece = 0; piece < PIECES; ++piece) {
            const std::string number = std::to_string(piece);
            expected += number + " begins\n" + number + " ends\n" + number + " is " +
                        std::to_string(piece * piece) + "\n";
        }
        testing::internal::CaptureStdout();
        Work_Share({PIECES, most, work, finish});
        EXPECT_EQ(testing::internal::GetCapturedStdout(), expected);
        EXPECT_LE(mostOpen, most);
    }
    Work_Share({.pieces = 0}); // nothing to do
}

// How many threads do the work while the process has so many processors.
size_t ThreadsOn(int processors) {
    cpu_set_t before, now;
    sched_getaffinity(0, sizeof before, &before);
    CPU_ZERO(&now);
    for (int number = 0; number < CPU_SETSIZE && CPU_COUNT(&now) < processors; ++number)
        if (CPU_ISSET(number, &before)) CPU_SET(number, &now);
    sched_setaffinity(0, sizeof now, &now);
    std::mutex lock;
    std::set<std::thread::id> threads;
    Work_Share({.pieces = 20, .work = [&](size_t) {
                    Thread_Sleep(2);
                    const std::lock_guard held(lock);
                    threads.insert(std::this_thread::get_id());
                }});
    sched_setaffinity(0, sizeof before, &before);
    return threads.size();
}

TEST(SharedWork, TakesNoMoreThreadsThanThereAreProcessors) {
    EXPECT_EQ(ThreadsOn(1), 1u);
    EXPECT_LE(ThreadsOn(2), 2u);
}

TEST(SharedWork, FaultsCostNothingButTheirOwnPiece) {
    constexpr size_t PIECES = 20;
    std::vector<size_t> finished;
    const auto work = [](size_t piece) {
        TakeTime(piece);
        if (piece % 5 == 2) throw std::runtime_error(std::to_string(piece));
    };
    try {
        Work_Share({PIECES, SIZE_MAX, work, [&](size_t piece) { finished.push_back(piece); }});
        ADD_FAILURE() << "nobody is told";
    } catch (const std::runtime_error& first) {
        EXPECT_STREQ(first.what(), "2");
    }
    EXPECT_EQ(finished.size(), PIECES - 4);

    // The caller's own exception ends it at once.
    std::atomic<size_t> begun = 0;
    const auto refuse = [](size_t) { throw std::runtime_error("refused"); };
    EXPECT_THROW(Work_Share({PIECES, 2, [&](size_t) { ++begun; }, refuse}), std::runtime_error);
    EXPECT_LE(begun, 2u);
}

} // namespace
