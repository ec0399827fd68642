// Threads and what they meet at. core/ builds the engine's named locks and worker threads on these. Their
// memory comes straight from the C library, so that the memory manager itself can use them.
#pragma once

#include <cstdint>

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

// Re-entrant: a thread that holds it may lock it again and must unlock it as often. Spins a little before it
// blocks.
class HostLock {
  public:
    HostLock();
    ~HostLock();
    HostLock(const HostLock&) = delete;
    HostLock& operator=(const HostLock&) = delete;

    void Lock();
    bool TryLock();
    void Unlock();

  private:
    friend class HostCondition;
    struct State;
    State* state;
};

// Time-outs are in microseconds of real time; a negative one waits for ever.
class HostCondition {
  public:
    HostCondition();
    ~HostCondition();
    HostCondition(const HostCondition&) = delete;
    HostCondition& operator=(const HostCondition&) = delete;

    // The caller holds the lock exactly once. Answers false after the time-out; may also wake without a
    // reason.
    bool Wait(HostLock& lock, int64_t timeout = -1);
    void WakeOne();
    void WakeAll();

  private:
    struct State;
    State* state;
};

// Auto-reset: Set lets one waiting thread through, or the next one that comes.
class HostSignal {
  public:
    void Set();
    bool Wait(int64_t timeout = -1); // false after the time-out

  private:
    HostLock lock;
    HostCondition condition;
    bool isSet = false;
};

// As if every thread of the process ran a full memory barrier, wherever it stands. Only after the first has
// answered true, which it does not where the system has no such thing.
bool Host_PrepareBarrierInAllThreads();
void Host_BarrierInAllThreads();

// One pointer for each thread, null at first.
class HostThreadSlot {
  public:
    HostThreadSlot();
    ~HostThreadSlot();
    HostThreadSlot(const HostThreadSlot&) = delete;
    HostThreadSlot& operator=(const HostThreadSlot&) = delete;

    void Set(void* value);
    void* Get() const;

  private:
    uint32_t key;
};
