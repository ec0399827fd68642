#include "rollback/state/room_state.h"

#include <algorithm>

#include "collision/collision_tree.h"
#include "core/consoles.h"
#include "object/instances/instance_services.h"
#include "object/objects.h"
#include "rollback/rollback.h"
#include "rollback/state/state_reader.h"
#include "rollback/state/state_writer.h"
#include "rollback/upcalls.h"
#include "room/layers/layers.h"
#include "room/live_room.h"
#include "script/variables.h"
#include "value/conversions.h"

namespace {

using Instances = std::vector<CInstance*>;

// Also those that wait for their end: they still have an event to come.
bool IsSaved(const CInstance* instance) {
    return instance->Has(INSTANCE_MANAGED) && !instance->Has(INSTANCE_DESTROYED);
}

// The active ones first, in the room's order.
template<class Belongs> Instances Gather(Belongs belongs) {
    Instances found;
    if (const CRoom* room = Room_Current())
        for (const RoomInstanceList* list : {&room->active, &room->deactivated})
            for (CInstance* instance : *list)
                if (belongs(instance)) found.push_back(instance);
    return found;
}

// What game code has changed and the lists do not show yet.
void ApplyPendingChanges() { Run_GetFrameFunctions().updateActiveLists(); }

} // namespace

bool RollbackState_SaveInstances(ByteWriter& records, RoomState& saved) {
    ApplyPendingChanges();
    const Instances instances = Gather(IsSaved);
    for (const CInstance* instance : instances) {
        const LayerInstanceElement* element = Layer_FindInstanceElement(Room_Current(), instance->id);
        saved.order.push_back({instance->turn, element ? element->place : 0});
    }
    saved.lastManagedId = LastManagedInstanceID;
    records.Write(int32_t(instances.size()));
    RollbackWriter writer(records, saved.objects);
    for (CInstance* instance : instances)
        writer.Announce(*instance);
    for (CInstance* instance : instances)
        writer.WriteInstance(*instance);
    return writer.IsComplete();
}

// --- who is there ------------------------------------------------------------------------------------------

namespace {

void CancelPendingDestroy(CInstance& instance) {
    if (instance.Has(INSTANCE_DESTROY_PENDING) && !instance.Has(INSTANCE_DESTROYED)) --PendingDestroyCount;
    const LifeChange change(instance);
    instance.Set(INSTANCE_DESTROY_PENDING, false);
    instance.destroyFrame = -1;
}

void DestroyNewcomers(int32_t lastManagedId) {
    const auto isNewcomer = [=](const CInstance* instance) {
        return instance->id > lastManagedId && !instance->Has(INSTANCE_DESTROYED);
    };
    for (CInstance* instance : Gather(isNewcomer)) {
        instance->Activate();
        CancelPendingDestroy(*instance);
        Instance_DestroyTarget(instance, instance, TARGET_SELF, false, true);
    }
    for (CInstance* instance : Gather(isNewcomer)) // what their Clean Up events have made
        Instance_MarkDestroyed(instance);
}

void RollbackState_ResurrectInstance(CRoom& room, CInstance& instance) {
    DebugConsole.Output("Error: trying to resurrect an instance which has been deleted\n");
    instance.Set(INSTANCE_DEACTIVATED | INSTANCE_IN_DEACTIVATED_LIST, false);
    room.Add(&instance);
}

// --- where they stand --------------------------------------------------------------------------------------

// Several can come to have the same depth, but newcomers go to the first.
bool IsLayerOfDepth(const RoomLayer& layer, int32_t depth) {
    for (const RoomLayer* before = layer.previous; before && before->depth == depth;
         before = before->previous)
        if (before->managed) return false;
    return layer.managed && layer.depth == depth;
}

// Onto the layer of its depth when there is none with that id. The instance keeps its depth.
void PutOnLayer(CRoom& room, CInstance& instance, int32_t layerId) {
    const RoomLayer* wanted = Layer_FindByID(&room, layerId);
    const RoomLayer* holder =
        instance.Has(INSTANCE_ON_LAYER) ? Layer_FindByID(&room, instance.layer) : nullptr;
    if (holder && (wanted ? holder == wanted : IsLayerOfDepth(*holder, Real_ToInt32(instance.depth)))) return;
    const float depth = instance.depth;
    Layer_RemoveInstance(room, instance);
    instance.layer = layerId;
    Layer_AddInstanceByDepth(room, instance);
    instance.depth = depth;
}

// From the first one on that is out of its place, they all line up again.
void RestoreRoomOrder(CRoom& room, const std::vector<SavedPlace>& places) {
    const auto isInPlace = [](const SavedPlace& place, const CInstance* instance) {
        return place.instance == instance && place.sortedDepth == instance->sortedDepth;
    };
    const Instances present = Gather(IsSaved);
    const std::span misplaced(std::ranges::mismatch(places, present, isInPlace).in1, places.end());
    for (const SavedPlace& place : misplaced)
        RoomInstanceList::Leave(place.instance);
    for (const SavedPlace& place : misplaced) {
        CInstance& instance = *place.instance;
        instance.sortedDepth = place.sortedDepth;
        if (place.IsDeactivated()) {
            room.deactivated.AddLast(&instance);
            Layer_PutToSleep(room, instance);
        } else {
            const float depth = std::exchange(instance.depth, place.sortedDepth);
            room.InsertByDepth(&instance);
            instance.depth = depth;
        }
    }
}

// In the lists of their objects and on their layers. Nobody else changes places.
void RestoreOrder(const CRoom& room, const Instances& instances, const std::vector<RoomState::Order>& order) {
    Instances outOfTurn, outOfPlace;
    for (size_t index = 0; index < instances.size(); ++index) {
        CInstance* instance = instances[index];
        const auto [turn, place] = order[index];
        const bool isAwake = !instance->Has(INSTANCE_IN_DEACTIVATED_LIST);
        if (instance->turn != turn) {
            Object_RemoveInstance(instance);
            instance->turn = turn;
            if (isAwake) outOfTurn.push_back(instance);
        }
        LayerInstanceElement* element = Layer_FindInstanceElement(&room, instance->id);
        if (element && std::exchange(element->place, place) != place && isAwake)
            outOfPlace.push_back(instance);
    }
    Object_ReturnInstances(std::move(outOfTurn));
    Layer_ReturnInstances(room, outOfPlace);
}

void RestorePlaces(CRoom& room, const std::vector<SavedPlace>& places) {
    for (const SavedPlace& place : places) {
        CInstance& instance = *place.instance;
        place.IsDeactivated() ? instance.Deactivate() : instance.Activate();
        place.IsOnLayer() ? PutOnLayer(room, instance, place.layer) : Layer_RemoveInstance(room, instance);
        if (!instance.IsAlive()) { // its shape is what it was, and whoever wakes it finds it so
            CollisionTree_Remove(&instance);
            continue;
        }
        instance.SetSolid(instance.Has(INSTANCE_SOLID)); // which may take it out of the collision tree
        instance.MarkCollisionDirty();
    }
    ApplyPendingChanges();
    RestoreRoomOrder(room, places);
    g_ActiveSnapshotStale = g_DeactivatedSnapshotStale = true;
}

} // namespace

bool RollbackState_LoadInstances(ByteReader& records, RoomState& saved) try {
    CRoom* room = Room_Current();
    if (!room) return false;
    Instances instances(records.ReadCount(sizeof(int32_t)));
    for (int32_t index = 0; index < std::ssize(instances); ++index)
        instances[index] = static_cast<CInstance*>(&saved.objects[index]);
    DestroyNewcomers(saved.lastManagedId);
    ApplyPendingChanges();

    RollbackReader reader(records, saved.objects, int32_t(instances.size()));
    std::vector<SavedPlace> places;
    for (CInstance* instance : instances) {
        if (!room->Holds(instance)) RollbackState_ResurrectInstance(*room, *instance);
        CancelPendingDestroy(*instance);
        DeadInstances.Remove(instance);
        places.push_back(reader.ReadInstance(int32_t(places.size())));
        PendingDestroyCount += instance->Has(INSTANCE_DESTROY_PENDING);
    }
    saved.objects.RestoreArrayOwners();
    RestorePlaces(*room, places);
    RestoreOrder(*room, instances, saved.order);
    room->RemoveDeadInstances(false);
    LastManagedInstanceID = saved.lastManagedId;
    return true;
} catch (const DamagedData& damage) {
    DebugConsole.Output("%s\n", damage.what());
    return false;
}

bool RollbackState_ReadInstances(ByteReader& records, SavedObjects& objects,
                                 std::vector<CInstance*>& instances) try {
    const int32_t count = records.ReadCount(sizeof(int32_t));
    for (int32_t index = 0; index < count; ++index)
        objects.Add(*new CInstance(0, 0, 0, InternalObjectIndex, false));
    RollbackReader reader(records, objects, count);
    for (int32_t index = 0; index < count; ++index) {
        const SavedPlace place = reader.ReadInstance(index);
        place.instance->sortedDepth = place.sortedDepth;
        place.instance->layer = place.layer;
        place.instance->instanceFlags = place.flags;
        instances.push_back(place.instance);
    }
    return true;
} catch (const DamagedData&) {
    return false;
}

// --- between two frames ------------------------------------------------------------------------------------

void RollbackState_ForgetHistory() {
    CRoom* room = Room_Current();
    if (!room) return;
    ApplyPendingChanges();
    // Whether a change of depth keeps its fraction depends on whether the instance has a layer to itself.
    for (CInstance* instance : Gather([](const CInstance* one) { return one->Has(INSTANCE_MANAGED); })) {
        const RoomLayer* layer = Layer_FindByID(room, instance->layer);
        if (!layer || !layer->managed) continue;
        instance->Has(INSTANCE_DEAD) ? Layer_RemoveInstance(*room, *instance)
                                     : PutOnLayer(*room, *instance, -1);
    }
    CollisionTree_Reset();
    CollisionTree_Rebuild(true);
}
