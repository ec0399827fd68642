#include "rollback/rollback.h"

#include <utility>

#include "core/consoles.h"
#include "core/time/timing.h"
#include "object/room_change_request.h"
#include "object/session_frame.h"
#include "rollback/input_records.h"
#include "rollback/state/room_state.h"
#include "rollback/upcalls.h"
#include "room/live_room.h"
#include "script/variables.h"
#include "value/ref_array.h"

RollbackSettings RollbackChoices;
RollbackGame Rollback;

// --- a frame -----------------------------------------------------------------------------------------------

namespace {

// The step that is being taken. The library asks for frames from inside the calls that it makes.
struct RunningStep {
    explicit RunningStep(const FrameFunctions& stages) : stages(stages) { current = this; }
    ~RunningStep() { current = nullptr; }
    RunningStep(const RunningStep&) = delete;
    RunningStep& operator=(const RunningStep&) = delete;

    static inline RunningStep* current = nullptr;
    const FrameFunctions& stages;
    const std::shared_ptr<RollbackSession> session = Rollback.session;
};

// What happens once, however often a frame is played, must not use up the game's chances.
class DrawRandomScope {
  public:
    DrawRandomScope() {
        Random_SaveState(gameRandom);
        Random_RestoreState(Rollback.drawRandom);
    }
    ~DrawRandomScope() {
        Random_SaveState(Rollback.drawRandom);
        Random_RestoreState(gameRandom);
    }
    DrawRandomScope(const DrawRandomScope&) = delete;
    DrawRandomScope& operator=(const DrawRandomScope&) = delete;

  private:
    RandomState gameRandom;
};

// Drawing must leave no trace in the managed instances.
struct DrawingScope {
    DrawingScope() {
        PlayedFrame.isBeingDrawn = true;
        ++VariableWriteGuard;
    }
    ~DrawingScope() {
        --VariableWriteGuard;
        PlayedFrame.isBeingDrawn = false;
    }
    DrawingScope(const DrawingScope&) = delete;
    DrawingScope& operator=(const DrawingScope&) = delete;
};

void Leave() {
    Rollback = {};
    PlayedFrame = {};
    ArrayWriterTakesOver = false;
    Run_SetStepHook(nullptr);
    RollbackInput_Clear();
}

// They were held back in case a frame was taken back. Without a session no frame is counted, so they would
// wait for the end of the room.
void FinishPendingDestroys() {
    PlayedFrame.destroysLater = false;
    if (CRoom* room = Room_Current()) room->RemoveDeadInstances(true);
}

// Between two frames, as these events must not run a second time: they free lists, buffers and surfaces,
// which no frame brings back.
void FinishOldDestroys() {
    CRoom* room = Room_Current();
    if (room && room->DestroyPendingInstances(false)) Rollback_SaveAgain();
}

void Play(const RunningStep& step) {
    step.stages.readInput();
    const RollbackResult submitted =
        RollbackSession_SubmitInput(*step.session, Rollback.localPlayer, RollbackInput_ReadLocal());
    if (Rollback.leaveRequested && RoomChangeRequest != ROOM_CHANGE_NONE) return; // the session ends first
    const bool hasEnded = step.stages.handleRoomChange();
    if (hasEnded || Rollback.session != step.session) return; // a restart has closed it
    if (submitted == RollbackResult::Ok) {
        Rollback_AdvanceFrame();
        FinishOldDestroys();
    }
    const DrawRandomScope chances;
    const DrawingScope drawing;
    step.stages.draw();
}

void TakeStep(const FrameFunctions& stages) {
    const RunningStep step(stages);
    stages.beginStep();
    RollbackSession_Service(*step.session);
    if (Timing_Time() >= Rollback.waitUntil) Play(step);
    stages.collect();
}

void EndSession() {
    DebugConsole.Output("reset_game_state\n");
    // The events that were held back were due before the game started anything, and may leave once more.
    std::function<void()> startNext = std::exchange(Rollback.startNext, nullptr);
    FinishPendingDestroys();
    if (!startNext) startNext = std::move(Rollback.startNext);
    Leave();
    if (startNext) startNext();
}

// A session ends before the room changes, as the next room may begin with one of its own. The game can also
// have left outside a step, while a room began.
void Rollback_Step(const FrameFunctions& stages) {
    if (!Rollback.leaveRequested) TakeStep(stages);
    if (Rollback.leaveRequested) EndSession();
}

} // namespace

void Rollback_AdvanceFrame() {
    const RunningStep* step = RunningStep::current;
    if (!step) return DebugConsole.Output("advance was called with args==NULL, that's no good\n");
    int disconnectFlags = 0;
    if (RollbackSession_ReadInputs(*step->session, RollbackInput_FrameInputs(), disconnectFlags) !=
        RollbackResult::Ok)
        return;
    RollbackInput_ShiftFrames();
    if (PlayedFrame.destroysLater) RollbackState_ForgetHistory();
    step->stages.update();
    ++PlayedFrame.number;
    // A sync test would take back how the game has tidied up for its next session.
    if (Rollback.leaveRequested && Rollback.syncTest) return;
    if (RoomChangeRequest == ROOM_CHANGE_NONE) {
        RollbackSession_FrameDone(*step->session);
    } else if (Rollback.running && !Rollback.leaveRequested && !Run_IsEnding()) {
        DebugConsole.Output(
            "ERROR: We currently do not support changing rooms while running a rollback game. "
            "You need to leave the game first.\n");
    }
}

// --- beginning and end -------------------------------------------------------------------------------------

void Rollback_BeginSession(std::shared_ptr<RollbackSession> session, int playerCount, int localPlayer,
                           bool rollsBack) {
    Rollback.session = std::move(session);
    Rollback.playerCount = playerCount;
    Rollback.localPlayer = localPlayer;
    Random_SaveState(Rollback.drawRandom); // for what is drawn while the peers are greeted
    Run_SetStepHook(Rollback_Step);
    PlayedFrame.destroysLater = rollsBack;
    ArrayWriterTakesOver = rollsBack; // what a frame that is taken back has left behind must not matter
}

void Rollback_Reset() {
    Leave();
    RollbackInput_ForgetDefinition();
    RollbackChoices = {};
}
