#include "host/os/threads.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <linux/membarrier.h>
#include <new>
#include <pthread.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "host/os/crashes.h"

namespace {

constexpr int SpinsBeforeBlocking = 1024;
constexpr int64_t LongestWait = int64_t(365) * 24 * 3600 * 1'000'000; // a year; more could overflow

inline void Pause() {
#if defined(__x86_64__) || defined(__i386__)
    __builtin_ia32_pause();
#endif
}

// Real time, also while a test has put its own clock in place.
int64_t Now() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec * int64_t(1'000'000) + now.tv_nsec / 1000;
}

// The state of an object in memory of the C library, which the memory manager's own lock depends on.
template<typename State> State* NewState() {
    void* memory = std::malloc(sizeof(State));
    if (!memory) throw std::bad_alloc();
    return new (memory) State();
}
template<typename State> void FreeState(State* state) {
    state->~State();
    std::free(state);
}

} // namespace

// --- threads ----------------------------------------------------------------------------------------------

struct HostThread::State {
    pthread_t thread;
    Routine routine = nullptr;
    void* data = nullptr;
    char name[16] = {}; // all that the system takes
    HostPriority priority = HostPriority::normal;
    int64_t result = 0;
    std::atomic<bool> finished{false};
    std::atomic<int> owners{2}; // the HostThread and the thread itself; the last one to leave frees this

    static void Release(State* state) {
        if (--state->owners == 0) FreeState(state);
    }

    static void* Run(void* argument) {
        State* state = static_cast<State*>(argument);
        pthread_setname_np(pthread_self(), state->name);
        const int niceness = state->priority == HostPriority::belowNormal    ? 5
                             : state->priority == HostPriority::timeCritical ? -10
                                                                             : 0;
        if (niceness != 0) setpriority(PRIO_PROCESS, id_t(gettid()), niceness);
        const HostCrashStack crashStack;
        state->result = state->routine(state->data);
        state->finished = true;
        Release(state);
        return nullptr;
    }
};

HostThread::~HostThread() {
    if (!state) return;
    pthread_detach(state->thread);
    State::Release(state);
}

HostResult HostThread::Start(const char* name, HostPriority priority, Routine routine, void* data) {
    if (state) return {EBUSY};
    State* fresh = NewState<State>();
    fresh->routine = routine;
    fresh->data = data;
    fresh->priority = priority;
    std::strncpy(fresh->name, name, sizeof fresh->name - 1);
    if (int error = pthread_create(&fresh->thread, nullptr, State::Run, fresh)) {
        FreeState(fresh);
        return {error};
    }
    state = fresh;
    return {};
}

bool HostThread::Finished() const { return state && state->finished; }

int64_t HostThread::Join() {
    if (!state) return 0;
    pthread_join(state->thread, nullptr);
    const int64_t result = state->result;
    State::Release(state);
    state = nullptr;
    return result;
}

// --- meeting points ---------------------------------------------------------------------------------------

struct HostLock::State {
    pthread_mutex_t mutex;

    State() {
        pthread_mutexattr_t attributes;
        pthread_mutexattr_init(&attributes);
        pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_RECURSIVE);
        pthread_mutex_init(&mutex, &attributes);
        pthread_mutexattr_destroy(&attributes);
    }
    ~State() { pthread_mutex_destroy(&mutex); }
};

HostLock::HostLock() : state(NewState<State>()) {}
HostLock::~HostLock() { FreeState(state); }

void HostLock::Lock() {
    for (int spins = 0; spins < SpinsBeforeBlocking; ++spins) {
        if (TryLock()) return;
        Pause();
    }
    pthread_mutex_lock(&state->mutex);
}
bool HostLock::TryLock() { return pthread_mutex_trylock(&state->mutex) == 0; }
void HostLock::Unlock() { pthread_mutex_unlock(&state->mutex); }

bool Host_PrepareBarrierInAllThreads() {
    return syscall(SYS_membarrier, MEMBARRIER_CMD_REGISTER_PRIVATE_EXPEDITED, 0, 0) == 0;
}

// It fails only while the system is short of memory, and nobody may go on without it.
void Host_BarrierInAllThreads() {
    while (syscall(SYS_membarrier, MEMBARRIER_CMD_PRIVATE_EXPEDITED, 0, 0) != 0)
        if (errno != ENOMEM) std::abort();
}

struct HostCondition::State {
    pthread_cond_t condition;

    State() {
        // The clock that only goes forward: setting the date must not wake or hold anybody.
        pthread_condattr_t attributes;
        pthread_condattr_init(&attributes);
        pthread_condattr_setclock(&attributes, CLOCK_MONOTONIC);
        pthread_cond_init(&condition, &attributes);
        pthread_condattr_destroy(&attributes);
    }
    ~State() { pthread_cond_destroy(&condition); }
};

HostCondition::HostCondition() : state(NewState<State>()) {}
HostCondition::~HostCondition() { FreeState(state); }

bool HostCondition::Wait(HostLock& lock, int64_t timeout) {
    if (timeout < 0) return pthread_cond_wait(&state->condition, &lock.state->mutex) == 0;
    const int64_t end = Now() + std::min(timeout, LongestWait);
    const timespec until{time_t(end / 1'000'000), long(end % 1'000'000 * 1000)};
    return pthread_cond_timedwait(&state->condition, &lock.state->mutex, &until) == 0;
}
void HostCondition::WakeOne() { pthread_cond_signal(&state->condition); }
void HostCondition::WakeAll() { pthread_cond_broadcast(&state->condition); }

void HostSignal::Set() {
    lock.Lock();
    isSet = true;
    condition.WakeOne();
    lock.Unlock();
}

bool HostSignal::Wait(int64_t timeout) {
    const int64_t end = timeout < 0 ? 0 : Now() + std::min(timeout, LongestWait);
    lock.Lock();
    while (!isSet) {
        const int64_t left = timeout < 0 ? -1 : std::max<int64_t>(end - Now(), 0);
        if (!condition.Wait(lock, left) && timeout >= 0) break;
    }
    const bool through = isSet;
    isSet = false;
    lock.Unlock();
    return through;
}

HostThreadSlot::HostThreadSlot() {
    static_assert(sizeof(pthread_key_t) == sizeof key);
    if (pthread_key_create(&key, nullptr) != 0) throw std::bad_alloc();
}
HostThreadSlot::~HostThreadSlot() { pthread_key_delete(key); }
void HostThreadSlot::Set(void* value) { pthread_setspecific(key, value); }
void* HostThreadSlot::Get() const { return pthread_getspecific(key); }
