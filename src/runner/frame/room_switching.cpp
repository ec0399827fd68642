#include "runner/frame/room_switching.h"

#include <algorithm>
#include <utility>

#include "collision/collision_tree.h"
#include "core/game_format.h"
#include "core/time/game_speed.h"
#include "debug/debugger.h"
#include "graphics/device/device.h"
#include "graphics/device/render_state.h"
#include "graphics/drawing/primitives.h"
#include "graphics/window/window_services.h"
#include "input/input_state.h"
#include "input/virtual_keys/virtual_keys.h"
#include "object/events.h"
#include "object/instances/engine_instances.h"
#include "object/instances/instance_services.h"
#include "object/room_change_request.h"
#include "object/variables/game_state.h"
#include "particle/effects.h"
#include "particle/particle_layers.h"
#include "physics/physics.h"
#include "room/cameras/cameras.h"
#include "room/drawing/frame_drawing.h"
#include "room/effects/layer_effects.h"
#include "room/layers/layers.h"
#include "room/live_room.h"
#include "runner/frame/update_stages.h"
#include "runner/loading/game_header.h"
#include "runner/loading/game_options.h"
#include "script/code.h"
#include "system/extensions/extension_packages.h"
#include "value/collector/collector.h"
#include "value/conversions.h"
#include "value/scoped_value.h"

namespace {

// What the events before have changed takes effect.
void Settle(CRoom& room, bool throughCurrentFrame = false) {
    UpdateActiveLists();
    room.RemoveDeadInstances(throughCurrentFrame);
}

// Everybody hears of it in turn.
void Announce(CRoom& room, int event) {
    int32_t& next = room.progress.next;
    CInstance* instance = next == 0 ? room.active.First() : CInstance_FindById(next);
    if (next == 0 && Events_AreHeldBack()) instance = nullptr;
    while (instance) {
        CInstance* following = RoomInstanceList::Next(instance);
        next = following ? following->id : RoomProgress::NOBODY;
        if (instance->IsAlive() && !instance->Has(INSTANCE_AWAITS_CREATE))
            PerformEvent(instance, instance, instance->object_index, EVENT_OTHER, event);
        instance = following;
    }
    next = 0;
}

} // namespace

// --- leaving a room ----------------------------------------------------------------------------------------

namespace {

// In a game that was saved meanwhile, only what was still to come. The request stands aside, and what the
// events ask for comes too late.
void RunLastEvents(CRoom& room, bool gameEnds) {
    int32_t& stage = room.progress.stage;
    const int request = std::exchange(RoomChangeRequest, ROOM_CHANGE_NONE);
    if (stage != ROOM_IS_LEFT) {
        stage = ROOM_END;
        FX_CallRoomEvent("room_end");
        Announce(room, OTHER_ROOM_END);
        Settle(room);
    }
    if (gameEnds) {
        Announce(room, OTHER_GAME_END);
        room.CleanUpPersistentInstances();
        Settle(room);
    }
    stage = ROOM_IS_LEFT;
    RoomChangeRequest = request;
}

void PackPersistentInstances(CRoom& room) {
    CarriedInstances.clear();
    for (CInstance* instance : room.active) {
        const bool travels = instance->Has(INSTANCE_PERSISTENT) && instance->IsAlive();
        if (travels || !room.persistent) Instance_FreePhysicsBody(instance);
        if (!travels) continue;
        const RoomLayer* layer = Layer_FindByID(&room, instance->layer);
        CarriedInstances.push_back({instance, layer && !layer->managed ? layer->name : ""});
    }
    if (!room.persistent) return; // the others go with their room
    for (const CarriedInstance& carried : CarriedInstances) {
        room.turnsOfTravellers.emplace(carried.instance->id, carried.instance->turn);
        room.RemoveInstance(carried.instance);
    }
}

void LeaveCameras(const CRoom& room) {
    for (const RoomView& view : room.views)
        if (CCamera* camera = Cameras.GetCamera(view.view_camera)) camera->keptWithRoom = room.persistent;
    if (LayersEnabled) Cameras.Clear();
}

// Its instances stay in it, and are nowhere else to be found. Their elements keep their places on the layers.
void PutRoomToSleep(CRoom& room) {
    Layer_EndRoom(room);
    UpdateActiveLists();
    for (CInstance* instance : room.active) {
        Object_RemoveInstance(instance);
        instance->RemoveFromIdMap();
        if (const LayerInstanceElement* place = Layer_FindInstanceElement(&room, instance->id))
            instance->layer = place->layer->id;
    }
    CollisionTree_Reset();
}

} // namespace

void EndRoom(bool gameEnds) {
    CRoom* room = Room_Current();
    if (!room) return;
    // Older saves go on amid Room End, with everybody where they stood.
    if (room->progress.stage != ROOM_END) Settle(*room, true);
    RunLastEvents(*room, gameEnds);
    ParticleSystem_DetachFromRoom();
    VirtualKeys_ResetPressed();
    room->ApplyActivation();
    ActivationChangeList.Clear();
    PackPersistentInstances(*room);
    Settle(*room, true);
    g_ActiveSnapshotStale = true;
    LeaveCameras(*room); // only now is it settled whether the room is kept
    if (room->persistent) {
        PutRoomToSleep(*room);
    } else {
        Layer_EndRoom(*room);
        Room_DeleteLive(CurrentRoomIndex);
    }
    ActivationChangeList.Clear();
    GCObjectContainer_Shrink();
}

void FreeCarriedInstances() {
    for (const CarriedInstance& carried : std::exchange(CarriedInstances, {})) {
        GCObjectContainer_Remove(carried.instance);
        if (!GC_On) delete carried.instance;
    }
}

// --- entering a room ---------------------------------------------------------------------------------------

namespace {

void WakeRoom(CRoom& room) {
    std::vector<CInstance*> awake;
    for (CInstance* instance : room.active) {
        awake.push_back(instance);
        instance->AddToIdMap();
        instance->Set(INSTANCE_IN_COLLISION_TREE, false);
    }
    Object_ReturnInstances(std::move(awake));
    for (CInstance* instance : room.deactivated) {
        instance->AddToIdMap(); // a room with the same ids may have been played since
        instance->Set(INSTANCE_IN_COLLISION_TREE, false);
    }
    CollisionTree_Rebuild(true);
    Physics_WakeRoom(room);
}

// Callbacks may have changed instances while they rested or travelled, when no list could take note of it.
void CatchUp(CRoom& room, bool hasRested) {
    for (CInstance* instance : room.deactivated)
        if (instance->IsAlive()) instance->MarkShapeChanged();
    room.ApplyActivation();
    if (!hasRested) return;
    for (const RoomInstanceList* list : {&room.active, &room.deactivated})
        for (CInstance* instance : *list)
            if (LayersEnabled || instance->depth != instance->sortedDepth) DepthChangeList.AddLast(instance);
}

void BuildRoom(int32_t index) {
    LiveRoomSlots[index] = std::make_unique<CRoom>();
    Room_SetCurrent(LiveRoomSlots[index].get());
    LiveRoomSlots[index]->CopyFrom(*Room_Get(index), true);
    for (CInstance* instance : LiveRoomSlots[index]->active)
        instance->Set(INSTANCE_AWAITS_CREATE);
}

RoomLayer* FindLayer(CRoom& room, const CarriedInstance& carried) {
    if (carried.layerName.empty() || !LayersEnabled) return nullptr;
    RoomLayer* layer = Layer_FindByName(&room, carried.layerName.c_str());
    return layer ? layer : Layer_Create(room, Real_ToInt32(carried.instance->depth), carried.layerName);
}

void PutOnLayer(CRoom& room, CInstance& instance, RoomLayer* layer) {
    instance.Set(INSTANCE_ON_LAYER, false);
    instance.layer = layer ? layer->id : -1;
    if (layer) instance.depth = static_cast<float>(layer->depth);
    Layer_AddInstanceByDepth(room, instance);
}

// A persistent room has kept an instance of its own for this one, which goes on with what the other has
// become.
void ContinueAs(CRoom& room, CInstance& held, const CarriedInstance& carried) {
    if (held.Has(INSTANCE_IN_DEACTIVATED_LIST)) {
        held.Activate();
        room.ApplyActivation();
    }
    Layer_RemoveInstance(room, held);
    held.CopyFrom(*carried.instance, true);
    PutOnLayer(room, held, FindLayer(room, carried));
    room.active.Remove(&held); // it may have come with another depth
    room.InsertByDepth(&held);
    held.MarkShapeChanged();
    CInstance_ResetPhysics(held, room);
    GCObjectContainer_Remove(carried.instance);
}

void Unpack(CRoom& room, const CarriedInstance& carried) {
    CInstance& instance = *carried.instance;
    instance.Set(INSTANCE_BBOX_DIRTY);
    if (const LayerInstanceElement* design = Layer_FindInstanceElement(&room, instance.id))
        Layer_DestroyElement(&room, design->id, true, false);
    PutOnLayer(room, instance, FindLayer(room, carried));
    CInstance_ResetPhysics(instance, room);
    room.InsertByDepth(&instance);
    instance.AddToIdMap();
    if (instance.object) instance.object->InheritCollisionTracking();
    instance.Set(INSTANCE_IN_COLLISION_TREE, false);
    CollisionTree_Insert(&instance);
}

// Whoever was here before the room rested has its turn again. The others stand behind the room's own
// instances, in the order that they had among themselves.
void GiveTurns(CRoom& room) {
    std::vector<CInstance*> travellers;
    for (const CarriedInstance& carried : CarriedInstances)
        travellers.push_back(carried.instance);
    std::ranges::sort(travellers, {}, &CInstance::turn);
    const std::unordered_map<int32_t, int64_t> known = std::exchange(room.turnsOfTravellers, {});
    for (CInstance* instance : travellers) {
        const auto turn = known.find(instance->id);
        instance->turn = turn != known.end() ? turn->second : Instance_NextTurn();
    }
}

void UnpackPersistentInstances(CRoom& room) {
    GiveTurns(room);
    std::vector<CInstance*> unpacked;
    for (const CarriedInstance& carried : std::exchange(CarriedInstances, {})) {
        CInstance* held = CInstance_FindById(carried.instance->id);
        if (held && room.Holds(held)) {
            ContinueAs(room, *held, carried);
        } else {
            Unpack(room, carried);
            unpacked.push_back(carried.instance);
        }
    }
    Object_ReturnInstances(std::move(unpacked));
}

void RunCode(CCode* code, CInstance* self) {
    if (!code) return;
    ScopedValue result;
    Code_RunChecked(self, self, code, result);
}

constexpr int CREATION_STEPS = 4;

void RunCreationStep(CInstance* instance, int step) {
    switch (step) {
    case 0:
        return PerformEvent(instance, instance, instance->object_index, EVENT_PRE_CREATE, 0);
    case 1:
        return RunCode(instance->preCreationCode, instance);
    case 2:
        return PerformEvent(instance, instance, instance->object_index, EVENT_CREATE, 0);
    default:
        if (!instance->Has(INSTANCE_AWAITS_CREATE)) RunCode(instance->creationCode, instance);
    }
}

// One after the other, in the order of the room's design.
void RunCreationEvents(RoomProgress& progress) {
    for (; progress.position < std::ssize(progress.created); ++progress.position, progress.step = 0) {
        CInstance* instance = CInstance_FindById(progress.created[progress.position]);
        if (!instance || (progress.step == 0 && instance->Has(INSTANCE_DEAD))) continue;
        while (progress.step < CREATION_STEPS)
            RunCreationStep(instance, progress.step++);
        instance->Set(INSTANCE_CREATE_RAN);
    }
}

// The code of a room belongs to no instance, but code needs one.
void RunRoomCode(const CRoom& room) {
    if (!room.creationCode) return;
    constexpr int NO_OBJECT = -1, ROOM_CODE = -2, NO_NUMBER = -1;
    const std::shared_ptr<CCode> code = room.creationCode;
    const EventScope scope(NO_OBJECT, ROOM_CODE, NO_NUMBER);
    const EngineInstanceScope self;
    RunCode(code.get(), self.instance);
}

void FinishBeginning(CRoom& room) {
    struct Finisher { // also when an error has ended it
        ~Finisher() { progress = {}; }
        RoomProgress& progress;
    } finisher{room.progress};
    int32_t& stage = room.progress.stage;
    if (stage == ROOM_CREATION) {
        RunCreationEvents(room.progress);
        Settle(room);
        stage = room.progress.startsGame ? ROOM_GAME_START : ROOM_CODE;
    }
    if (stage == ROOM_GAME_START) {
        Announce(room, OTHER_GAME_START);
        Settle(room);
        stage = ROOM_CODE;
    }
    if (stage == ROOM_CODE) {
        stage = ROOM_START;
        RunRoomCode(room);
    }
    if (stage == ROOM_START) {
        Announce(room, OTHER_ROOM_START);
        FX_CallRoomEvent("room_start");
        Settle(room);
    }
}

} // namespace

void GotoRoom(int32_t index, bool gameStarts) {
    RoomChangeRequest = ROOM_CHANGE_NONE;
    if (gameStarts) IO_Clear();
    Effect_Clear();
    CurrentRoomIndex = index;
    Room_SetCurrent(nullptr);
    if (!Room_Exists(index)) return;

    if (static_cast<size_t>(index) >= LiveRoomSlots.size()) LiveRoomSlots.resize(index + 1);
    const bool isNew = !LiveRoomSlots[index];
    if (isNew) {
        BuildRoom(index);
    } else {
        Room_SetCurrent(LiveRoomSlots[index].get());
        WakeRoom(*LiveRoomSlots[index]);
    }
    CRoom& room = *LiveRoomSlots[index];
    if (LayersEnabled) Cameras.EnsureStructObject();
    Layer_StartRoom(room);
    ParticleSystem_AttachToRoom();
    GR_SizeWindowForRoom();
    UnpackPersistentInstances(room);
    CatchUp(room, !isNew);
    if (!isNew) Settle(room);
    room.progress.stage = isNew ? ROOM_CREATION : ROOM_START;
    room.progress.startsGame = gameStarts;
    FinishBeginning(room);
}

// --- from room to room -------------------------------------------------------------------------------------

void SwitchRoom(int32_t room) {
    Debug_PostEvent(DEBUG_EVENT_GAME, "Room switch from %s to %s", Room_Name(CurrentRoomIndex),
                    Room_Name(room));
    EndRoom(false);
    GotoRoom(room, false);
}

void ContinueRoom() {
    CRoom* room = Room_Current();
    if (!room) return;
    if (room->progress.stage > ROOM_RUNS && RoomChangeRequest != ROOM_CHANGE_NONE)
        return SwitchRoom(RoomChangeRequest);
    // The game that was ending goes on, and the end of its instances is still to come.
    for (CInstance* instance : room->active)
        instance->Set(INSTANCE_CLEANED_UP, false);
    FinishBeginning(*room);
}

// --- the game ----------------------------------------------------------------------------------------------

void StartGame() {
    FX_RebuildRoomEffects();
    RenderStates.PopState();
    RenderStates.PushState();
    ObjectEventLists_Build();
    if (!Extension_RunInitialisers()) return;
    FreeCarriedInstances();
    if (Run_IsEnding()) return; // the game's own start has seen enough
    const bool anyRoom = RoomChangeRequest == ROOM_CHANGE_NONE || RoomChangeRequest == ROOM_CHANGE_RESTART;
    GotoRoom(anyRoom ? Room_First() : RoomChangeRequest, true);
    if (RoomChangeRequest >= 0) SwitchRoom(RoomChangeRequest);
    MemoryManager_ReportTotal(nullptr, nullptr);
}

void ResetRunState() {
    Game.score = 0;
    Game.lives = -1;
    Game.drawCount = 0;
    Game.transitionKind = 0;
    Game.cursorSprite = -1;
    if (LayersEnabled) {
        GR_Draw_SetColourWord(DefaultDrawColour);
        GameSpeed_SetFPS(Header.frameRate);
    }
    if (GameOptions_ShowCursor)
        Window_SetCursor(0);
    else
        Host_SetCursor(HostCursor::none);
    GR_SetTextureInterpolation(GameDisplay.interpolate);
}
