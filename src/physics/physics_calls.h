// What the built-in functions of physics have in common: each first makes sure of what it works on, and one
// that has an answer leaves -1 when it gives up.
#pragma once

#include "physics/physics_world.h"
#include "script/builtin_parameters.h"
#include "script/errors.h"

constexpr const char* NO_PHYSICS_WORLD = "The current room does not have a physics world representation";

// Raises the message when there is no such thing.
template<class Thing> Thing* Physics_Need(Thing* thing, const char* message) {
    if (!thing) Error_Raise("%s", message);
    return thing;
}
inline CPhysicsWorld* Physics_NeedWorld() { return Physics_Need(PhysicsWorld_Current(), NO_PHYSICS_WORLD); }

// `find` answers the routine's first parameter, or null after its message. It is asked again once the
// arguments are read, which may have run game code.
template<class Answer, class Subject, class... Kinds, class Find>
void Physics_Call(RValue& result, Answer (*routine)(Subject&, Kinds...), const RValue* args, int first,
                  Find find) {
    if constexpr (!std::is_void_v<Answer>) result = RValue::Real(-1);
    if (find()) Builtin_CallOn(result, routine, args, first, find);
}
