// What happens to the pairs that could touch.
#include "collision/collision_events.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "collision/bounding_boxes.h"
#include "collision/collision_pairs.h"
#include "collision/collision_tree.h"
#include "core/profiler_marks.h"
#include "object/events.h"
#include "object/objects.h"

namespace {

// --- who has been put back ---------------------------------------------------------------------------------

// Where somebody had come to before something solid put him back. What lies beside the wall is met there,
// too.
struct Stop {
    const CInstance* instance;
    float x, y;
    SpriteBox box;
    int32_t lastMeeting = -1;
};
struct Meeting { // of two of which one was solid
    const CObject *first, *second;
    int32_t before; // the one before it of the same stop, or -1
};
std::vector<Stop> g_Stops; // both of the pass at hand; they keep their memory
std::vector<Meeting> g_Meetings;

Stop* FindStop(const CInstance& instance) {
    const size_t number = instance.lastStop;
    return number < g_Stops.size() && g_Stops[number].instance == &instance ? &g_Stops[number] : nullptr;
}

// How far something has come out on the other side of a wall. 0 when it has not come from this one.
float FindExcess(float low, float high, float way, float wallLow, float wallHigh) {
    if (way > 0 && high - way <= wallLow) return std::clamp(high - wallHigh, 0.0f, way);
    if (way < 0 && low - way >= wallHigh) return std::clamp(low - wallLow, way, 0.0f);
    return 0;
}

// Nobody reaches what lies behind a thin wall.
void NoteStop(CInstance& instance, const CInstance& wall) {
    const float right = instance.x - instance.xprevious, down = instance.y - instance.yprevious;
    if ((right == 0 && down == 0) || FindStop(instance)) return;
    const auto [x1, y1, x2, y2] = Instance_GetBox(instance);
    const float backX = FindExcess(x1, x2, right, wall.bbox_left, wall.bbox_right);
    const float backY = FindExcess(y1, y2, down, wall.bbox_top, wall.bbox_bottom);
    instance.lastStop = uint32_t(g_Stops.size());
    g_Stops.push_back({&instance, instance.x - backX, instance.y - backY,
                       SpriteBox{x1 - backX, y1 - backY, x2 - backX, y2 - backY}});
}

void NoteMeeting(const CInstance& first, const CInstance& second) {
    for (Stop* stop : {FindStop(first), FindStop(second)}) {
        if (!stop) continue;
        g_Meetings.push_back({first.object, second.object, stop->lastMeeting});
        stop->lastMeeting = int32_t(g_Meetings.size()) - 1;
    }
}

bool IsNew(const ObjectEvent* event, const Stop& stop) {
    if (!event) return false;
    const auto isOf = [=](const CObject* object, const CObject* other) {
        return object && other && object->GetEvent(EVENT_COLLISION, other->index) == event;
    };
    for (int32_t i = stop.lastMeeting; i >= 0; i = g_Meetings[i].before)
        if (isOf(g_Meetings[i].first, g_Meetings[i].second) ||
            isOf(g_Meetings[i].second, g_Meetings[i].first))
            return false;
    return true;
}

// Stopped by a wall or gliding along it, but neither turned round nor sent elsewhere.
bool IsOnItsWay(float position, float start, float end, float speed) {
    return std::min(start, end) <= position && position <= std::max(start, end) && speed * (end - start) >= 0;
}

// Whether something solid that the instance does not touch any more is still to be met.
bool IsOpen(const CInstance& instance, const CInstance& other) {
    const Stop* stop = FindStop(instance);
    return !stop ||
           ((IsNew(GetEventFor(instance, other), *stop) || IsNew(GetEventFor(other, instance), *stop)) &&
            IsOnItsWay(instance.x, instance.xprevious, stop->x, instance.hspeed) &&
            IsOnItsWay(instance.y, instance.yprevious, stop->y, instance.vspeed));
}

// --- what happens to a pair --------------------------------------------------------------------------------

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
        Instance_SetBox(instance, found);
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

// Takes an instance back to its stop, for a while. One that an event has sent elsewhere stays there.
class ReturnToStop {
  public:
    ReturnToStop(CInstance& instance, const Stop* stop)
        : instance(instance), x(instance.x), y(instance.y), box(Instance_GetBox(instance)) {
        const auto isNear = [](float position, float start, float end, float size) {
            return std::abs(position - start) <= 2 * std::abs(end - start) + size;
        };
        isAway = stop && isNear(x, instance.xprevious, stop->x, stop->box.right - stop->box.left) &&
                 isNear(y, instance.yprevious, stop->y, stop->box.bottom - stop->box.top);
        if (isAway) Put(stop->x, stop->y, stop->box);
    }
    ~ReturnToStop() {
        if (isAway) Put(x, y, box);
    }
    ReturnToStop(const ReturnToStop&) = delete;
    ReturnToStop& operator=(const ReturnToStop&) = delete;

  private:
    void Put(float newX, float newY, const SpriteBox& newBox) {
        instance.x = newX;
        instance.y = newY;
        Instance_SetBox(instance, newBox);
    }

    CInstance& instance;
    const float x, y;
    const SpriteBox box;
    bool isAway;
};

// As the pass has found them, whatever has become of them since.
bool TouchedBefore(CInstance& first, CInstance& second) {
    if (Collision_Instance(&first, &second, false)) return true; // their boxes are often still the old ones
    const Stop *firstStop = FindStop(first), *secondStop = FindStop(second);
    if (!firstStop && !secondStop) return false;
    // Skeletons run game code when they take a pose. It has to find everybody where he is.
    if (first.GetSkeletonInstance() || second.GetSkeletonInstance()) return false;
    const ReturnToStop firstPlace(first, firstStop), secondPlace(second, secondStop);
    return Collision_Instance(&first, &second, false);
}

// Who is put back by the first block of a wall that he hits, does not touch the others any more. If a ball
// still met them, it would turn round twice and stick to the wall. But he opens the door in it, and lands on
// spikes.
bool MeetBesideWall(CInstance& first, CInstance& second) {
    const bool wasStopped = FindStop(first) || FindStop(second);
    return wasStopped && IsOpen(first, second) && IsOpen(second, first) && TouchedBefore(first, second);
}

void DispatchPair(CInstance& first, CInstance& second) {
    const auto isSolid = [&] { return first.Has(INSTANCE_SOLID) || second.Has(INSTANCE_SOLID); };
    const bool touch = isSolid() ? TouchNow(first, second) : TouchedBefore(first, second);
    if (!touch && !(isSolid() && MeetBesideWall(first, second))) return;
    if (first.Has(INSTANCE_DEACTIVATED) || second.Has(INSTANCE_DEACTIVATED)) return;
    Instance_MarkCollisionCandidate(&second); // they may touch in the next frame again, without having moved
    if (isSolid() && touch) {
        NoteStop(first, second);
        NoteStop(second, first);
        StepBack(first);
        StepBack(second);
    }
    if (isSolid()) NoteMeeting(first, second);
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
    g_Stops.clear();
    g_Meetings.clear();
    for (const InstancePair& pair : g_CollisionPairs)
        DispatchPair(*pair.candidate, *pair.other);
}
