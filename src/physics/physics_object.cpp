#include "physics/physics_object.h"

#include <algorithm>
#include <cmath>

#include "core/consoles.h"
#include "core/directions.h"
#include "object/objects.h"
#include "physics/checked_values.h"
#include "physics/fixtures.h"
#include "physics/joints.h"
#include "physics/physics.h"
#include "physics/physics_world.h"
#include "physics/shapes.h"
#include "physics/sleepers.h"
#include "room/live_room.h"
#include "script/errors.h"
#include "sprite/sprites.h"

CPhysicsObject::CPhysicsObject(CPhysicsWorld& world, CInstance& instance, b2BodyDef definition, b2Vec2 offset)
    : world(world), instance(instance), offset(offset), previous(definition.position),
      wokenPosition(definition.position), wokenAngle(definition.angle) {
    definition.userData.pointer = reinterpret_cast<uintptr_t>(this);
    body = world.library.CreateBody(&definition);
}

void CPhysicsObject::DeleteJoints() {
    while (b2JointEdge* edge = body->GetJointList())
        Joint_Delete(CPhysicsJoint::Of(*edge->joint).id);
}

CPhysicsObject::~CPhysicsObject() {
    Sleepers_WakeAround(*body);
    DeleteJoints();
    for (BoundFixture& fixture : fixtures)
        world.contacts.ForgetFixture(fixture);
    world.library.DestroyBody(body);
}

// --- fixtures ----------------------------------------------------------------------------------------------

int32_t CPhysicsObject::AddFixture(const CPhysicsFixture& material,
                                   const std::vector<std::unique_ptr<b2Shape>>& shapes, int32_t category,
                                   int32_t visit) {
    fixtures.push_back({instance, {}, nextFixtureId++, category, material.density, visit});
    BoundFixture& fixture = fixtures.back();
    b2FixtureDef definition;
    definition.userData.pointer = reinterpret_cast<uintptr_t>(&fixture);
    definition.friction = material.friction;
    definition.restitution = material.restitution;
    definition.isSensor = material.sensor;
    definition.filter.groupIndex = material.group;
    for (const std::unique_ptr<b2Shape>& shape : shapes) {
        definition.shape = shape.get();
        fixture.parts.push_back(body->CreateFixture(&definition));
    }
    if (material.density > 0) UpdateMass();
    previousMass = {}; // even its old masses wake it now, as the fixture may reach into others
    if (body->GetType() == b2_staticBody) isNew = true;
    return fixture.id;
}

BoundFixture* CPhysicsObject::FindFixture(int32_t id) {
    const auto found = std::ranges::find(fixtures, id, &BoundFixture::id);
    return found != fixtures.end() ? &*found : nullptr;
}

bool CPhysicsObject::RemoveFixture(int32_t id) {
    BoundFixture* fixture = FindFixture(id);
    if (!fixture) return false;
    world.contacts.ForgetFixture(*fixture);
    Sleepers_WakeAround(*body, *fixture);
    for (b2Fixture* part : fixture->parts)
        body->DestroyFixture(part);
    fixtures.remove_if([id](const BoundFixture& each) { return each.id == id; });
    UpdateMass();
    return true;
}

void CPhysicsObject::RemoveOutdatedFixtures() {
    std::vector<int32_t> ids;
    for (const BoundFixture& fixture : fixtures) {
        if (fixture.visit == world.visit) break; // so are all behind it, and a level may bind thousands
        if (world.IsOutdated(fixture.visit)) ids.push_back(fixture.id);
    }
    for (int32_t id : ids)
        RemoveFixture(id);
}

void CPhysicsObject::SetDensity(int32_t id, float density) {
    BoundFixture* fixture = FindFixture(id);
    if (!fixture || !Physics_AcceptNotNegative({density})) return;
    fixture->density = density;
    UpdateMass();
}

bool CPhysicsObject::TestOverlap(const b2Transform& place, const CPhysicsObject& other) const {
    for (const BoundFixture& own : fixtures)
        for (const BoundFixture& foreign : other.fixtures)
            if (b2TestOverlap(own.parts[0]->GetShape(), 0, foreign.parts[0]->GetShape(), 0, place,
                              other.body->GetTransform()))
                return true;
    return false;
}

// --- mass --------------------------------------------------------------------------------------------------

namespace {

// Less than this has an inverse that the solver's sums cannot hold.
constexpr float LEAST_MASS = 1e-9f;

// As the library works it out, and insists on being above 0.
float InertiaAboutCentre(const b2MassData& data) {
    return data.I - data.mass * b2Dot(data.center, data.center);
}

bool IsSame(const b2MassData& one, const b2MassData& other) {
    return one.mass == other.mass && one.center == other.center && one.I == other.I;
}

} // namespace

// The library's own sum ends the program on a shape without area, and on a small one far from the origin,
// whose inertia is lost in rounding.
void CPhysicsObject::UpdateMass() {
    ShapeMass sums;
    for (const BoundFixture& fixture : fixtures)
        if (fixture.density > 0) sums.Add(*fixture.parts[0]->GetShape(), fixture.density);
    if (sums.mass <= 0) return GiveMass({1, b2Vec2_zero, 0});
    const float mass = float(std::clamp<double>(sums.mass, LEAST_MASS, PHYSICS_MOST_AMOUNT));
    b2MassData data{mass,
                    {float(sums.momentX / sums.mass), float(sums.momentY / sums.mass)},
                    float(sums.inertia * mass / sums.mass)};
    while (InertiaAboutCentre(data) < LEAST_MASS)
        data.I += std::max(data.I * 1e-6f, LEAST_MASS);
    GiveMass(data);
}

void CPhysicsObject::SetMassData(float mass, b2Vec2 centre, float inertia) {
    const b2MassData data{mass > 0 ? std::max(mass, LEAST_MASS) : 1, centre, inertia};
    if (!Physics_AcceptAmounts({mass, inertia}) || !Physics_AcceptLengths({centre.x, centre.y}) ||
        !Physics_Require(inertia <= 0 || body->IsFixedRotation() || InertiaAboutCentre(data) >= LEAST_MASS,
                         "m_I > 0.0f"))
        return;
    GiveMass(data);
    // One that begins asleep gets its masses at its beginning, and games set the same ones in every step.
    b2MassData now;
    body->GetMassData(&now);
    if (!isNew && !IsSame(now, previousMass)) body->SetAwake(true);
}

void CPhysicsObject::GiveMass(b2MassData data) {
    // On some processors the library rounds otherwise, and could still find an inertia of 0.
    constexpr float MOST_ROUNDING = 5e-7f;
    if (InertiaAboutCentre(data) < data.I * MOST_ROUNDING) data.I += data.I * MOST_ROUNDING;
    body->SetMassData(&data);
    for (b2JointEdge* edge = body->GetJointList(); edge; edge = edge->next)
        CPhysicsJoint::Of(*edge->joint).UpdateSpring();
}

void CPhysicsObject::SetType(b2BodyType type) {
    if (type == body->GetType()) return;
    if (body->GetType() == b2_dynamicBody) Joint_DeleteGearsAt(*body);
    body->SetType(type);
    UpdateMass();
}

void CPhysicsObject::SetFixedRotation(bool on) {
    if (on == body->IsFixedRotation()) return;
    body->SetFixedRotation(on);
    UpdateMass();
}

void CPhysicsObject::SetActive(bool on) {
    if (on == body->IsEnabled()) return;
    if (!on) Joint_DeleteGearsAround(*body);
    Sleepers_WakeAround(*body);
    body->SetEnabled(on);
    if (body->GetType() == b2_staticBody) isNew = true;
}

// --- motion ------------------------------------------------------------------------------------------------

void CPhysicsObject::MoveTo(b2Vec2 position, float angle) {
    const bool isStatic = body->GetType() == b2_staticBody;
    // Games put a platform to its own place in every step, and its load must still fall asleep.
    if (isStatic && position == body->GetPosition() && angle == body->GetAngle()) return;
    const bool wakesOthers =
        isStatic && !(Physics_IsSame(position.x, wokenPosition.x) &&
                      Physics_IsSame(position.y, wokenPosition.y) && Physics_IsSame(angle, wokenAngle));
    if (wakesOthers) Sleepers_WakeAround(*body);
    body->SetTransform(position, angle);
    body->SetAwake(true);
    if (!wakesOthers) return;
    Sleepers_WakeAround(*body);
    isNew = true;
    wokenPosition = position;
    wokenAngle = angle;
}

void CPhysicsObject::SetPosition(b2Vec2 position) {
    if (Physics_AcceptLengths({position.x, position.y})) MoveTo(position, body->GetAngle());
}
void CPhysicsObject::SetRotation(float degrees) {
    if (Physics_AcceptAmounts({degrees})) MoveTo(body->GetPosition(), Degrees_ToRadians(degrees));
}

void CPhysicsObject::SetLinearVelocity(b2Vec2 velocity) {
    if (!Physics_AcceptLengths({velocity.x, velocity.y})) return;
    if (velocity.LengthSquared() > 0 && body->GetType() == b2_staticBody) SetType(b2_kinematicBody);
    body->SetLinearVelocity(velocity);
    body->SetAwake(true);
}

void CPhysicsObject::SetAngularVelocity(float degreesInASecond) {
    if (!Physics_AcceptLengths({Degrees_ToRadians(degreesInASecond)})) return;
    body->SetAngularVelocity(Degrees_ToRadians(degreesInASecond));
    body->SetAwake(true);
}

namespace {

// What counts is the speed that comes of a push, which a light body makes huge.
bool AcceptTwist(const b2Body& body, float twist) {
    b2MassData data;
    body.GetMassData(&data);
    const float inertia = InertiaAboutCentre(data);
    return Physics_AcceptAmounts({inertia > 0 ? twist / inertia : twist});
}

bool AcceptPush(const b2Body& body, b2Vec2 point, b2Vec2 push) {
    return body.GetType() == b2_dynamicBody &&
           Physics_AcceptAmounts({push.x / body.GetMass(), push.y / body.GetMass()}) &&
           AcceptTwist(body, b2Cross(point - body.GetWorldCenter(), push));
}

} // namespace

void CPhysicsObject::ApplyForce(b2Vec2 point, b2Vec2 force) {
    if (AcceptPush(*body, point, force)) body->ApplyForce(force, point, true);
}
void CPhysicsObject::ApplyImpulse(b2Vec2 point, b2Vec2 impulse) {
    if (AcceptPush(*body, point, impulse)) body->ApplyLinearImpulse(impulse, point, true);
}
void CPhysicsObject::ApplyLocalForce(b2Vec2 point, b2Vec2 force) {
    ApplyForce(body->GetWorldPoint(point), body->GetWorldVector(force));
}
void CPhysicsObject::ApplyLocalImpulse(b2Vec2 point, b2Vec2 impulse) {
    ApplyImpulse(body->GetWorldPoint(point), body->GetWorldVector(impulse));
}
void CPhysicsObject::ApplyAngularImpulse(float impulse) {
    if (AcceptTwist(*body, impulse)) body->ApplyAngularImpulse(impulse, true);
}
void CPhysicsObject::ApplyTorque(float torque) {
    if (AcceptTwist(*body, torque)) body->ApplyTorque(torque, true);
}

// --- the body that an object asks for ----------------------------------------------------------------------

namespace {

enum ObjectShape { OBJECT_CIRCLE, OBJECT_BOX, OBJECT_POLYGON };

// The first point is the centre, the second holds the radius. False after an error.
bool ShapeAsCircle(CPhysicsFixture& fixture, const CInstance& instance, float scale, b2Vec2& offset) {
    const std::vector<ObjectPhysics::Point>& points = instance.object->physics.shapePoints;
    if (points.size() < 2) {
        Error_Raise("Corrupt shape data for %s\n", instance.object->name.c_str());
        return false;
    }
    const float size = std::abs(instance.image_xscale);
    if (!(std::abs(size - std::abs(instance.image_yscale)) < 0.0001f)) {
        Error_Raise("Image scale for physics object using circle collision should not vary across axes: %s\n",
                    instance.object->name.c_str());
        return false;
    }
    fixture.SetCircleShape(points[1].x * size * scale);
    offset = {-points[0].x * instance.image_xscale, -points[0].y * instance.image_yscale};
    return true;
}

void ShapeAsPolygon(CPhysicsFixture& fixture, const CInstance& instance, float scale) {
    std::vector<ObjectPhysics::Point> points = instance.object->physics.shapePoints;
    if (instance.image_xscale * instance.image_yscale < 0) std::ranges::reverse(points); // stays clockwise
    fixture.SetPolygonShape();
    for (const ObjectPhysics::Point& point : points)
        fixture.AddPoint({point.x * instance.image_xscale * scale, point.y * instance.image_yscale * scale});
}

void TakeMaterial(CPhysicsFixture& fixture, const ObjectPhysics& settings) {
    fixture.SetDensity(settings.density);
    fixture.SetRestitution(settings.restitution);
    fixture.SetFriction(settings.friction);
    fixture.SetLinearDamping(settings.linearDamping);
    fixture.SetAngularDamping(settings.angularDamping);
    fixture.awake = settings.awake;
    fixture.sensor = settings.sensor;
    fixture.kinematic = settings.kinematic;
    fixture.group = int16_t(settings.group);
}

} // namespace

void CInstance::CreatePhysicsBody(CRoom* room) {
    CPhysicsWorld* world = room ? room->physicsWorld.get() : PhysicsWorld_Current();
    if (!world || !object || !object->usesPhysics || !Sprite_Exists(sprite_index)) return;
    const ObjectPhysics& settings = object->physics;
    if (settings.shapePoints.empty()) {
        DebugConsole.Output("Physics data with no vertices found, ignoring\n");
        return;
    }
    CPhysicsFixture fixture = PhysicsFixture_MakeTemporary();
    b2Vec2 offset = b2Vec2_zero;
    if (settings.shape == OBJECT_CIRCLE && !ShapeAsCircle(fixture, *this, world->scale, offset)) return;
    if (settings.shape == OBJECT_BOX || settings.shape == OBJECT_POLYGON)
        ShapeAsPolygon(fixture, *this, world->scale);
    TakeMaterial(fixture, settings);
    world->BindFixture(fixture, *this, offset, true);
}

void Instance_FreePhysicsBody(WZObjectBase* instance) {
    delete std::exchange(static_cast<CInstance*>(instance)->physicsObject, nullptr);
}

void CInstance_ResetPhysics(CInstance& instance, CRoom& room) {
    Instance_FreePhysicsBody(&instance);
    instance.CreatePhysicsBody(&room);
}
