// The body of one instance, with the fixtures that were bound to it. The instance owns it; deleting it takes
// the body and its joints out of the world that holds them, which need not be that of the current room.
// Values are metres, except for angles, and may be refused (checked_values.h).
#pragma once

#include <box2d/box2d.h>

#include <list>
#include <memory>
#include <vector>

#include "object/instance.h"
#include "physics/contacts.h"

class CPhysicsFixture;
class CPhysicsWorld;

// What one bind has added to a body.
struct BoundFixture {
    static BoundFixture& Of(b2Fixture& part) {
        return *reinterpret_cast<BoundFixture*>(part.GetUserData().pointer);
    }

    CInstance& instance;
    ContactChain contacts;
    int32_t id;
    int32_t category;              // in the world's table, or -1
    float density;                 // the library is not told, see UpdateMass
    int32_t visit;                 // of the world, when it was bound
    std::vector<b2Fixture*> parts; // several for a chain
};

class CPhysicsObject : public EngineObject {
  public:
    CPhysicsObject(CPhysicsWorld& world, CInstance& instance, b2BodyDef definition, b2Vec2 offset);
    ~CPhysicsObject();
    CPhysicsObject(const CPhysicsObject&) = delete;
    CPhysicsObject& operator=(const CPhysicsObject&) = delete;
    static CPhysicsObject& Of(b2Body& body) {
        return *reinterpret_cast<CPhysicsObject*>(body.GetUserData().pointer);
    }

    // --- fixtures, by ids that count up from 0 ---
    int32_t AddFixture(const CPhysicsFixture& material, const std::vector<std::unique_ptr<b2Shape>>& shapes,
                       int32_t category, int32_t visit);
    bool RemoveFixture(int32_t id);
    void RemoveOutdatedFixtures(); // see CPhysicsWorld::IsOutdated
    BoundFixture* FindFixture(int32_t id);
    void SetDensity(int32_t id, float density);
    // Whether it would touch the other if it stood there. Of a chain only the first link counts.
    bool TestOverlap(const b2Transform& place, const CPhysicsObject& other) const;

    // --- these wake it, and whoever rests on a static body that moves ---
    void SetPosition(b2Vec2 position);
    void SetRotation(float degrees);
    void SetLinearVelocity(b2Vec2 velocity); // a static body becomes kinematic for it
    void SetAngularVelocity(float degreesInASecond);
    void ApplyForce(b2Vec2 point, b2Vec2 force);
    void ApplyImpulse(b2Vec2 point, b2Vec2 impulse);
    void ApplyLocalForce(b2Vec2 point, b2Vec2 force);
    void ApplyLocalImpulse(b2Vec2 point, b2Vec2 impulse);
    void ApplyAngularImpulse(float impulse);
    void ApplyTorque(float torque);
    void SetMassData(float mass, b2Vec2 centre, float inertia); // only when it really changes

    void SetType(b2BodyType type);
    void SetFixedRotation(bool on);
    void SetActive(bool on);
    void DeleteJoints();

    b2Vec2 TurnedOffset() const { return b2Mul(body->GetTransform().q, offset); }
    void DrawDebug() const; // its outlines and joints, in the current colour

    CPhysicsWorld& world;
    CInstance& instance;
    b2Body* body = nullptr;
    const b2Vec2 offset; // of the instance from the body's origin, in pixels, before turning
    b2Vec2 previous;     // where the body was before the last frame's steps
    float previousAngle = 0;
    b2MassData previousMass{}; // in the last frame's steps
    // Made since the last step. A static one counts as new again when game code has moved or changed it.
    bool isNew = true;

  private:
    void MoveTo(b2Vec2 position, float angle);
    void UpdateMass();
    void GiveMass(b2MassData data);

    b2Vec2 wokenPosition; // of a static body, when it last woke those around it
    float wokenAngle;
    std::list<BoundFixture> fixtures;
    int32_t nextFixtureId = 0;
};
