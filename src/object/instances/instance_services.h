// What game code and the engine do with instances by the handful: create them with their events, change and
// destroy them, count and find them, send them to sleep and wake them. All of it concerns the current room.
#pragma once

#include <cstdint>
#include <functional>
#include <vector>

#include "object/instance.h"

class RoomLayer;

// --- creation ---

// For a new instance of that object. During a rollback session the managed ones have a counter of their own,
// which is taken back with the frame: what a frame makes has the same id when it is played again.
int32_t Instance_NewId(int32_t object);
extern int32_t LastManagedInstanceID;

// What a new instance brings along, if anything.
struct InstanceOrigin {
    WZObjectBase* ownerSequence = nullptr; // the sequence instance that makes it
    WZObjectBase* variables = nullptr;     // a struct whose members become its first variables
};

// Make an instance and run its creation events. Null when nothing was made. An object that does not exist is
// a runtime error, as is a layer name that no layer has; a layer id that names none is only logged.
CInstance* Instance_CreateAtDepth(int32_t object, float x, float y, int32_t depth,
                                  const InstanceOrigin& origin = {});
CInstance* Instance_CreateOnLayer(int32_t object, float x, float y, int32_t layer,
                                  const InstanceOrigin& origin = {});
CInstance* Instance_CreateOnLayerName(int32_t object, float x, float y, const char* layer,
                                      const InstanceOrigin& origin = {});
// Its first events. The struct, if there is one, gives it variables before it is created.
void Instance_Begin(CInstance* instance, WZObjectBase* variables = nullptr);
// How every new instance enters the current room: into its lists, the table of ids, a layer (null: that of
// its depth) and the collision tree. The collector then leaves it alone until the room lets go of it.
void Instance_JoinRoom(CInstance* instance, RoomLayer* layer);
// Copies the members of a struct. Methods that were bound to the struct are bound to the instance instead.
void Instance_ApplyCreationStruct(CInstance* instance, WZObjectBase* variables);

// --- destruction and change ---

// `immediate`: at once also during a rollback session, which otherwise destroys its instances later.
void Instance_DestroyTarget(WZObjectBase* self, WZObjectBase* other, int32_t target, bool executeEvent,
                            bool immediate);
bool Instance_CanChangeInto(int32_t object); // false, after a runtime error, when there is no such object

// --- questions. Only living instances count ---

int32_t Instance_Count(WZObjectBase* self, WZObjectBase* other, int32_t target);
// The one of that number, from 0, among those that the target names; null when there are fewer.
CInstance* Instance_FindLiving(WZObjectBase* self, WZObjectBase* other, int32_t target, int32_t number);
CInstance* Instance_GetNth(int32_t number); // of the room, from 0, in any state; null when there is none
CInstance* Instance_Nearest(float x, float y, int32_t target); // null when there is none
CInstance* Instance_Furthest(float x, float y, int32_t target);

// --- sleep ---

void Instance_ActivateTarget(WZObjectBase* self, WZObjectBase* other, int32_t target);
void Instance_Activate(std::vector<CInstance*> sleepers); // in the order of their turns
void Instance_ActivateWhere(const std::function<bool(CInstance& sleeper)>& isMeant);

// The living and the deactivated instances of the room, gathered again only after something has changed. A
// list stays as it is while its caller walks it, even when that activates or deactivates instances, until the
// next request.
using InstanceSnapshot = std::vector<CInstance*>;
const InstanceSnapshot& Instance_ActiveSnapshot();
const InstanceSnapshot& Instance_DeactivatedSnapshot();
// Whoever changes the lists of a room says so.
extern bool g_ActiveSnapshotStale;
extern bool g_DeactivatedSnapshotStale;
