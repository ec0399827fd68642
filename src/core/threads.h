// Named locks and worker threads. A worker checks its record's stop flag between pieces of work and ends on
// its own; nobody kills threads. HostSignal of the host layer serves for waiting.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>

#include "host/os/threads.h"

// Re-entrant: its owner may lock it again and unlocks it as often. Takes no memory, so that the memory
// manager can use one. The name is for whoever reads the code.
class Mutex {
  public:
    explicit Mutex(const char* name) {}

    bool Lock(); // spins a little before it blocks
    bool TryLock() { return lock.try_lock(); }
    void Unlock() { lock.unlock(); }

  private:
    std::recursive_mutex lock;
};

// The same for extension packages, which hold locks by pointer.
Mutex* Mutex_Create(const char* name);
void Mutex_Destroy(Mutex* mutex); // null is fine

// Holds a lock until the scope ends, by whatever way, or until Unlock.
template<class Lockable> class ScopedLock {
  public:
    explicit ScopedLock(Lockable& mutex) : mutex(mutex), held(mutex.Lock()) {}
    ~ScopedLock() { Unlock(); }
    ScopedLock(const ScopedLock&) = delete;
    ScopedLock& operator=(const ScopedLock&) = delete;

    void Unlock() {
        if (held) mutex.Unlock();
        held = false;
    }

  private:
    Lockable& mutex;
    bool held;
};

// Belongs to whoever starts the thread and must outlive it: call Thread_Wait before letting go of it.
struct ThreadRecord {
    using Routine = int64_t (*)(ThreadRecord* record);

    int32_t lastError = 0;                   // the system's number when the start failed
    std::atomic<bool> stopRequested = false; // set by Thread_RequestStop
    std::atomic<bool> running = false;       // from the start until the routine has returned
    void* userData = nullptr;
    Routine routine = nullptr;
    Mutex termMutex{"TermMutex"}; // for owners that must keep the thread from stopping while they look at it
    HostThread thread;
};

enum ThreadPriority { THREAD_BELOW_NORMAL = 0, THREAD_NORMAL = 1, THREAD_TIME_CRITICAL = 2 };

// False when the system gave no thread; `lastError` tells why.
bool Thread_Start(ThreadRecord& record, ThreadRecord::Routine routine, void* userData, const char* name,
                  int priority);
void Thread_RequestStop(ThreadRecord& record);
int64_t Thread_Wait(ThreadRecord& record); // answers the routine's result, 0 at once when nothing was started

void Thread_Sleep(int milliseconds);
