#include "runner/frame/update_stages.h"

#include "audio/audio.h"
#include "collision/collision_events.h"
#include "core/game_format.h"
#include "core/profiler_marks.h"
#include "input/input_events.h"
#include "motion/moves.h"
#include "network/async_events.h"
#include "network/sockets/socket_table.h"
#include "object/events.h"
#include "object/room_change_request.h"
#include "object/time/time_sources.h"
#include "object/time/timelines.h"
#include "particle/particle_layers.h"
#include "particle/particle_life.h"
#include "physics/physics.h"
#include "room/animation/instance_animation.h"
#include "room/effects/layer_effects.h"
#include "room/layers/layers.h"
#include "room/live_room.h"
#include "room/room_edges.h"
#include "runner/frame/frame_loop.h"
#include "runner/window/main_window.h"
#include "sequence/playback/sequence_events.h"
#include "sequence/playback/sequence_instances.h"

// --- before the stages -------------------------------------------------------------------------------------

namespace {

void TellOfNewWindowSize(CRoom& room) {
    if (!Runner_TakeUserResize()) return;
    room.RemoveDeadInstances(false);
    PerformEventAll(EVENT_DRAW, DRAW_WINDOW_RESIZE);
    UpdateActiveLists();
    room.RemoveDeadInstances(false);
}

bool TimelineRuns = false, PathRuns = false; // some instance had one when the step began

void BeginInstance(CInstance* instance) {
    instance->xprevious = instance->x;
    instance->yprevious = instance->y;
    if (instance->motionState) instance->SetPathPositionPrevious(instance->motionState->path_position);
    PathRuns = PathRuns || (instance->motionState && instance->motionState->path_index >= 0);
    TimelineRuns = TimelineRuns || instance->Has(INSTANCE_TIMELINE_RUNNING);
    Instance_AdvanceAnimation(instance);
}

} // namespace

// --- stages ------------------------------------------------------------------------------------------------

void HandleStep(int32_t number) {
    const ProfilerMark mark(PROFILER_ENGINE, PROFILE_HANDLE_STEP);
    SequenceInstances_PerformEvent(Room_Current(), EVENT_STEP, number);
    EventPass().Perform(EVENT_STEP, number);
}

namespace {

void StepTimelines() {
    if (TimelineRuns) TimeLine_StepInstances();
}

void TickTimeSources() { TimeSources_Step(Run_StepDelta); }

void StepNormally() {
    FX_StepAll();
    SequenceInstances_Advance(Room_Current());
    HandleStep(STEP_NORMAL);
}

void MoveInstances() {
    CRoom* room = Room_Current();
    if (room->physicsWorld) return PhysicsWorldUpdate(PathRuns); // its bodies take the instances along
    const ProfilerMark mark(PROFILER_ENGINE, PROFILE_HANDLE_INSTANCE_MOVEMENT);
    const EventPass pass;
    for (CInstance* instance : room->active) {
        if (!instance->IsAlive()) continue;
        Instance_ApplyFrictionGravity(*instance);
        if (instance->AdvancePath() && pass.Reaches(*instance))
            Instance_PerformEvent(instance, instance, EVENT_OTHER, OTHER_END_OF_PATH);
        instance->SetPosition(instance->x + instance->hspeed, instance->y + instance->vspeed);
    }
}

void Collide() {
    if (!Room_Current()->physicsWorld) HandleCollision();
}

// Games rely on this order.
constexpr void (*STAGES[])() = {
    [] { HandleStep(STEP_BEGIN); },
    Network_Update,
    StepTimelines,
    TickTimeSources,
    HandleAlarm,
    HandleKeyboard,
    HandleJoystick,
    HandleMouse,
    StepNormally,
    Sequence_DispatchSpriteEvents,
    MoveInstances,
    HandleOther,
    AsyncEvent_Process,
    Collide,
    [] { HandleStep(STEP_END); },
    ParticleSystem_UpdateAll,
};

} // namespace

void Run_Update() {
    CRoom* room = Room_Current();
    if (!room) return;
    const OverlaySection section(0xFF0000FF, "Update");
    TellOfNewWindowSize(*room);
    Sequence_ClearSpriteEvents(); // not after their stage, which a change of rooms leaves out
    TimelineRuns = PathRuns = false;
    for (CInstance* instance : room->active)
        if (instance->IsAlive()) BeginInstance(instance);
    room->UpdateLayers();
    for (void (*stage)() : STAGES) {
        stage();
        UpdateActiveLists();
        if (RoomChangeRequest != ROOM_CHANGE_NONE) return;
    }
}

// --- the end of a stage ------------------------------------------------------------------------------------

namespace {

// Those that stand still are out of the way while the others find their places among them.
void SortByDepth(CRoom& room) {
    for (CInstance* instance : DepthChangeList)
        room.active.Remove(instance);
    for (CInstance* instance : DepthChangeList)
        if (!instance->Has(INSTANCE_IN_DEACTIVATED_LIST)) room.InsertByDepth(instance);
}

void ApplyDepthChanges(CRoom& room) {
    if (DepthChangeList.IsEmpty()) return;
    if (!LayersEnabled) SortByDepth(room);
    for (CInstance* instance : DepthChangeList)
        if (LayersEnabled) Layer_UpdateInstanceDepth(room, *instance);
    DepthChangeList.Clear();
}

} // namespace

void UpdateActiveLists() {
    const ProfilerMark mark(PROFILER_ENGINE, PROFILE_UPDATE_ACTIVE_LISTS);
    Audio_PollStreams();
    CRoom* room = Room_Current();
    if (!room) return;
    if (!ActivationChangeList.IsEmpty()) {
        room->ApplyActivation();
        ActivationChangeList.Clear();
    }
    for (CInstance* instance : ChangedObjectList)
        CInstance_ApplyObjectChange(instance);
    ChangedObjectList.Clear();
    ApplyDepthChanges(*room);
    ParticleSystem_ApplyDepthChanges();
}
