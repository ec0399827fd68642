// What game code calls a fixture is a definition: a shape and a material that can be bound to any number of
// instances, each of which gets a copy. Definitions belong to no room. Their sizes are metres, by the scale
// of the room in which they were given.
#pragma once

#include <box2d/box2d.h>

#include <cstdint>
#include <memory>
#include <vector>

#include "core/memory_manager.h"

class CPhysicsFixture : public EngineObject {
  public:
    explicit CPhysicsFixture(int32_t id) : id(id) {}

    void SetCircleShape(float radius);
    void SetBoxShape(float halfWidth, float halfHeight);
    void SetEdgeShape(b2Vec2 from, b2Vec2 to);
    void SetPolygonShape();
    void SetChainShape(bool loop);
    bool AddPoint(b2Vec2 point); // to a polygon or a chain

    void SetDensity(float value);
    void SetRestitution(float value);
    void SetFriction(float value); // not below 0
    void SetLinearDamping(float value);
    void SetAngularDamping(float value);

    // What the library gets, moved by the offset: one shape, or for a chain the edges of its links, because
    // the library's own chains are solid on one side only. None after a failure, whose message names the
    // object.
    std::vector<std::unique_ptr<b2Shape>> MakeShapes(b2Vec2 offset, const char* objectName) const;

    const int32_t id;
    float density = 0, restitution = 0, friction = 0.2f;
    bool sensor = false;
    int16_t group = 0;
    // These count for the fixture that makes a body.
    float linearDamping = 0, angularDamping = 0;
    bool awake = true;
    bool kinematic = false; // instead of static, when it has no density

  private:
    enum Shape { NONE, CIRCLE, BOX, EDGE, POLYGON, CHAIN, LOOP };
    void SetShape(Shape kind, std::vector<b2Vec2> newPoints);
    bool IsConvexAndClockwise() const;

    Shape shape = NONE;
    std::vector<b2Vec2> points; // of a circle or a box: its extent
};

CPhysicsFixture& PhysicsFixture_Create(); // ids begin with 1 and are never used again
CPhysicsFixture* PhysicsFixture_Find(int32_t id);
bool PhysicsFixture_Delete(int32_t id);
CPhysicsFixture PhysicsFixture_MakeTemporary(); // takes an id like any other, but is in no table
void FixtureTable_Clear();
