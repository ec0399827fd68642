// A re-entrant lock for what one thread uses all the time and others hardly ever. The thread that makes it is
// the favoured one, and pays two plain stores for a hold where an ordinary lock costs two atomic exchanges.
// The first other thread that comes pays a few microseconds to end the favour, until the favoured one takes
// it back.
#pragma once

#include <atomic>

#include "core/threads.h"

class FavouringMutex {
  public:
    // Where the system has no barrier for other threads, nobody is favoured and every hold takes the lock.
    explicit FavouringMutex(bool hasBarrier = Host_PrepareBarrierInAllThreads()) : canFavour(hasBarrier) {}

    bool Lock() {
        if (TryLockAsFavoured()) [[likely]]
            return true;
        IsFavouredThread() ? WaitForVisitors() : LockAsVisitor();
        return true;
    }
    void Unlock() { IsFavouredThread() ? UnlockAsFavoured() : visitors.Unlock(); }

    // False on other threads, and from a visit until the favoured thread's next Lock.
    bool TryLockAsFavoured() {
        if (!IsFavouredThread()) [[unlikely]]
            return false;
        const int before = holds.load(std::memory_order_relaxed);
        holds.store(before + 1, std::memory_order_release);
        // The processor may still let the load pass the store. The visitor's barrier sees to it that either
        // he finds the hold, or this finds the favour gone.
        std::atomic_signal_fence(std::memory_order_seq_cst);
        if (isFavoured.load(std::memory_order_relaxed) || before > 0) [[likely]]
            return true;
        holds.store(0, std::memory_order_release);
        return false;
    }
    void UnlockAsFavoured() {
        holds.store(holds.load(std::memory_order_relaxed) - 1, std::memory_order_release);
    }

  private:
    static inline constinit thread_local char threadMark = 0; // its address tells threads apart

    bool IsFavouredThread() const { return favouredThread == &threadMark; }
    void LockAsVisitor();
    void WaitForVisitors();

    const char* const favouredThread = &threadMark;
    std::atomic<int> holds = 0;           // of the favoured thread, which alone writes it
    std::atomic<bool> isFavoured = false; // written with `visitors` held
    const bool canFavour;
    Mutex visitors{"visitors"};
};
