// The collision pass, and which objects take part in it.
#include "collision/collision_events.h"

#include <algorithm>
#include <vector>

#include "collision/bounding_boxes.h"
#include "collision/collision_tree.h"
#include "core/consoles.h"
#include "core/game_format.h"
#include "core/profiler_marks.h"
#include "core/time/timing.h"
#include "object/events.h"
#include "object/objects.h"

std::unordered_set<uint64_t> g_CollisionObjectPairs;
std::unordered_map<int32_t, int32_t> g_CollisionPartnerCounts;

namespace {

struct InstancePair {
    CInstance* candidate;
    CInstance* other;
};
std::vector<InstancePair> g_CollisionPairs; // of the pass at hand; keeps its memory
std::vector<InstancePair> g_WallsMet;       // of the pass at hand, by the last mover, who stands first
int32_t g_CollisionPassStamp = 0;

// --- which pairs could touch ---

const ObjectEvent* GetEventFor(const CInstance& instance, const CInstance& other) {
    return instance.object ? instance.object->GetEvent(EVENT_COLLISION, other.object_index) : nullptr;
}

void CollectPairsOf(CInstance* candidate) {
    const TreeBox box = CollisionTree_Around(candidate->bbox_left, candidate->bbox_top, candidate->bbox_right,
                                             candidate->bbox_bottom);
    g_CollisionTree.Search(box, [=](CInstance* other) {
        // Another candidate of this pass has found the pair before.
        const bool isNew = other != candidate && other->lastCollisionPass != g_CollisionPassStamp;
        if (isNew && (GetEventFor(*candidate, *other) || GetEventFor(*other, *candidate)))
            g_CollisionPairs.push_back({candidate, other});
        return true;
    });
}

// Its next frame can have another shape, though it does not move.
bool IsAnimatedShape(const CInstance& instance) {
    const CSprite* sprite = instance.Has(INSTANCE_PRECISE) ? Instance_GetMaskSprite(instance) : nullptr;
    return sprite && sprite->frameCount > 1;
}

void CollectPairs() {
    g_CollisionPairs.clear();
    CollisionTree_Flush();
    for (CInstance* candidate : g_CollisionCandidates) {
        if (candidate->IsAlive()) {
            CollectPairsOf(candidate);
            candidate->lastCollisionPass = g_CollisionPassStamp;
            if (IsAnimatedShape(*candidate)) continue;
        }
        g_CollisionCandidates.Remove(candidate);
    }
    ++g_CollisionPassStamp;
}

// --- what happens to a pair ---

void StepBack(CInstance& instance) {
    instance.SetPosition(instance.xprevious, instance.yprevious);
    if (instance.motionState) instance.SetPathPosition(instance.motionState->path_positionprevious);
}

void StepForward(CInstance& instance) {
    instance.SetPosition(instance.x + instance.hspeed, instance.y + instance.vspeed);
}

// Fits the box to where the instance is, for a while.
class PresentBox {
  public:
    explicit PresentBox(CInstance& instance)
        : instance(instance), found(Instance_GetBox(instance)), isOld(instance.Has(INSTANCE_BBOX_DIRTY)) {
        if (isOld) Compute_BoundingBox(&instance, false);
    }
    ~PresentBox() {
        if (!isOld) return;
        instance.bbox_left = found.left;
        instance.bbox_top = found.top;
        instance.bbox_right = found.right;
        instance.bbox_bottom = found.bottom;
        instance.Set(INSTANCE_BBOX_DIRTY);
    }
    PresentBox(const PresentBox&) = delete;
    PresentBox& operator=(const PresentBox&) = delete;

  private:
    CInstance& instance;
    const SpriteBox found;
    const bool isOld;
};

bool TouchNow(CInstance& first, CInstance& second) {
    const PresentBox firstBox(first), secondBox(second);
    return Collision_Instance(&first, &second, false);
}

bool HasMoved(const CInstance& instance) {
    return instance.x != instance.xprevious || instance.y != instance.yprevious;
}

// A pair does not tell who ran into whom. Doors and lifts may move, too.
InstancePair WithMoverFirst(CInstance& first, CInstance& second) {
    const CInstance* last = g_WallsMet.empty() ? nullptr : g_WallsMet.back().candidate;
    const bool isMovingWall = first.Has(INSTANCE_SOLID) && HasMoved(second);
    const bool isMover = &first == last || (&second != last && HasMoved(first) && !isMovingWall);
    return isMover ? InstancePair{&first, &second} : InstancePair{&second, &first};
}

void NoteWall(const InstancePair& wall) {
    if (!g_WallsMet.empty() && g_WallsMet.back().candidate != wall.candidate) g_WallsMet.clear();
    g_WallsMet.push_back(wall);
}

bool HaveSameEvents(const InstancePair& one, const InstancePair& two) {
    return GetEventFor(*one.candidate, *one.other) == GetEventFor(*two.candidate, *two.other) &&
           GetEventFor(*one.other, *one.candidate) == GetEventFor(*two.other, *two.candidate);
}

bool IsBetween(float value, float one, float two) {
    return std::min(one, two) <= value && value <= std::max(one, two);
}

// Stopped by a wall or gliding along it, but neither turned round nor sent elsewhere.
bool IsOnItsWay(CInstance& mover) {
    const SpriteBox found = Instance_GetBox(mover);
    const PresentBox present(mover);
    return IsBetween(mover.x, mover.xprevious, mover.x + float(found.left - mover.bbox_left)) &&
           IsBetween(mover.y, mover.yprevious, mover.y + float(found.top - mover.bbox_top));
}

// Who runs into a wall and the door in it opens the door, even if the wall came first and has put him back.
bool HasHitDoorInWall(const InstancePair& door) {
    return !g_WallsMet.empty() && g_WallsMet.back().candidate == door.candidate &&
           std::ranges::none_of(g_WallsMet, [&](auto& wall) { return HaveSameEvents(wall, door); }) &&
           IsOnItsWay(*door.candidate) && Collision_Instance(door.candidate, door.other, false);
}

// A ball that hits two blocks of a wall at once is put back by the first one. If it still met the second, it
// would turn round twice and stick to the wall: where one is solid, the two meet only if they touch now. All
// others meet as the pass found them, so that a coin that lies against the wall is taken.
void DispatchPair(CInstance& first, CInstance& second) {
    const auto isSolid = [&] { return first.Has(INSTANCE_SOLID) || second.Has(INSTANCE_SOLID); };
    const bool touch = isSolid() ? TouchNow(first, second) : Collision_Instance(&first, &second, false);
    if (!touch && !(isSolid() && HasHitDoorInWall(WithMoverFirst(first, second)))) return;
    if (first.Has(INSTANCE_DEACTIVATED) || second.Has(INSTANCE_DEACTIVATED)) return;
    Instance_MarkCollisionCandidate(&second); // they may touch in the next frame again, without having moved
    if (isSolid()) NoteWall(WithMoverFirst(first, second));
    if (isSolid() && touch) {
        StepBack(first);
        StepBack(second);
    }
    Instance_PerformEvent(&first, &second, EVENT_COLLISION, second.object_index);
    Instance_PerformEvent(&second, &first, EVENT_COLLISION, first.object_index);
    if (!isSolid() || !touch) return;
    first.AdvancePath();
    second.AdvancePath();
    StepForward(first);
    StepForward(second);
    if (!TouchNow(first, second)) return;
    StepBack(first);
    StepBack(second);
}

} // namespace

void HandleCollision() {
    const ProfilerMark mark(PROFILER_ENGINE, PROFILE_HANDLE_COLLISION);
    CollectPairs();
    g_WallsMet.clear();
    for (const InstancePair& pair : g_CollisionPairs)
        DispatchPair(*pair.candidate, *pair.other);
}

// --- which objects take part -------------------------------------------------------------------------------

namespace {

constexpr uint64_t FEATURE_PHYSICS_PAIRS = uint64_t(1) << 57;

bool MayUsePhysics() {
    if (g_HeaderFeatureMask & FEATURE_PHYSICS_PAIRS) return true;
    for (const auto& entry : ObjectTable)
        if (entry.value->usesPhysics) return true;
    return false;
}

void TakePart(CObject* object) {
    if (!object || object->hasCollisionEvents) return;
    object->hasCollisionEvents = true;
    for (CInstance* instance : object->instancesWithDescendants) // game code gave it the event only now
        CollisionTree_Insert(instance);
}

void ListPair(int32_t object, int32_t other) {
    if (!g_CollisionObjectPairs.insert(CollisionPair_Of(object, other)).second || other < 0) return;
    ++g_CollisionPartnerCounts[object];
    if (other != object) ++g_CollisionPartnerCounts[other];
}

} // namespace

uint64_t CollisionPair_Of(int32_t object, int32_t other) {
    return uint64_t(std::max(object, other)) << 32 | uint32_t(std::min(object, other));
}

void CreateColPairs() {
    const int64_t start = Timing_Time();
    const bool listsPairs = MayUsePhysics();
    int withEvents = 0;
    for (int32_t index = 0; index < ObjectCount; ++index) {
        CObject* object = Object_Get(index);
        if (!object) continue;
        bool hasEvent = false;
        for (const auto& event : object->events) {
            if (event.key >> 32 != EVENT_COLLISION) continue;
            hasEvent = true;
            const auto other = static_cast<int32_t>(event.key);
            TakePart(object);
            TakePart(Object_Get(other));
            if (listsPairs) ListPair(index, other);
        }
        withEvents += listsPairs && hasEvent;
    }
    const auto elapsed = static_cast<long long>(Timing_Time() - start);
    DebugConsole.Output("CreateColPairs took %lfs %lld usecs for %d object types obj_col_numb=%d "
                        "physobjcount=%d resizes %d final size %d\n",
                        double(elapsed / 1000) / 1000.0, elapsed, ObjectCount, withEvents, 0, 0,
                        int(g_CollisionObjectPairs.size()));
}

void FreeColPairs() {
    g_CollisionObjectPairs.clear();
    g_CollisionPartnerCounts.clear();
}
