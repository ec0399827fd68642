// The physics of one room. While a room has a world, that moves its instances and gives them their collision
// events, in place of speeds and masks. Inside it all is metres, seconds and radians; `scale` turns pixels
// into metres. Bodies and joints end with their world at the latest.
#pragma once

#include <box2d/box2d.h>

#include <cstdint>

#include "core/memory_manager.h"
#include "physics/categories.h"
#include "physics/contacts.h"
#include "physics/liquid/liquid.h"

class CInstance;
class CPhysicsFixture;

inline float Radians_ToDegrees(float radians) { return radians * 180 / 3.1415927f; }

class CPhysicsWorld : public EngineObject {
  public:
    CPhysicsWorld(float scale, int32_t updateSpeed);
    ~CPhysicsWorld();

    void SetScale(float metresInAPixel);
    void SetUpdateSpeed(int32_t stepsInASecond);
    void SetIterations(int32_t count);
    void SetGravity(float x, float y);
    b2Vec2 ToMetres(float x, float y) const { return {x * scale, y * scale}; }

    // Makes the body if there is none. The offset, in pixels, moves the shape, or with `offsetIsBodyOrigin`
    // says where the instance lies from a new body's origin. Answers the fixture's id on the body, or -1.
    int32_t BindFixture(const CPhysicsFixture& fixture, CInstance& instance, b2Vec2 offset,
                        bool offsetIsBodyOrigin);

    // Rooms used to lose in their rest what game code had bound and joined. Games that know of it do so again
    // when the room starts, which replaces what is left of earlier visits, or all would be there twice.
    bool IsOutdated(int32_t itsVisit) const;

    void Update(int32_t framesInASecond); // one frame, with its collision events
    void DrawDebug(uint32_t flags);

    float scale = 0.1f;
    int32_t updateSpeed = 60;
    int32_t iterations = 10;
    bool paused = false;
    bool motorsChanged = false;                       // some joint's, since the last step
    int32_t visit = 0;                                // grows when the room wakes from a rest
    static constexpr int32_t EVERY_VISIT = INT32_MAX; // of the fixture that an object brings along
    PhysicsContactStack contacts;
    CollisionCategoryTable categories;
    b2World library{{0, 10}};
    Liquid liquid;

  private:
    void PrepareBodies();
    void Step(float seconds);
    void CatchRunaways();
    void MoveInstances();
};

CPhysicsWorld* PhysicsWorld_Current(); // of the current room; null when there is none
double Physics_FrameRate();            // by which speeds per step are counted
