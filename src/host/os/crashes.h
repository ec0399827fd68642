// What can still be done when the process has crashed. The handler runs on the crashing thread, on a stack of
// its own, with memory in an unknown state: nothing in here takes any.
#pragma once

#include <cstddef>
#include <memory>

struct HostCrash {
    int signal;
    const char* name;    // "segmentation fault"
    const void* address; // what could not be accessed, or the instruction that failed
    const void* context; // the system's record of the registers
};
// When the handler returns, the process dies as it would have without it.
using HostCrashHandler = void (*)(const HostCrash& crash);
void Host_InstallCrashHandler(HostCrashHandler handler);
// For what ends the process although nothing has faulted: lets the handler report it, if there is one.
void Host_ReportAsCrash();

// For handlers: should this one crash as well, or hang, the process ends with that code.
void Host_EndIfCrashReportFails(int exitCode);

// Text that is written at once.
class HostCrashFile {
  public:
    HostCrashFile() = default;                // standard output
    explicit HostCrashFile(const char* path); // a new file that only its owner can read, and its folders
    ~HostCrashFile();
    HostCrashFile(const HostCrashFile&) = delete;
    HostCrashFile& operator=(const HostCrashFile&) = delete;

    void Print(const char* format, ...) __attribute__((format(printf, 2, 3)));
    void Write(const char* bytes, size_t count);
    unsigned Error() const { return error; } // the system's number of the first failure
    int Handle() const { return handle; }

  private:
    int handle = 1;
    unsigned error = 0;
};

// Signal, registers, call stack and modules; `full` adds the map of the memory and the bytes on the stack.
void Host_DescribeCrash(const HostCrash& crash, bool full, HostCrashFile& out);

// For the life of a thread: the stack of its handler, if there is one, since its own may be what has run out.
class HostCrashStack {
  public:
    HostCrashStack();
    ~HostCrashStack();
    HostCrashStack(const HostCrashStack&) = delete;
    HostCrashStack& operator=(const HostCrashStack&) = delete;

  private:
    std::unique_ptr<char[]> memory;
};
