// The ball: starts at random towards one side, gets faster, bounces, and gives a point when it leaves.
#include "builtins/maths.h"
#include "game/bats.h"
#include "game/event_frame.h"
#include "game/events.h"
#include "game/references.h"
#include "value/conversions.h"
#include "value/random.h"

using namespace references;

namespace {

// Away from whoever was hit, along the line through both positions.
void BounceOffBat(EventFrame& event) {
    const auto coordinate = [](const RValue& value) { return static_cast<float>(RValue_ToReal(value)); };
    const float heading =
        Math_PointDirection(coordinate(event.BuiltInOfOther(x)), coordinate(event.BuiltInOfOther(y)),
                            coordinate(event.BuiltIn(x)), coordinate(event.BuiltIn(y)));
    event.SetBuiltIn(direction, RValue::Real(heading));
}

} // namespace

void Ball_Create(CInstance* self, CInstance* other) {
    EventFrame event("zvl_Object_obj_ball_Create_0", self, other);
    event.Line(4);
    event.Call(randomize);
    event.Line(7);
    if (Random_IRandom(1) == 1) { // towards the player
        event.Line(9);
        event.SetBuiltIn(direction, RValue::Real(Random_Range(135, 225)));
    } else {
        event.Line(12);
        if (Random_IRandom(1) == 1) { // towards the computer, upwards
            event.Line(14);
            event.SetBuiltIn(direction, RValue::Real(Random_Range(0, 45)));
        } else { // and downwards
            event.Line(17);
            event.SetBuiltIn(direction, RValue::Real(Random_Range(315, 359)));
        }
    }
    event.Line(23);
    event.SetBuiltIn(speed, RValue::Real(1));
}

void Ball_Step(CInstance* self, CInstance* other) {
    EventFrame event("zvl_Object_obj_ball_Step_0", self, other);
    const ScopedValue current = event.BuiltIn(speed);
    if (!IsLess(current, RValue::Real(16))) return;
    event.Line(5);
    event.SetBuiltIn(speed, Sum(current, RValue::Real(0.1)));
}

void Ball_HitPlayer(CInstance* self, CInstance* other) {
    EventFrame event("zvl_Object_obj_ball_Collision_obj_player", self, other);
    BounceOffBat(event);
}

void Ball_HitComputer(CInstance* self, CInstance* other) {
    EventFrame event("zvl_Object_obj_ball_Collision_obj_ai", self, other);
    BounceOffBat(event);
}

void Ball_IntersectBoundary(CInstance* self, CInstance* other) {
    EventFrame event("zvl_Object_obj_ball_Other_1", self, other);
    if (!CrossesTopOrBottom(event)) return;
    event.Line(3);
    PutBackInside(event);
    event.Line(5);
    ScopedValue reversed = event.BuiltIn(vspeed);
    reversed *= RValue::Real(-1);
    event.SetBuiltIn(vspeed, reversed);
}

void Ball_OutsideRoom(CInstance* self, CInstance* other) {
    EventFrame event("zvl_Object_obj_ball_Other_0", self, other);
    RValue& computerPoints = GlobalVariable(ai_score);
    RValue& playerPoints = GlobalVariable(player_score);
    event.Line(3);
    if (IsLess(event.BuiltIn(x), RValue::Real(0))) {
        event.Line(5);
        ++computerPoints;
    } else {
        event.Line(8);
        ++playerPoints;
    }
    event.Line(12);
    event.Call(room_restart);
}
