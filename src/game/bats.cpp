// The player's bat, the computer's bat, and what both share: a vertical speed that grows and eases off by one
// step of acceleration at a time.
#include "game/bats.h"

#include "game/event_frame.h"
#include "game/events.h"
#include "game/references.h"

using namespace references;

namespace {

void StartAtRest(EventFrame& event) {
    event.Line(3);
    event.SetOwn(vspd, RValue::Real(0));
    event.Line(4);
    event.SetOwn(acceleration, RValue::Real(1));
    event.Line(6);
    event.SetOwn(maxspd, RValue::Real(16));
}

void SpeedUpwards(EventFrame& event, const RValue& limit) {
    event.SetOwn(vspd, Larger(limit, Difference(event.Own(vspd), event.Own(acceleration))));
}

void SpeedDownwards(EventFrame& event, const RValue& limit) {
    event.SetOwn(vspd, Smaller(limit, Sum(event.Own(vspd), event.Own(acceleration))));
}

// Comes to rest at exactly 0, from either side.
void EaseOff(EventFrame& event, int lineWhenFalling, int lineWhenRising) {
    const RValue rest = RValue::Real(0);
    if (IsGreater(event.Own(vspd), rest)) {
        event.Line(lineWhenFalling);
        SpeedUpwards(event, rest);
    } else if (IsLess(event.Own(vspd), rest)) {
        event.Line(lineWhenRising);
        SpeedDownwards(event, rest);
    }
}

void Move(EventFrame& event) { event.SetBuiltIn(y, Sum(event.BuiltIn(y), event.Own(vspd))); }

void BounceOffEdge(EventFrame& event) {
    if (!CrossesTopOrBottom(event)) return;
    event.Line(4);
    PutBackInside(event);
    event.Line(5);
    ScopedValue reversed = ScopedValue::CopyOf(event.Own(vspd));
    reversed *= RValue::Real(-1);
    event.SetOwn(vspd, reversed);
}

} // namespace

bool CrossesTopOrBottom(EventFrame& event) {
    return IsLess(event.BuiltIn(bbox_top), RValue::Real(0)) ||
           IsGreater(event.BuiltIn(bbox_bottom), event.RoomHeight());
}

void PutBackInside(EventFrame& event) {
    const ScopedValue position = event.BuiltIn(y);
    const ScopedValue highest = event.BuiltIn(sprite_yoffset);
    const ScopedValue lowest = Difference(event.RoomHeight(), highest);
    event.SetBuiltIn(y, event.Call(clamp, {&position, &highest, &lowest}));
}

// --- the player --------------------------------------------------------------------------------------------

void Player_Create(CInstance* self, CInstance* other) {
    EventFrame event("zvl_Object_obj_player_Create_0", self, other);
    StartAtRest(event);
}

void Player_Step(CInstance* self, CInstance* other) {
    EventFrame event("zvl_Object_obj_player_Step_0", self, other);
    event.Line(5);
    Move(event);
}

void Player_KeyUp(CInstance* self, CInstance* other) {
    EventFrame event("zvl_Object_obj_player_Keyboard_38", self, other);
    event.Line(4);
    SpeedUpwards(event, -event.Own(maxspd));
}

void Player_KeyDown(CInstance* self, CInstance* other) {
    EventFrame event("zvl_Object_obj_player_Keyboard_40", self, other);
    SpeedDownwards(event, event.Own(maxspd));
}

void Player_NoKey(CInstance* self, CInstance* other) {
    EventFrame event("zvl_Object_obj_player_Keyboard_0", self, other);
    event.Line(3);
    EaseOff(event, 3, 6);
}

void Player_IntersectBoundary(CInstance* self, CInstance* other) {
    EventFrame event("zvl_Object_obj_player_Other_1", self, other);
    BounceOffEdge(event);
}

// --- the computer ------------------------------------------------------------------------------------------

void Computer_Create(CInstance* self, CInstance* other) {
    EventFrame event("zvl_Object_obj_ai_Create_0", self, other);
    StartAtRest(event);
}

// Follows the ball while it comes closer and rests while it moves away.
void Computer_Step(CInstance* self, CInstance* other) {
    EventFrame event("zvl_Object_obj_ai_Step_0", self, other);
    event.Line(4);
    const bool ballMovesAway = !IsAtMost(event.BuiltInOf(OBJECT_BALL, direction), RValue::Real(90)) &&
                               IsLess(event.BuiltInOf(OBJECT_BALL, direction), RValue::Real(270));
    if (ballMovesAway) {
        event.Line(6);
        EaseOff(event, 7, 9);
    } else {
        event.Line(14);
        if (IsLess(event.BuiltIn(y), event.BuiltInOf(OBJECT_BALL, y))) {
            event.Line(15);
            SpeedDownwards(event, event.Own(maxspd));
        } else {
            event.Line(17);
            SpeedUpwards(event, -event.Own(maxspd));
        }
    }
    event.Line(24);
    Move(event);
}

void Computer_IntersectBoundary(CInstance* self, CInstance* other) {
    EventFrame event("zvl_Object_obj_ai_Other_1", self, other);
    BounceOffEdge(event);
}
