#include "runner/frame/frame_loop.h"

#include <utility>

#include "audio/audio.h"
#include "audio/voices.h"
#include "collision/collision_tree.h"
#include "core/check.h"
#include "core/consoles.h"
#include "core/profiler_marks.h"
#include "core/scoped_change.h"
#include "core/start_value.h"
#include "core/time/timing.h"
#include "data/buffers/buffer_table.h"
#include "debug/debugger.h"
#include "debug/profiler.h"
#include "graphics/device/device.h"
#include "graphics/device/render_state.h"
#include "graphics/window/window_services.h"
#include "host/desktop/events.h"
#include "host/os/process.h"
#include "input/gamepads/gamepad_slots.h"
#include "input/input_state.h"
#include "input/virtual_keys/virtual_keys.h"
#include "object/room_change_request.h"
#include "object/variables/game_state.h"
#include "rollback/rollback.h"
#include "rollback/upcalls.h"
#include "room/drawing/frame_drawing.h"
#include "room/effects/layer_effects.h"
#include "room/live_room.h"
#include "runner/command_line.h"
#include "runner/frame/frame_timing.h"
#include "runner/frame/room_switching.h"
#include "runner/frame/update_stages.h"
#include "runner/loading/game_header.h"
#include "runner/loading/game_options.h"
#include "runner/program.h"
#include "runner/saves/game_saves.h"
#include "runner/window/main_window.h"
#include "script/errors.h"
#include "system/dialogs/dialogs.h"
#include "system/extensions/extension_packages.h"
#include "system/video/video_player.h"
#include "text/text_drawing.h"
#include "value/arguments.h"
#include "value/collector/collector.h"
#include "vm/frame.h"

bool GameRunning = false;
int64_t Run_StepDelta = 0;
bool Run_IsPaused = false;
const StartValue FramesAtStart(GameRunning, Run_StepDelta, Run_IsPaused);

namespace {

int64_t LastStep = 0;

StepHook Hook = nullptr;

} // namespace

// --- the step ----------------------------------------------------------------------------------------------

namespace {

void BeginStep() {
    const int64_t now = Timing_Time();
    Run_StepDelta = now - LastStep;
    LastStep = now;
    RenderStates.ApplyAll();
}

// Saved games that are to be loaded come in here, before the game looks at anything.
void ApplyQueuedLoad() { GameSave_PerformQueuedLoad(); }

void CheckPause() {
    const bool registered = Window_TakePauseEvent();
    if (registered) DebugConsole.Output("Pause event has been registered for this frame\n");
    if (Run_IsPaused && !registered) DebugConsole.Output("Pause event has been unregistered\n");
    Run_IsPaused = registered;
}

void ReadInput() {
    const OverlaySection section(0xFF00FF00, "IO&Wuzu");
    IO_Update();
    CheckPause();
}

void Collect() {
    const OverlaySection section(0xFFFF0000, "Garbage Collector");
    CHECK_RULE(!VM_CurrentFrame,
               "the collector runs when no game code does: it does not know the value stack");
    GC_CollectGenerations(-1);
}

// A session with other players goes on.
bool IsFrozen() {
    return GameOptions_FreezeWhenInactive && !GameDisplay.focused && Host_HasDisplay() && !Hook;
}

constexpr FrameFunctions FRAME_FUNCTIONS = {Run_Step,  BeginStep,         ApplyQueuedLoad,
                                            ReadInput, Run_Update,        Run_Draw,
                                            Collect,   UpdateActiveLists, Run_HandleRoomChange};

} // namespace

void Run_Step() {
    BeginStep();
    ApplyQueuedLoad();
    ReadInput();
    if (IsFrozen()) return;
    Run_Update();
    Run_Draw();
    Collect();
}

void DoAStep() {
    if (Hook)
        Hook(FRAME_FUNCTIONS);
    else
        Run_Step();
}

void Run_Draw() {
    CRoom* room = Room_Current();
    {
        const OverlaySection section(0xFF00FFFF, "Draw");
        if (room) room->RemoveDeadInstances(false);
        if (DrawEventsEnabled) {
            DrawRoom();
            UpdateActiveLists();
        }
    }
    const OverlaySection section(0xFF008080, "Scroll");
    if (room) room->ScrollBackgrounds();
    Video_Update();
    UpdateActiveLists();
    ++Game.drawCount;
}

// --- the frame ---------------------------------------------------------------------------------------------

namespace {

void ApplyWindowSize() {
    int& countdown = GameDisplay.resetCountdown;
    // The reset empties the picture, and a frozen game draws no other. At 1 no frame would be shown.
    if (countdown > 0 && countdown <= 2 && IsFrozen()) {
        countdown = 2;
    } else if (countdown > 1) {
        Window_ApplyPendingSize();
        --countdown;
    } else if (countdown == 1) {
        GR_CheckDisplayReset();
        countdown = 0;
    }
}

void PlayFrame() {
    ApplyWindowSize();
    DialogAsync_Update();
    Start_Frame();
    Profiler::BeginStep();
    DoAStep();
    Profiler::EndStep();
    VirtualKeys_Draw();
    End_Frame(RoomChangeRequest == ROOM_CHANGE_NONE && DrawEventsEnabled);
    Run_HandleRoomChange();
}

} // namespace

int Run_Frame() {
    constexpr int WITHOUT_A_GAME = 60;
    Arg_ResetStringScratch();
    Profiler::BeginFrame();
    FrameTiming_WaitForFrame();
    if (!GameRunning) {
        Profiler::EndFrame();
        return WITHOUT_A_GAME;
    }
    FrameTiming_CountFrame();
    ScopedLock lock(g_pBufferMutex);
    try {
        Audio_Tick();
        if (!DebuggerPause) PlayFrame();
        Profiler::EndFrame();
        if (GameRunning) Debug_Tick();
    } catch (const WZZVLException& exception) {
        Exception_ReportUncaught(exception.Value());
    }
    return GameRunning ? FrameTiming_WantedRate() : WITHOUT_A_GAME;
}

// --- what the game has asked for ---------------------------------------------------------------------------

bool Run_HandleRoomChange() {
    // The rest of the debugger's frame may have asked for another room.
    if (Debug_IsRestartPending() && !Run_IsEnding()) RoomChangeRequest = ROOM_CHANGE_RESTART;
    switch (RoomChangeRequest) {
    case ROOM_CHANGE_NONE:
        return false;
    case ROOM_CHANGE_END_GAME:
    case ROOM_CHANGE_ABORT:
        GameRunning = false;
        return true;
    case ROOM_CHANGE_RESTART:
        Run_EndGame();
        Debug_RestoreBreakpointsIfPending();
        StartGame();
        Gamepad_RepostConnected();
        return false;
    case ROOM_CHANGE_LOAD_GAME:
        RoomChangeRequest = ROOM_CHANGE_NONE;
        IO_Clear();
        GameSave_LoadFile(nullptr); // the request names no file: game_load queues its own
        return false;
    default:
        SwitchRoom(RoomChangeRequest);
        return false;
    }
}

void Run_Start() {
    if (Runner_HasQuit()) return; // nobody waits for this game any more
    GameRunning = true;
    GC_SetGameRunning(true);
    StartGame();
    Runner_ProcessMessages();
    OutputConsole.Output("**********************************.\n");
    OutputConsole.Output("Entering main loop.\n");
    OutputConsole.Output("**********************************.\n");
    FrameTiming_Start();
    LastStep = Timing_Time();
    if (!GameHeader_DebuggerDisabled)
        Profiler::Init(CommandLine.profileFile, CommandLine.profileSeconds);
    else if (!CommandLine.profileFile.empty())
        DebugConsole.Output("No profile: the game's data file switches debugging off\n");
    Debug_EnterMainLoop();
}

void Run_EndGame() {
    // A game that is over anyway does not keep the next one from starting.
    const ScopedChange scope(UncaughtPassesOn, !GameRunning && !CommandLine.nextGame.empty());
    try {
        EndRoom(true);
        for (size_t index = 0; index < LiveRoomSlots.size(); ++index)
            Room_DeleteLive(static_cast<int32_t>(index));
        LiveRoomSlots.clear();
        FreeCarriedInstances();
        Rollback_Reset();
        VirtualKeys_FreeAll();
        Video_Shutdown();
        if (!Extension_RunFinalisers()) return;
        FX_FreeAll();
        Window_SetCursor(0);
        Audio_StopAll(true);
        Text_ResetState();
        RenderStates.SetDefaults();
        CollisionTree_Reset();
        GC_SetGameRunning(GameRunning); // dispose methods run before a restart, but not after the end
        GC_CollectGenerations(GC_OLDEST_GENERATION);
    } catch (const WZZVLException& exception) {
        if (!UncaughtPassesOn) Exception_ReportUncaught(exception.Value());
        ExitCode = Exception_Report(exception.Value());
    }
}

// --- sessions with other players ---------------------------------------------------------------------------

const FrameFunctions& Run_GetFrameFunctions() { return FRAME_FUNCTIONS; }

const FrameFunctions& Run_SetStepHook(StepHook hook) {
    Hook = hook;
    return FRAME_FUNCTIONS;
}
