#include "audio/streams/ogg_worker.h"

#include <algorithm>
#include <utility>

#include "core/consoles.h"
#include "core/time/timing.h"
#include "host/os/clock.h"

using namespace WZOpenAL;

int OggWorker::StartThread(const char* name, int priority) {
    Thread_Start(thread, Run, this, name, priority);
    return thread.lastError;
}

void OggWorker::StopThread() {
    Thread_RequestStop(thread);
    wake.Set();
    Thread_Wait(thread);
}

int64_t OggWorker::Run(ThreadRecord* record) {
    constexpr int64_t PERIOD = 16'000;
    auto& worker = *static_cast<OggWorker*>(record->userData);
    while (!record->stopRequested) {
        const int64_t start = Host_Microseconds();
        worker.Step();
        worker.wake.Wait(std::clamp<int64_t>(PERIOD - (Host_Microseconds() - start), 0, PERIOD));
    }
    return 0;
}

void OggWorker::Poll() {
    constexpr int64_t PERIOD = 15'000;
    if (HasThread() || (lastPoll && Timing_Time() - *lastPoll <= PERIOD)) return;
    lastPoll = Timing_Time();
    Step();
}

void OggWorker::Report(const std::string& error) {
    constexpr size_t LONGEST_LINE = 255, LONGEST_TEXT = 2047;
    if (error.empty()) return;
    const ScopedLock held(lock);
    errors.append(error, 0, std::min(LONGEST_LINE, LONGEST_TEXT - errors.size()));
}

void OggWorker::PrintErrors() {
    ScopedLock held(lock);
    const std::string text = std::exchange(errors, "");
    held.Unlock();
    if (!text.empty())
        OutputConsole.Output("ThreadIndex:(%d): %s%s", index, text.c_str(), text.ends_with('\n') ? "" : "\n");
}

void OggWorker::StopAndEmpty(ALname source) {
    alSourceStop(source);
    ALname buffer;
    for (int count = alGetSourcei(source, AL_BUFFERS_PROCESSED); count > 0; --count)
        alSourceUnqueueBuffers(source, 1, &buffer);
}
