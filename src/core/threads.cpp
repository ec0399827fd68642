#include "core/threads.h"

#include <cstdlib>
#include <new>

#include "host/os/clock.h"

namespace {

constexpr int SPINS_BEFORE_BLOCKING = 1024;

inline void Pause() {
#if defined(__x86_64__) || defined(__i386__)
    __builtin_ia32_pause();
#endif
}

HostPriority HostPriorityOf(int priority) {
    switch (priority) {
    case THREAD_BELOW_NORMAL:
        return HostPriority::belowNormal;
    case THREAD_TIME_CRITICAL:
        return HostPriority::timeCritical;
    default:
        return HostPriority::normal;
    }
}

int64_t RunThread(void* data) {
    auto* record = static_cast<ThreadRecord*>(data);
    int64_t result = record->routine(record);
    record->running = false;
    return result;
}

} // namespace

bool Mutex::Lock() {
    for (int spins = 0; spins < SPINS_BEFORE_BLOCKING; ++spins) {
        if (TryLock()) return true;
        Pause();
    }
    lock.lock();
    return true;
}

Mutex* Mutex_Create(const char* name) { return new Mutex(name); }

void Mutex_Destroy(Mutex* mutex) { delete mutex; }

bool Thread_Start(ThreadRecord& record, ThreadRecord::Routine routine, void* userData, const char* name,
                  int priority) {
    Thread_Wait(record); // a record may be used again
    record.userData = userData;
    record.routine = routine;
    record.stopRequested = false;
    record.running = true;
    HostResult started = record.thread.Start(name, HostPriorityOf(priority), RunThread, &record);
    record.lastError = started.error;
    if (!started) record.running = false;
    return record.lastError == 0;
}

void Thread_RequestStop(ThreadRecord& record) {
    ScopedLock lock(record.termMutex);
    record.stopRequested = true;
}

int64_t Thread_Wait(ThreadRecord& record) { return record.thread.Started() ? record.thread.Join() : 0; }

void Thread_Sleep(int milliseconds) {
    if (milliseconds > 0) Host_Sleep(int64_t{milliseconds} * 1000);
}
