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

bool IsSaved(const CInstance* instance) {
    return instance->Has(INSTANCE_MANAGED) && !instance->Has(INSTANCE_DEAD);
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

// The list of an object without a parent holds its whole family in the order of their arrival, and with that
// the order of every list below it.
Instances InOrderOfObjects(const Instances& instances) {
    std::vector<const SLinkedList<CInstance*>*> families;
    Instances ordered;
    for (const CInstance* instance : instances) {
        const auto* family = instance->familyPlaces.empty() ? nullptr : instance->familyPlaces.back().list;
        if (!family || std::ranges::find(families, family) != families.end()) continue;
        families.push_back(family);
        for (CInstance* member : *family)
            if (IsSaved(member)) ordered.push_back(member);
    }
    return ordered;
}

// What game code has changed and the lists do not show yet.
void ApplyPendingChanges() { Run_GetFrameFunctions().updateActiveLists(); }

void WriteIds(ByteWriter& out, const Instances& instances) {
    out.Write(int32_t(instances.size()));
    for (const CInstance* instance : instances)
        out.Write(instance->id);
}

std::vector<int32_t> ReadIds(ByteReader& in) {
    std::vector<int32_t> ids(in.ReadCount(sizeof(int32_t)));
    for (int32_t& id : ids)
        id = in.ReadInt32();
    return ids;
}

} // namespace

bool RollbackState_SaveInstances(ByteWriter& records, ByteWriter& ids) {
    ApplyPendingChanges();
    const Instances instances = Gather(IsSaved);
    WriteIds(ids, instances);
    WriteIds(ids, InOrderOfObjects(instances));
    records.Write(int32_t(instances.size()));
    RollbackWriter writer(records);
    for (CInstance* instance : instances)
        writer.WriteInstance(*instance);
    return writer.IsComplete();
}

// --- who is there ------------------------------------------------------------------------------------------

namespace {

void CancelPendingDestroy(CInstance& instance) {
    if (instance.Has(INSTANCE_DESTROY_PENDING) && !instance.Has(INSTANCE_DESTROYED)) --PendingDestroyCount;
    instance.Set(INSTANCE_DESTROY_PENDING, false);
    instance.destroyFrame = -1;
}

void DestroyNewcomers(std::vector<int32_t> savedIds) {
    std::ranges::sort(savedIds);
    const auto isNewcomer = [&](const CInstance* instance) {
        if (!instance->Has(INSTANCE_MANAGED) || instance->Has(INSTANCE_DESTROYED)) return false;
        const bool hadEnded =
            instance->Has(INSTANCE_DESTROY_PENDING) && instance->destroyFrame <= Rollback.currentFrame;
        return !hadEnded && !std::ranges::binary_search(savedIds, instance->id);
    };
    const Instances newcomers = Gather(isNewcomer);
    if (newcomers.empty()) return;
    for (CInstance* instance : newcomers) {
        instance->Activate();
        CancelPendingDestroy(*instance);
        Instance_DestroyTarget(instance, instance, TARGET_SELF, false, true);
    }
    for (CInstance* instance : Gather(isNewcomer)) // what their Clean Up events have made
        Instance_MarkDestroyed(instance);
}

SavedPlace Restore(RollbackReader& reader, CInstance& instance) {
    CancelPendingDestroy(instance);
    DeadInstances.Remove(&instance);
    return reader.ReadInstance(instance, false);
}

SavedPlace RollbackState_ResurrectInstance(RollbackReader& reader, CRoom& room, int32_t id) {
    DebugConsole.Output("Error: trying to resurrect an instance which has been deleted\n");
    auto* instance = new CInstance(0, 0, id, InternalObjectIndex, false);
    const SavedPlace place = reader.ReadInstance(*instance, true);
    if (instance->object) Object_AddInstance(instance->object, instance);
    room.Add(instance);
    return place;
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
        } else {
            const float depth = std::exchange(instance.depth, place.sortedDepth);
            room.InsertByDepth(&instance);
            instance.depth = depth;
        }
    }
}

void RestoreObjectOrder(const std::vector<int32_t>& ids) {
    const Instances present = InOrderOfObjects(Gather(IsSaved));
    if (std::ranges::equal(present, ids, {}, &CInstance::id)) return;
    for (int32_t id : ids) {
        CInstance* instance = CInstance_FindById(id);
        Object_RemoveInstance(instance);
        if (instance->object) Object_AddInstance(instance->object, instance);
    }
}

void RestorePlaces(CRoom& room, const std::vector<SavedPlace>& places) {
    for (const SavedPlace& place : places) {
        CInstance& instance = *place.instance;
        place.IsDeactivated() ? instance.Deactivate() : instance.Activate();
        place.IsOnLayer() ? PutOnLayer(room, instance, place.layer) : Layer_RemoveInstance(room, instance);
        instance.SetSolid(instance.Has(INSTANCE_SOLID)); // which may take it out of the collision tree
        instance.MarkCollisionDirty();
    }
    ApplyPendingChanges();
    RestoreRoomOrder(room, places);
    g_ActiveSnapshotStale = g_DeactivatedSnapshotStale = true;
}

} // namespace

bool RollbackState_LoadInstances(ByteReader& records, ByteReader ids) try {
    CRoom* room = Room_Current();
    if (!room) return false;
    const std::vector<int32_t> savedIds = ReadIds(ids);
    DestroyNewcomers(savedIds);
    ApplyPendingChanges();

    records.Skip(sizeof(int32_t)); // their number once more
    RollbackReader reader(records);
    std::vector<SavedPlace> places;
    for (int32_t id : savedIds) {
        CInstance* instance = CInstance_FindById(id);
        places.push_back(instance && room->Holds(instance)
                             ? Restore(reader, *instance)
                             : RollbackState_ResurrectInstance(reader, *room, id));
    }
    RestorePlaces(*room, places);
    RestoreObjectOrder(ReadIds(ids));
    reader.ResolveInstanceRefs();
    room->RemoveDeadInstances(false);
    return true;
} catch (const DamagedData& damage) {
    DebugConsole.Output("%s\n", damage.what());
    return false;
}

bool RollbackState_ReadInstances(ByteReader& records, std::vector<CInstance*>& instances) try {
    RollbackReader reader(records);
    for (int32_t left = records.ReadCount(sizeof(int32_t)); left > 0; --left) {
        auto* instance = new CInstance(0, 0, 0, InternalObjectIndex, false);
        const SavedPlace place = reader.ReadInstance(*instance, true);
        instance->sortedDepth = place.sortedDepth;
        instance->layer = place.layer;
        instance->instanceFlags = place.flags;
        instances.push_back(instance);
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
