#include "physics/physics_world.h"

#include "core/directions.h"
#include "core/game_format.h"
#include "core/profiler_marks.h"
#include "core/time/game_speed.h"
#include "object/events.h"
#include "physics/checked_values.h"
#include "physics/fixtures.h"
#include "physics/joints.h"
#include "physics/physics.h"
#include "physics/physics_object.h"
#include "room/live_room.h"
#include "room/upcalls.h"
#include "value/conversions.h"

// --- settings ----------------------------------------------------------------------------------------------

CPhysicsWorld::CPhysicsWorld(float scale, int32_t updateSpeed) {
    SetScale(scale);
    SetUpdateSpeed(updateSpeed);
    library.SetContactListener(&contacts);
    library.SetContactFilter(&categories);
    library.SetAutoClearForces(false); // they act through all steps of a frame
}

CPhysicsWorld::~CPhysicsWorld() {
    while (b2Body* body = library.GetBodyList())
        Instance_FreePhysicsBody(&CPhysicsObject::Of(*body).instance);
}

void CPhysicsWorld::SetScale(float metresInAPixel) {
    if (Physics_Require(metresInAPixel >= 1e-6f && metresInAPixel <= 1e6f, "scale > 0"))
        scale = metresInAPixel;
}

// Beyond these two limits a frame would seem to take for ever.
void CPhysicsWorld::SetUpdateSpeed(int32_t stepsInASecond) {
    if (Physics_Require(stepsInASecond <= 10000, "speed <= 10000")) updateSpeed = stepsInASecond;
}
void CPhysicsWorld::SetIterations(int32_t count) {
    if (Physics_Require(count <= 1000, "iterations <= 1000")) iterations = count;
}

void CPhysicsWorld::SetGravity(float x, float y) {
    if (!Physics_AcceptLengths({x, y})) return;
    library.SetGravity({x, y});
    if (x == 0 && y == 0) return;
    for (b2Body* body = library.GetBodyList(); body; body = body->GetNext())
        if (body->GetType() == b2_dynamicBody) body->SetAwake(true);
}

// --- binding -----------------------------------------------------------------------------------------------

namespace {

b2BodyType BodyTypeOf(const CPhysicsFixture& fixture) {
    return fixture.density > 0 ? b2_dynamicBody : fixture.kinematic ? b2_kinematicBody : b2_staticBody;
}

} // namespace

int32_t CPhysicsWorld::BindFixture(const CPhysicsFixture& fixture, CInstance& instance, b2Vec2 offset,
                                   bool offsetIsBodyOrigin) {
    b2BodyDef body;
    body.type = BodyTypeOf(fixture);
    body.angle = -Degrees_ToRadians(instance.image_angle);
    body.linearDamping = fixture.linearDamping;
    body.angularDamping = fixture.angularDamping;
    body.awake = fixture.awake;
    const b2Vec2 turned = b2Mul(b2Rot(body.angle), scale * offset);
    const bool movesBody = offsetIsBodyOrigin && !instance.physicsObject;
    body.position = ToMetres(instance.x, instance.y) - (movesBody ? turned : b2Vec2_zero);
    if (!Physics_AcceptLengths({body.position.x, body.position.y, body.angle, turned.x, turned.y})) return -1;

    const auto shapes =
        fixture.MakeShapes(movesBody ? b2Vec2_zero : turned, Object_GetName(instance.object_index));
    if (shapes.empty()) return -1;
    const int32_t category = categories.Assign(instance.object_index);
    if (!instance.physicsObject)
        instance.physicsObject = new CPhysicsObject(*this, instance, body, movesBody ? offset : b2Vec2_zero);
    else if (!instance.physicsObject->body->GetFixtureList())
        instance.physicsObject->SetType(body.type);
    const int32_t id = instance.physicsObject->AddFixture(fixture, shapes, category,
                                                          offsetIsBodyOrigin ? EVERY_VISIT : visit);

    if (categories.TakeMasksChanged())
        for (b2Body* each = library.GetBodyList(); each; each = each->GetNext())
            for (b2Fixture* part = each->GetFixtureList(); part; part = part->GetNext())
                part->Refilter();
    return id;
}

bool CPhysicsWorld::IsOutdated(int32_t itsVisit) const {
    return itsVisit < visit && Room_Current()->progress.stage == ROOM_START;
}

// --- the frame ---------------------------------------------------------------------------------------------

void CPhysicsWorld::PrepareBodies() {
    for (b2Body* body = library.GetBodyList(); body;) {
        CPhysicsObject& object = CPhysicsObject::Of(*body);
        object.previous = body->GetPosition();
        object.previousAngle = body->GetAngle();
        body->GetMassData(&object.previousMass);
        body = body->GetNext();
        if (object.instance.Has(INSTANCE_DESTROYED)) Instance_FreePhysicsBody(&object.instance);
    }
}

void CPhysicsWorld::Step(float seconds) {
    std::vector<CPhysicsJoint*> resting;
    b2Joint* const first = std::exchange(motorsChanged, false) ? library.GetJointList() : nullptr;
    for (b2Joint* joint = first; joint; joint = joint->GetNext())
        if (CPhysicsJoint::Of(*joint).RestTurnedMotor()) resting.push_back(&CPhysicsJoint::Of(*joint));
    library.Step(seconds, iterations, iterations);
    for (CPhysicsJoint* joint : resting)
        joint->EnableMotor(true);
}

// Joints that contradict each other, or wild masses, can hurl bodies beyond all numbers, and the library
// would end the program in its next step. Such a body is put back, without the joints and contacts that did
// it.
void CPhysicsWorld::CatchRunaways() {
    constexpr float FARTHEST = 1e12f;
    for (b2Body* body = library.GetBodyList(); body; body = body->GetNext()) {
        const b2Vec2 sum = b2Abs(body->GetPosition()) + b2Abs(body->GetLinearVelocity());
        if (sum.x + sum.y + std::abs(body->GetAngle()) + std::abs(body->GetAngularVelocity()) < FARTHEST)
            continue;
        CPhysicsObject& object = CPhysicsObject::Of(*body);
        const bool enabled = body->IsEnabled();
        object.DeleteJoints();
        body->SetEnabled(false);
        body->SetTransform(object.previous, object.previousAngle);
        const b2BodyType type = body->GetType();
        object.SetType(b2_kinematicBody); // a static one would not take a velocity
        body->SetLinearVelocity(b2Vec2_zero);
        body->SetAngularVelocity(0);
        object.SetType(type);
        body->SetEnabled(enabled);
    }
}

void CPhysicsWorld::MoveInstances() {
    for (b2Body* body = library.GetBodyList(); body; body = body->GetNext()) {
        CPhysicsObject& object = CPhysicsObject::Of(*body);
        object.isNew = false;
        const b2Vec2 place = body->GetPosition(), offset = object.TurnedOffset();
        object.instance.SetPosition(place.x / scale + offset.x, place.y / scale + offset.y);
        object.instance.SetImageAngle(0 - Radians_ToDegrees(body->GetAngle())); // never minus zero
    }
}

void CPhysicsWorld::Update(int32_t framesInASecond) {
    PrepareBodies();
    contacts.Begin();
    for (float steps = float(updateSpeed) / float(framesInASecond); steps > 0; --steps) {
        const float seconds = std::min(steps, 1.0f) * (1 / float(updateSpeed));
        liquid.Step(library, seconds);
        Step(seconds);
        CatchRunaways();
    }
    library.ClearForces();
    MoveInstances();
    contacts.PerformEvents();
}

namespace {

void FollowPaths(CRoom& room) {
    for (CInstance* instance : room.active) {
        if (!instance->motionState || instance->motionState->path_index < 0) continue;
        if (instance->AdvancePath())
            Instance_PerformEvent(instance, instance, EVENT_OTHER, OTHER_END_OF_PATH);
        CPhysicsObject* object = instance->physicsObject;
        if (!object || object->body->GetType() == b2_dynamicBody) continue;
        const b2Vec2 offset = object->TurnedOffset();
        object->SetPosition(object->world.ToMetres(instance->x - offset.x, instance->y - offset.y));
    }
}

} // namespace

void PhysicsWorldUpdate(bool anyPath) {
    const ProfilerMark mark(PROFILER_ENGINE, PROFILE_PHYSICS_WORLD_UPDATE);
    const int32_t framesInASecond = Real_ToInt32(Physics_FrameRate());
    if (framesInASecond <= 0) return;
    if (anyPath) FollowPaths(*Room_Current());
    CPhysicsWorld& world = *PhysicsWorld_Current();
    if (world.paused)
        world.library.ClearForces(); // or those of the whole pause would act at once when it ends
    else
        world.Update(framesInASecond);
}

// --- the world of a room -----------------------------------------------------------------------------------

CPhysicsWorld* PhysicsWorld_Current() {
    return Room_Current() ? Room_Current()->physicsWorld.get() : nullptr;
}

double Physics_FrameRate() { return LayersEnabled ? GameSpeed_GetFPS() : Room_Current()->room_speed; }

CPhysicsWorld* PhysicsWorld_Create(float pixelsToMetres, int stepsPerSecond, int gravityX, int gravityY) {
    auto world = std::make_unique<CPhysicsWorld>(pixelsToMetres, stepsPerSecond);
    world->SetGravity(float(gravityX), float(gravityY));
    return world.release();
}

void PhysicsWorld_Delete(CPhysicsWorld* world) { delete world; }

void Physics_WakeRoom(CRoom& room) {
    if (!room.physicsWorld) return;
    ++room.physicsWorld->visit;
    for (const RoomInstanceList* list : {&room.active, &room.deactivated})
        for (CInstance* instance : *list)
            if (!instance->physicsObject) instance->CreatePhysicsBody(&room);
}

void Physics_Shutdown() {
    FixtureTable_Clear();
    JointTable_Clear();
    PhysicsAssert_Remove();
}
