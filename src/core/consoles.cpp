#include "core/consoles.h"

#include <algorithm>
#include <cstdio>
#include <string_view>
#include <utility>

#include "core/game_format.h"
#include "core/kept_lines.h"
#include "core/threads.h"
#include "host/os/files.h"
#include "host/os/process.h"
#include "host/upcalls.h"

constinit TConsole OutputConsole(false);
constinit TConsole DebugConsole(true);
constinit DummyConsole StartupConsole;

namespace {

constexpr size_t FORWARDED_BYTES = 32766;

// Opened by the first line, then kept open.
struct LogFile {
    std::string path;
    FILE* stream = nullptr;

    void SetPath(const std::string& newPath) {
        if (stream) std::fclose(stream);
        stream = nullptr;
        path = newPath;
    }
    void Write(const char* text) {
        if (!stream && !path.empty()) stream = Host_OpenStream(path, "a+");
        if (!stream) return;
        std::fputs(text, stream);
        std::fflush(stream);
    }
};

struct ConsoleState {
    Mutex lock{"ConsoleMutex"};
    LogFile outputFile;
    LogFile debugFile;
    bool toDebugger = false;
    bool forwarding = false;
    std::string forwarded;
};

// Never destroyed, since static objects may log while they are.
ConsoleState& State() {
    static ConsoleState& state = *new ConsoleState;
    return state;
}

constinit thread_local KeptLines* Kept = nullptr;

std::string FormatWhole(const char* format, va_list arguments) {
    va_list copy;
    va_copy(copy, arguments);
    const int length = std::vsnprintf(nullptr, 0, format, copy);
    va_end(copy);
    std::string text(std::max(length, 0), '\0');
    std::vsnprintf(text.data(), text.size() + 1, format, arguments);
    return text;
}

// Texts of game files bring the line ends of other systems.
void PrintWithPlainLineEnds(const char* text) {
    for (; *text; ++text) {
        const bool pair = (text[0] == '\r' && text[1] == '\n') || (text[0] == '\n' && text[1] == '\r');
        std::putchar(pair ? '\n' : *text);
        if (pair) ++text;
    }
}

} // namespace

void tagIConsole::Output(const char* format, ...) {
    if (!format) return;
    va_list arguments;
    va_start(arguments, format);
    OutputArguments(format, arguments);
    va_end(arguments);
}

void TConsole::OutputArguments(const char* format, va_list arguments) {
    if (Kept) {
        Kept->push_back({this, FormatWhole(format, arguments)});
        return;
    }
    ConsoleState& state = State();
    ScopedLock lock(state.lock);
    if (!LayersEnabled) {
        va_list copy;
        va_copy(copy, arguments);
        std::vprintf(format, copy);
        va_end(copy);
    }
    char text[4096];
    std::vsnprintf(text, sizeof text, format, arguments);
    if (state.forwarding) Debug_ForwardConsoleText(text);
    if (state.toDebugger) Host_WriteToDebugger(text);
    (debugFile ? state.debugFile : state.outputFile).Write(text);
    if (LayersEnabled) PrintWithPlainLineEnds(text);
    std::fflush(stdout);
}

void DummyConsole::OutputArguments(const char* format, va_list arguments) {
    if (tagIConsole* console = target) console->OutputArguments(format, arguments);
}

void TErrStreamConsole::OutputArguments(const char* format, va_list arguments) {
    char piece[16384];
    std::vsnprintf(piece, sizeof piece, format, arguments);
    text += piece;
}

void Console_Keep(KeptLines* lines) { Kept = lines; }

void Console_Print(const KeptLines& lines) {
    for (const KeptLine& line : lines)
        line.console->Output("%s", line.text.c_str());
}

void Console_DebugPrintf(const char* format, ...) {
    if (!format) return;
    char text[1024];
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);
    DebugConsole.Output("%s", text);
}

void Host_Log(const char* text) { DebugConsole.Output("%s", text); }

// --- settings ---

void Console_SetOutputFile(const std::string& path) {
    ScopedLock lock(State().lock);
    State().outputFile.SetPath(path);
}

void Console_SetDebugOutputFile(const std::string& path) {
    ScopedLock lock(State().lock);
    State().debugFile.SetPath(path);
    StartupConsole.HandTo(path.empty() ? nullptr : &DebugConsole);
}

void Console_SetDebuggerOutput(bool on) {
    ScopedLock lock(State().lock);
    State().toDebugger = on;
}

// --- the remote debugger's copy ---

void Debug_SetConsoleForwarding(bool on) {
    ScopedLock lock(State().lock);
    State().forwarding = on;
}

void Debug_ForwardConsoleText(const char* text) {
    ScopedLock lock(State().lock);
    std::string& forwarded = State().forwarded;
    const std::string_view added = text;
    if (forwarded.size() + added.size() <= FORWARDED_BYTES) forwarded += added;
}

std::string Debug_TakeConsoleText() {
    ScopedLock lock(State().lock);
    return std::exchange(State().forwarded, {});
}
