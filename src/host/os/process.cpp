#include "host/os/process.h"

#include <SDL.h>
#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cmath>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <malloc.h>
#include <memory>
#include <pthread.h>
#include <sched.h>
#include <sys/mman.h>
#include <sys/random.h>
#include <sys/resource.h>
#include <sys/sysinfo.h>
#include <sys/utsname.h>
#include <unistd.h>

#include "host/desktop/events.h"
#include "host/desktop/window_native.h"
#include "host/media/sound_devices.h"
#include "host/os/exit_guard.h"
#include "host/upcalls.h"

namespace {

std::vector<std::string> commandLine;
bool dialogsAllowed = true;
std::atomic<void (*)()> workBeforeExit = nullptr; // of the guard, if there is one

// Unless whoever started the program has seen to it.
void ChangeUsual(int signal, void (*handler)(int), int flags) {
    struct sigaction action {
    }, before{};
    action.sa_handler = handler;
    action.sa_flags = flags;
    if (sigaction(signal, nullptr, &before) == 0 && before.sa_handler == SIG_DFL)
        sigaction(signal, &action, nullptr);
}

// Nobody has to read the log. A reader that goes away would end the program. And where there is none from the
// start, the next files to be opened would take the places of the closed streams, and receive the log.
void SecureStreams() {
    for (int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        if (fcntl(stream, F_GETFD) < 0) open("/dev/null", O_RDWR); // in the first free place: this one
    ChangeUsual(SIGPIPE, SIG_IGN, 0);
}

// Without a display, newer libraries draw unseen pictures only when they are asked to.
bool StartVideo() {
    WindowLibrary_PreferX11();
    if (SDL_InitSubSystem(SDL_INIT_VIDEO) == 0) return true;
    SDL_SetHint(SDL_HINT_VIDEODRIVER, "offscreen");
    return SDL_InitSubSystem(SDL_INIT_VIDEO) == 0;
}

} // namespace

// --- start and end ----------------------------------------------------------------------------------------

void Host_Start(int argumentCount, char** arguments, const char* windowClass) {
    SecureStreams();
    commandLine.assign(arguments + (argumentCount > 0), arguments + argumentCount);

    // The window library takes the class from its environment, once, when it opens the display.
    setenv("SDL_VIDEO_X11_WMCLASS", windowClass, 1);
    setenv("SDL_VIDEO_WAYLAND_WMCLASS", windowClass, 1);
    SDL_SetHint(SDL_HINT_APP_NAME, windowClass);
    // What follows from closing a window or losing the focus is the engine's to decide.
    SDL_SetHint(SDL_HINT_QUIT_ON_LAST_WINDOW_CLOSE, "0");
    SDL_SetHint(SDL_HINT_VIDEO_MINIMIZE_ON_FOCUS_LOSS, "0");
    SDL_SetHint(SDL_HINT_NO_SIGNAL_HANDLERS, "1");
    // The click that brings the window to the front is meant for what it hits there.
    SDL_SetHint(SDL_HINT_MOUSE_FOCUS_CLICKTHROUGH, "1");
    // Games name the buttons of a gamepad by their place, whatever is printed on them.
    SDL_SetHint(SDL_HINT_GAMECONTROLLER_USE_BUTTON_LABELS, "0");

    if (SDL_Init(SDL_INIT_EVENTS) != 0 || !StartVideo())
        Host_Log((std::string("There can be no windows: ") + SDL_GetError() + "\n").c_str());
    else if (!Host_HasDisplay())
        Host_Log("No display: windows stay invisible\n");
}

// The library would wait for a device that it is still closing.
void Host_Stop() {
    if (!Host_IsClosingSound()) SDL_Quit();
}

// One that no longer answers ends at the second time. A terminal that is closed tells so more than once by
// itself.
void Host_EndOnSignals() {
    const auto quit = [](int) { Host_PostQuit(); };
    ChangeUsual(SIGINT, quit, SA_RESETHAND | SA_RESTART);
    ChangeUsual(SIGTERM, quit, SA_RESETHAND | SA_RESTART);
    ChangeUsual(SIGHUP, quit, SA_RESTART);
}

void Host_Exit(int code) {
    std::fflush(nullptr);
    _exit(code);
}

// What was registered last runs first, so this comes before the destructors. It cannot be taken back.
HostExitGuard::HostExitGuard(void (*lastWork)()) {
    workBeforeExit = lastWork;
    const auto endAtOnce = [](int code, void*) {
        const auto work = workBeforeExit.load();
        if (!work) return;
        if (Host_IsMainThread()) work();
        Host_Exit(code);
    };
    on_exit(endAtOnce, nullptr);
}

HostExitGuard::~HostExitGuard() { workBeforeExit = nullptr; }

// --- the program and its surroundings ---------------------------------------------------------------------

const std::vector<std::string>& Host_CommandLine() { return commandLine; }

std::string Host_ProgramPath() {
    std::error_code problem;
    return std::filesystem::read_symlink("/proc/self/exe", problem).string();
}

std::optional<std::string> Host_GetEnvironment(const char* name) {
    const char* value = std::getenv(name);
    return value ? std::optional<std::string>(value) : std::nullopt;
}

bool Host_IsMainThread() {
    thread_local const bool isMain = gettid() == getpid();
    return isMain;
}

bool Host_HasDisplay() {
    const char* driver = SDL_GetCurrentVideoDriver();
    return driver && std::strcmp(driver, "offscreen") != 0 && std::strcmp(driver, "dummy") != 0;
}

void Host_AllowDialogs(bool allowed) { dialogsAllowed = allowed; }
bool Host_DialogsAllowed() { return dialogsAllowed; }

namespace {

// Containers limit the time rather than the processors.
int ProcessorsInShareOfTime() {
    double quota = 0, period = 0;
    if (!(std::ifstream("/sys/fs/cgroup/cpu.max") >> quota >> period)) { // which may say "max"
        std::ifstream("/sys/fs/cgroup/cpu/cpu.cfs_quota_us") >> quota;
        std::ifstream("/sys/fs/cgroup/cpu/cpu.cfs_period_us") >> period;
    }
    return quota > 0 && period > 0 ? static_cast<int>(std::ceil(quota / period)) : INT_MAX;
}

} // namespace

int Host_ProcessorCount() {
    cpu_set_t usable;
    const int count = sched_getaffinity(0, sizeof usable, &usable) == 0 ? CPU_COUNT(&usable) : get_nprocs();
    return std::min(count, ProcessorsInShareOfTime());
}

int Host_GetOSVersion() {
    utsname system{};
    int major = 0, minor = 0;
    if (uname(&system) != 0 || std::sscanf(system.release, "%d.%d", &major, &minor) != 2) return -1;
    return major * 65536 + minor;
}

int Host_ProcessId() { return getpid(); }

std::string Host_NewUuid() {
    unsigned char bytes[16];
    while (getrandom(bytes, sizeof bytes, 0) != sizeof bytes) { // may be interrupted by a signal
    }
    bytes[6] = (bytes[6] & 0x0F) | 0x40; // version 4: random
    bytes[8] = (bytes[8] & 0x3F) | 0x80;
    std::string text;
    for (int i = 0; i < 16; ++i) {
        char digits[4];
        std::snprintf(digits, sizeof digits, "%02x", bytes[i]);
        text += i == 4 || i == 6 || i == 8 || i == 10 ? "-" : "";
        text += digits;
    }
    return text;
}

std::string Host_GetMachineId() {
    for (const char* place : {"/etc/machine-id", "/var/lib/dbus/machine-id"}) {
        std::string id;
        // Prepared disk images hold another word there until their first start.
        if (std::ifstream(place) >> id && id.size() == 32) return id;
    }
    return "NOT SUPPORTED";
}

// --- memory -----------------------------------------------------------------------------------------------

size_t Host_StackBytesLeft() {
    thread_local const char* const lowest = [] {
        pthread_attr_t attributes;
        void* address = nullptr;
        size_t size = 0;
        if (pthread_getattr_np(pthread_self(), &attributes) == 0) {
            pthread_attr_getstack(&attributes, &address, &size);
            pthread_attr_destroy(&attributes);
        }
        return static_cast<const char*>(address);
    }();
    return size_t(static_cast<const char*>(__builtin_frame_address(0)) - lowest);
}

// The C library would hand the top of the heap back to the system whenever it is free, and get it again
// cleared: several times in a frame, as the graphics driver takes and frees its lists of commands. Both
// limits are set, since it stops adapting them once it is told one. Whatever is linked with the engine begins
// so.
const bool heapIsKept = [] {
    constexpr int MEGABYTE = 1 << 20;
    return mallopt(M_TRIM_THRESHOLD, 64 * MEGABYTE) != 0 && mallopt(M_MMAP_THRESHOLD, 32 * MEGABYTE) != 0;
}();

// What games take while they start comes in pages of 2 MB where the system has them. Getting it in thousands
// of small ones can take a third of the time until the first frame.
const bool heapBeginsInLargePages = [] {
    constexpr int START = 60 << 20, USUAL_ROOM = 128 << 10;
    char* const before = static_cast<char*>(sbrk(0));
    mallopt(M_TOP_PAD, START);
    void* const growth = std::malloc(1 << 20);
    mallopt(M_TOP_PAD, USUAL_ROOM);
    const ptrdiff_t grown = static_cast<char*>(sbrk(0)) - before;
    const bool inHeap = malloc_usable_size(growth) > 0 && grown > 0; // a sanitizer has its own
    std::free(growth);
    return inHeap && madvise(before, size_t(grown), MADV_HUGEPAGE) == 0;
}();

size_t Host_HeapBytesInUse() {
    const struct mallinfo2 heap = mallinfo2();
    return heap.uordblks + heap.hblkhd;
}

void* Host_ReserveMemory(size_t size) {
    void* memory =
        mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    return memory != MAP_FAILED ? memory : nullptr;
}

void* Host_ReserveDenseMemory(size_t size) {
    constexpr size_t LARGE_PAGE = 2 << 20;
    size_t room = size + LARGE_PAGE;
    void* memory = Host_ReserveMemory(room);
    if (!memory || !std::align(LARGE_PAGE, size, memory, room)) return nullptr;
    madvise(memory, size, MADV_HUGEPAGE); // small pages do as well
    return memory;
}

bool Host_AddressesAreLimited() {
    rlimit limit;
    return getrlimit(RLIMIT_AS, &limit) == 0 && limit.rlim_cur != RLIM_INFINITY;
}

// --- debuggers --------------------------------------------------------------------------------------------

bool Host_DebuggerAttached() {
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.rfind("TracerPid:", 0) == 0) return std::atoi(line.c_str() + 10) != 0;
    return false;
}

void Host_BreakIntoDebugger() {
    if (Host_DebuggerAttached()) raise(SIGTRAP);
}

void Host_WriteToDebugger(const char* text) { std::fputs(text, stderr); }
