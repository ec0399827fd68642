#include "physics/joints.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <unordered_map>

#include "core/directions.h"
#include "physics/checked_values.h"
#include "physics/physics_world.h"

CPhysicsJoint::CPhysicsJoint(CPhysicsWorld& world, b2JointDef& definition, int32_t id)
    : world(world), id(id), visit(world.visit) {
    definition.userData.pointer = reinterpret_cast<uintptr_t>(this);
    definition.bodyA->SetAwake(true);
    definition.bodyB->SetAwake(true);
    joint = world.library.CreateJoint(&definition);
    if (const auto* revolute = As<b2RevoluteJoint>(e_revoluteJoint)) {
        lowerLimit = revolute->GetLowerLimit();
        upperLimit = revolute->GetUpperLimit();
    }
}

CPhysicsJoint::~CPhysicsJoint() {
    for (int32_t gear : gears)
        Joint_Delete(gear);
    world.library.DestroyJoint(joint);
}

void CPhysicsJoint::EnableMotor(bool on) {
    if (auto* revolute = As<b2RevoluteJoint>(e_revoluteJoint)) revolute->EnableMotor(on);
    if (auto* prismatic = As<b2PrismaticJoint>(e_prismaticJoint)) prismatic->EnableMotor(on);
    if (auto* wheel = As<b2WheelJoint>(e_wheelJoint)) wheel->EnableMotor(on);
    world.motorsChanged = true;
    if (HasMotor()) WakeBodies();
}

bool CPhysicsJoint::HasMotor() const {
    const b2JointType type = joint->GetType();
    return type == e_revoluteJoint || type == e_prismaticJoint || type == e_wheelJoint;
}

void CPhysicsJoint::WakeBodies() {
    joint->GetBodyA()->SetAwake(true);
    joint->GetBodyB()->SetAwake(true);
}

// --- motors against their limits ---------------------------------------------------------------------------

namespace {

// How hard the motor has pushed in the last step, and how much of that was left to the bodies.
float PushOf(const b2RevoluteJoint& hinge) { return hinge.GetMotorTorque(1); }
float PushOf(const b2PrismaticJoint& rail) { return rail.GetMotorForce(1); }
float LeftOfPush(b2RevoluteJoint& hinge) { return hinge.GetReactionTorque(1); }
float LeftOfPush(b2PrismaticJoint& rail) {
    return b2Dot(rail.GetReactionForce(1), rail.GetBodyA()->GetWorldVector(rail.GetLocalAxisA()));
}

template<class Joint> bool RestIfTurned(Joint& joint) {
    const float push = PushOf(joint);
    const bool on = joint.IsMotorEnabled();
    if (push == 0 || (on && push * joint.GetMotorSpeed() >= 0)) return false;
    const bool wasHeld = std::abs(LeftOfPush(joint)) < std::abs(push) / 2;
    if (!wasHeld || !joint.IsLimitEnabled()) return false;
    joint.EnableLimit(false);
    joint.EnableLimit(true);
    joint.EnableMotor(false);
    return on;
}

} // namespace

// A motor that rests against its limit presses harder in every step, the limit presses back, and the library
// remembers both. When the motor turns round or is switched off, it would take that back bit by bit, or hurl
// the bodies about. Switching the limit off and on makes it forget the limit's part, and a step without the
// motor the motor's. To forget only one of the two would hurl the bodies as well.
bool CPhysicsJoint::RestTurnedMotor() {
    if (auto* revolute = As<b2RevoluteJoint>(e_revoluteJoint)) return RestIfTurned(*revolute);
    if (auto* prismatic = As<b2PrismaticJoint>(e_prismaticJoint)) return RestIfTurned(*prismatic);
    return false;
}

// --- springs -----------------------------------------------------------------------------------------------

namespace {

void SetLengthRange(b2DistanceJoint& distance, float least, float most) {
    distance.SetMinLength(0); // each of the two is held in by the other
    distance.SetMaxLength(most);
    distance.SetMinLength(least);
}

} // namespace

void CPhysicsJoint::BecomeRope(float longest) {
    rope = true;
    SetLengthRange(*As<b2DistanceJoint>(e_distanceJoint), 0, longest);
}

bool CPhysicsJoint::HasSpring() const {
    const b2JointType type = joint->GetType();
    return (type == e_distanceJoint && !rope) || type == e_wheelJoint || type == e_weldJoint;
}

void CPhysicsJoint::UpdateSpring() {
    if (!HasSpring()) return;
    float stiffness = 0, damping = 0;
    const auto convert = joint->GetType() == e_weldJoint ? b2AngularStiffness : b2LinearStiffness;
    if (frequency > 0)
        convert(stiffness, damping, std::clamp(frequency, 1e-6f, 1e4f), std::clamp(dampingRatio, 0.0f, 1e4f),
                joint->GetBodyA(), joint->GetBodyB());
    const auto give = [&](auto* spring) {
        if (!spring) return;
        spring->SetStiffness(stiffness);
        spring->SetDamping(damping);
    };
    give(As<b2WheelJoint>(e_wheelJoint));
    give(As<b2WeldJoint>(e_weldJoint));
    if (auto* distance = As<b2DistanceJoint>(e_distanceJoint)) {
        give(distance);
        const float length = distance->GetLength(); // a spring acts only where the length is free to change
        SetLengthRange(*distance, frequency > 0 ? 0 : length,
                       frequency > 0 ? 100 * PHYSICS_MOST_METRES : length);
    }
}

// --- values ------------------------------------------------------------------------------------------------

float CPhysicsJoint::GetValueOfKind(int32_t code, float inverseStep) const {
    if (code == JOINT_DAMPING_RATIO) return dampingRatio;
    if (code == JOINT_FREQUENCY) return frequency;
    if (const auto* revolute = As<b2RevoluteJoint>(e_revoluteJoint)) {
        if (code == JOINT_MOTOR_SPEED) return revolute->GetMotorSpeed();
        if (code == JOINT_ANGLE) return revolute->GetJointAngle();
        if (code == JOINT_MOTOR_TORQUE) return revolute->GetMotorTorque(inverseStep);
        if (code == JOINT_MAX_MOTOR_TORQUE) return revolute->GetMaxMotorTorque();
        if (code == JOINT_LOWER_ANGLE_LIMIT) return Radians_ToDegrees(lowerLimit);
        if (code == JOINT_UPPER_ANGLE_LIMIT) return Radians_ToDegrees(upperLimit);
        if (code == JOINT_ANGLE_LIMITS) return revolute->IsLimitEnabled();
    } else if (const auto* prismatic = As<b2PrismaticJoint>(e_prismaticJoint)) {
        if (code == JOINT_MOTOR_SPEED) return prismatic->GetMotorSpeed();
        if (code == JOINT_TRANSLATION) return prismatic->GetJointTranslation() / world.scale;
        if (code == JOINT_SPEED) return prismatic->GetJointSpeed();
        if (code == JOINT_MOTOR_FORCE) return prismatic->GetMotorForce(inverseStep);
        if (code == JOINT_MAX_MOTOR_FORCE) return prismatic->GetMaxMotorForce();
    } else if (const auto* wheel = As<b2WheelJoint>(e_wheelJoint)) {
        if (code == JOINT_MOTOR_SPEED) return wheel->GetMotorSpeed();
        if (code == JOINT_MOTOR_TORQUE) return wheel->GetMotorTorque(inverseStep);
        if (code == JOINT_MAX_MOTOR_TORQUE) return wheel->GetMaxMotorTorque();
        if (code == JOINT_TRANSLATION) return wheel->GetJointTranslation() / world.scale;
        if (code == JOINT_SPEED) return wheel->GetJointAngularSpeed();
    } else if (const auto* distance = As<b2DistanceJoint>(e_distanceJoint)) {
        if (code == JOINT_LENGTH_1 && !rope) return distance->GetLength() / world.scale;
        if (code == JOINT_MAX_LENGTH && rope) return distance->GetMaxLength() / world.scale;
    } else if (const auto* pulley = As<b2PulleyJoint>(e_pulleyJoint)) {
        if (code == JOINT_LENGTH_1) return pulley->GetLengthA() / world.scale;
        if (code == JOINT_LENGTH_2) return pulley->GetLengthB() / world.scale;
    } else if (const auto* weld = As<b2WeldJoint>(e_weldJoint)) {
        if (code == JOINT_ANGLE) return weld->GetReferenceAngle();
    } else if (const auto* friction = As<b2FrictionJoint>(e_frictionJoint)) {
        if (code == JOINT_MAX_TORQUE) return friction->GetMaxTorque();
        if (code == JOINT_MAX_FORCE) return friction->GetMaxForce();
    }
    return 0;
}

float CPhysicsJoint::GetValue(int32_t code) const {
    const float inverseStep = world.updateSpeed != 0 ? 1 / float(world.updateSpeed) : 0;
    // Before a joint's first step the library multiplies no impulse by a direction that is not set yet.
    const auto settled = [](float reaction) { return std::isnan(reaction) ? 0 : reaction + 0; };
    switch (code) {
    case JOINT_ANCHOR_1_X:
    case JOINT_ANCHOR_1_Y:
        return joint->GetAnchorA()(code - JOINT_ANCHOR_1_X) / world.scale;
    case JOINT_ANCHOR_2_X:
    case JOINT_ANCHOR_2_Y:
        return joint->GetAnchorB()(code - JOINT_ANCHOR_2_X) / world.scale;
    case JOINT_REACTION_FORCE_X:
    case JOINT_REACTION_FORCE_Y:
        return settled(joint->GetReactionForce(inverseStep)(code - JOINT_REACTION_FORCE_X));
    case JOINT_REACTION_TORQUE:
        return settled(joint->GetReactionTorque(inverseStep));
    default:
        return GetValueOfKind(code, inverseStep);
    }
}

void CPhysicsJoint::SetRevoluteValue(b2RevoluteJoint& revolute, int32_t code, float value) {
    if (code == JOINT_MOTOR_SPEED) revolute.SetMotorSpeed(value);
    if (code == JOINT_MAX_MOTOR_TORQUE) revolute.SetMaxMotorTorque(value);
    if (code == JOINT_ANGLE_LIMITS) revolute.EnableLimit(value > 0.5f);
    if (code == JOINT_LOWER_ANGLE_LIMIT) lowerLimit = Degrees_ToRadians(value);
    if (code == JOINT_UPPER_ANGLE_LIMIT) upperLimit = Degrees_ToRadians(value);
    if (lowerLimit <= upperLimit) revolute.SetLimits(lowerLimit, upperLimit);
}

void CPhysicsJoint::SetValue(int32_t code, float value) {
    const bool isBound = code == JOINT_MAX_MOTOR_TORQUE || code == JOINT_MAX_MOTOR_FORCE ||
                         code == JOINT_MAX_TORQUE || code == JOINT_MAX_FORCE;
    if (!(isBound ? Physics_AcceptNotNegative({value}) : Physics_AcceptLengths({value}))) return;
    const bool isLength = code == JOINT_LENGTH_1 || code == JOINT_MAX_LENGTH;
    const bool isSpeed = code == JOINT_MOTOR_SPEED && HasMotor(); // which wakes whatever it was before
    const float before = GetValueOfKind(code, 0);
    if (!isSpeed && Physics_IsSame(value, isLength ? before * world.scale : before)) return;
    if (code == JOINT_DAMPING_RATIO && HasSpring()) dampingRatio = value;
    if (code == JOINT_FREQUENCY && HasSpring()) frequency = value;
    if (auto* revolute = As<b2RevoluteJoint>(e_revoluteJoint)) {
        SetRevoluteValue(*revolute, code, value);
    } else if (auto* prismatic = As<b2PrismaticJoint>(e_prismaticJoint)) {
        if (code == JOINT_MOTOR_SPEED) prismatic->SetMotorSpeed(value);
        if (code == JOINT_MAX_MOTOR_FORCE) prismatic->SetMaxMotorForce(value);
    } else if (auto* wheel = As<b2WheelJoint>(e_wheelJoint)) {
        if (code == JOINT_MOTOR_SPEED) wheel->SetMotorSpeed(value);
        if (code == JOINT_MAX_MOTOR_TORQUE) wheel->SetMaxMotorTorque(value);
    } else if (auto* distance = As<b2DistanceJoint>(e_distanceJoint)) {
        if (code == JOINT_LENGTH_1 && !rope) distance->SetLength(value);
        if (code == JOINT_MAX_LENGTH && rope) SetLengthRange(*distance, 0, value);
    } else if (auto* friction = As<b2FrictionJoint>(e_frictionJoint)) {
        if (code == JOINT_MAX_TORQUE) friction->SetMaxTorque(value);
        if (code == JOINT_MAX_FORCE) friction->SetMaxForce(value);
    }
    UpdateSpring();
    if (isSpeed && value != before) world.motorsChanged = true;
    if (isSpeed || GetValueOfKind(code, 0) != before) WakeBodies();
}

// --- the table ---------------------------------------------------------------------------------------------

namespace {

// Never destroyed: rooms that are left at the program's end still ask it.
auto& JointTable = *new std::unordered_map<int32_t, std::unique_ptr<CPhysicsJoint>>;
int32_t LastJointId = 0;

bool CanCarryGear(b2Joint& joint, const CPhysicsWorld& world) {
    return &CPhysicsJoint::Of(joint).world == &world && joint.GetBodyA()->IsEnabled() &&
           joint.GetBodyB()->GetType() == b2_dynamicBody;
}

template<class Choose> void DeleteGears(b2Body& body, Choose holds) {
    std::vector<int32_t> gears;
    for (b2JointEdge* edge = body.GetJointList(); edge; edge = edge->next)
        if (const std::vector<int32_t>& more = CPhysicsJoint::Of(*edge->joint).gears; holds(*edge->joint))
            gears.insert(gears.end(), more.begin(), more.end());
    for (int32_t gear : gears)
        Joint_Delete(gear);
}

} // namespace

CPhysicsJoint* Joint_Create(CPhysicsWorld& world, b2JointDef& definition) {
    if (!Physics_Require(definition.bodyA != definition.bodyB, "def->bodyA != def->bodyB")) return nullptr;
    ++LastJointId;
    return (JointTable[LastJointId] = std::make_unique<CPhysicsJoint>(world, definition, LastJointId)).get();
}

CPhysicsJoint* Joint_CreateGear(CPhysicsWorld& world, b2GearJointDef& definition) {
    b2Joint &first = *definition.joint1, &second = *definition.joint2;
    if (!Physics_Require(CanCarryGear(first, world) && CanCarryGear(second, world),
                         "m_type == b2_dynamicBody") ||
        !Physics_Require(first.GetBodyB() != second.GetBodyB(), "m_bodyA != m_bodyB"))
        return nullptr;
    CPhysicsJoint* gear = Joint_Create(world, definition);
    if (!gear) return nullptr;
    for (b2Joint* carrier : {&first, &second}) {
        std::vector<int32_t>& gears = CPhysicsJoint::Of(*carrier).gears;
        std::erase_if(gears, [](int32_t id) { return !Joint_FindById(id); });
        gears.push_back(gear->id);
    }
    return gear;
}

CPhysicsJoint* Joint_FindById(int32_t id) {
    const auto found = JointTable.find(id);
    return found != JointTable.end() ? found->second.get() : nullptr;
}

// Taken out before it ends, which deletes its gears from the same table.
bool Joint_Delete(int32_t id) { return !JointTable.extract(id).empty(); }

void JointTable_Clear() {
    while (!JointTable.empty())
        Joint_Delete(JointTable.begin()->first);
    LastJointId = 0;
}

void Joint_DeleteGearsAt(b2Body& body) {
    DeleteGears(body, [&](b2Joint& joint) { return joint.GetBodyB() == &body; });
}

void Joint_DeleteGearsAround(b2Body& body) {
    DeleteGears(body, [&](b2Joint& joint) { return joint.GetBodyA() == &body; });
}
