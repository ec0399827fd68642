// What stream threads and sync groups have in common: a thread that makes a pass every 16 ms, the lock over
// what it shares with the main thread, and errors that wait there for the main thread to print them. The lock
// is always taken before the mixer's, and never held while decoding.
#pragma once

#include <optional>
#include <string>

#include "audio/mixer/al.h"
#include "core/threads.h"

class OggWorker {
  public:
    void Poll(); // in place of the thread, when there is none
    void PrintErrors();

  protected:
    explicit OggWorker(int index) : index(index) {}
    ~OggWorker() = default; // who derives stops the thread first, as it uses their members

    int StartThread(const char* name, int priority); // 0, or the system's error
    bool HasThread() const { return thread.thread.Started(); }
    void StopThread();
    virtual void Step() = 0;
    void Report(const std::string& error); // an empty one is none

    static void StopAndEmpty(WZOpenAL::ALname source);

    Mutex lock{"OggMutex"};
    const int index;

  private:
    static int64_t Run(ThreadRecord* record);

    std::string errors;
    std::optional<int64_t> lastPoll;
    HostSignal wake;
    ThreadRecord thread;
};
