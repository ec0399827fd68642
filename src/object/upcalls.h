// What objects and instances expect of the floors above them, besides the members that instance.h groups
// under those floors' names.
#pragma once

class CInstance;
class CSkeletonInstance;
class CSprite;
class RoomLayer;
class WZObjectBase;

// --- skeleton

CSkeletonInstance* Skeleton_NewInstance(int sprite); // null unless the sprite has a skeleton
CSkeletonInstance* Skeleton_CopyInstance(const CSkeletonInstance* skeleton);
void Skeleton_DeleteInstance(CSkeletonInstance* skeleton);
bool Skeleton_IsOfSprite(const CSkeletonInstance* skeleton, const CSprite& sprite); // until that is replaced
float Skeleton_GetFrameCount(const CSkeletonInstance* skeleton, const CSprite& sprite); // of what it plays
void Skeleton_ScaleFrame(CSkeletonInstance* skeleton, float factor);

// --- collision

// Refreshes the box and its flags; with `updateTree` also the instance's entry in the collision tree.
void Compute_BoundingBox(CInstance* instance, bool updateTree);
void CollisionTree_Insert(CInstance* instance);
void CollisionTree_Remove(CInstance* instance);
extern bool g_AllObjectsTracked; // every instance is in the tree
void CollisionEvents_Prepare();  // after any change of the objects' events
void CollisionEvents_Free();

// --- room

bool Room_IsBeginningOrEnding(); // the events that begin or end the current room are running

// The layers of the current room.
RoomLayer* Room_FindLayer(int id); // null when there is none
RoomLayer* Room_FindLayer(const char* name);
float Room_GetLayerDepth(const RoomLayer* layer);
// Null: on the layer of its depth, which is made when there is none. Does nothing in games without layers.
void Room_AddToLayer(CInstance* instance, RoomLayer* layer);

// --- physics

void Instance_FreePhysicsBody(WZObjectBase* instance); // if it has one
void CreateColPairs();                                 // after any change of the objects' events
void FreeColPairs();
