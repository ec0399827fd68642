#include "host/os/threads.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <linux/membarrier.h>
#include <pthread.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <utility>

#include "host/os/crashes.h"

namespace {

constexpr int64_t LONGEST_WAIT = int64_t(365) * 24 * 3600 * 1'000'000; // a year; more could overflow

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
        if (--state->owners == 0) delete state;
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
    State* fresh = new State;
    fresh->routine = routine;
    fresh->data = data;
    fresh->priority = priority;
    std::strncpy(fresh->name, name, sizeof fresh->name - 1);
    if (int error = pthread_create(&fresh->thread, nullptr, State::Run, fresh)) {
        delete fresh;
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

bool Host_PrepareBarrierInAllThreads() {
    return syscall(SYS_membarrier, MEMBARRIER_CMD_REGISTER_PRIVATE_EXPEDITED, 0, 0) == 0;
}

// It fails only while the system is short of memory, and nobody may go on without it.
void Host_BarrierInAllThreads() {
    while (syscall(SYS_membarrier, MEMBARRIER_CMD_PRIVATE_EXPEDITED, 0, 0) != 0)
        if (errno != ENOMEM) std::abort();
}

void HostSignal::Set() {
    const std::lock_guard held(lock);
    isSet = true;
    condition.notify_one();
}

bool HostSignal::Wait(int64_t timeout) {
    std::unique_lock held(lock);
    const auto mayPass = [this] { return isSet; };
    if (timeout < 0)
        condition.wait(held, mayPass);
    else
        condition.wait_for(held, std::chrono::microseconds(std::min(timeout, LONGEST_WAIT)), mayPass);
    return std::exchange(isSet, false);
}
