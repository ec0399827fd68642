// Instances that follow a path. The path places them, so their speed stays 0; only their direction tells
// where they are heading.
#include <cmath>
#include <utility>

#include "core/directions.h"
#include "motion/moves.h"
#include "motion/paths.h"
#include "object/instance.h"

namespace {

// What happens at an end of the path.
enum PathEndAction { PATH_STOP, PATH_RESTART, PATH_CONTINUE, PATH_REVERSE };

// From the path's first point to a place on it, scaled and turned as the instance sees the path.
std::pair<float, float> WayFromStart(const CPath& path, const InstanceMotionState& state, float position) {
    const PathPoint start = path.GetPosition(0), at = path.GetPosition(position);
    const float x = at.x - start.x, y = at.y - start.y;
    const float angle = Degrees_ToRadians(state.path_orientation);
    const float cosine = std::cos(angle), sine = std::sin(angle);
    return {(x * cosine + y * sine) * state.path_scale, (y * cosine - x * sine) * state.path_scale};
}

void Proceed(CInstance& instance, const CPath& path) {
    const InstanceMotionState& state = *instance.motionState;
    const float factor = path.GetPosition(state.path_position).speed;
    const float step = factor / (state.path_scale * 100) * state.path_speed / path.GetLength();
    if (!std::isnan(step))
        instance.SetPathPosition(state.path_position + step); // 0 pixels of a path of size 0
}

void EndPath(InstanceMotionState& state, const CPath& path) {
    const bool atStart = state.path_position == 0;
    const float otherEnd = atStart ? 1 : 0;
    switch (state.path_endaction) {
    case PATH_STOP:
        state.path_index = -1;
        break;
    case PATH_CONTINUE: { // the next lap begins where this one ends
        const auto [x, y] = WayFromStart(path, state, 1);
        state.pathOriginX += atStart ? -x : x;
        state.pathOriginY += atStart ? -y : y;
        state.path_position = otherEnd;
        break;
    }
    case PATH_RESTART:
        state.path_position = otherEnd;
        break;
    case PATH_REVERSE:
        state.path_speed = -state.path_speed;
        break;
    }
}

// Whatever end it is, and whether or not the instance moves: game code may have put it there.
bool ArriveAtEnd(InstanceMotionState& state, const CPath& path) {
    const float speed = state.path_speed;
    if (state.path_endaction < PATH_STOP || state.path_endaction > PATH_REVERSE) {
        state.path_position = 1;
        state.path_index = -1;
    } else if (state.path_position == 0 ? speed < 0 : speed > 0) {
        EndPath(state, path);
    }
    return speed != 0;
}

} // namespace

void Instance_StartPath(CInstance& instance, int32_t pathIndex, float speed, float scale, float orientation,
                        bool relative, int32_t endAction) {
    InstanceMotionState& state = instance.MotionState();
    const CPath* path = Path_Get(pathIndex);
    state.path_index = -1;
    if (!path || !(path->GetLength() > 0)) return;
    state.path_speed = speed;
    state.path_position = state.path_positionprevious = speed < 0 ? 1 : 0;
    state.path_scale = scale;
    if (scale < 0) return;
    state.path_index = pathIndex;
    state.path_orientation = orientation;
    state.path_endaction = endAction;

    const PathPoint start = path->GetPosition(0);
    if (!relative) {
        const PathPoint first = path->GetPosition(state.path_position);
        instance.SetPosition(first.x, first.y);
    }
    state.pathOriginX = relative ? instance.x : start.x;
    state.pathOriginY = relative ? instance.y : start.y;
}

bool CInstance::AdvancePath() {
    const CPath* path = motionState ? Path_Get(motionState->path_index) : nullptr;
    if (!path || !(path->GetLength() > 0)) return false;
    InstanceMotionState& state = *motionState;
    Proceed(*this, *path);
    const bool isUnderWay = state.path_position > 0 && state.path_position < 1;
    const bool ended = !isUnderWay && ArriveAtEnd(state, *path);

    const auto [wayX, wayY] = WayFromStart(*path, state, state.path_position);
    const float newX = wayX + state.pathOriginX, newY = wayY + state.pathOriginY;
    SetHSpeed(newX - x); // for the sake of the direction
    SetVSpeed(newY - y);
    SetSpeed(0);
    SetPosition(newX, newY);
    return ended;
}
