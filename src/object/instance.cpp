#include "object/instance.h"

#include <algorithm>
#include <cmath>

#include "core/check.h"
#include "core/containers/robin_hood_map.h"
#include "core/game_format.h"
#include "object/events.h"
#include "object/instances/instance_services.h"
#include "object/objects.h"
#include "object/upcalls.h"
#include "value/collector/collector.h"
#include "value/objects/method_prototype.h"
#include "vm/upcalls.h"

int32_t LastInstanceID = FIRST_INSTANCE_ID;
int32_t PendingDestroyCount = 0;
RoomInstances* CurrentInstances = nullptr;
InstanceList<&CInstance::changedObjectLink> ChangedObjectList;
InstanceList<&CInstance::activationLink> ActivationChangeList;
InstanceList<&CInstance::depthLink> DepthChangeList;
InstanceList<&CInstance::depthLink> DeadInstances;

namespace {

WZObjectBase* InstancePrototype = nullptr;

WZObjectBase* GetPrototype() {
    if (!InstancePrototype) {
        GC_ClearAtShutdown(InstancePrototype);
        InstancePrototype = Method_CreatePrototype();
        InstancePrototype->className = "[[Instance]]";
    }
    return InstancePrototype;
}

} // namespace

// --- beginning and end -------------------------------------------------------------------------------------

static_assert(sizeof(CInstance) <= EngineObject::LARGEST_IN_POOLS, "games make them by the thousand");

CInstance::CInstance(float x, float y, int32_t id, int32_t object_index, bool joinObjectLists)
    : WZObjectBase(OBJECT_INSTANCE), object_index(object_index), creationPass(EventPassCounter), id(id), x(x),
      y(y), xprevious(x), yprevious(y), xstart(x), ystart(y) {
    std::ranges::fill(alarm, -1);
    SetPrototype(GetPrototype());
    SetObject(object_index, joinObjectLists);
}

// Instances that the collector frees have left everything before, in DetachWeakRefs: this may run on its
// thread.
CInstance::~CInstance() { LeaveEverything(); }

void CInstance::LeaveEverything() {
    Instance_NotifyDestroyed(this);
    if (physicsObject) Instance_FreePhysicsBody(this);
    LeaveCollisionTree();
    Object_RemoveInstance(this);
    DropSkeleton();
    ownerSequence = nullptr;
    CHECK_RULE(!objectLink.list && !roomLink.list && !depthLink.list && !activationLink.list &&
                   !changedObjectLink.list && !treeUpdateLink.list && !collisionCandidateLink.list &&
                   !treeNode,
               "no list holds an instance that is gone");
}

void CInstance::LeaveCollisionTree() {
    if (treeNode || treeUpdateLink.list || collisionCandidateLink.list) CollisionTree_Remove(this);
}

void CInstance::Unlink() {
    Instance_NotifyDestroyed(this);
    LeaveCollisionTree();
    Object_RemoveInstance(this);
    object = nullptr;
}

void Instance_NotifyDestroyed(CInstance* instance) {
    ActivationChangeList.Remove(instance);
    InstanceList<&CInstance::depthLink>::Leave(instance);
    if (ChangedObjectList.Remove(instance)) instance->Set(INSTANCE_OBJECT_CHANGED, false);
    if (!instance->roomLink.list) return;
    RoomInstanceList::Leave(instance);
    g_ActiveSnapshotStale = g_DeactivatedSnapshotStale = true;
}

bool CInstance::GCMark(uint32_t* bitmap, int bitCount) {
    if (!WZObjectBase::GCMark(bitmap, bitCount)) return false;
    GC_QueueMark(ownerSequence);
    return true;
}

void CInstance::DetachWeakRefs() {
    CHECK_RULE(CInstance_FindById(id) != this, "an instance that can be found by its id stays alive");
    LeaveEverything();
    WZObjectBase::DetachWeakRefs();
}

// --- instances by id ---------------------------------------------------------------------------------------

namespace {

CRobinHoodMap<int32_t, CInstance*>& InstanceIDMap() {
    static CRobinHoodMap<int32_t, CInstance*> map(512);
    return map;
}

// In front of the map. Ids are given in turn, so those that are in use seldom want the same place.
struct KnownInstance {
    int32_t id;
    CInstance* instance; // null for an empty place
};
KnownInstance KnownInstances[4096];

KnownInstance& KnownPlaceOf(int32_t id) {
    return KnownInstances[static_cast<uint32_t>(id) % std::size(KnownInstances)];
}

} // namespace

CInstance* CInstance_FindById(int32_t id) {
    if (id < 0) return nullptr;
    if (const KnownInstance& known = KnownPlaceOf(id); known.id == id && known.instance)
        return known.instance;
    auto* entry = InstanceIDMap().Find(id);
    return entry ? entry->value : nullptr;
}

// Game code asks this whenever it reaches for a variable of another instance.
[[gnu::flatten]] WZObjectBase* Instance_LiveById(int target) {
    CInstance* instance = target >= FIRST_INSTANCE_ID ? CInstance_FindById(target) : nullptr;
    return instance && !instance->Has(INSTANCE_DEAD) ? instance : nullptr;
}

[[gnu::flatten]] WZObjectBase* Instance_ActiveById(int target) {
    CInstance* instance = target >= FIRST_INSTANCE_ID ? CInstance_FindById(target) : nullptr;
    return instance && instance->IsAlive() ? instance : nullptr;
}

void CInstance::AddToIdMap() {
    InstanceIDMap().Insert(id, this);
    KnownPlaceOf(id) = {id, this};
}

void CInstance::RemoveFromIdMap() {
    const auto* entry = InstanceIDMap().Find(id); // also ids that nobody could ask for
    if (!entry || entry->value != this) return;
    InstanceIDMap().Remove(id);
    if (KnownPlaceOf(id).id == id) KnownPlaceOf(id) = {};
}

void CInstance_FreeIdHash() {
    std::vector<CInstance*> instances;
    for (auto& entry : InstanceIDMap())
        instances.push_back(entry.value);
    InstanceIDMap().Clear();
    std::ranges::fill(KnownInstances, KnownInstance{});
    for (CInstance* instance : instances) {
        if (instance->flags & OBJECT_ROOTED) GCObjectContainer_Remove(instance);
        delete instance;
    }
}

// --- the object --------------------------------------------------------------------------------------------

int64_t Instance_NextTurn() {
    static int64_t last = int64_t(1) << 32; // above all that saves hold
    return ++last;
}

void CInstance::SetObject(int32_t index, bool joinObjectLists) {
    Object_RemoveInstance(this);
    turn = Instance_NextTurn();
    object_index = index == -1 ? 0 : index;
    object = Object_Get(index);
    if (!object) return;
    if (joinObjectLists) Object_AddInstance(object, this);
    depth = static_cast<float>(object->depth);
    TakeFromObject();
    Set(INSTANCE_MANAGED, object->managed);
}

void CInstance::BeginAnew(int32_t index) {
    FreeContents();
    SetPrototype(GetPrototype());
    DropSkeleton();
    motionState.reset();
    ownerSequence = nullptr;
    creationCode = preCreationCode = nullptr;
    instanceFlags = INSTANCE_SIMPLE_DRAW;
    creationPass = EventPassCounter;
    lastCollisionPass = -1;
    m_nMouseOver = 0;
    destroyFrame = -1;
    SetObject(index, false);
}

void CInstance::ChangeObjectDeferred(int32_t index) {
    const bool isHere = IsInCurrentRoom(); // a room that rests catches up when it wakes
    if (isHere) {
        if (ChangedObjectList.AddLast(this)) changeTurn = Instance_NextTurn();
        Set(INSTANCE_OBJECT_CHANGED);
    } else {
        turn = Instance_NextTurn();
    }
    object_index = index;
    object = Object_Get(index);
    if (!object) return;
    if (!LayersEnabled) {
        depth = static_cast<float>(object->depth);
        if (isHere) DepthChangeList.AddLast(this);
    }
    TakeFromObject();
    if (physicsObject) Instance_FreePhysicsBody(this);
    if (isHere && object->usesPhysics) CreatePhysicsBody(nullptr);
}

void CInstance::TakeFromObject() {
    mask_index = object->maskIndex;
    SetSolid(object->solid);
    Set(INSTANCE_VISIBLE, object->visible);
    Set(INSTANCE_PERSISTENT, object->persistent);
    SetSpriteIndex(object->spriteIndex);
    MarkShapeChanged();
}

void CInstance_ApplyObjectChange(CInstance* instance) {
    Object_RemoveInstance(instance); // from the lists of the object that it was
    instance->Set(INSTANCE_OBJECT_CHANGED, false);
    if (!instance->Has(INSTANCE_SOLID)) instance->SetSolid(false); // it may leave the collision tree now
    instance->turn = Instance_NextTurn();
    // A deactivated one joins the new lists when it wakes.
    if (instance->object && !instance->Has(INSTANCE_IN_DEACTIVATED_LIST))
        Object_AddInstance(instance->object, instance);
    if (instance->Has(INSTANCE_DEACTIVATED) || !CurrentInstances) return;
    if (CurrentInstances->active.Remove(instance)) CurrentInstances->InsertByDepth(instance);
}

// --- the lists of a room -----------------------------------------------------------------------------------

void RoomInstanceList::AddByDepth(CInstance* instance) {
    if (instance->IsInARoom()) return;
    instance->sortedDepth = std::isnan(instance->depth) ? INFINITY : instance->depth;
    InsertAfter(byDepth.AddLast(instance->sortedDepth, instance), instance);
    const CInstance *before = Previous(instance), *behind = Next(instance);
    CHECK_RULE((!before || before->sortedDepth <= instance->sortedDepth) &&
                   (!behind || behind->sortedDepth > instance->sortedDepth),
               "the index by depth agrees with the order of the room's instances");
    RoomNumbers_Join(*this, instance);
}

bool RoomInstanceList::Remove(CInstance* instance) {
    if (!Contains(instance)) return false;
    RoomNumbers_Leave(*this, instance);
    const auto ifEqual = [=](CInstance* neighbour) {
        return neighbour && neighbour->sortedDepth == instance->sortedDepth ? neighbour : nullptr;
    };
    if (!ifEqual(Next(instance))) byDepth.RemoveLast(instance->sortedDepth, ifEqual(Previous(instance)));
    return InstanceList::Remove(instance);
}

void RoomInstanceList::Leave(CInstance* instance) {
    auto* list = static_cast<InstanceList*>(const_cast<void*>(instance->roomLink.list));
    if (list) static_cast<RoomInstanceList*>(list)->Remove(instance);
}

void RoomInstances::InsertByDepth(CInstance* instance) {
    active.AddByDepth(instance);
    g_ActiveSnapshotStale = true;
}

void RoomInstances::Add(CInstance* instance) {
    GCObjectContainer_Add(instance);
    InsertByDepth(instance);
    instance->AddToIdMap();
}

// --- copies ------------------------------------------------------------------------------------------------

namespace {

// They tell of lists that the copy is not in.
constexpr uint32_t MEMBERSHIP =
    INSTANCE_OBJECT_CHANGED | INSTANCE_IN_DEACTIVATED_LIST | INSTANCE_IN_COLLISION_TREE;
// A copy begins its own life, even one that is made while the original dies.
constexpr uint32_t OTHER_LIFE = INSTANCE_DEAD | INSTANCE_DESTROY_RAN | INSTANCE_CLEANED_UP |
                                INSTANCE_PENDING_RUNS_EVENT | INSTANCE_AWAITS_CREATE;

} // namespace

void CInstance::CopyFrom(const CInstance& source, bool joinObjectLists) {
    Object_RemoveInstance(this);
    object_index = source.object_index;
    object = source.object;
    if (joinObjectLists && object) Object_AddInstance(object, this);

    id = source.id;
    CopyLooks(source);
    CopyPlace(source);
    std::ranges::copy(source.alarm, alarm);
    CopyVariables(source);
    const LifeChange change(*this);
    instanceFlags = (source.instanceFlags & ~(MEMBERSHIP | OTHER_LIFE)) | (instanceFlags & MEMBERSHIP);
    if (source.motionState) {
        MotionState() = *source.motionState;
        SetPathPosition(source.motionState->path_position);
        SetPathPositionPrevious(source.motionState->path_positionprevious);
    }
    creationCode = source.creationCode;
    preCreationCode = source.preCreationCode;
    layer = source.layer;
    if (Has(INSTANCE_BBOX_DIRTY)) MarkCollisionDirty();
}

void CInstance::CopyLooks(const CInstance& source) {
    knownFrameCount = -1;
    sprite_index = source.sprite_index;
    mask_index = source.mask_index;
    image_index = source.image_index;
    image_speed = source.image_speed;
    image_xscale = source.image_xscale;
    image_yscale = source.image_yscale;
    image_angle = source.image_angle;
    image_alpha = source.image_alpha;
    image_blend = source.image_blend;
    sequencePosition = source.sequencePosition;
    sequencePositionPrevious = source.sequencePositionPrevious;
    sequenceDirection = source.sequenceDirection;
    depth = source.depth;
    DropSkeleton();
    if (source.skeleton) skeleton = Skeleton_CopyInstance(source.skeleton);
}

void CInstance::CopyPlace(const CInstance& source) {
    x = source.x;
    y = source.y;
    xprevious = source.xprevious;
    yprevious = source.yprevious;
    xstart = source.xstart;
    ystart = source.ystart;
    hspeed = source.hspeed;
    vspeed = source.vspeed;
    direction = source.direction;
    speed = source.speed;
    friction = source.friction;
    gravity = source.gravity;
    gravity_direction = source.gravity_direction;
    bbox_left = source.bbox_left;
    bbox_top = source.bbox_top;
    bbox_right = source.bbox_right;
    bbox_bottom = source.bbox_bottom;
}

void CInstance::CopyVariables(const CInstance& source) {
    if (!source.Variables()) return;
    if (Variables()) {
        FreeContents();
        SetPrototype(source.prototype);
    }
    OwnerScope owner(this);
    for (const VariableMap::Entry& variable : *source.Variables())
        RValue_CopyConstruct(GetOrAddVar(variable.key), *variable.value);
}

// --- setters -----------------------------------------------------------------------------------------------

void CInstance::MarkShapeChanged() {
    Set(INSTANCE_BBOX_DIRTY);
    MarkCollisionDirty();
}

void CInstance::SetPosition(float newX, float newY) {
    // A skeleton has a pose of its own, which may have changed the shape in place.
    if (newX == x && newY == y && !GetSkeletonInstance()) return;
    x = newX;
    y = newY;
    MarkShapeChanged();
}

void CInstance::SetSolid(bool on) {
    Set(INSTANCE_SOLID, on);
    if (on) {
        MarkShapeChanged();
    } else if (!g_AllObjectsTracked && !(object && object->NeedsCollisionTree()) &&
               !Has(INSTANCE_OBJECT_CHANGED)) { // who is still asked for as what it was
        LeaveCollisionTree();
    }
}

void CInstance::SetMaskIndex(int32_t index) {
    if (mask_index == index) return;
    mask_index = index;
    MarkShapeChanged();
}

void CInstance::ChangeTransform(float& field, float value) {
    if (field == value) return;
    field = value;
    UpdateSimpleDrawFlag();
    MarkShapeChanged();
}
void CInstance::SetImageAngle(float value) { ChangeTransform(image_angle, value); }
void CInstance::SetImageXScale(float value) { ChangeTransform(image_xscale, value); }
void CInstance::SetImageYScale(float value) { ChangeTransform(image_yscale, value); }

void CInstance::UpdateSimpleDrawFlag() {
    Set(INSTANCE_SIMPLE_DRAW, image_xscale == 1 && image_yscale == 1 && image_angle == 0 &&
                                  image_blend == 0xFFFFFF && image_alpha == 1);
}

void CInstance::SetDepth(float value) {
    if (depth == value) return;
    depth = value;
    if (IsInCurrentRoom() && !Has(INSTANCE_DESTROYED)) DepthChangeList.AddLast(this);
}

void CInstance::SetDirection(float value) {
    direction = std::fmod(value, 360.0f);
    if (direction < 0) direction += 360;
    if (direction >= 360) direction = 0; // it was too small to matter
    UpdateHVSpeed();
}

void CInstance::SetSpeed(float value) {
    if (speed == value) return;
    speed = value;
    UpdateHVSpeed();
}

void CInstance::SetHSpeed(float value) {
    if (hspeed == value) return;
    hspeed = value;
    UpdateDirectionSpeed();
}

void CInstance::SetVSpeed(float value) {
    if (vspeed == value) return;
    vspeed = value;
    UpdateDirectionSpeed();
}

InstanceMotionState& CInstance::MotionState() {
    if (!motionState) motionState = std::make_unique<InstanceMotionState>();
    return *motionState;
}
void CInstance::SetPathPosition(float value) { MotionState().path_position = std::clamp(value, 0.0f, 1.0f); }
void CInstance::SetPathPositionPrevious(float value) {
    MotionState().path_positionprevious = std::clamp(value, 0.0f, 1.0f);
}

int32_t CInstance::GetAlarm(int32_t number) const {
    return number >= 0 && number < ALARM_COUNT ? alarm[number] : -1;
}
void CInstance::SetAlarm(int32_t number, int32_t value) {
    if (number >= 0 && number < ALARM_COUNT) alarm[number] = value;
}
