#include "motion/moves.h"

#include <algorithm>
#include <cmath>

#include "collision/bounding_boxes.h"
#include "collision/collision_queries.h"
#include "core/directions.h"
#include "motion/upcalls.h"
#include "object/objects.h"
#include "value/conversions.h"
#include "value/random.h"

// --- bouncing ----------------------------------------------------------------------------------------------

namespace {

class Bouncer {
  public:
    Bouncer(CInstance& instance, bool all) : instance(instance), all(all) {
        if (IsFree(0, 0)) return;
        instance.SetPosition(instance.xprevious, instance.yprevious);
        stuck = true;
    }

    void Bounce() {
        const float h = instance.hspeed, v = instance.vspeed;
        bool freeAcross = IsFree(h, 0), freeAlong = IsFree(0, v);
        if (freeAcross && freeAlong && !IsFree(h, v))
            freeAcross = freeAlong = false; // a corner straight ahead
        if (!freeAcross) instance.SetHSpeed(-h);
        if (!freeAlong) instance.SetVSpeed(-v);
    }

    // Leaves the surface at the angle at which the instance came.
    void BounceOffSurface() {
        if (!IsWayFree()) stuck = true; // it may be a corner, with a free way on either side
        const float base = std::nearbyint(instance.direction / 10) * 10;
        float one = base, other = base;
        TurnUntilFree(one, -10);
        const bool isAnyFree = TurnUntilFree(other, 10);
        if (isAnyFree && !stuck) return;
        instance.SetDirection(one + other + 180 - base);
        if (isAnyFree && !IsWayFree()) instance.SetDirection(one); // or it hangs in a narrow place for ever
    }

  private:
    bool IsFree(float aheadX, float aheadY) const {
        return Collision_IsWayFree(&instance, instance.x + aheadX, instance.y + aheadY, all);
    }

    bool IsWayFree() const { return IsFree(instance.hspeed, instance.vspeed); }

    bool TurnUntilFree(float& direction, float step) {
        constexpr int MOST_TURNS = 35;
        for (int turn = 0; turn < MOST_TURNS; ++turn) {
            direction += step;
            const float angle = Degrees_ToRadians(direction);
            if (IsFree(std::cos(angle) * instance.speed, -std::sin(angle) * instance.speed)) return true;
            stuck = true;
        }
        return false;
    }

    CInstance& instance;
    const bool all;
    bool stuck = false; // something is in the way
};

} // namespace

void Instance_Bounce(CInstance& instance, bool advanced, bool all) {
    Bouncer bouncer(instance, all);
    if (advanced)
        bouncer.BounceOffSurface();
    else
        bouncer.Bounce();
}

// --- random places -----------------------------------------------------------------------------------------

namespace {

struct Range {
    int32_t start, end; // the end left out

    float Pick(int32_t snap) const {
        const auto count =
            static_cast<int32_t>(std::clamp<int64_t>(int64_t(end) - start, -INT32_MAX, INT32_MAX));
        const auto value = static_cast<float>(int64_t(start) + Random_Int(count));
        const auto grid = static_cast<float>(snap);
        return snap > 0 ? std::floor(value / grid) * grid : value;
    }
};

} // namespace

void Motion_MoveRandom(CInstance& instance, int32_t horizontalSnap, int32_t verticalSnap) {
    constexpr int MOST_TRIES = 100;
    int width, height;
    if (!Room_GetCurrentSize(width, height)) return;
    Range across = {0, width}, along = {0, height};
    if (instance.HasShape()) { // which must fit into the room
        if (instance.Has(INSTANCE_BBOX_DIRTY)) Compute_BoundingBox(&instance, true);
        across = {Real_RoundToInt32(instance.x - instance.bbox_left),
                  Real_RoundToInt32(static_cast<float>(width) + instance.x - instance.bbox_right)};
        along = {Real_RoundToInt32(instance.y - instance.bbox_top),
                 Real_RoundToInt32(static_cast<float>(height) + instance.y - instance.bbox_bottom)};
    }
    for (int tries = 0; tries < MOST_TRIES; ++tries) {
        const float x = across.Pick(horizontalSnap), y = along.Pick(verticalSnap);
        if (Collision_PlaceFree(&instance, x, y)) return instance.SetPosition(x, y);
    }
}

// --- round the room ----------------------------------------------------------------------------------------

namespace {

float Wrap(float position, int size, float margin) {
    const float lap = static_cast<float>(size) + 2 * margin;
    if (position < -margin) position += lap;
    return position > static_cast<float>(size) + margin ? position - lap : position;
}

} // namespace

void Motion_Wrap(CInstance& instance, bool horizontal, bool vertical, float margin) {
    int width, height;
    if (!Room_GetCurrentSize(width, height)) return;
    instance.SetPosition(horizontal ? Wrap(instance.x, width, margin) : instance.x,
                         vertical ? Wrap(instance.y, height, margin) : instance.y);
}
