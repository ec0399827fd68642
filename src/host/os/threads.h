// Threads with a name and a priority, and what the standard library lacks for them to meet at. core/ builds
// the engine's worker threads on these.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>

#include "host/errors.h"

enum class HostPriority { belowNormal, normal, timeCritical };

// A thread that nobody joined goes on when its HostThread is destroyed.
class HostThread {
  public:
    using Routine = int64_t (*)(void* data);

    HostThread() = default;
    ~HostThread();
    HostThread(const HostThread&) = delete;
    HostThread& operator=(const HostThread&) = delete;

    // The name shows in debuggers and process lists. Raising the priority needs rights that players seldom
    // have; the thread then runs at the normal one.
    HostResult Start(const char* name, HostPriority priority, Routine routine, void* data);
    bool Started() const { return state != nullptr; }
    bool Finished() const; // the routine has returned; false before the start
    int64_t Join();        // waits for the end and answers the routine's result; the object can start anew

  private:
    struct State;
    State* state = nullptr;
};

// Auto-reset: Set lets one waiting thread through, or the next one that comes. Time-outs are in microseconds
// of real time, also while a test has put its own clock in place; a negative one waits for ever.
class HostSignal {
  public:
    void Set();
    bool Wait(int64_t timeout = -1); // false after the time-out

  private:
    std::mutex lock;
    std::condition_variable condition;
    bool isSet = false;
};

// As if every thread of the process ran a full memory barrier, wherever it stands. Only after the first has
// answered true, which it does not where the system has no such thing.
bool Host_PrepareBarrierInAllThreads();
void Host_BarrierInAllThreads();
