// Instances keep their velocity twice, as two components and as length and direction. After a change of one
// form, these bring the other into line. All of it is in single precision, and results that should be whole
// numbers are: games compare speeds with 0 and directions with 90. Friction, gravity and motion_add change
// both forms.
#include <cmath>

#include "core/directions.h"
#include "motion/moves.h"
#include "object/instance.h"

namespace {

// Also turns -0 into 0, which would print as "-0".
float SnapToWhole(float value) {
    constexpr float TOLERANCE = 1e-4f;
    const double whole = std::nearbyint(static_cast<double>(value));
    return std::fabs(value - whole) < TOLERANCE ? static_cast<float>(whole) + 0.0f : value;
}

// Never turns round what it slows down, nor moves what stands still.
float AfterFriction(float speed, float friction) {
    if (speed == 0) return 0;
    const float slowed = speed > 0 ? speed - friction : speed + friction;
    const bool crossesZero = speed > 0 ? slowed < 0 : slowed > 0;
    return crossesZero ? 0 : slowed;
}

} // namespace

void CInstance::UpdateDirectionSpeed() {
    direction = std::fmod(SnapToWhole(Direction_Of(hspeed, vspeed)), 360.0f);
    speed = SnapToWhole(std::sqrt(hspeed * hspeed + vspeed * vspeed));
    MarkShapeChanged();
}

void CInstance::UpdateHVSpeed() {
    const float angle = Degrees_ToRadians(direction);
    hspeed = SnapToWhole(std::cos(angle) * speed);
    vspeed = SnapToWhole(std::sin(angle) * -speed);
    MarkShapeChanged();
}

void Instance_ApplyFrictionGravity(CInstance& instance) {
    if (const float slowed = AfterFriction(instance.speed, instance.friction); slowed != instance.speed) {
        instance.speed = slowed;
        instance.UpdateHVSpeed();
    }
    if (instance.gravity != 0) Instance_AddMotion(instance, instance.gravity_direction, instance.gravity);
}

void Instance_AddMotion(CInstance& instance, float direction, float speed) {
    const PixelStep step = Direction_Step(direction);
    instance.hspeed += step.x * speed;
    instance.vspeed += step.y * speed;
    instance.UpdateDirectionSpeed();
}
