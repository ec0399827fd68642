// The collector's second thread frees what the sweep found, so that a frame never pays for the many objects
// of earlier ones. The two threads take turns: the batch and the free list belong to the collector thread
// while it is busy, and to the main thread otherwise.
#include <atomic>
#include <cstdlib>

#include "core/threads.h"
#include "core/time/timing.h"
#include "value/collector/collector_state.h"
#include "value/collector/object_release.h"

namespace {

constexpr int64_t LONGEST_SLEEP = 40000; // microseconds

struct CollectorThread {
    ThreadRecord record;
    HostSignal work;
    HostSignal done;
};
CollectorThread* Thread = nullptr;

struct Hand {
    std::vector<WZObjectBase*> batch;
    GCFreeList freeList;
};
constinit NeverDestroyed<Hand> HandStorage;
constexpr Hand& InHand = HandStorage.value;

std::atomic<bool> Busy = false;
std::atomic<int64_t> FreeingTime = 0;

void FreeInHand() {
    for (WZObjectBase* object : InHand.batch)
        object->tableSlot = -1; // dead, for the objects that refer to it
    for (WZObjectBase* object : InHand.batch)
        object->FreeDeferred(InHand.freeList);
    // Only now: an object looks at the arrays that it holds, which may be as dead as it is.
    for (WZObjectBase* object : InHand.batch)
        InHand.freeList.DeleteObject(object);
    InHand.batch.clear();
}

// Plain objects need no detour through the free list here, and are visited only once.
void FreeOnMainThread() {
    const int64_t start = Timing_Time();
    InHand.freeList.EmptyPooledKinds(InHand.batch);
    FreeInHand();
    InHand.freeList.WorkOff();
    FreeingTime = Timing_Time() - start;
}

int64_t GC_ThreadMain(ThreadRecord* record) {
    while (!record->stopRequested) {
        Thread->work.Wait(LONGEST_SLEEP);
        if (!Busy.load(std::memory_order_acquire)) continue;
        const int64_t start = Timing_Time();
        FreeInHand();
        FreeingTime = Timing_Time() - start;
        Busy.store(false, std::memory_order_release);
        Thread->done.Set();
    }
    return 0;
}

} // namespace

void GC_StartThread() {
    if (Thread) return;
    // Before the process destroys its globals, which the thread might be using.
    static const int stopsAtExit = std::atexit(GC_StopThread);
    (void)stopsAtExit;
    Thread = new CollectorThread;
    if (!Thread_Start(Thread->record, GC_ThreadMain, nullptr, "GC Thread", THREAD_NORMAL)) {
        delete Thread;
        Thread = nullptr;
    }
}

void GC_StopThread() {
    if (!Thread) return;
    GC_WaitForThread();
    Thread_RequestStop(Thread->record);
    Thread->work.Set();
    Thread_Wait(Thread->record);
    delete Thread;
    Thread = nullptr;
}

std::vector<WZObjectBase*>& GC_Batch() { return InHand.batch; }

void GC_FreeBatch(bool onThread) {
    if (InHand.batch.empty()) {
        FreeingTime = 0;
    } else if (onThread && Thread) {
        Busy.store(true, std::memory_order_release);
        Thread->work.Set();
    } else {
        FreeOnMainThread();
    }
}

bool GC_ThreadIsBusy() { return Busy.load(std::memory_order_acquire); }

void GC_WaitForThread() {
    while (GC_ThreadIsBusy())
        Thread->done.Wait(LONGEST_SLEEP);
}

void GC_ProcessFreeLists() { InHand.freeList.WorkOff(); }

void GC_ReclaimMemory() {
    if (!GC_ThreadIsBusy()) InHand.freeList.ReturnMemory();
}

int64_t GC_GetFreeingTime() { return FreeingTime; }
