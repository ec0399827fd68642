#include "runner/command_line.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>

#include "core/consoles.h"
#include "core/time/timing.h"
#include "debug/overlay.h"
#include "host/os/process.h"
#include "input/gamepads/gamepad_slots.h"
#include "input/input_events.h"
#include "input/recording/input_file.h"
#include "network/sockets/socket.h"
#include "physics/checked_values.h"
#include "rollback/upcalls.h"
#include "runner/loading/game_header.h"
#include "script/code.h"
#include "script/reports/error_report.h"
#include "system/extensions/library_calls.h"
#include "value/collector/collector.h"
#include "vm/interpreter.h"

CommandLineOptions CommandLine;

namespace {

std::vector<std::string> Words;

// The option itself, then a word that belongs to it.
using OptionEffect = void (*)(const std::string& option, const std::string& value);

void Nothing(const std::string&, const std::string&) {}

void WantCrashDumps(bool full) {
    CommandLine.crashDumps = true;
    CommandLine.fullCrashDumps = full;
}

void RunHeadless() {
    WantCrashDumps(false);
    CommandLine.headless = true;
    GC_On = false;
    Host_AllowDialogs(false);
}

// -1, on which nobody can listen, for what is no number.
int ReadPort(const std::string& word) {
    int port = -1;
    const char* end = word.data() + word.size();
    return std::from_chars(word.data(), end, port).ptr == end ? port : -1;
}

struct Option {
    const char* word;
    int values;
    OptionEffect effect;
    OptionEffect secondEffect = Nothing; // of the second word
};

constexpr Option OPTIONS[] = {
    {"-game", 1, [](auto&, auto& file) { CommandLine.gameFile = file; }},
    {"-exit", 1, [](auto&, auto& file) { CommandLine.nextGame = file; }},
    {"-headless", 0, [](auto&, auto&) { RunHeadless(); }},
    {"-inawindow", 0, [](auto&, auto&) { Runner_InAWindow = true; }},
    {"-noaudio", 0, [](auto&, auto&) { CommandLine.audioOff = true; }},
    {"-audiodebug", 0, [](auto&, auto&) { DebugOverlayFlags |= OVERLAY_AUDIO; }},
    {"-nodirectinput", 0, [](auto&, auto&) { JoystickEventsOff = RawGamepadsOff = true; }},
    {"-record", 1, [](auto&, auto& file) { InputFiles.record = file; }},
    {"-playback", 1, [](auto&, auto& file) { InputFiles.playback = file; }},
    {"-ext", 0, [](auto&, auto&) { LibraryCallsSkipped = true; }},
    {"-noerrors", 0, [](auto&, auto&) { CommandLine.errorsHidden = true; }},
    {"-steam", 0, [](auto&, auto&) { CommandLine.store = true; }},
    {"-output", 1, [](auto&, auto& file) { Console_SetOutputFile(file); }},
    {"-debugoutput", 1, [](auto&, auto& file) { Console_SetDebugOutputFile(file); }},
    {"-outputdebugstring", 0, [](auto&, auto&) { Console_SetDebuggerOutput(true); }},
    {"-trace", 0, [](auto&, auto&) { CommandLine.trace = true; }},
    {"-networkdebug", 0, [](auto&, auto&) { NetworkDebug = true; }},
    {"-oldexec", 0, [](auto&, auto&) { Code_ExecutionOff = true; }},
    {"-sleepmargin", 1,
     [](auto&, auto& number) { CommandLine.sleepMargin = std::max(std::atoi(number.c_str()), 0); }},

    {"-debug", 0,
     [](auto&, auto&) {
         if (!CommandLine.gameFile.empty()) return;
         PhysicsAssert_Install();
         DebugOverlayFlags = OVERLAY_BARS;
     }},
    {"-debugserver", 1, [](auto&, auto& port) { CommandLine.debugPort = ReadPort(port); }},
    {"-debugwait", 0, [](auto&, auto&) { CommandLine.debugWait = true; }},
    {"-profiledump", 2, [](auto&, auto& file) { CommandLine.profileFile = file; },
     [](auto&, auto& seconds) { CommandLine.profileSeconds = std::atoi(seconds.c_str()); }},
    {"-minidump", 0, [](auto&, auto&) { WantCrashDumps(false); }},
    {"-fullminidump", 0, [](auto&, auto&) { WantCrashDumps(true); }},
    {"-minidumpdir", 1, [](auto&, auto& folder) { CommandLine.crashDumpFolder = folder; }},

    // Old tools give these; they mean nothing any more.
    {"-dir", 1, Nothing},
    {"-wzdebugpath", 1, Nothing},
    {"-vmtrace", 0, Nothing},
    {"-software", 0, Nothing},
    {"-intel", 0, Nothing},
    {"-vanillaGFX", 0, Nothing},
    {"-multivb", 0, Nothing},
    {"-novb", 0, Nothing},
    {"-manualvsync", 0, Nothing},
    {"-compresstextures", 0, Nothing},
    {"-runTest", 0, Nothing},
};

} // namespace

void Runner_ParseCommandLine(const std::vector<std::string>& words) {
    Words = words;
    // What only the words of this game decide. Everything else stays as an earlier game had it.
    Code_ExecutionOff = false;
    DebugOverlayFlags = 0;
    CommandLine.audioOff = false;
    LibraryCallsSkipped = false;
    Runner_InAWindow = false;
    InputFiles = {}; // the next game would write over the recording

    for (size_t at = 1; at < words.size(); ++at) {
        const std::string& word = words[at];
        const auto option =
            std::ranges::find_if(OPTIONS, [&](const Option& option) { return word == option.word; });
        if (option == std::end(OPTIONS)) continue;
        const auto value = [&](int number) {
            return number <= option->values && at + number < words.size() ? words[at + number] : "";
        };
        option->effect(word, value(1));
        option->secondEffect(word, value(2));
        at += option->values;
    }
    // These stay from game to game, but a game's own files may change them.
    ErrorDialogsEnabled = !CommandLine.errorsHidden;
    VM_TraceCalls = CommandLine.trace;
    if (CommandLine.sleepMargin) SleepMargin = *CommandLine.sleepMargin;
}

int Parameter_Count() {
    constexpr size_t MAX_PARAMETERS = 100;
    return static_cast<int>(std::min(Words.size(), MAX_PARAMETERS));
}

const char* Parameter_String(int index) {
    return index >= 0 && index < Parameter_Count() ? Words[index].c_str() : nullptr;
}
