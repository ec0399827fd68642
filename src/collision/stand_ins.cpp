// Holds the place of collisions: nothing is tracked yet, and whoever asks what an instance touches is told
// so.
#include "collision/collision_events.h"
#include "collision/collision_tree.h"
#include "object/instance.h"
#include "object/upcalls.h"
#include "value/upcalls.h"

bool g_AllObjectsTracked = false;

void CreateColPairs() {}
void FreeColPairs() {}
void CollisionTree_Insert(CInstance*) {}
void CollisionTree_Remove(CInstance*) {}
void CollisionTree_Reset() {}
void CollisionTree_Rebuild(bool) {}
void CInstance::MarkCollisionDirty() {}
void HandleCollision() {}

void Compute_BoundingBox(CInstance*, bool) { Error_Raise("Bounding boxes are not available yet"); }
bool CInstance::CollidePoint(float, float, bool) {
    Error_Raise("Collisions are not available yet");
    return false;
}
