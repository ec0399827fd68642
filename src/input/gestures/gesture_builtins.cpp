// How game code sets and reads the thresholds of gestures. It counts time in seconds.
#include "input/builtin_tables.h"
#include "input/gestures/gestures.h"
#include "value/arguments.h"

namespace {

using Settings = GestureThresholds;

void Read(const RValue* args, int64_t& microseconds) {
    microseconds = Real_ToInt64(Arg_GetReal(args, 0) * 1e6);
}
void Read(const RValue* args, float& number) { number = Arg_GetFloat(args, 0); }
void Read(const RValue* args, bool& on) { on = Arg_GetBool(args, 0); }

double Tell(int64_t microseconds) { return double(microseconds) / 1e6; }
double Tell(float number) { return number; }
double Tell(bool on) { return on; }

template<auto Setting> void Set(RValue&, CInstance*, CInstance*, int, RValue* args) {
    Read(args, GestureSettings.*Setting);
}
template<auto Setting> void Get(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Real(Tell(GestureSettings.*Setting));
}

constexpr BuiltinRow ROWS[] = {
    {"gesture_drag_time", Set<&Settings::dragTime>, 1},
    {"gesture_drag_distance", Set<&Settings::dragDistance>, 1},
    {"gesture_flick_speed", Set<&Settings::flickSpeed>, 1},
    {"gesture_double_tap_time", Set<&Settings::doubleTapTime>, 1},
    {"gesture_double_tap_distance", Set<&Settings::doubleTapDistance>, 1},
    {"gesture_pinch_distance", Set<&Settings::pinchDistance>, 1},
    {"gesture_pinch_angle_towards", Set<&Settings::pinchAngleTowards>, 1},
    {"gesture_pinch_angle_away", Set<&Settings::pinchAngleAway>, 1},
    {"gesture_rotate_time", Set<&Settings::rotateTime>, 1},
    {"gesture_rotate_angle", Set<&Settings::rotateAngle>, 1},
    {"gesture_tap_count", Set<&Settings::tapCount>, 1},
    {"gesture_get_drag_time", Get<&Settings::dragTime>, 0},
    {"gesture_get_drag_distance", Get<&Settings::dragDistance>, 0},
    {"gesture_get_flick_speed", Get<&Settings::flickSpeed>, 0},
    {"gesture_get_double_tap_time", Get<&Settings::doubleTapTime>, 0},
    {"gesture_get_double_tap_distance", Get<&Settings::doubleTapDistance>, 0},
    {"gesture_get_pinch_distance", Get<&Settings::pinchDistance>, 0},
    {"gesture_get_pinch_angle_towards", Get<&Settings::pinchAngleTowards>, 0},
    {"gesture_get_pinch_angle_away", Get<&Settings::pinchAngleAway>, 0},
    {"gesture_get_rotate_time", Get<&Settings::rotateTime>, 0},
    {"gesture_get_rotate_angle", Get<&Settings::rotateAngle>, 0},
    {"gesture_get_tap_count", Get<&Settings::tapCount>, 0},
};

} // namespace

BuiltinTable Gesture_Builtins() { return ROWS; }
