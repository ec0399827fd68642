// How game code sets its own instance in motion. A struct cannot move: that is a runtime error.
#include <cmath>

#include "collision/collision_queries.h"
#include "motion/builtin_tables.h"
#include "motion/moves.h"
#include "value/arguments.h"

namespace {

void motion_add(RValue&, CInstance* self, CInstance*, int, RValue* args) {
    const float direction = Arg_GetFloat(args, 0), speed = Arg_GetFloat(args, 1);
    if (CInstance* instance = Collision_RequireInstance(self))
        Instance_AddMotion(*instance, direction, speed);
}
void motion_set(RValue&, CInstance* self, CInstance*, int, RValue* args) {
    const float direction = Arg_GetFloat(args, 0), speed = Arg_GetFloat(args, 1);
    CInstance* instance = Collision_RequireInstance(self);
    if (!instance) return;
    instance->SetDirection(direction);
    instance->SetSpeed(speed);
}
void move_towards_point(RValue&, CInstance* self, CInstance*, int, RValue* args) {
    const float x = Arg_GetFloat(args, 0), y = Arg_GetFloat(args, 1), speed = Arg_GetFloat(args, 2);
    CInstance* instance = Collision_RequireInstance(self);
    if (!instance) return;
    instance->SetHSpeed(x - instance->x); // for the sake of the direction
    instance->SetVSpeed(y - instance->y);
    instance->SetSpeed(speed);
}

float Snap(float position, float grid) {
    return grid > 0 ? std::nearbyint(position / grid) * grid : position;
}

void move_snap(RValue&, CInstance* self, CInstance*, int, RValue* args) {
    const float horizontal = Arg_GetFloat(args, 0), vertical = Arg_GetFloat(args, 1);
    if (CInstance* instance = Collision_RequireInstance(self))
        instance->SetPosition(Snap(instance->x, horizontal), Snap(instance->y, vertical));
}
void move_wrap(RValue&, CInstance* self, CInstance*, int, RValue* args) {
    const bool horizontal = Arg_GetBool(args, 0), vertical = Arg_GetBool(args, 1);
    const float margin = Arg_GetFloat(args, 2);
    if (CInstance* instance = Collision_RequireInstance(self))
        Motion_Wrap(*instance, horizontal, vertical, margin);
}
void move_random(RValue&, CInstance* self, CInstance*, int, RValue* args) {
    const int32_t horizontal = Arg_GetInt32(args, 0), vertical = Arg_GetInt32(args, 1);
    if (CInstance* instance = Collision_RequireInstance(self))
        Motion_MoveRandom(*instance, horizontal, vertical);
}

// Of each of these there is one for solid instances and one for all.
template<bool All> void move_bounce(RValue&, CInstance* self, CInstance*, int, RValue* args) {
    const bool advanced = Arg_GetBool(args, 0);
    if (CInstance* instance = Collision_RequireInstance(self)) Instance_Bounce(*instance, advanced, All);
}
template<void (*Move)(CInstance* caller, float direction, float maxDistance, bool all), bool All>
void MoveInDirection(RValue&, CInstance* self, CInstance*, int, RValue* args) {
    Move(self, Arg_GetFloat(args, 0), Arg_GetFloat(args, 1), All);
}

// --- paths ---

void path_start(RValue&, CInstance* self, CInstance*, int, RValue* args) {
    const int32_t path = Arg_GetInt32(args, 0), endAction = Arg_GetInt32(args, 2);
    const float speed = Arg_GetFloat(args, 1);
    const bool absolute = Arg_GetBool(args, 3);
    if (CInstance* instance = Collision_RequireInstance(self))
        Instance_StartPath(*instance, path, speed, 1, 0, !absolute, endAction);
}
void path_end(RValue&, CInstance* self, CInstance*, int, RValue*) {
    if (CInstance* instance = Collision_RequireInstance(self)) instance->SetPathIndex(-1);
}

constexpr BuiltinRow ROWS[] = {
    {"motion_add", motion_add, 2},
    {"motion_set", motion_set, 2},
    {"move_towards_point", move_towards_point, 3},
    {"move_snap", move_snap, 2},
    {"move_wrap", move_wrap, 3},
    {"move_random", move_random, 2},
    {"move_bounce_solid", move_bounce<false>, 1},
    {"move_bounce_all", move_bounce<true>, 1},
    {"move_contact_solid", MoveInDirection<Collision_MoveContact, false>, 2},
    {"move_contact_all", MoveInDirection<Collision_MoveContact, true>, 2},
    {"move_outside_solid", MoveInDirection<Collision_MoveOutside, false>, 2},
    {"move_outside_all", MoveInDirection<Collision_MoveOutside, true>, 2},
    {"path_start", path_start, 4},
    {"path_end", path_end, 0},
};

} // namespace

BuiltinTable Motion_Builtins() { return ROWS; }
