// The variables by which an instance reads and steers its body. Reading gives undefined where there is none;
// writing is an error then.
#include <functional>

#include "object/objects.h"
#include "physics/builtin_tables.h"
#include "physics/checked_values.h"
#include "physics/physics_object.h"
#include "physics/physics_world.h"
#include "room/live_room.h"
#include "script/errors.h"
#include "value/conversions.h"

namespace {

enum Axis { X, Y };

// --- reading -----------------------------------------------------------------------------------------------

template<auto Read> bool GetOfBody(CInstance* self, int, RValue& result) {
    const CPhysicsObject* object = self->physicsObject;
    result = object ? RValue::Real(std::invoke(Read, *object->body)) : RValue::Undefined();
    return true;
}
float Rotation(const b2Body& body) { return Radians_ToDegrees(body.GetAngle()); }
float AngularVelocity(const b2Body& body) { return Radians_ToDegrees(body.GetAngularVelocity()); }
bool Sleeps(const b2Body& body) { return !body.IsAwake(); }
template<b2BodyType Type> bool IsOfType(const b2Body& body) { return body.GetType() == Type; }

// `Read` answers metres.
template<auto Read> bool GetScaled(CInstance* self, int, RValue& result) {
    const CPhysicsWorld* world = PhysicsWorld_Current();
    const CPhysicsObject* object = self->physicsObject;
    result = world && object ? RValue::Real(Read(*object) / world->scale) : RValue::Undefined();
    return true;
}
template<Axis Along> float Position(const CPhysicsObject& object) {
    return object.body->GetPosition()(Along);
}
template<Axis Along> float Previous(const CPhysicsObject& object) { return object.previous(Along); }
template<Axis Along> float Centre(const CPhysicsObject& object) {
    return object.body->GetWorldCenter()(Along);
}
template<Axis Along> float Velocity(const CPhysicsObject& object) {
    return object.body->GetLinearVelocity()(Along);
}
template<Axis Along> float StepSpeed(const CPhysicsObject& object) {
    return Velocity<Along>(object) / float(Physics_FrameRate());
}
float WholeStepSpeed(const CPhysicsObject& object) {
    return object.body->GetLinearVelocity().Length() / float(Physics_FrameRate());
}

bool GetPointCount(CInstance* self, int, RValue& result) {
    const CPhysicsWorld* world = PhysicsWorld_Current();
    result = world ? RValue::Real(world->contacts.GetContactPointCount(self)) : RValue::Undefined();
    return true;
}

template<bool Normal, Axis Along> bool GetOfContact(CInstance* self, int index, RValue& result) {
    result = RValue::Undefined();
    if (Room_Current() && index < 0) {
        Error_Raise("Invalid index passed to phy_%s_%c %d", Normal ? "col_normal" : "collision", "xy"[Along],
                    index);
        return false;
    }
    const CPhysicsWorld* world = PhysicsWorld_Current();
    if (!world) return true;
    const std::optional<ContactPoint> point = world->contacts.GetContactPoint(self, index);
    result = !point ? RValue::Unset()
                    : RValue::Real(Normal ? point->normal(Along) : point->place(Along) / world->scale);
    return true;
}

// --- writing -----------------------------------------------------------------------------------------------

template<auto Write> bool SetOfBody(CInstance* self, int, const RValue& value) {
    const auto number = float(RValue_ToReal(value));
    if (!self->physicsObject) {
        Error_Raise(
            "Can not set the physics property for object \"%s\", as physics have not been enabled for this "
            "object.",
            Object_GetName(self->object_index));
        return false;
    }
    std::invoke(Write, *self->physicsObject, number);
    return true;
}
template<auto Set> void Damp(CPhysicsObject& object, float damping) {
    if (Physics_AcceptNotNegative({damping})) (object.body->*Set)(damping);
}
void SetBullet(CPhysicsObject& object, float on) { object.body->SetBullet(on > 0.5f); }
template<auto Set> void Switch(CPhysicsObject& object, float on) { (object.*Set)(on > 0.5f); }

template<auto Write> bool SetScaled(CInstance* self, int index, const RValue& value) {
    if (!Room_Current()) return true;
    if (PhysicsWorld_Current()) return SetOfBody<Write>(self, index, value);
    Error_Raise("Can not set any physics properties as physics has not been in this room.");
    return false;
}
b2Vec2 With(b2Vec2 metres, Axis along, float pixels) {
    metres(along) = pixels * PhysicsWorld_Current()->scale;
    return metres;
}
template<Axis Along> void SetPosition(CPhysicsObject& object, float pixels) {
    object.SetPosition(With(object.body->GetPosition(), Along, pixels));
}
template<Axis Along> void SetVelocity(CPhysicsObject& object, float pixels) {
    object.SetLinearVelocity(With(object.body->GetLinearVelocity(), Along, pixels));
}
template<Axis Along> void SetStepSpeed(CPhysicsObject& object, float pixels) {
    SetVelocity<Along>(object, pixels * float(Physics_FrameRate()));
}

constexpr BuiltinVariableRow ROWS[] = {
    {"phy_rotation", GetOfBody<Rotation>, SetOfBody<&CPhysicsObject::SetRotation>},
    {"phy_angular_velocity", GetOfBody<AngularVelocity>, SetOfBody<&CPhysicsObject::SetAngularVelocity>},
    {"phy_angular_damping", GetOfBody<&b2Body::GetAngularDamping>,
     SetOfBody<Damp<&b2Body::SetAngularDamping>>},
    {"phy_linear_damping", GetOfBody<&b2Body::GetLinearDamping>, SetOfBody<Damp<&b2Body::SetLinearDamping>>},
    {"phy_bullet", GetOfBody<&b2Body::IsBullet>, SetOfBody<SetBullet>},
    {"phy_fixed_rotation", GetOfBody<&b2Body::IsFixedRotation>,
     SetOfBody<Switch<&CPhysicsObject::SetFixedRotation>>},
    {"phy_active", GetOfBody<&b2Body::IsEnabled>, SetOfBody<Switch<&CPhysicsObject::SetActive>>},
    {"phy_sleeping", GetOfBody<Sleeps>},
    {"phy_dynamic", GetOfBody<IsOfType<b2_dynamicBody>>},
    {"phy_kinematic", GetOfBody<IsOfType<b2_kinematicBody>>},
    {"phy_mass", GetOfBody<&b2Body::GetMass>},
    {"phy_inertia", GetOfBody<&b2Body::GetInertia>},
    {"phy_position_x", GetScaled<Position<X>>, SetScaled<SetPosition<X>>},
    {"phy_position_y", GetScaled<Position<Y>>, SetScaled<SetPosition<Y>>},
    {"phy_position_xprevious", GetScaled<Previous<X>>},
    {"phy_position_yprevious", GetScaled<Previous<Y>>},
    {"phy_com_x", GetScaled<Centre<X>>},
    {"phy_com_y", GetScaled<Centre<Y>>},
    {"phy_linear_velocity_x", GetScaled<Velocity<X>>, SetScaled<SetVelocity<X>>},
    {"phy_linear_velocity_y", GetScaled<Velocity<Y>>, SetScaled<SetVelocity<Y>>},
    {"phy_speed_x", GetScaled<StepSpeed<X>>, SetScaled<SetStepSpeed<X>>},
    {"phy_speed_y", GetScaled<StepSpeed<Y>>, SetScaled<SetStepSpeed<Y>>},
    {"phy_speed", GetScaled<WholeStepSpeed>},
    {"phy_collision_points", GetPointCount},
    {"phy_collision_x", GetOfContact<false, X>},
    {"phy_collision_y", GetOfContact<false, Y>},
    {"phy_col_normal_x", GetOfContact<true, X>},
    {"phy_col_normal_y", GetOfContact<true, Y>},
};

} // namespace

BuiltinVariableTable Physics_Variables() { return ROWS; }
