#include "collision/collision_tree.h"

#include <algorithm>

#include "collision/bounding_boxes.h"
#include "object/objects.h"

RTree g_CollisionTree;
InstanceList<&CInstance::treeUpdateLink> g_PendingTreeUpdates;
InstanceList<&CInstance::collisionCandidateLink> g_CollisionCandidates;
bool g_AllObjectsTracked = false;

// --- who belongs in the tree -------------------------------------------------------------------------------

namespace {

// Whoever is there stays: one that has changed is asked for as what it was, too, until the stage ends.
bool Belongs(const CInstance& instance) {
    return instance.object &&
           (instance.treeNode || g_AllObjectsTracked || instance.object->NeedsCollisionTree() ||
            instance.Has(INSTANCE_SOLID)) &&
           instance.IsInCurrentRoom();
}

void PutIntoTree(CInstance* instance) {
    const auto [left, right] = std::minmax(instance->bbox_left, instance->bbox_right);
    const auto [top, bottom] = std::minmax(instance->bbox_top, instance->bbox_bottom);
    g_CollisionTree.Remove(instance);
    // One that game code has put nowhere, at a position that is not a number, can touch nothing.
    if (left <= right && top <= bottom) g_CollisionTree.Insert(instance, {left, top, right, bottom});
}

} // namespace

void CInstance::MarkCollisionDirty() {
    if (!Belongs(*this)) return;
    g_PendingTreeUpdates.Remove(this);
    g_PendingTreeUpdates.AddFirst(this);
    Instance_MarkCollisionCandidate(this);
}

void Instance_MarkCollisionCandidate(CInstance* instance) {
    const CObject* object = instance->object;
    if (!object || !object->hasCollisionEvents || !instance->IsInCurrentRoom()) return;
    g_CollisionCandidates.Remove(instance);
    g_CollisionCandidates.AddFirst(instance);
}

namespace {

// A skeleton's own box is taken when the tree is next searched: as it takes a pose, game code runs.
void AwaitSkeletonBox(CInstance* instance) {
    const CSprite* sprite = Sprite_Get(instance->sprite_index);
    if (sprite && sprite->type == SPRITE_SKELETON) instance->MarkCollisionDirty();
}

void EnterIfMissing(CInstance* instance) {
    if (!instance->IsAlive() || !instance->object || !Instance_GetMaskSprite(*instance)) return;
    instance->object->InheritCollisionTracking(); // it may have got its parent at run time
    if (instance->treeNode) return;
    if (instance->Has(INSTANCE_BBOX_DIRTY)) Compute_BoundingBox(instance, false);
    PutIntoTree(instance);
    AwaitSkeletonBox(instance);
}

// Instances that are on their way to the lists of an object are found there too late.
void EnterNewcomers() {
    for (CInstance* instance : ChangedObjectList)
        instance->MarkCollisionDirty();
    for (CInstance* instance : ActivationChangeList)
        instance->MarkCollisionDirty();
}

} // namespace

void CollisionTree_Track(CObject& object) {
    if (g_AllObjectsTracked || object.NeedsCollisionTree()) return;
    object.MarkCollisionTracked();
    for (CInstance* instance : object.instancesWithDescendants)
        EnterIfMissing(instance);
    EnterNewcomers();
}

void CollisionTree_TrackAll() {
    if (g_AllObjectsTracked) return;
    g_AllObjectsTracked = true;
    // No object is left out: entering an instance that has just changed can mark one that is still to come.
    for (auto& entry : ObjectTable) {
        entry.value->collisionTracked = true;
        for (CInstance* instance : entry.value->instances)
            EnterIfMissing(instance);
    }
    EnterNewcomers();
}

// --- single instances --------------------------------------------------------------------------------------

void CollisionTree_Insert(CInstance* instance) {
    if (instance->object) instance->object->InheritCollisionTracking();
    Compute_BoundingBox(instance, true);
    Instance_MarkCollisionCandidate(instance);
    AwaitSkeletonBox(instance);
}

void CollisionTree_Update(CInstance* instance) {
    if (Belongs(*instance) && (instance->IsAlive() || instance->treeNode)) PutIntoTree(instance);
}

void CollisionTree_Remove(CInstance* instance) {
    g_CollisionTree.Remove(instance);
    g_PendingTreeUpdates.Remove(instance);
    g_CollisionCandidates.Remove(instance);
}

// --- the whole tree ----------------------------------------------------------------------------------------

void CollisionTree_Flush() {
    if (g_PendingTreeUpdates.IsEmpty()) return;
    GatheredInstances moved;
    for (CInstance* instance : g_PendingTreeUpdates)
        moved.push_back(instance);
    g_PendingTreeUpdates.Clear();
    for (CInstance* instance : moved) {
        if (!instance->IsAlive()) continue;
        if (Instance_TakeSkeletonBox(*instance))
            CollisionTree_Update(instance);
        else
            Compute_BoundingBox(instance, true);
    }
}

TreeBox CollisionTree_Around(float left, float top, float right, float bottom) {
    const float edge = InclusiveBBoxCollision ? 1 : 0;
    return {std::min(left, right) - edge, std::min(top, bottom) - edge, std::max(left, right) + edge,
            std::max(top, bottom) + edge};
}

void CollisionTree_Reset() {
    g_CollisionTree.Clear();
    g_PendingTreeUpdates.Clear();
    g_CollisionCandidates.Clear();
}

void CollisionTree_Rebuild(bool forgetTracking) {
    g_CollisionTree.Clear();
    if (forgetTracking) {
        g_AllObjectsTracked = false;
        for (auto& entry : ObjectTable)
            entry.value->collisionTracked = false;
    }
    if (!CurrentInstances) return;
    for (CInstance* instance : CurrentInstances->active) {
        if (instance->object) instance->object->InheritCollisionTracking();
        instance->MarkShapeChanged();
        if (instance->IsAlive()) Compute_BoundingBox(instance, true);
    }
}
