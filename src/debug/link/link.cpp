// The life of the link: listening, calling for a debugger, serving it, and standing still for it.
#include "debug/link/link.h"

#include <cstdarg>
#include <cstdio>
#include <memory>
#include <utility>

#include "collision/bounding_boxes.h"
#include "core/check.h"
#include "core/consoles.h"
#include "core/game_format.h"
#include "core/time/timing.h"
#include "debug/debugger.h"
#include "debug/link/breakpoints.h"
#include "debug/link/evaluation.h"
#include "debug/overlay.h"
#include "debug/profiler.h"
#include "debug/upcalls.h"
#include "graphics/window/window_services.h"
#include "host/desktop/events.h"
#include "host/os/process.h"
#include "input/input_state.h"
#include "network/sockets/socket_table.h"
#include "network/upcalls.h"
#include "room/live_room.h"
#include "script/upcalls.h"
#include "vm/debugging/debugging.h"
#include "vm/upcalls.h"

DebugLinkState DebugLink;
bool DebuggerPause = false;

namespace {

constexpr int IDLE_MILLISECONDS = 2; // between two looks at the link, while the game stands

wzServer* Server = nullptr; // owned; not destroyed with the process, which may end in the middle of a command
bool Awaited = false;
int64_t LastTick = 0;

// The commands work on the game's own instructions.
void Serve() {
    Breakpoints_Unpatch();
    Server->Process();
    Breakpoints_Apply();
}

void CloseServer() {
    delete std::exchange(Server, nullptr);
    Debug_SetConsoleForwarding(false);
    Debug_TakeConsoleText();
    Awaited = false;
}

} // namespace

// --- calling for a debugger --------------------------------------------------------------------------------

namespace {

constexpr char PING_ADDRESS[] = "127.0.0.1";
constexpr int64_t PING_INTERVAL = 500'000;

int PingSocket = -1; // in the socket table, for as long as there are pings
int64_t LastPing = 0;

// Game code can destroy every socket of the table, and get its number for one of its own.
wzSocket* FindPingSocket() {
    wzSocket* socket = Socket_Get(PingSocket);
    return socket && socket->debugConnection ? socket : nullptr;
}

void StartPings() {
    auto socket = std::make_unique<wzSocket>(SOCKET_UDP);
    socket->debugConnection = true;
    socket->CreateHandle();
    ScopedLock lock(SocketMutex);
    PingSocket = Socket_Add(std::move(socket));
    LastPing = Timing_Time() - PING_INTERVAL - 1;
}

void PingIfDue() {
    if (PingSocket < 0 || Timing_Time() - LastPing <= PING_INTERVAL) return;
    ScopedLock lock(SocketMutex);
    LastPing = Timing_Time();
    OutputConsole.Output("PingIP %s Port:%d\n", PING_ADDRESS, Debug_GetPort());
    if (wzSocket* socket = FindPingSocket())
        DebugConsole.Output("---sent= %d\n",
                            socket->SendTo(PING_ADDRESS, Debug_GetPort(), BytesOfText("ZVS:Ping"), true));
}

void DebuggerDestroyIPSocket() {
    if (PingSocket < 0) return;
    OutputConsole.Output("DebuggerDestroyIPSocket %d\n", PingSocket);
    ScopedLock lock(SocketMutex);
    if (FindPingSocket()) FreeSocket(PingSocket);
    PingSocket = -1;
}

} // namespace

// --- start and end -----------------------------------------------------------------------------------------

void Debug_InitRemoteInterface(int port, bool wait) {
    auto server = std::make_unique<wzServer>(false);
    if (port < 0 || port > UINT16_MAX || server->Start(SOCKET_TCP, port, 1, true, HostAddress::LOOPBACK) < 0)
        return OutputConsole.Output("The debug server cannot listen on port %d\n", port);
    Server = server.release();
    Awaited = wait;
    Debug_SetConsoleForwarding(true);
    OutputConsole.Output("Debug server listening on %s:%d\n", PING_ADDRESS, Debug_GetPort());
    StartPings();
}

void Debug_Shutdown() {
    Breakpoints_Unpatch();
    Breakpoints_Clear();
    Debug_EndEvaluationInstance();
    DebuggerDestroyIPSocket();
    CloseServer();
    if (DebugLink.connected) FrameLimiting = true;
    DebugLink = {};
    DebuggerPause = VM_PauseRequested = false;
    VM_Step = {};
}

int Debug_GetPort() { return Server ? Server->Listener()->port : -1; }
bool Debug_IsConnected() { return DebugLink.connected; }

namespace {

void Debug_SetConnected(bool connected) {
    DebugLink.connected = connected;
    OutputConsole.Output(connected ? "Debugger connected\n" : "Debugger disconnected\n");
    if (connected) return;
    DebugLink.sentReferences.clear();
    FrameLimiting = true;
    Profiler::SetEnabled(false);
}

} // namespace

void Debug_OnConnected() {
    DebuggerDestroyIPSocket();
    Debug_SetConnected(true);
}

void Debug_OnDisconnected() {
    Breakpoints_Clear();
    Debug_SetPaused(false);
    Debug_SetConnected(false);
}

void Debug_WaitForConnection() {
    if (!Awaited) return;
    OutputConsole.Output("Waiting for debugger to connect...\n");
    while (Server && (Awaited || !DebugLink.breakpointsReceived) && !Runner_HasQuit()) {
        Thread_Sleep(IDLE_MILLISECONDS);
        Runner_ProcessMessages();
        Debug_Tick();
    }
}

void Debug_EnterMainLoop() {
    DebuggerPause = Awaited;
    if (Awaited) OutputConsole.Output("...Waiting for debugger to connect...\n");
}

// --- every frame -------------------------------------------------------------------------------------------

namespace {

void Debug_PickInstanceUnderMouse() {
    static bool wasDown = false;
    int windowX, windowY;
    const bool down = IO_FollowLeftButton(windowX, windowY);
    if (std::exchange(wasDown, down) || !down) return;
    DebugLink.pickedInstance = -1;
    if (!Room_Current()) return;
    int x = windowX, y = windowY;
    Window_ToRoomViaViews(windowX, windowY, x, y);
    for (CInstance* instance : Room_Current()->active) {
        if (!instance->IsAlive() || !Instance_CollidePoint(*instance, float(x), float(y), true)) continue;
        DebugLink.pickedInstance = instance->id;
        return;
    }
}

void NoteFrameRate() {
    constexpr size_t MOST_RATES = 128;
    const float rate = DebugOverlay_FramesPerSecond();
    if (!LayersEnabled) {
        DebugLink.frameRateSum += rate;
        ++DebugLink.frameRateCount;
    } else if (DebugLink.frameRates.size() < MOST_RATES) {
        DebugLink.frameRates.push_back(rate);
    }
}

} // namespace

int64_t Debug_LastTick() { return LastTick; }

void Debug_Tick() {
    if (!Server) return;
    LastTick = Timing_Time();
    Serve();
    if (DebugLink.connected && !DebuggerPause) Awaited = false;
    PingIfDue();
    if (DebuggerPause)
        Debug_PickInstanceUnderMouse();
    else
        NoteFrameRate();
    if (DebugLink.connected || !std::exchange(DebugLink.quit, false)) return;
    OutputConsole.Output("Killing debug server\n");
    CloseServer();
}

void Debug_PostEvent(DebugEventKind kind, const char* format, ...) {
    constexpr size_t MOST_EVENTS = 4096;
    if (!Server || !LayersEnabled || GameHeader_DebuggerDisabled) return;
    if (DebugLink.events.size() >= MOST_EVENTS) return;
    char text[512];
    va_list values;
    va_start(values, format);
    std::vsnprintf(text, sizeof text, format, values);
    va_end(values);
    DebugLink.events.push_back({kind, text});
}

// --- standing still ----------------------------------------------------------------------------------------

void Debug_SetPaused(bool paused) {
    Profiler::SetPaused(paused);
    DebuggerPause = VM_PauseRequested = paused;
    VM_Step = {};
    if (!paused && Host_IsMainThread() && !Window_GetFullscreen()) Runner_BringToFront();
}

void Debug_StartStep(int kind) {
    DebuggerPause = VM_PauseRequested = false;
    VM_BeginStep(kind);
}

void Debug_PausedLoop() {
    if (!DebugLink.connected) return; // it has gone, and code that began before is still traced
    Profiler::SetPaused(true);
    DebuggerPause = true;
    VM_PauseRequested = false;
    VM_Step = {};
    for (;;) {
        Debug_PickInstanceUnderMouse();
        LastTick = Timing_Time();
        Runner_ProcessMessages();
        Serve();
        if (!DebuggerPause || Runner_HasQuit()) return;
        Thread_Sleep(IDLE_MILLISECONDS);
    }
}

void Debug_ShowError(const std::string& text) {
    DebugLink.errorText = text;
    Debug_PausedLoop();
    DebugLink.errorText.clear();
}

bool Debug_IsRestartPending() { return DebugLink.restartPending; }

void Debug_RestoreBreakpointsIfPending() {
    if (std::exchange(DebugLink.restartPending, false)) Breakpoints_Apply();
}

// --- beside a dialog ---------------------------------------------------------------------------------------

namespace {

ThreadRecord* Thread = nullptr; // owned

int64_t ServeBesideDialog(ThreadRecord* record) {
    constexpr int PAUSE_MILLISECONDS = 16;
    StandsInForMainThread = true;
    for (Serve(); !record->stopRequested; Serve())
        Thread_Sleep(PAUSE_MILLISECONDS);
    return 0;
}

} // namespace

void Debug_StartThread() {
    // A watch that opens a dialog is in the middle of a command, and the thread would wait for its end.
    if (!DebugLink.connected || Thread || Debug_IsEvaluating()) return;
    Profiler::SetPaused(true);
    Thread = new ThreadRecord;
    if (!Thread_Start(*Thread, ServeBesideDialog, nullptr, "Debugger Thread", THREAD_NORMAL))
        DebugConsole.Output("The debugger must wait for the dialog: its thread cannot start\n");
}

void Debug_StopThread() {
    if (!Thread) return;
    Thread_RequestStop(*Thread);
    Thread_Wait(*Thread);
    delete std::exchange(Thread, nullptr);
    Profiler::SetPaused(DebuggerPause);
}
