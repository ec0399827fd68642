// Joints as game code makes and steers them. Anchors are places in the room, in pixels; speeds of motors,
// forces and axes go to the library as they are.
#include <algorithm>
#include <optional>

#include "core/directions.h"
#include "object/objects.h"
#include "physics/builtin_tables.h"
#include "physics/checked_values.h"
#include "physics/joints.h"
#include "physics/physics_calls.h"
#include "physics/physics_object.h"

namespace {

// --- the two ends ------------------------------------------------------------------------------------------

struct Ends {
    CPhysicsWorld& world;
    b2Body *first, *second;
};

// The dead stay in the lists until the stage ends, when another may have taken their place already.
CInstance* FirstOfObject(int32_t object) {
    CInstance* first = nullptr;
    for (CInstanceIterator walk(object, nullptr, nullptr); walk.Current(); walk.Next()) {
        CInstance* instance = Object_AsInstance(walk.Current());
        if (instance->IsAlive()) return instance;
        if (!first) first = instance;
    }
    return first;
}

CInstance* Physics_FindInstance(int32_t target, CInstance* self, CInstance* other) {
    CInstance* found = nullptr;
    if (target == TARGET_SELF || target == TARGET_OTHER)
        found = Caller_AsInstance(target == TARGET_SELF ? self : other);
    else if (target >= FIRST_INSTANCE_ID)
        found = CInstance_FindById(target);
    else if (Object_Get(target))
        found = FirstOfObject(target);
    if (!found) Error_Raise("Unable to find instance: %d", target);
    return found;
}

// Nothing after a runtime error.
std::optional<Ends> FindEnds(const int32_t (&targets)[2], CInstance* self, CInstance* other) {
    const CInstance* first = Physics_FindInstance(targets[0], self, other);
    const CInstance* second = first ? Physics_FindInstance(targets[1], self, other) : nullptr;
    CPhysicsWorld* world = second ? Physics_NeedWorld() : nullptr;
    if (!world) return {};
    for (const CInstance* instance : {first, second})
        if (!instance->physicsObject || &instance->physicsObject->world != world) {
            const std::string_view name = Function_CurrentName();
            Error_Raise("%s: An instance does not have an associated physics representation",
                        name == "physics_joint_rope_create" ? "physics_rope_distance_create" : name.data());
            return {};
        }
    return Ends{*world, first->physicsObject->body, second->physicsObject->body};
}

// The first two arguments name the instances; the others are the routine's further parameters.
template<auto Routine> void Create(RValue& result, CInstance* self, CInstance* other, int, RValue* args) {
    const int32_t targets[] = {Arg_GetInt32(args, 0), Arg_GetInt32(args, 1)};
    std::optional<Ends> ends;
    Physics_Call(result, Routine, args, 2, [&] {
        const std::optional<Ends> found = FindEnds(targets, self, other);
        return found ? &ends.emplace(*found) : nullptr;
    });
}

bool Accept(std::initializer_list<b2Vec2> points) {
    for (b2Vec2 point : points)
        if (!Physics_AcceptLengths({point.x, point.y})) return false;
    return true;
}

// The greatest torque or force. Games pass -1 for that of a motor that they don't use.
bool AcceptMotorLimit(float& most) {
    most = std::max(most, 0.0f); // what is no number stays that, and is refused
    return Physics_AcceptNotNegative({most});
}

// From a ceiling thousands may hang, but each by few joints: the shorter list ends the search.
void DeleteOutdatedJoints(const Ends& ends) {
    std::vector<int32_t> ids;
    const auto note = [&](const b2JointEdge& edge, const b2Body* other) {
        const CPhysicsJoint& joint = CPhysicsJoint::Of(*edge.joint);
        if (edge.other == other && ends.world.IsOutdated(joint.visit)) ids.push_back(joint.id);
    };
    for (const b2JointEdge *first = ends.first->GetJointList(), *second = ends.second->GetJointList();
         first && second; first = first->next, second = second->next) {
        note(*first, ends.second);
        note(*second, ends.first);
    }
    for (int32_t id : ids)
        Joint_Delete(id);
}

CPhysicsJoint* Make(const Ends& ends, b2JointDef& definition, bool collide) {
    DeleteOutdatedJoints(ends);
    definition.collideConnected = collide;
    return Joint_Create(ends.world, definition);
}
int32_t IdOf(const CPhysicsJoint* joint) { return joint ? joint->id : -1; }

int32_t IdOfSpring(CPhysicsJoint* joint, float frequency, float dampingRatio) {
    if (!joint) return -1;
    joint->frequency = frequency;
    joint->dampingRatio = dampingRatio;
    joint->UpdateSpring();
    return joint->id;
}

// --- the kinds ---------------------------------------------------------------------------------------------

CPhysicsJoint* MakeDistance(const Ends& ends, b2Vec2 from, b2Vec2 to, bool collide) {
    if (!Accept({from, to})) return nullptr;
    b2DistanceJointDef definition;
    definition.Initialize(ends.first, ends.second, from, to);
    return Make(ends, definition, collide);
}

int32_t Distance(Ends& ends, float x1, float y1, float x2, float y2, bool collide) {
    return IdOf(MakeDistance(ends, ends.world.ToMetres(x1, y1), ends.world.ToMetres(x2, y2), collide));
}

int32_t Rope(Ends& ends, float x1, float y1, float x2, float y2, float length, bool collide) {
    if (!Physics_AcceptLengths({length * ends.world.scale})) return -1;
    CPhysicsJoint* joint =
        MakeDistance(ends, ends.world.ToMetres(x1, y1), ends.world.ToMetres(x2, y2), collide);
    if (!joint) return -1;
    joint->BecomeRope(length * ends.world.scale);
    return joint->id;
}

int32_t Revolute(Ends& ends, float x, float y, float lower, float upper, bool limited, float maxTorque,
                 float speed, bool motor, bool collide) {
    const b2Vec2 anchor = ends.world.ToMetres(x, y);
    if (!Accept({anchor, {lower, upper}, {speed, 0}}) || !AcceptMotorLimit(maxTorque)) return -1;
    b2RevoluteJointDef definition;
    definition.Initialize(ends.first, ends.second, anchor);
    definition.lowerAngle = Degrees_ToRadians(lower);
    definition.upperAngle = Degrees_ToRadians(upper);
    definition.enableLimit = limited;
    definition.maxMotorTorque = maxTorque;
    definition.motorSpeed = speed;
    definition.enableMotor = motor;
    return IdOf(Make(ends, definition, collide));
}

int32_t Prismatic(Ends& ends, float x, float y, float axisX, float axisY, float lower, float upper,
                  bool limited, float maxForce, float speed, bool motor, bool collide) {
    const b2Vec2 anchor = ends.world.ToMetres(x, y);
    const b2Vec2 limits = limited ? ends.world.ToMetres(lower, upper) : b2Vec2_zero;
    if (!Accept({anchor, {axisX, axisY}, limits, {speed, 0}}) || !AcceptMotorLimit(maxForce) ||
        !Physics_Require(limits.x <= limits.y, "lower <= upper"))
        return -1;
    b2PrismaticJointDef definition;
    definition.Initialize(ends.first, ends.second, anchor, {axisX, axisY});
    definition.lowerTranslation = limits.x;
    definition.upperTranslation = limits.y;
    definition.enableLimit = limited;
    definition.maxMotorForce = maxForce;
    definition.motorSpeed = speed;
    definition.enableMotor = motor;
    return IdOf(Make(ends, definition, collide));
}

// The anchors on the bodies are metres from their origins.
int32_t Pulley(Ends& ends, float groundX1, float groundY1, float groundX2, float groundY2, float x1, float y1,
               float x2, float y2, float ratio, bool collide) {
    const b2Vec2 ground1 = ends.world.ToMetres(groundX1, groundY1),
                 ground2 = ends.world.ToMetres(groundX2, groundY2);
    if (!Accept({ground1, ground2, {x1, y1}, {x2, y2}, {ratio, 0}}) ||
        !Physics_Require(ratio > b2_epsilon, "ratio > b2_epsilon"))
        return -1;
    b2PulleyJointDef definition;
    definition.Initialize(ends.first, ends.second, ground1, ground2, ends.first->GetWorldPoint({x1, y1}),
                          ends.second->GetWorldPoint({x2, y2}), ratio);
    return IdOf(Make(ends, definition, collide));
}

int32_t Wheel(Ends& ends, float x, float y, float axisX, float axisY, bool motor, float maxTorque,
              float speed, float frequency, float dampingRatio, bool collide) {
    const b2Vec2 anchor = ends.world.ToMetres(x, y);
    b2Vec2 axis(axisX, axisY);
    if (!Accept({anchor, axis, {speed, 0}, {frequency, dampingRatio}}) || !AcceptMotorLimit(maxTorque))
        return -1;
    axis.Normalize(); // the stiffness is worked out for a length of 1
    b2WheelJointDef definition;
    definition.Initialize(ends.first, ends.second, anchor, axis);
    definition.enableMotor = motor;
    definition.maxMotorTorque = maxTorque;
    definition.motorSpeed = speed;
    return IdOfSpring(Make(ends, definition, collide), frequency, dampingRatio);
}

CPhysicsJoint* NeedJoint(int32_t id) { return Physics_Need(Joint_FindById(id), "A joint does not exist"); }

int32_t Gear(Ends& ends, int32_t firstId, int32_t secondId, float ratio) {
    const CPhysicsJoint* first = NeedJoint(firstId);
    const CPhysicsJoint* second = first ? NeedJoint(secondId) : nullptr;
    if (!second || !Physics_AcceptLengths({ratio})) return -1;
    for (b2JointType type : {first->joint->GetType(), second->joint->GetType()})
        if (type != e_revoluteJoint && type != e_prismaticJoint) return -1;
    b2GearJointDef definition;
    definition.bodyA = ends.first;
    definition.bodyB = ends.second;
    definition.joint1 = first->joint;
    definition.joint2 = second->joint;
    definition.ratio = ratio;
    return IdOf(Joint_CreateGear(ends.world, definition));
}

int32_t Weld(Ends& ends, float x, float y, float angle, float frequency, float dampingRatio, bool collide) {
    const b2Vec2 anchor = ends.world.ToMetres(x, y);
    if (!Accept({anchor, {angle, 0}, {frequency, dampingRatio}})) return -1;
    b2WeldJointDef definition;
    definition.Initialize(ends.first, ends.second, anchor);
    definition.referenceAngle = 0 - Degrees_ToRadians(angle);
    return IdOfSpring(Make(ends, definition, collide), frequency, dampingRatio);
}

int32_t Friction(Ends& ends, float x, float y, float maxForce, float maxTorque, bool collide) {
    const b2Vec2 anchor = ends.world.ToMetres(x, y);
    if (!Accept({anchor}) || !Physics_AcceptNotNegative({maxForce, maxTorque})) return -1;
    b2FrictionJointDef definition;
    definition.Initialize(ends.first, ends.second, anchor);
    definition.maxForce = maxForce;
    definition.maxTorque = maxTorque;
    return IdOf(Make(ends, definition, collide));
}

// --- by id -------------------------------------------------------------------------------------------------

template<auto Routine> void OfJoint(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    Physics_Call(result, Routine, args, 1, [=] { return NeedJoint(Arg_GetInt32(args, 0)); });
}
void EnableMotor(CPhysicsJoint& joint, bool on) { joint.EnableMotor(on); }
float GetValue(CPhysicsJoint& joint, int32_t code) { return joint.GetValue(code); }
void SetValue(CPhysicsJoint& joint, int32_t code, float value) { joint.SetValue(code, value); }

void Delete(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (Physics_NeedWorld()) Joint_Delete(Arg_GetInt32(args, 0));
}

constexpr BuiltinRow ROWS[] = {
    {"physics_joint_distance_create", Create<Distance>, 7},
    {"physics_joint_rope_create", Create<Rope>, 8},
    {"physics_joint_revolute_create", Create<Revolute>, 11},
    {"physics_joint_prismatic_create", Create<Prismatic>, 13},
    {"physics_joint_pulley_create", Create<Pulley>, 12},
    {"physics_joint_wheel_create", Create<Wheel>, 12},
    {"physics_joint_gear_create", Create<Gear>, 5},
    {"physics_joint_weld_create", Create<Weld>, 8},
    {"physics_joint_friction_create", Create<Friction>, 7},
    {"physics_joint_enable_motor", OfJoint<EnableMotor>, 2},
    {"physics_joint_get_value", OfJoint<GetValue>, 2},
    {"physics_joint_set_value", OfJoint<SetValue>, 3},
    {"physics_joint_delete", Delete, 1},
};

} // namespace

BuiltinTable Joint_Builtins() { return ROWS; }
