#include "room/room_saves.h"

#include <algorithm>
#include <span>
#include <unordered_map>

#include "collision/collision_tree.h"
#include "core/game_format.h"
#include "object/instances/engine_instances.h"
#include "object/objects.h"
#include "room/cameras/cameras.h"
#include "room/layers/layer_links.h"
#include "room/layers/layer_scripts.h"
#include "room/live_room.h"
#include "script/errors.h"

// --- the block ---------------------------------------------------------------------------------------------

namespace {

constexpr size_t NUMBER = 4, SAVED_TILE = 14 * NUMBER;

template<class Stream> void StreamBackground(Stream& stream, RoomBackground& background) {
    stream(background.background_visible, background.background_foreground, background.background_index,
           background.background_x, background.background_y, background.background_htiled,
           background.background_vtiled, background.background_hspeed, background.background_vspeed,
           background.background_xscale, background.background_yscale, background.background_blend,
           background.background_alpha);
}

template<class Stream> void StreamView(Stream& stream, RoomView& view) {
    stream(view.view_visible);
    for (float* number : {&view.view_xview, &view.view_yview, &view.view_wview, &view.view_hview})
        stream.Whole(*number);
    stream(view.view_xport, view.view_yport, view.view_wport, view.view_hport, view.view_angle,
           view.view_hborder, view.view_vborder, view.view_hspeed, view.view_vspeed, view.view_object,
           view.view_surface_id, view.view_camera);
}

template<class Stream> void StreamTile(Stream& stream, RoomTile& tile) {
    stream(tile.x, tile.y, tile.background, tile.left, tile.top, tile.width, tile.height, tile.depth, tile.id,
           tile.xscale, tile.yscale, tile.blend, tile.alpha, tile.visible);
}

// All between the caption and the tiles.
template<class Stream> void StreamProperties(Stream& stream, CRoom& room) {
    stream(room.room_width, room.room_height, room.room_speed, room.persistent, room.background_colour,
           room.background_showcolour);
    std::string creationCodeName; // rooms know their code by number
    stream.Name(creationCodeName);
    for (RoomBackground& background : room.backgrounds)
        StreamBackground(stream, background);
    stream(room.view_enabled);
    for (RoomView& view : room.views)
        StreamView(stream, view);
}

// Game code may have added the room in another run: then there is no template.
void TakeFromTemplate(CRoom& room, const CRoom* design) {
    if (!design) return;
    room.name = design->name;
    room.creationCode = design->creationCode;
    room.clearsViews = design->clearsViews;
    room.clearsDisplay = design->clearsDisplay;
}

} // namespace

void CRoom_Serialise(CRoom& room, SaveWriter& writer) {
    if (room.physicsWorld) Error_Raise("ERROR: game_save unavailable for rooms using physics");
    writer.Name(room.room_caption);
    StreamProperties(writer, room);
    writer.Count(room.tiles.size());
    for (RoomTile& tile : room.tiles)
        StreamTile(writer, tile);
    writer(room.layers.Count());
    for (RoomLayer* layer : room.layers)
        Layer_WriteToSave(*layer, writer);
    for (const RoomInstanceList* list : {&room.active, &room.deactivated}) {
        writer(list->Count());
        for (CInstance* instance : *list)
            CInstance_Serialise(*instance, writer);
    }
}

SavedRoom CRoom_Deserialise(SaveReader& reader, int32_t index) {
    SavedRoom saved{index, std::make_unique<CRoom>()};
    CRoom& room = *saved.room;
    TakeFromTemplate(room, Room_Get(index));
    reader.Name(room.room_caption);
    StreamProperties(reader, room);
    room.tiles.resize(reader.ReadCount(SAVED_TILE));
    for (RoomTile& tile : room.tiles)
        StreamTile(reader, tile);
    for (int32_t left = reader.ReadCount(NUMBER); left > 0; --left)
        saved.layers.push_back(Layer_ReadFromSave(room, reader));
    // The active and the deactivated ones. Within a stage only their flags tell which is which.
    for (int list = 0; list < 2; ++list)
        for (int32_t left = reader.ReadCount(NUMBER); left > 0; --left)
            saved.instances.push_back(CInstance_ReadSaved(reader));
    return saved;
}

// --- the arrangement ---------------------------------------------------------------------------------------

namespace {

// Whoever has changed its object in this stage stands behind all others when it ends.
int64_t TurnAfterStage(const CInstance& instance) {
    constexpr int64_t LAST = int64_t(1) << 62;
    return instance.Has(INSTANCE_OBJECT_CHANGED) ? LAST + instance.changeTurn : instance.turn;
}

// Of everybody who belongs to the room.
SavedOrder OrderOfTurns(const CRoom& room) {
    std::vector<int64_t> turns;
    for (const RoomInstanceList* list : {&room.active, &room.deactivated})
        for (const CInstance* instance : *list)
            turns.push_back(TurnAfterStage(*instance));
    for (const auto& [id, turn] : room.turnsOfTravellers)
        turns.push_back(turn);
    return SavedOrder(std::move(turns));
}

// The one who was to hear next may be gone or asleep by now.
int32_t NextToHear(const RoomProgress& progress) {
    const CInstance* instance = CInstance_FindById(progress.next);
    if (!instance) return progress.next;
    while (instance && !instance->IsAlive())
        instance = RoomInstanceList::Next(instance);
    return instance ? instance->id : RoomProgress::NOBODY;
}

void WriteProgress(const RoomProgress& progress, SaveWriter& writer) {
    writer.Added(SaveLayout::arranged, progress.stage, progress.startsGame, progress.step,
                 NextToHear(progress));
    const std::span left = std::span(progress.created).subspan(progress.position);
    writer.Count(left.size());
    for (int32_t id : left)
        writer(id);
}

void ReadProgress(SaveReader& reader, RoomProgress& progress) {
    if (!reader.Has(SaveLayout::arranged)) return;
    reader(progress.stage, progress.startsGame, progress.step, progress.next);
    if (progress.step < 0) reader.Fail("a creation has no such step");
    progress.created.resize(reader.ReadCount(NUMBER));
    for (int32_t& id : progress.created)
        reader(id);
}

} // namespace

void Room_WriteArrangement(CRoom& room, SaveWriter& writer) {
    WriteProgress(room.progress.stage == ROOM_END ? RoomProgress() : room.progress, writer);
    for (const RoomView& view : room.views) {
        const CCamera* camera = Cameras.GetCamera(view.view_camera);
        writer(camera && camera->madeForRoom, camera && camera->keptWithRoom);
    }
    for (RoomLayer* layer : room.layers)
        Layer_WriteArrangement(*layer, writer);
    const SavedOrder order = OrderOfTurns(room);
    std::unordered_map<const CInstance*, int32_t> depthChanges;
    for (const CInstance* instance : DepthChangeList)
        depthChanges.emplace(instance, int32_t(depthChanges.size()) + 1);
    for (const RoomInstanceList* list : {&room.active, &room.deactivated}) {
        for (const CInstance* instance : *list) {
            const auto change = depthChanges.find(instance);
            writer(list == &room.active ? instance->sortedDepth : instance->depth,
                   order.NumberOf(TurnAfterStage(*instance)),
                   change != depthChanges.end() ? change->second : 0, instance->sequencePosition,
                   instance->sequenceDirection);
        }
    }
    writer.Count(room.turnsOfTravellers.size());
    for (const auto& [id, turn] : room.turnsOfTravellers)
        writer.Added(SaveLayout::resumed, id, order.NumberOf(turn));
}

void Room_ReadArrangement(SavedRoom& saved, SaveReader& reader) {
    ReadProgress(reader, saved.room->progress);
    for (SavedCameraLife& camera : saved.cameras)
        reader(camera.madeForRoom, camera.keptWithRoom);
    for (SavedLayer& layer : saved.layers)
        Layer_ReadArrangement(*saved.room, layer, reader);
    saved.standings.resize(saved.instances.size());
    for (SavedStanding& standing : saved.standings)
        reader(standing.sortedDepth, standing.turn, standing.depthChange, standing.sequencePosition,
               standing.sequenceDirection);
    if (!reader.Has(SaveLayout::resumed)) return;
    for (int32_t left = reader.ReadCount(2 * NUMBER); left > 0; --left) {
        const int32_t id = reader.ReadInt32();
        saved.room->turnsOfTravellers[id] = reader.ReadInt32();
    }
}

// --- into the running game ---------------------------------------------------------------------------------

namespace {

struct RestoredInstance {
    CInstance* instance;
    SavedStanding standing;
    uint32_t flags; // of its save: they tell what was to happen at the end of the stage
};
int32_t GetTurn(const RestoredInstance& one) { return one.standing.turn; }
int32_t GetDepthChange(const RestoredInstance& one) { return one.standing.depthChange; }

// Where it stood. Events that begin or end the room may be half-way through its lists.
void Enter(CRoom& room, const RestoredInstance& one) {
    const auto& [instance, standing, flags] = one;
    GCObjectContainer_Add(instance);
    // Older saves have one turn for all whose object had just changed.
    instance->turn = standing.turn == INT32_MAX ? Instance_NextTurn() : standing.turn;
    instance->sequencePosition = instance->sequencePositionPrevious = standing.sequencePosition;
    instance->sequenceDirection = standing.sequenceDirection;
    if (flags & INSTANCE_IN_DEACTIVATED_LIST) {
        room.deactivated.AddLast(instance);
        instance->Set(INSTANCE_IN_DEACTIVATED_LIST);
        return;
    }
    const float depth = std::exchange(instance->depth, standing.sortedDepth);
    room.InsertByDepth(instance);
    instance->depth = depth;
}

std::vector<RestoredInstance> RestoreInstances(CRoom& room, const SavedRoom& saved) {
    std::vector<RestoredInstance> restored;
    for (size_t index = 0; index < saved.instances.size(); ++index) {
        const SavedInstance& instance = saved.instances[index];
        if (!instance.IsDead()) {
            CInstance_Deserialise(instance);
            restored.push_back({instance.instance, saved.standings[index], instance.flags});
            Enter(room, restored.back());
        } else if (const LayerInstanceElement* place = Layer_FindInstanceElement(&room, instance.id)) {
            Layer_DestroyElement(&room, place->id, true, false);
        }
    }
    return restored;
}

// Into the lists of its object, or those of the stage, whose end will put it there.
void JoinLists(const RestoredInstance& one) {
    CInstance* instance = one.instance;
    const bool hasChanged = one.flags & INSTANCE_OBJECT_CHANGED;
    const bool wasAsleep = one.flags & INSTANCE_IN_DEACTIVATED_LIST;
    if (hasChanged) ChangedObjectList.AddLast(instance);
    instance->Set(INSTANCE_OBJECT_CHANGED, hasChanged);
    if (wasAsleep != instance->Has(INSTANCE_DEACTIVATED)) ActivationChangeList.AddLast(instance);
    if (hasChanged || wasAsleep)
        instance->changeTurn = Instance_NextTurn();
    else if (instance->object)
        Object_AddInstance(instance->object, instance);
}

void Run(CRoom& room, std::vector<RestoredInstance> restored) {
    Room_SetCurrent(&room);
    std::ranges::stable_sort(restored, {}, GetTurn);
    for (const RestoredInstance& one : restored) {
        one.instance->AddToIdMap();
        JoinLists(one);
    }
    std::ranges::stable_sort(restored, {}, GetDepthChange);
    for (const RestoredInstance& one : restored)
        if (one.standing.depthChange > 0) DepthChangeList.AddLast(one.instance);
    if (LayersEnabled) Cameras.EnsureStructObject();
    for (const RoomLayer* layer : room.layers)
        if (layer->HasScript()) Layer_MakeScriptInstance();
    Layer_StartRoom(room);
    CollisionTree_Rebuild(false);
    // Who has woken is not yet among those that it looks at, and who has changed meets the others first.
    for (CInstance* instance : ChangedObjectList)
        CollisionTree_Insert(instance);
    for (CInstance* instance : ActivationChangeList)
        CollisionTree_Insert(instance);
}

} // namespace

std::unordered_map<int32_t, CInstance*> Room_DiscardLive() {
    std::unordered_map<int32_t, CInstance*> instances;
    const auto note = [&](const CRoom& room) {
        for (const RoomInstanceList* list : {&room.active, &room.deactivated})
            for (CInstance* instance : *list)
                instances.emplace(instance->id, instance);
    };
    if (CRoom* room = Room_Current()) {
        Layer_EndRoom(*room); // while its sequences can still look around
        note(*room);          // first: a room that rests can have instances of the same ids
    }
    for (const std::unique_ptr<CRoom>& room : LiveRoomSlots)
        if (room) note(*room);

    // What the scripts of cameras have kept in it is no part of the save.
    EngineInstance_End(Cameras.scriptInstance);
    CollisionTree_Reset();
    Room_SetCurrent(nullptr);
    LiveRoomSlots.clear();
    PendingDestroyCount = 0;
    return instances;
}

void Room_Restore(SavedRoom& saved) {
    CRoom& room = *(LiveRoomSlots[saved.index] = std::move(saved.room));
    for (const RoomLayer* layer : room.layers) {
        Layer_SetIDFloor(layer->id);
        for (const LayerElement* element : layer->elements)
            Layer_SetElementIDFloor(element->id);
    }
    for (int view = 0; view < ROOM_VIEWS; ++view) {
        CCamera* camera = Cameras.GetCamera(room.views[view].view_camera);
        if (!camera) continue;
        camera->madeForRoom = saved.cameras[view].madeForRoom;
        camera->keptWithRoom = saved.cameras[view].keptWithRoom;
    }
    std::vector<RestoredInstance> restored = RestoreInstances(room, saved);
    if (saved.index != CurrentRoomIndex) {
        // Game code reaches those who sleep there from wherever it is.
        for (CInstance* sleeper : room.deactivated)
            if (!CInstance_FindById(sleeper->id)) sleeper->AddToIdMap();
        return;
    }
    Run(room, std::move(restored));
    const CRoom* design = room.progress.created.empty() ? nullptr : Room_Get(saved.index);
    if (!design) return;
    for (const RoomInstanceRecord& record : design->placedInstances)
        if (CInstance* instance = CInstance_FindById(record.id)) CRoom::GiveCreationCode(*instance, record);
}
