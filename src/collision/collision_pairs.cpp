#include "collision/collision_pairs.h"

#include <map>
#include <set>

#include "collision/bounding_boxes.h"
#include "collision/collision_tree.h"
#include "object/events.h"
#include "object/objects.h"

std::vector<InstancePair> g_CollisionPairs;

const ObjectEvent* GetEventFor(const CInstance& instance, const CInstance& other) {
    return instance.object ? instance.object->GetEvent(EVENT_COLLISION, other.object_index) : nullptr;
}

namespace {

int32_t g_CollisionPassStamp = 0;

bool HaveEvent(const CInstance& one, const CInstance& two) {
    return GetEventFor(one, two) || GetEventFor(two, one);
}

// The same for all that is near an instance. Most of what lies in a large area are walls of one object, whose
// events need only one look.
class EventsOf {
  public:
    explicit EventsOf(const CInstance& instance) : instance(instance) {}
    bool operator()(const CInstance& other) {
        if (!other.object || other.object != lastObject) {
            lastObject = other.object;
            haveEvent = HaveEvent(instance, other);
        }
        return haveEvent;
    }

  private:
    const CInstance& instance;
    const CObject* lastObject = nullptr;
    bool haveEvent = false;
};

TreeBox GetSurroundings(const CInstance& instance) {
    return CollisionTree_Around(instance.bbox_left, instance.bbox_top, instance.bbox_right,
                                instance.bbox_bottom);
}

// --- who need not search -----------------------------------------------------------------------------------

using Objects = std::set<const CObject*>;

int64_t CountInstances(const Objects& objects) {
    constexpr int64_t UNKNOWN = INT32_MAX; // those of a deleted object live on, but in no list
    int64_t count = 0;
    for (const CObject* object : objects)
        count += object ? object->instances.Count() : UNKNOWN;
    return count;
}

// The objects that answer an event, and those that it is for.
struct EventSides {
    Objects asking, askedFor;

    const Objects& Smaller() const {
        return CountInstances(asking) < CountInstances(askedFor) ? asking : askedFor;
    }
};
std::map<const ObjectEvent*, EventSides> g_EventSides;
int64_t g_SidesSize = 0; // how many objects they have, all together

// False when so much is near that it has come to the last of its visits.
bool MarkThoseNear(CInstance* instance, int64_t& visitsLeft) {
    const auto mark = [](CInstance* candidate) {
        if (g_CollisionCandidates.Contains(candidate)) candidate->lastCollisionPass = NEAR_FEW;
    };
    EventsOf hasEventWith(*instance);
    g_CollisionTree.Search(GetSurroundings(*instance), [&](CInstance* other) {
        if (other != instance && hasEventWith(*other)) {
            mark(instance);
            mark(other);
        }
        return --visitsLeft > 0;
    });
    return visitsLeft > 0;
}

// Areas as large as the level are near all that is in it. Then everybody who has an event with them searches.
void MarkThoseNear(const CObject& object) {
    int64_t visitsLeft = 16 * g_CollisionCandidates.Count();
    for (CInstance* instance : object.instances) {
        if (!instance->IsAlive() || MarkThoseNear(instance, visitsLeft)) continue;
        for (CInstance* candidate : g_CollisionCandidates)
            if (candidate->object == &object || HaveEvent(*instance, *candidate))
                candidate->lastCollisionPass = NEAR_FEW;
        return;
    }
}

} // namespace

// A ship among a thousand bullets finds those that touch it sooner than each of them finds the ship. False
// when that does not pay: too many are on both sides of some event, or too few have moved.
bool MarkThoseNearFew() {
    const int64_t moved = g_CollisionCandidates.Count();
    if (g_SidesSize > 4 * moved) return false;
    Objects searching;
    int64_t few = 0;
    for (const auto& [event, sides] : g_EventSides) {
        const Objects& smaller = sides.Smaller();
        few += CountInstances(smaller);
        if (few > moved / 4) return false;
        searching.insert(smaller.begin(), smaller.end());
    }
    for (const CObject* object : searching)
        MarkThoseNear(*object);
    return true;
}

namespace {

// --- which pairs could touch -------------------------------------------------------------------------------

void CollectPairsOf(CInstance* candidate) {
    EventsOf hasEventWith(*candidate);
    g_CollisionTree.Search(GetSurroundings(*candidate), [&](CInstance* other) {
        // Another candidate of this pass has found the pair before.
        if (other == candidate || other->lastCollisionPass == g_CollisionPassStamp) return true;
        if (hasEventWith(*other)) g_CollisionPairs.push_back({candidate, other});
        return true;
    });
}

// Its next frame can have another shape, though it does not move.
bool IsAnimatedShape(const CInstance& instance) {
    const CSprite* sprite = instance.Has(INSTANCE_PRECISE) ? Instance_GetMaskSprite(instance) : nullptr;
    return sprite && sprite->frameCount > 1;
}

} // namespace

void CollectPairs() {
    g_CollisionPairs.clear();
    CollisionTree_Flush();
    const bool knowsWhoIsNear = MarkThoseNearFew();
    for (CInstance* candidate : g_CollisionCandidates) {
        if (candidate->IsAlive()) {
            if (!knowsWhoIsNear || candidate->lastCollisionPass == NEAR_FEW) CollectPairsOf(candidate);
            candidate->lastCollisionPass = g_CollisionPassStamp;
            if (IsAnimatedShape(*candidate)) continue;
        }
        g_CollisionCandidates.Remove(candidate);
    }
    ++g_CollisionPassStamp;
}

// --- which objects take part -------------------------------------------------------------------------------

namespace {

void TakePart(CObject* object) {
    if (!object || object->hasCollisionEvents) return;
    object->hasCollisionEvents = true;
    for (CInstance* instance : object->instancesWithDescendants) // game code gave it the event only now
        CollisionTree_Insert(instance);
}

} // namespace

void CollisionEvents_Prepare() {
    CollisionEvents_Free();
    for (int32_t index = 0; index < ObjectCount; ++index) {
        CObject* object = Object_Get(index);
        if (!object) continue;
        for (const auto& event : object->events) {
            if (event.key >> 32 != EVENT_COLLISION) continue;
            CObject* other = Object_Get(static_cast<int32_t>(event.key));
            TakePart(object);
            TakePart(other);
            EventSides& sides = g_EventSides[event.value];
            g_SidesSize += sides.asking.insert(object).second + sides.askedFor.insert(other).second;
        }
    }
}

void CollisionEvents_Free() {
    g_EventSides.clear();
    g_SidesSize = 0;
}
