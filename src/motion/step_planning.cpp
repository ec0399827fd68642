#include "motion/step_planning.h"

#include <algorithm>
#include <cmath>

#include "collision/collision_queries.h"
#include "core/directions.h"
#include "core/start_value.h"
#include "motion/paths.h"
#include "script/variables.h" // TARGET_ALL

namespace {

PotentialSettings Settings;
const StartValue SettingsAtStart(Settings);

constexpr int MOST_STEPS = 500'000; // of a path; a goal that takes more counts as out of reach

struct Place {
    float x, y;
    bool operator==(const Place&) const = default;
};
Place PlaceOf(const CInstance& instance) { return {instance.x, instance.y}; }
Place PlaceOf(const PlanningGoal& goal) { return {goal.x, goal.y}; }
float Distance(Place from, Place to) {
    const float x = to.x - from.x, y = to.y - from.y;
    return std::sqrt(x * x + y * y);
}

float MP_PointDirection(Place from, Place to) { return Direction_Of(to.x - from.x, to.y - from.y); }

bool IsFree(CInstance& instance, Place place, const Obstacles& obstacles) {
    if (obstacles.target != TARGET_ALL)
        return !Collision_PlaceMeeting(&instance, obstacles.target, place.x, place.y);
    return Collision_IsWayFree(&instance, place.x, place.y, obstacles.all);
}

void MoveIfFree(CInstance& instance, Place to, const Obstacles& obstacles) {
    if (!IsFree(instance, to, obstacles)) return;
    instance.SetDirection(MP_PointDirection(PlaceOf(instance), to));
    instance.SetPosition(to.x, to.y);
}

// Puts an instance back that only tried a way.
class Rehearsal {
  public:
    explicit Rehearsal(CInstance& instance)
        : instance(instance), place(PlaceOf(instance)), direction(instance.direction) {}
    ~Rehearsal() {
        instance.SetPosition(place.x, place.y);
        instance.SetDirection(direction);
    }
    Rehearsal(const Rehearsal&) = delete;
    Rehearsal& operator=(const Rehearsal&) = delete;

  private:
    CInstance& instance;
    const Place place;
    const float direction;
};

void Record(CPath& path, Place place) { path.AddPoint({place.x, place.y}); }

void BeginRecord(CPath& path, Place start) {
    path.Clear();
    path.SetKind(PATH_STRAIGHT);
    path.SetClosed(false);
    Record(path, start);
}

// Without this a path would never end: no step leads to or from a place that is infinite or no number.
bool IsWithinReason(const CInstance& instance, const PlanningGoal& goal) {
    return std::isfinite(instance.x) && std::isfinite(instance.y) && std::isfinite(goal.x) &&
           std::isfinite(goal.y) && !std::isnan(goal.stepSize);
}

} // namespace

// --- straight ahead ----------------------------------------------------------------------------------------

bool MP_LinearStep(CInstance& instance, const PlanningGoal& goal, const Obstacles& obstacles) {
    if (!IsWithinReason(instance, goal)) return false;
    const Place from = PlaceOf(instance), end = PlaceOf(goal);
    if (from == end) return true;
    const float distance = Distance(from, end);
    const bool inReach = goal.stepSize >= distance;
    const float part = goal.stepSize / distance;
    const Place ahead = {from.x + (end.x - from.x) * part, from.y + (end.y - from.y) * part};
    MoveIfFree(instance, inReach ? end : ahead, obstacles);
    return inReach;
}

bool MP_LinearPath(CInstance& instance, CPath& path, const PlanningGoal& goal, const Obstacles& obstacles) {
    if (!IsWithinReason(instance, goal) || goal.stepSize <= 0) return false;
    const Rehearsal rehearsal(instance);
    BeginRecord(path, PlaceOf(instance));
    for (int steps = 0; steps < MOST_STEPS; ++steps) {
        const Place before = PlaceOf(instance);
        if (MP_LinearStep(instance, goal, obstacles)) {
            Record(path, PlaceOf(goal));
            return true;
        }
        if (PlaceOf(instance) == before) return false;
        Record(path, PlaceOf(instance));
    }
    return false;
}

// --- turning away ------------------------------------------------------------------------------------------

void MP_PotentialSettings(const PotentialSettings& settings) {
    Settings = {std::max(1.0f, settings.maxRotation), std::max(1.0f, settings.rotationStep),
                std::max(1.0f, settings.lookAhead), settings.rotateOnSpot};
}

namespace {

// Between two directions, 0 to 180.
float AngleBetween(float first, float second) {
    const float angle = std::fabs(std::fmod(first - second, 360.0f));
    return angle > 180 ? 360 - angle : angle;
}

bool MP_TryDirection(CInstance& instance, float direction, float stepSize, const Obstacles& obstacles) {
    if (AngleBetween(instance.direction, direction) > Settings.maxRotation) return false;
    const PixelStep step = Direction_Step(direction);
    const float stepX = step.x * stepSize, stepY = step.y * stepSize;
    const Place ahead = {instance.x + stepX * Settings.lookAhead, instance.y + stepY * Settings.lookAhead};
    const Place next = {instance.x + stepX, instance.y + stepY};
    if (!IsFree(instance, ahead, obstacles) || !IsFree(instance, next, obstacles)) return false;
    instance.SetDirection(direction);
    instance.SetPosition(next.x, next.y);
    return true;
}

// The directions nearest to that of the goal come first.
void StepTowards(CInstance& instance, const PlanningGoal& goal, const Obstacles& obstacles) {
    const float direct = MP_PointDirection(PlaceOf(instance), PlaceOf(goal));
    for (float aside = 0; aside < 180; aside += Settings.rotationStep)
        if (MP_TryDirection(instance, direct - aside, goal.stepSize, obstacles) ||
            MP_TryDirection(instance, direct + aside, goal.stepSize, obstacles))
            return;
    if (Settings.rotateOnSpot) instance.SetDirection(instance.direction + Settings.maxRotation);
}

} // namespace

bool MP_PotentialStep(CInstance& instance, const PlanningGoal& goal, const Obstacles& obstacles) {
    if (!IsWithinReason(instance, goal)) return false;
    const Place from = PlaceOf(instance), end = PlaceOf(goal);
    if (from == end) return true;
    if (goal.stepSize >= Distance(from, end)) {
        MoveIfFree(instance, end, obstacles);
        return true;
    }
    StepTowards(instance, goal, obstacles);
    return false;
}

bool MP_PotentialPath(CInstance& instance, CPath& path, const PlanningGoal& goal, float factor,
                      const Obstacles& obstacles) {
    constexpr int MOST_TURNS = 100; // on the spot, one after the other
    if (!IsWithinReason(instance, goal) || goal.stepSize <= 0 || !(factor >= 1)) return false;
    const Rehearsal rehearsal(instance);
    const float longest = factor * Distance(PlaceOf(instance), PlaceOf(goal));
    BeginRecord(path, PlaceOf(instance));
    for (int steps = 0, turns = 0; steps < MOST_STEPS && turns <= MOST_TURNS; ++steps) {
        const float length = path.GetLength();
        if (MP_PotentialStep(instance, goal, obstacles)) {
            Record(path, PlaceOf(goal));
            return true;
        }
        Record(path, PlaceOf(instance));
        if (path.GetLength() > longest) return false;
        turns = path.GetLength() == length ? turns + 1 : 0;
    }
    return false;
}
