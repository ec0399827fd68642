#include "host/os/crashes.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <execinfo.h>
#include <fcntl.h>
#include <link.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <ucontext.h>
#include <unistd.h>

// --- the handler ------------------------------------------------------------------------------------------

namespace {

constexpr int CRASH_SIGNALS[] = {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT};
constexpr size_t HANDLER_STACK_BYTES = 256 * 1024;

std::atomic<HostCrashHandler> crashHandler = nullptr;

const char* CrashName(int signal) {
    switch (signal) {
    case SIGSEGV:
        return "segmentation fault";
    case SIGBUS:
        return "bus error";
    case SIGFPE:
        return "arithmetic error";
    case SIGILL:
        return "illegal instruction";
    default:
        return "aborted";
    }
}

void OnCrash(int signal, siginfo_t* information, void* context) {
    const bool wasSent = information->si_code <= 0;
    // The system's own handling is back in force already, so a fault in here ends the process.
    crashHandler.load()({signal, CrashName(signal), wasSent ? nullptr : information->si_addr, context});
    // A faulty instruction runs again and fails again; a signal that was sent must be sent again.
    if (wasSent) raise(signal);
}

} // namespace

HostCrashStack::HostCrashStack() {
    stack_t stack{};
    const bool hasOne = sigaltstack(nullptr, &stack) == 0 && !(stack.ss_flags & SS_DISABLE);
    if (!crashHandler || hasOne) return;
    memory.reset(new char[HANDLER_STACK_BYTES]);
    stack = {.ss_sp = memory.get(), .ss_flags = 0, .ss_size = HANDLER_STACK_BYTES};
    sigaltstack(&stack, nullptr);
}

HostCrashStack::~HostCrashStack() {
    const stack_t none{.ss_flags = SS_DISABLE};
    if (memory) sigaltstack(&none, nullptr);
}

void Host_InstallCrashHandler(HostCrashHandler handler) {
    crashHandler = handler;
    static const HostCrashStack stack;
    void* caller;
    backtrace(&caller, 1); // its first call loads a library

    struct sigaction action {};
    action.sa_sigaction = OnCrash;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_RESETHAND;
    for (int signal : CRASH_SIGNALS)
        sigaction(signal, &action, nullptr);
}

void Host_ReportAsCrash() {
    if (crashHandler) raise(SIGABRT);
}

void Host_EndIfCrashReportFails(int exitCode) {
    constexpr unsigned PATIENCE_SECONDS = 20;
    static int code;
    code = exitCode;
    struct sigaction action {};
    action.sa_handler = [](int) { _exit(code); };
    action.sa_flags = SA_ONSTACK;
    for (int signal : CRASH_SIGNALS)
        sigaction(signal, &action, nullptr);
    sigaction(SIGALRM, &action, nullptr);
    sigset_t none;
    sigemptyset(&none);
    pthread_sigmask(SIG_SETMASK, &none, nullptr);
    alarm(PATIENCE_SECONDS);
}

// --- writing ----------------------------------------------------------------------------------------------

HostCrashFile::HostCrashFile(const char* path) {
    char folder[PATH_MAX];
    for (const char* end = path; *end && (end = std::strchr(end + 1, '/'));) {
        std::snprintf(folder, sizeof folder, "%.*s", int(end - path), path);
        mkdir(folder, 0777); // if this fails for a reason, so does the file
    }
    handle = open(path, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    if (handle < 0) error = unsigned(errno);
}

HostCrashFile::~HostCrashFile() {
    if (handle > STDERR_FILENO) close(handle);
}

void HostCrashFile::Print(const char* format, ...) {
    char text[PATH_MAX + 128];
    va_list values;
    va_start(values, format);
    std::vsnprintf(text, sizeof text, format, values);
    va_end(values);
    Write(text, std::strlen(text));
}

void HostCrashFile::Write(const char* bytes, size_t count) {
    while (count > 0 && !error) {
        const ssize_t written = write(handle, bytes, count);
        if (written < 0 && errno != EINTR) error = unsigned(errno);
        bytes += std::max<ssize_t>(written, 0);
        count -= std::max<ssize_t>(written, 0);
    }
}

// --- what there is to tell --------------------------------------------------------------------------------

namespace {

// Answers the stack pointer; 0 on a processor whose registers are not known here.
uintptr_t WriteRegisters(const ucontext_t& context, HostCrashFile& out) {
#if defined(__x86_64__)
    constexpr const char* NAMES[] = {"r8",  "r9",  "r10", "r11", "r12", "r13", "r14", "r15", "rdi",
                                     "rsi", "rbp", "rbx", "rdx", "rax", "rcx", "rsp", "rip", "flags"};
    for (size_t i = 0; i < std::size(NAMES); ++i)
        out.Print("%-5s %016llx\n", NAMES[i], context.uc_mcontext.gregs[i]);
    return uintptr_t(context.uc_mcontext.gregs[REG_RSP]);
#elif defined(__aarch64__)
    for (size_t i = 0; i < std::size(context.uc_mcontext.regs); ++i)
        out.Print("x%-4zu %016llx\n", i, context.uc_mcontext.regs[i]);
    out.Print("sp    %016llx\npc    %016llx\n", context.uc_mcontext.sp, context.uc_mcontext.pc);
    return context.uc_mcontext.sp;
#else
    return 0;
#endif
}

// As "module(+offset)", which addr2line turns into names.
void WriteCallStack(HostCrashFile& out) {
    void* callers[256];
    backtrace_symbols_fd(callers, backtrace(callers, std::size(callers)), out.Handle());
}

int WriteModule(dl_phdr_info* module, size_t, void* out) {
    static_cast<HostCrashFile*>(out)->Print("%016zx %s\n", size_t(module->dlpi_addr),
                                            *module->dlpi_name ? module->dlpi_name : program_invocation_name);
    return 0;
}

void WriteMemoryMap(HostCrashFile& out) {
    const int map = open("/proc/self/maps", O_RDONLY | O_CLOEXEC);
    char block[4096];
    for (ssize_t count; (count = read(map, block, sizeof block)) > 0;)
        out.Write(block, size_t(count));
    close(map);
}

// Read through the system, which answers an error where there is no memory.
void WriteStackBytes(uintptr_t top, HostCrashFile& out) {
    constexpr size_t MOST_BYTES = 64 * 1024;
    const int memory = open("/proc/self/mem", O_RDONLY | O_CLOEXEC);
    size_t words[4];
    for (uintptr_t address = top; address < top + MOST_BYTES; address += sizeof words)
        if (pread(memory, words, sizeof words, off_t(address)) == sizeof words)
            out.Print("%016zx: %016zx %016zx %016zx %016zx\n", address, words[0], words[1], words[2],
                      words[3]);
    close(memory);
}

} // namespace

void Host_DescribeCrash(const HostCrash& crash, bool full, HostCrashFile& out) {
    char thread[17] = "";
    prctl(PR_GET_NAME, thread);
    out.Print("Signal %d (%s) at %p in thread %d (%s)\n", crash.signal, crash.name, crash.address, gettid(),
              thread);
    out.Print("\nRegisters:\n");
    const uintptr_t stackPointer = WriteRegisters(*static_cast<const ucontext_t*>(crash.context), out);
    out.Print("\nModules:\n");
    dl_iterate_phdr(WriteModule, &out);
    if (full) {
        out.Print("\nMemory map:\n");
        WriteMemoryMap(out);
        out.Print("\nStack memory:\n");
        WriteStackBytes(stackPointer, out);
    }
    out.Print("\nNative stack:\n"); // last: walking a stack that was overwritten can crash again
    WriteCallStack(out);
}
