// An instance is one live copy of an object in a room: where it stands, how it moves and looks, and the
// game's own variables. Rooms make them, events and motion act on them, and the collector frees them once a
// room has let go of them. Change a value that other things hang on (position, sprite, scale ...) only
// through its setter, which keeps the collision tree and the bounding box in step.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "core/containers/linked_lists.h"
#include "object/depth_index.h"
#include "object/instance_list.h"
#include "script/builtin_row.h"
#include "value/objects/script_object.h"

class CCode;
class CObject;
class CPhysicsObject;
class CRoom;
class CSkeletonInstance;
struct RTreeNode;

enum InstanceFlags : uint32_t {
    INSTANCE_DESTROYED = 0x1, // leaves the room at the end of the stage
    INSTANCE_DEACTIVATED = 0x2,
    INSTANCE_CREATE_RAN = 0x4,
    INSTANCE_BBOX_DIRTY = 0x8, // the bounding box must be computed before it is read
    INSTANCE_VISIBLE = 0x10,
    INSTANCE_SOLID = 0x20,
    INSTANCE_PERSISTENT = 0x40,
    INSTANCE_DESTROY_RAN = 0x80, // the Destroy and Clean Up events
    INSTANCE_PRECISE = 0x200,    // collides by its mask, not by its box; set with the bounding box
    INSTANCE_ON_LAYER = 0x400,   // `layer` is the layer that it is on
    INSTANCE_TIMELINE_RUNNING = 0x800,
    INSTANCE_TIMELINE_LOOP = 0x1000,
    INSTANCE_OUTSIDE_ROOM = 0x2000,
    INSTANCE_SIMPLE_DRAW = 0x4000, // neither scaled nor rotated, coloured or translucent
    INSTANCE_IN_COLLISION_TREE = 0x8000,
    INSTANCE_SEQUENCE_CREATED = 0x10000,
    INSTANCE_IN_SEQUENCE = 0x20000,
    INSTANCE_OBJECT_CHANGED = 0x40000,      // is in ChangedObjectList
    INSTANCE_IN_DEACTIVATED_LIST = 0x80000, // of its room, and in no list of its object
    INSTANCE_DESTROY_PENDING = 0x100000,    // a rollback session will destroy it later
    INSTANCE_MANAGED = 0x200000,            // a rollback session looks after it
    INSTANCE_PENDING_RUNS_EVENT = 0x400000, // the later destroy runs the Destroy event
    INSTANCE_CLEANED_UP = 0x800000,         // its Clean Up event has run, or is running
    INSTANCE_FRAMES_LED = 0x1000000,        // a sequence has moved its sprite on in the last step
    INSTANCE_AWAITS_CREATE = 0x2000000,     // whose event has not begun: its last events would find nothing

    INSTANCE_DEAD = INSTANCE_DESTROYED | INSTANCE_DESTROY_PENDING,
    INSTANCE_DEAD_OR_INACTIVE = INSTANCE_DEAD | INSTANCE_DEACTIVATED,
};

constexpr int ALARM_COUNT = 12;

// What only instances need that follow a path or run a timeline.
struct InstanceMotionState : EngineObject {
    int32_t path_index = -1;
    float path_position = 0; // 0 to 1
    float path_positionprevious = 0;
    float path_speed = 0;
    float path_scale = 0;
    float path_orientation = 0;
    int32_t path_endaction = 0;
    float pathOriginX = 0; // where the path's first point lies in the room
    float pathOriginY = 0;

    int32_t timeline_index = -1;
    float timelinePositionPrevious = 0;
    float timeline_position = 0;
    float timeline_speed = 1;
    bool timelinePositionWritten = false; // since its step began
};

// One of the lists in which an instance stands for its object or an ancestor of it.
struct FamilyPlace {
    SLinkedList<CInstance*>* list;
    SLinkedList<CInstance*>::Node* node;
};

class CInstance : public WZObjectBase {
  public:
    // The room that it is made for enters it into its lists and into the table of ids.
    CInstance(float x, float y, int32_t id, int32_t object_index, bool joinObjectLists);
    ~CInstance() override;

    bool Has(uint32_t anyOf) const { return instanceFlags & anyOf; }
    void Set(uint32_t these, bool on = true) {
        instanceFlags = on ? instanceFlags | these : instanceFlags & ~these;
    }
    // Neither destroyed nor deactivated: events, motion and collisions reach it.
    bool IsAlive() const { return !Has(INSTANCE_DEAD_OR_INACTIVE); }

    // Game code can hold on to an instance and run as it after it has left its room, and some instances never
    // had one. Such an instance keeps its values, but must join no list, no layer and no tree: nothing would
    // ever take it out again.
    bool IsInARoom() const { return roomLink.list; }
    bool IsInCurrentRoom() const; // not in a persistent one that rests

    // --- what every pass over instances looks at ---
    uint32_t instanceFlags = INSTANCE_SIMPLE_DRAW; // InstanceFlags
    int32_t object_index;
    CObject* object = nullptr; // null when object_index names none
    int64_t creationPass;      // EventPassCounter when it was made: passes that began before leave it out
    int64_t turn = 0;          // in the lists of its object, the lower comes first
    InstanceLink objectLink;   // among the instances of its object
    InstanceLink roomLink;     // in the room's active or deactivated list
    int32_t id;

    // --- place and motion ---
    float x, y;
    float xprevious, yprevious; // before the last movement
    float xstart, ystart;
    float hspeed = 0, vspeed = 0;
    float direction = 0; // degrees, 0 to 360
    float speed = 0;
    float friction = 0;
    float gravity = 0;
    float gravity_direction = 270;
    std::unique_ptr<InstanceMotionState> motionState; // made when one of its values is first set

    // --- looks ---
    int32_t sprite_index = -1;
    int32_t mask_index = -1; // -1: the sprite is the mask
    float image_index = 0;
    float image_speed = 1;
    float image_xscale = 1, image_yscale = 1;
    float image_angle = 0;
    float image_alpha = 1;
    uint32_t image_blend = 0xFFFFFF;
    float knownFrameCount = -1; // of a skeleton sprite, when GetImageIndex last asked
    float sequencePosition = 0; // the head, for sprites whose frames come from a sequence
    float sequencePositionPrevious = 0;
    float sequenceDirection = 1;
    CSkeletonInstance* skeleton = nullptr; // owned

    float depth = 0;
    float sortedDepth = 0; // by which it was last put into the room's list
    int32_t layer = -1;

    // --- bounding box, good while INSTANCE_BBOX_DIRTY is not set ---
    float bbox_left = 0, bbox_top = 0, bbox_right = 0, bbox_bottom = 0;

    int32_t alarm[ALARM_COUNT]; // steps to go, -1 for off

    // --- where others keep notes about it ---
    int32_t lastCollisionPass = -1;
    uint32_t lastStop = 0;               // collision: its number among those who were put back
    uint16_t m_nMouseOver = 0;           // input: whether the pointer was over it
    InstanceLink collisionCandidateLink; // collision: to be looked at in the next collision pass
    InstanceLink treeUpdateLink;         // collision: its entry in the tree is out of date
    RTreeNode* treeNode = nullptr;       // collision: where the tree keeps its entry
    InstanceLink changedObjectLink;      // the lists at the end of this header
    InstanceLink activationLink;
    InstanceLink depthLink;
    int64_t changeTurn = 0; // among those who are on their way to other lists, see newcomers.h
    // In the lists of its object and all ancestors.
    std::vector<FamilyPlace, EngineAllocator<FamilyPlace>> familyPlaces;
    CPhysicsObject* physicsObject = nullptr; // owned
    WZObjectBase* ownerSequence = nullptr;   // the sequence instance that made it
    CCode* creationCode = nullptr;           // of its place in the room; not owned
    CCode* preCreationCode = nullptr;
    int64_t destroyFrame = -1; // when a rollback session was asked to destroy it

    // --- the object ---
    void SetObject(int32_t index, bool joinObjectLists);
    // Keeps the place in the old object's lists until the end of the stage, so that walks over them go on.
    void ChangeObjectDeferred(int32_t index);
    // With its events. A runtime error when the object does not exist.
    void ChangeObject(int32_t index, bool performEvents);
    void CopyFrom(const CInstance& source, bool joinObjectLists);
    // As if it had just been made, but for those who know it already. It must be in no list.
    void BeginAnew(int32_t index);

    // --- life ---
    // With its events. The room removes it at the end of the stage.
    void Destroy();
    void CleanUp(); // the event, once in its life
    void Activate();
    void Deactivate();
    void SetDeactivated(bool on); // without telling ActivationChangeList
    void Unlink();                // takes it off every list
    void AddToIdMap();
    void RemoveFromIdMap();

    // --- setters that keep the rest in step ---
    void SetPosition(float newX, float newY);
    void SetImageAngle(float value);
    void SetImageXScale(float value);
    void SetImageYScale(float value);
    void SetSpriteIndex(int32_t index);
    void SetMaskIndex(int32_t index);
    void SetSolid(bool on);
    void SetDepth(float value); // is put in its new place at the end of the stage
    void SetDirection(float value);
    void SetSpeed(float value);
    void SetHSpeed(float value);
    void SetVSpeed(float value);
    void UpdateSimpleDrawFlag(); // after a change of scale, angle, colour or alpha
    void MarkShapeChanged();     // after any other change of what it collides with

    InstanceMotionState& MotionState(); // made when missing
    void SetPathIndex(int32_t value) { MotionState().path_index = value; }
    void SetPathPosition(float value);
    void SetPathPositionPrevious(float value);
    void SetPathSpeed(float value) { MotionState().path_speed = value; }
    void SetPathScale(float value) { MotionState().path_scale = value; }
    void SetPathOrientation(float value) { MotionState().path_orientation = value; }
    void SetPathEndAction(int32_t value) { MotionState().path_endaction = value; }
    void SetPathOriginX(float value) { MotionState().pathOriginX = value; }
    void SetPathOriginY(float value) { MotionState().pathOriginY = value; }
    void SetTimelineIndex(int32_t value) { MotionState().timeline_index = value; }
    void SetTimelinePositionPrevious(float value) { MotionState().timelinePositionPrevious = value; }
    void SetTimelinePosition(float value) {
        MotionState().timeline_position = value;
        MotionState().timelinePositionWritten = true;
    }
    void SetTimelineSpeed(float value) { MotionState().timeline_speed = value; }

    // --- getters that do more than read ---
    float GetImageIndex();
    float GetImageNumber();
    int32_t GetAlarm(int32_t number) const; // -1 for a number that is none
    void SetAlarm(int32_t number, int32_t value);
    CSkeletonInstance* GetSkeletonInstance(); // made when the sprite has one; null for other sprites
    bool HasShape() const;                    // a sprite or a mask: without, it is a point

    // --- collision defines this ---
    void MarkCollisionDirty(); // the tree and the next collision pass must look at it again

    // --- motion defines these ---
    void UpdateHVSpeed();        // hspeed and vspeed from direction and speed
    void UpdateDirectionSpeed(); // and back
    bool AdvancePath();          // true at an end of the path

    // --- physics defines this ---
    void CreatePhysicsBody(CRoom* room); // when its object asks for one

    // --- what the collector asks for ---
    bool GCMark(uint32_t* bitmap, int bitCount) override;
    void DetachWeakRefs() override;

  private:
    void TakeFromObject();
    void ChangeTransform(float& field, float value);
    void CopyLooks(const CInstance& source);
    void CopyPlace(const CInstance& source);
    void CopyVariables(const CInstance& source);
    void DropSkeleton();
    void LeaveCollisionTree();
    void LeaveEverything();
};

// Null for null, and for objects that are no instances.
inline CInstance* Object_AsInstance(WZObjectBase* object) {
    return object && object->objectKind == OBJECT_INSTANCE ? static_cast<CInstance*>(object) : nullptr;
}
// Built-in functions are told their caller as a CInstance, but structs can call them too: only what this
// answers may be used as an instance.
inline CInstance* Caller_AsInstance(CInstance* caller) { return Object_AsInstance(Caller_Object(caller)); }
int32_t Instance_GetDepth(CInstance* caller); // where a caller draws: its own depth, or that of the drawing

// Instances keep their turn while they sleep or rest in another room, and come back to it.
int64_t Instance_NextTurn(); // behind all others

// --- all instances by id ---
extern int32_t LastInstanceID; // ids grow and are never used again; those below 100000 name objects
CInstance* CInstance_FindById(int32_t id); // in any state; null when there is none
void CInstance_FreeIdHash();               // deletes all that are left, at shutdown

// --- the instances of a room ---

// Filled either by depth or in order of arrival, never both ways.
class RoomInstanceList : private InstanceList<&CInstance::roomLink> {
  public:
    using InstanceList::AddLast, InstanceList::Contains, InstanceList::Count, InstanceList::IsEmpty;
    using InstanceList::begin, InstanceList::end, InstanceList::First, InstanceList::Last;
    using InstanceList::Next, InstanceList::Previous;

    void AddByDepth(CInstance* instance); // after all of the same depth
    bool Remove(CInstance* instance);     // false when it is not in this list
    static void Leave(CInstance* instance);

  private:
    DepthIndex<float, CInstance> byDepth;
};

// The part of a live room that this folder works on; the room owns it.
struct RoomInstances {
    RoomInstanceList active;      // the smallest depth first, instances of equal depth in order of arrival
    RoomInstanceList deactivated; // in order of arrival
    bool persistent = false;      // the room stays as it is while others are played

    bool Holds(const CInstance* instance) const {
        return active.Contains(instance) || deactivated.Contains(instance);
    }
    void InsertByDepth(CInstance* instance); // into the active list
    void Add(CInstance* instance);           // the same for a new one, which gets its place in the id table
};
// Of the current room, null while there is none. Room_SetCurrent keeps it right.
extern RoomInstances* CurrentInstances;
inline bool CInstance::IsInCurrentRoom() const { return CurrentInstances && CurrentInstances->Holds(this); }

// How many instances a rollback session will destroy later.
extern int32_t PendingDestroyCount;

// --- what the end of the stage puts in order ---

// Lists stay as they are while game code runs. What it changes is noted here, in the order of the changes.
extern InstanceList<&CInstance::changedObjectLink> ChangedObjectList;
extern InstanceList<&CInstance::activationLink> ActivationChangeList;
extern InstanceList<&CInstance::depthLink> DepthChangeList;
// Destroyed ones, which the room removes. Their depth means nothing any more, so they share its link.
extern InstanceList<&CInstance::depthLink> DeadInstances;
void Instance_MarkDestroyed(CInstance* instance); // without any event
// Moves an instance of the first one to its new object's lists, and to its new place in the room.
void CInstance_ApplyObjectChange(CInstance* instance);
// An instance that is about to go leaves all of them, and its room's list.
void Instance_NotifyDestroyed(CInstance* instance);
