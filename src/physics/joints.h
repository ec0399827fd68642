// Joints between the bodies of two instances. Game code knows them by ids that begin with 1 and go on
// counting from room to room. A joint ends with either of its bodies, and a gear with either of its joints.
#pragma once

#include <box2d/box2d.h>

#include <cstdint>
#include <vector>

#include "core/memory_manager.h"

class CPhysicsWorld;

// What game code can ask of a joint, and partly set. Each has a meaning for some kinds only.
enum JointValue : int32_t {
    JOINT_ANCHOR_1_X,
    JOINT_ANCHOR_1_Y,
    JOINT_ANCHOR_2_X,
    JOINT_ANCHOR_2_Y,
    JOINT_REACTION_FORCE_X,
    JOINT_REACTION_FORCE_Y,
    JOINT_REACTION_TORQUE,
    JOINT_MOTOR_SPEED,
    JOINT_ANGLE,
    JOINT_MOTOR_TORQUE,
    JOINT_MAX_MOTOR_TORQUE,
    JOINT_TRANSLATION,
    JOINT_SPEED,
    JOINT_MOTOR_FORCE,
    JOINT_MAX_MOTOR_FORCE,
    JOINT_LENGTH_1,
    JOINT_LENGTH_2,
    JOINT_DAMPING_RATIO,
    JOINT_FREQUENCY,
    JOINT_LOWER_ANGLE_LIMIT,
    JOINT_UPPER_ANGLE_LIMIT,
    JOINT_ANGLE_LIMITS,
    JOINT_MAX_LENGTH,
    JOINT_MAX_TORQUE,
    JOINT_MAX_FORCE,
};

class CPhysicsJoint : public EngineObject {
  public:
    CPhysicsJoint(CPhysicsWorld& world, b2JointDef& definition, int32_t id);
    ~CPhysicsJoint();
    CPhysicsJoint(const CPhysicsJoint&) = delete;
    CPhysicsJoint& operator=(const CPhysicsJoint&) = delete;
    static CPhysicsJoint& Of(b2Joint& joint) {
        return *reinterpret_cast<CPhysicsJoint*>(joint.GetUserData().pointer);
    }

    void BecomeRope(float longest);
    void EnableMotor(bool on);
    bool RestTurnedMotor(); // before a step; true when the motor has to be switched on again behind it
    float GetValue(int32_t code) const;       // lengths in pixels; 0 for what the kind does not have
    void SetValue(int32_t code, float value); // lengths in metres
    // The library wants a stiffness, which follows from the frequency and the masses.
    void UpdateSpring();

    CPhysicsWorld& world;
    b2Joint* joint = nullptr;
    const int32_t id;
    const int32_t visit; // of the world, when it was made
    bool rope = false;   // the library has none: it is a distance joint with only a greatest length
    float frequency = 0, dampingRatio = 0;
    std::vector<int32_t> gears; // that use it; some may be gone

  private:
    template<class Kind> Kind* As(b2JointType type) const {
        return joint->GetType() == type ? static_cast<Kind*>(joint) : nullptr;
    }
    bool HasSpring() const;
    bool HasMotor() const;
    void WakeBodies();
    float GetValueOfKind(int32_t code, float inverseStep) const;
    void SetRevoluteValue(b2RevoluteJoint& revolute, int32_t code, float value);

    // Radians. Games write one after the other, so they wait here while they are in the wrong order.
    float lowerLimit = 0, upperLimit = 0;
};

// Null when the library cannot make it.
CPhysicsJoint* Joint_Create(CPhysicsWorld& world, b2JointDef& definition);
CPhysicsJoint* Joint_CreateGear(CPhysicsWorld& world, b2GearJointDef& definition);
CPhysicsJoint* Joint_FindById(int32_t id);
bool Joint_Delete(int32_t id);
void JointTable_Clear();

// A gear works on four bodies, but the library only sees to two of them, and reads beyond its arrays when
// another is left out of a step. So gears go before the body that they drive stops being dynamic,
void Joint_DeleteGearsAt(b2Body& body);
// and before one that holds their joints stops being active.
void Joint_DeleteGearsAround(b2Body& body);
