#include "room/live_room.h"

#include <algorithm>
#include <utility>

#include "collision/collision_tree.h"
#include "core/game_format.h"
#include "core/start_value.h"
#include "object/events.h"
#include "object/instances/instance_services.h"
#include "object/objects.h"
#include "object/room_change_request.h"
#include "object/session_frame.h"
#include "room/cameras/cameras.h"
#include "room/layers/layers.h"
#include "room/upcalls.h"
#include "skeleton/upcalls.h"
#include "value/collector/collector.h"
#include "value/conversions.h"

int32_t CurrentRoomIndex = 0;
const StartValue RoomAtStart(CurrentRoomIndex);
std::vector<std::unique_ptr<CRoom>> LiveRoomSlots;
std::vector<CarriedInstance> CarriedInstances;

// --- the current room --------------------------------------------------------------------------------------

namespace {

CRoom* CurrentRoom = nullptr;

} // namespace

CRoom* Room_Current() { return CurrentRoom; }

void Room_SetCurrent(CRoom* room) {
    CurrentRoom = room;
    CurrentInstances = room;
    g_ActiveSnapshotStale = g_DeactivatedSnapshotStale = true;
}

bool Room_IsBeginningOrEnding() {
    return CurrentRoom && CurrentRoom->progress.stage != ROOM_RUNS &&
           CurrentRoom->progress.stage != ROOM_IS_LEFT;
}

std::optional<int> Room_GetCurrentSpeed() {
    return CurrentRoom ? std::optional(CurrentRoom->room_speed) : std::nullopt;
}

bool Room_GetCurrentSize(int& width, int& height) {
    if (!CurrentRoom) return false;
    width = CurrentRoom->room_width;
    height = CurrentRoom->room_height;
    return true;
}

// --- beginning and end -------------------------------------------------------------------------------------

void PhysicsWorldDeleter::operator()(CPhysicsWorld* world) const { PhysicsWorld_Delete(world); }

CRoom::CRoom() = default;

CRoom::~CRoom() {
    DeleteActiveInstances();
    DeleteDeactivatedInstances();
    Layer_FreeAll(*this);
}

void Room_DeleteLive(int32_t index) {
    if (index < 0 || static_cast<size_t>(index) >= LiveRoomSlots.size() || !LiveRoomSlots[index]) return;
    CRoom* room = LiveRoomSlots[index].get();
    CRoom* before = CurrentRoom;
    Room_SetCurrent(room); // for what the events do, which may save the game
    const int32_t indexBefore = std::exchange(CurrentRoomIndex, index);
    // Sleepers end without the event. The code of existing games has never run for them, and may not stand
    // it.
    constexpr uint32_t WITHOUT_EVENT = INSTANCE_DESTROYED | INSTANCE_DEACTIVATED | INSTANCE_PERSISTENT;
    if (LayersEnabled)
        for (CInstance* instance : room->active)
            if (!instance->Has(WITHOUT_EVENT)) instance->CleanUp();
    // Those events may have put an end to some that were packed already.
    std::erase_if(CarriedInstances, [&](const CarriedInstance& carried) {
        return room->Holds(carried.instance) && carried.instance->Has(INSTANCE_DEAD | INSTANCE_CLEANED_UP);
    });
    for (const CarriedInstance& carried : CarriedInstances)
        if (room->active.Contains(carried.instance)) room->RemoveInstance(carried.instance);
    for (const RoomView& view : room->views)
        if (const CCamera* camera = Cameras.GetCamera(view.view_camera); camera && camera->madeForRoom)
            Cameras.DestroyCamera(camera->id);
    LiveRoomSlots[index].reset();
    Room_SetCurrent(before == room ? nullptr : before);
    CurrentRoomIndex = indexBefore;
}

// --- copies ------------------------------------------------------------------------------------------------

void CRoom::CopyFrom(const CRoom& source, bool createInstances) {
    name = source.name;
    room_caption = source.room_caption;
    room_speed = source.room_speed;
    room_width = source.room_width;
    room_height = source.room_height;
    persistent = source.persistent;
    background_colour = source.background_colour;
    background_showcolour = source.background_showcolour;
    backgrounds = source.backgrounds;
    view_enabled = source.view_enabled;
    clearsViews = source.clearsViews;
    clearsDisplay = source.clearsDisplay;
    CopyViews(source);
    creationCode = source.creationCode;
    physics = source.physics;
    tiles = source.tiles;
    Layer_CopyAll(*this, source, !createInstances);
    if (!createInstances) {
        placedInstances = source.placedInstances;
        return;
    }
    if (physics) {
        const int stepsPerSecond = LayersEnabled ? Real_ToInt32(Header.frameRate) : room_speed;
        physicsWorld.reset(PhysicsWorld_Create(physics->pixelsToMetres, stepsPerSecond, physics->gravityX,
                                               physics->gravityY));
    }
    CollisionTree_Rebuild(true);
    for (const RoomInstanceRecord& record : source.placedInstances)
        CreatePlacedInstance(record);
}

void CRoom::CopyViews(const CRoom& source) {
    views = source.views;
    for (RoomView& view : views) {
        view.view_surface_id = -1;
        const CCamera* camera = LayersEnabled ? Cameras.CloneCamera(view.view_camera) : nullptr;
        view.view_camera = camera ? camera->id : -1;
    }
}

void CRoom::GiveCreationCode(CInstance& instance, const RoomInstanceRecord& record) {
    instance.creationCode = Code_GetCode(record.creationCode);
    instance.preCreationCode = Code_GetCode(record.preCreationCode);
}

void CRoom::CreatePlacedInstance(const RoomInstanceRecord& record) {
    const auto isThisOne = [&](const CarriedInstance& carried) { return carried.instance->id == record.id; };
    if (record.object < 0 || std::ranges::any_of(CarriedInstances, isThisOne)) return;
    auto* instance = new CInstance(float(record.x), float(record.y), record.id, record.object, true);
    GiveCreationCode(*instance, record);
    instance->SetImageXScale(record.image_xscale);
    instance->SetImageYScale(record.image_yscale);
    instance->SetImageAngle(record.image_angle);
    instance->image_speed = record.image_speed;
    instance->image_index = static_cast<float>(record.image_index);
    instance->sequencePosition = instance->sequencePositionPrevious = instance->image_index;
    instance->image_blend = record.image_blend;
    instance->image_alpha = record.image_alpha;
    instance->UpdateSimpleDrawFlag();
    if (instance->object && instance->object->usesPhysics) {
        const EventScope scope(record.object, EventTypeCurrent, EventNumber); // for error reports
        instance->CreatePhysicsBody(this);
    }
    if (LayerInstanceElement* element = Layer_FindInstanceElement(this, record.id); element && LayersEnabled)
        Layer_AddInstance(*this, *element->layer, *instance);
    Add(instance);
    CollisionTree_Insert(instance);
    progress.created.push_back(record.id);
}

// --- the end of a stage ------------------------------------------------------------------------------------

void CRoom::ApplyActivation() {
    std::vector<CInstance*> woken;
    for (CInstance* instance : deactivated) {
        if (instance->Has(INSTANCE_DEACTIVATED)) continue;
        deactivated.Remove(instance);
        InsertByDepth(instance);
        instance->Set(INSTANCE_IN_DEACTIVATED_LIST, false);
        woken.push_back(instance);
    }
    Layer_ReturnInstances(*this, woken);
    Object_ReturnInstances(std::move(woken));
    for (CInstance* instance : active) {
        if (!instance->Has(INSTANCE_DEACTIVATED)) continue;
        active.Remove(instance);
        deactivated.AddLast(instance);
        Object_RemoveInstance(instance);
        instance->Set(INSTANCE_IN_DEACTIVATED_LIST);
        Layer_PutToSleep(*this, *instance);
    }
    g_ActiveSnapshotStale = g_DeactivatedSnapshotStale = true;
}

namespace {

constexpr int64_t FRAMES_KEPT = 60; // a session with other players can go back as far

// Taking one out of the collision tree is cheap. A new tree is quicker only where few are left to fill it.
bool NeedsNewTree(int32_t dead, int32_t present) {
    constexpr int32_t MANY_DEAD = 250;
    return dead > MANY_DEAD && dead > present - dead;
}

// A callback can destroy an instance of a room that rests.
CRoom& RoomOf(const CInstance* instance, CRoom& likely) {
    if (likely.Holds(instance)) return likely;
    for (const std::unique_ptr<CRoom>& room : LiveRoomSlots)
        if (room && room->Holds(instance)) return *room;
    return likely;
}

} // namespace

void CRoom::RemoveDeadInstances(bool throughCurrentFrame) {
    DestroyPendingInstances(throughCurrentFrame);
    if (DeadInstances.IsEmpty()) return;
    const bool rebuildsTree = NeedsNewTree(DeadInstances.Count(), active.Count());
    if (rebuildsTree) CollisionTree_Reset();
    for (CInstance* instance : DeadInstances)
        RoomOf(instance, *this).Delete(instance);
    if (rebuildsTree) CollisionTree_Rebuild(false);
}

bool CRoom::DestroyPendingInstances(bool throughCurrentFrame) {
    if (PendingDestroyCount == 0) return false;
    bool found = false;
    const int request = std::exchange(RoomChangeRequest, ROOM_CHANGE_NONE); // their events were due before it
    const int64_t frame = PlayedFrame.number;
    const int64_t limit = throughCurrentFrame ? frame + 1 : frame - FRAMES_KEPT;
    for (CInstance* instance : active) {
        const bool waits = instance->Has(INSTANCE_DESTROY_PENDING) && !instance->Has(INSTANCE_DESTROYED);
        if (!waits || instance->destroyFrame >= limit) continue;
        found = true;
        if (instance->Has(INSTANCE_PENDING_RUNS_EVENT)) {
            instance->Destroy();
        } else {
            instance->CleanUp();
            Instance_MarkDestroyed(instance);
        }
    }
    if (request != ROOM_CHANGE_NONE && !Run_IsEnding()) RoomChangeRequest = request;
    return found;
}

void CRoom::CleanUpPersistentInstances() {
    for (CInstance* instance : active)
        if (instance->Has(INSTANCE_PERSISTENT)) instance->CleanUp();
}

// --- instances that leave ----------------------------------------------------------------------------------

void CRoom::RemoveInstance(CInstance* instance) {
    CObject* object = instance->object;
    Layer_RemoveInstance(*this, *instance);
    instance->RemoveFromIdMap();
    instance->Unlink();
    instance->object = object;
    instance->Set(INSTANCE_IN_SEQUENCE, false); // which stays behind, and would no longer draw it
    instance->ownerSequence = nullptr;
}

// The collector frees it once nothing refers to it any more.
void CRoom::Delete(CInstance* instance) {
    Layer_RemoveInstance(*this, *instance);
    if (const LayerInstanceElement* place = Layer_FindInstanceElement(this, instance->id);
        place && !place->instance)
        Layer_DestroyElement(this, place->id, true, false); // that was kept for it while the room rested
    instance->RemoveFromIdMap();
    instance->Unlink();
    GCObjectContainer_Remove(instance);
}

void CRoom::DeleteActiveInstances() {
    for (CInstance* instance : active)
        Delete(instance);
}
void CRoom::DeleteDeactivatedInstances() {
    for (CInstance* instance : deactivated)
        Delete(instance);
}

// --- rooms without layers ----------------------------------------------------------------------------------

void CRoom::ScrollBackgrounds() {
    for (RoomBackground& background : backgrounds) {
        background.background_x += background.background_hspeed;
        background.background_y += background.background_vspeed;
    }
}

void CRoom::SortTiles() {
    const auto isBehind = [](const RoomTile& first, const RoomTile& second) {
        return first.depth > second.depth;
    };
    if (!std::ranges::is_sorted(tiles, isBehind)) std::ranges::stable_sort(tiles, isBehind);
}

// --- the sets of ids ---------------------------------------------------------------------------------------

namespace {

void RemoveId(std::vector<int32_t>& ids, int32_t id) {
    const auto found = std::ranges::find(ids, id);
    if (found == ids.end()) return;
    *found = ids.back();
    ids.pop_back();
}

} // namespace

void CRoom::RemoveSequenceElementId(int32_t id) { RemoveId(sequenceElementIds, id); }
void CRoom::RemoveFXLayer(int32_t id) { RemoveId(effectLayerIds, id); }
void CRoom::AddFXLayer(int32_t id) {
    if (!std::ranges::count(effectLayerIds, id)) effectLayerIds.push_back(id);
}
