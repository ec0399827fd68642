#include "runner/program.h"

#include <new>
#include <utility>

#include "core/time/timing.h"
#include "debug/crash_dumps.h"
#include "debug/profiler.h"
#include "files/disk_paths.h"
#include "host/desktop/events.h"
#include "host/os/exit_guard.h"
#include "host/os/files.h"
#include "host/os/process.h"
#include "network/sockets/socket.h"
#include "runner/command_line.h"
#include "runner/frame/frame_loop.h"
#include "runner/loading/packed_names.h"
#include "runner/start_up.h"
#include "runner/window/main_window.h"
#include "script/reports/error_report.h"
#include "script/reports/out_of_memory.h"

int ExitCode = 0;

namespace {

using Words = std::vector<std::string>;

std::string FindDefaultGame() {
    const std::string file = Path_GetDirectory(Host_ProgramPath(), true) + "data.win";
    return HostFile().Open(file, "rb") ? file : "";
}

void PlayFrames() {
    Runner_BringToFront();
    while (GameRunning) {
        Run_Frame();
        Runner_ProcessMessages();
    }
    Runner_BeginLastEvents();
    Run_EndGame();
}

// Answers the command line of the game that comes after this one; empty when none does.
Words PlayGame(const Words& words) {
    Host_EndOnSignals(); // before there is a game, nothing has to end in good order
    CommandLine.gameFile = FindDefaultGame();
    Runner_ParseCommandLine(words);
    if (CommandLine.crashDumps) CrashDump_Install(CommandLine.fullCrashDumps, CommandLine.crashDumpFolder);
    Runner_EarlyInit();
    Timing_SetSchedulerResolution(FINEST_SCHEDULER_RESOLUTION);
    if (!Runner_Init())
        ExitCode = 1;
    else if (!CommandLine.headless)
        PlayFrames();
    Profiler::DumpIfRequested();
    Runner_Shutdown();
    Runner_ResetGlobals();
    const std::string next = std::exchange(CommandLine.nextGame, "");
    return next.empty() ? Words() : Words{words[0], "-game", next};
}

} // namespace

int Runner_Main() {
    const HostExitGuard guard(Error_SaveFiles);
    ExitCode = 0;
    // Only where a game lies: the current folder may be the player's own, with files that are none of ours.
    if (const std::string game = FindDefaultGame(); !game.empty())
        UnpackFileNames(game.substr(0, game.rfind('/')));
    Words words = Host_CommandLine();
    words.insert(words.begin(), Host_ProgramPath());
    try {
        while (!words.empty())
            words = PlayGame(words);
        Socket_AwaitLeaving(); // the window is gone, but not yet all that the game has sent
    } catch (const std::bad_alloc&) {
        Error_EndOutOfMemory();
    }
    Timing_SetSchedulerResolution(0);
    return ExitCode;
}
