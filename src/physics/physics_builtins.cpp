// The world, fixtures and bodies as game code sees them. It gives places in pixels, but forces, masses and
// gravity in the world's own units.
#include <algorithm>

#include "core/directions.h"
#include "object/objects.h"
#include "physics/builtin_tables.h"
#include "physics/checked_values.h"
#include "physics/fixtures.h"
#include "physics/physics_calls.h"
#include "physics/physics_object.h"
#include "room/live_room.h"
#include "script/structs_as_numbers.h"

namespace {

constexpr const char* NO_ROOM = "No room is available to create a physics world for";
constexpr const char* NO_WORLD_TO_BIND =
    "Cannot bind a fixture if no physics world exists for the current room";

// --- the world ---------------------------------------------------------------------------------------------

void CreateWorld(RValue&, CInstance*, CInstance*, int, RValue* args) {
    CRoom* room = Physics_Need(Room_Current(), NO_ROOM);
    if (!room) return;
    const float scale = Arg_GetFloat(args, 0);
    const int32_t updateSpeed = Real_ToInt32(Physics_FrameRate());
    if (!room->physicsWorld) return room->physicsWorld.reset(new CPhysicsWorld(scale, updateSpeed));
    room->physicsWorld->SetScale(scale);
    room->physicsWorld->SetUpdateSpeed(updateSpeed);
}

template<auto Routine> void OfWorld(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    Physics_Call(result, Routine, args, 0,
                 [] { return Physics_Need(Room_Current(), NO_ROOM) ? Physics_NeedWorld() : nullptr; });
}
void SetGravity(CPhysicsWorld& world, float x, float y) { world.SetGravity(x, y); }
void SetUpdateSpeed(CPhysicsWorld& world, int32_t steps) { world.SetUpdateSpeed(steps); }
void SetIterations(CPhysicsWorld& world, int32_t count) { world.SetIterations(count); }

void Pause(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (CPhysicsWorld* world = PhysicsWorld_Current())
        world->paused = Arg_GetBool(args, 0);
    else
        Error_Raise("physics_pause_enable() %s", NO_PHYSICS_WORLD);
}

void DrawWorld(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (CPhysicsWorld* world = Physics_NeedWorld()) world->DrawDebug(Arg_GetUint32(args, 0));
}

// --- fixtures ----------------------------------------------------------------------------------------------

int32_t CreateFixture() { return PhysicsFixture_Create().id; }
void DeleteFixture(int32_t id) { PhysicsFixture_Delete(id); }

CPhysicsFixture* NeedFixture(const RValue* args) {
    return Physics_Need(PhysicsFixture_Find(Arg_GetInt32(args, 0)), "The physics fixture does not exist");
}

template<auto Routine> void OfFixture(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    Physics_Call(result, Routine, args, 1, [=] { return NeedFixture(args); });
}
template<auto Setter> void SetAmount(CPhysicsFixture& fixture, float value) { (fixture.*Setter)(value); }
template<auto Flag> void SetFlag(CPhysicsFixture& fixture, bool on) { fixture.*Flag = on; }
void SetKinematic(CPhysicsFixture& fixture) { fixture.kinematic = true; }
void SetGroup(CPhysicsFixture& fixture, int32_t group) { fixture.group = int16_t(group); }
void SetPolygon(CPhysicsFixture& fixture) { fixture.SetPolygonShape(); }
void SetChain(CPhysicsFixture& fixture, bool loop) { fixture.SetChainShape(loop); }

// Sizes need the scale of a world.
template<auto Routine> void OfScaledFixture(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    Physics_Call(result, Routine, args, 1, [=] {
        CPhysicsFixture* fixture = NeedFixture(args);
        return fixture && Physics_NeedWorld() ? fixture : nullptr;
    });
}
float Metres(float pixels) { return pixels * PhysicsWorld_Current()->scale; }
b2Vec2 Metres(float x, float y) { return PhysicsWorld_Current()->ToMetres(x, y); }

void SetCircle(CPhysicsFixture& fixture, float radius) { fixture.SetCircleShape(Metres(radius)); }
void SetBox(CPhysicsFixture& fixture, float halfWidth, float halfHeight) {
    fixture.SetBoxShape(Metres(halfWidth), Metres(halfHeight));
}
void SetEdge(CPhysicsFixture& fixture, float x1, float y1, float x2, float y2) {
    fixture.SetEdgeShape(Metres(x1, y1), Metres(x2, y2));
}
void AddPoint(CPhysicsFixture& fixture, float x, float y) {
    if (!fixture.AddPoint(Metres(x, y)))
        Error_Raise(
            "The fixture must be a polygon shape, convex, ordered clockwise and have no more than 8 points");
}

// The living instances of the current room that a target names.
template<class Visit> void ForEachNamed(int32_t target, CInstance* self, Visit visit) {
    for (CInstanceIterator walk(target, Caller_Object(self), Caller_Object(self)); walk.Current();
         walk.Next()) {
        CInstance* instance = Object_AsInstance(walk.Current());
        if (instance && instance->IsAlive() && CInstance_FindById(instance->id) == instance) visit(*instance);
    }
}

template<bool WithOffset> void Bind(RValue& result, CInstance* self, CInstance*, int, RValue* args) {
    result = RValue::Real(-1);
    const CPhysicsFixture* fixture = NeedFixture(args);
    CPhysicsWorld* world = fixture ? Physics_Need(PhysicsWorld_Current(), NO_WORLD_TO_BIND) : nullptr;
    if (!world) return;
    const int32_t target = Arg_GetInt32(args, 1);
    const b2Vec2 offset = WithOffset ? b2Vec2{Arg_GetFloat(args, 2), Arg_GetFloat(args, 3)} : b2Vec2_zero;
    ForEachNamed(target, self, [&](CInstance& instance) {
        if (instance.physicsObject) instance.physicsObject->RemoveOutdatedFixtures();
        result = RValue::Real(world->BindFixture(*fixture, instance, offset, false));
    });
}

void RemoveFixture(RValue& result, CInstance* self, CInstance*, int, RValue* args) {
    result = RValue::Real(-1);
    if (!Physics_Need(PhysicsWorld_Current(), NO_WORLD_TO_BIND)) return;
    const auto [target, id] = Args_Get<int32_t, int32_t>(args, 0);
    ForEachNamed(target, self, [&, id = id](CInstance& instance) {
        if (instance.physicsObject) result = RValue::Real(instance.physicsObject->RemoveFixture(id));
    });
}

// --- the caller's body -------------------------------------------------------------------------------------

CPhysicsObject* BodyOf(CInstance* caller) {
    const CInstance* instance = Caller_AsInstance(caller);
    return instance ? instance->physicsObject : nullptr;
}

CPhysicsObject* NeedBody(CInstance* caller, bool andWorld) {
    CPhysicsObject* object =
        Physics_Need(BodyOf(caller), "The instance does not have an associated physics representation");
    return object && (!andWorld || Physics_NeedWorld()) ? object : nullptr;
}

template<auto Routine, bool NeedsWorld = true>
void OfBody(RValue& result, CInstance* self, CInstance*, int, RValue* args) {
    Physics_Call(result, Routine, args, 0, [=] { return NeedBody(self, NeedsWorld); });
}

template<auto Apply> void Push(CPhysicsObject& object, float x, float y, float pushX, float pushY) {
    (object.*Apply)(Metres(x, y), {pushX, pushY});
}
template<auto Apply> void Twist(CPhysicsObject& object, float twist) { (object.*Apply)(twist); }

void SetMass(CPhysicsObject& object, float mass, float x, float y, float inertia) {
    object.SetMassData(mass, Metres(x, y), inertia);
}

void DrawBody(RValue&, CInstance* self, CInstance*, int, RValue*) {
    if (Physics_NeedWorld() && BodyOf(self)) BodyOf(self)->DrawDebug();
}

void TestOverlap(RValue& result, CInstance* self, CInstance*, int, RValue* args) {
    result = RValue::Real(0);
    const CPhysicsObject* object = NeedBody(self, true);
    if (!object) return;
    const auto [x, y, degrees, target] = Args_Get<float, float, float, int32_t>(args, 0);
    const b2Transform place(Metres(x, y), b2Rot(Degrees_ToRadians(degrees)));
    if (!Physics_AcceptLengths({place.p.x, place.p.y, place.q.s})) return;
    ForEachNamed(target, self, [&](const CInstance& instance) {
        if (result.real == 0 && instance.physicsObject && object->TestOverlap(place, *instance.physicsObject))
            result = RValue::Real(1);
    });
}

template<float (b2Fixture::*Get)() const> float GetMaterial(CPhysicsObject& object, int32_t id) {
    const BoundFixture* fixture = object.FindFixture(id);
    return fixture ? (fixture->parts[0]->*Get)() : 0;
}
float GetDensity(CPhysicsObject& object, int32_t id) {
    const BoundFixture* fixture = object.FindFixture(id);
    return fixture ? fixture->density : 0;
}

int SetRestitution(CPhysicsObject& object, int32_t id, float value) {
    if (const BoundFixture* fixture = object.FindFixture(id); fixture && Physics_AcceptLengths({value}))
        for (b2Fixture* part : fixture->parts)
            part->SetRestitution(value);
    return 0;
}
int SetFriction(CPhysicsObject& object, int32_t id, float value) {
    if (const BoundFixture* fixture = object.FindFixture(id); fixture && Physics_AcceptLengths({value}))
        for (b2Fixture* part : fixture->parts)
            part->SetFriction(std::max(value, 0.0f));
    return 0;
}
int SetDensity(CPhysicsObject& object, int32_t id, float value) {
    object.SetDensity(id, value);
    return 0;
}

constexpr BuiltinRow ROWS[] = {
    {"physics_world_create", CreateWorld, 1},
    {"physics_world_gravity", OfWorld<SetGravity>, 2},
    {"physics_world_update_speed", OfWorld<SetUpdateSpeed>, 1},
    {"physics_world_update_iterations", OfWorld<SetIterations>, 1},
    {"physics_world_draw_debug", DrawWorld, 1},
    {"physics_pause_enable", Pause, 1},
    {"physics_fixture_create", PlainRoutine<CreateFixture>, 0},
    {"physics_fixture_set_kinematic", OfFixture<SetKinematic>, 1},
    {"physics_fixture_set_awake", OfFixture<SetFlag<&CPhysicsFixture::awake>>, 2},
    {"physics_fixture_set_density", OfFixture<SetAmount<&CPhysicsFixture::SetDensity>>, 2},
    {"physics_fixture_set_restitution", OfFixture<SetAmount<&CPhysicsFixture::SetRestitution>>, 2},
    {"physics_fixture_set_friction", OfFixture<SetAmount<&CPhysicsFixture::SetFriction>>, 2},
    {"physics_fixture_set_collision_group", OfFixture<SetGroup>, 2},
    {"physics_fixture_set_sensor", OfFixture<SetFlag<&CPhysicsFixture::sensor>>, 2},
    {"physics_fixture_set_linear_damping", OfFixture<SetAmount<&CPhysicsFixture::SetLinearDamping>>, 2},
    {"physics_fixture_set_angular_damping", OfFixture<SetAmount<&CPhysicsFixture::SetAngularDamping>>, 2},
    {"physics_fixture_set_circle_shape", OfScaledFixture<SetCircle>, 2},
    {"physics_fixture_set_box_shape", OfScaledFixture<SetBox>, 3},
    {"physics_fixture_set_edge_shape", OfScaledFixture<SetEdge>, 5},
    {"physics_fixture_set_polygon_shape", OfFixture<SetPolygon>, 1},
    {"physics_fixture_set_chain_shape", OfFixture<SetChain>, 2},
    {"physics_fixture_add_point", OfScaledFixture<AddPoint>, 3},
    {"physics_fixture_bind", StructsAsNumbers<Bind<false>>, 2},
    {"physics_fixture_bind_ext", StructsAsNumbers<Bind<true>>, 4},
    {"physics_fixture_delete", PlainRoutine<DeleteFixture>, 1},
    {"physics_apply_force", OfBody<Push<&CPhysicsObject::ApplyForce>>, 4},
    {"physics_apply_impulse", OfBody<Push<&CPhysicsObject::ApplyImpulse>>, 4},
    {"physics_apply_angular_impulse", OfBody<Twist<&CPhysicsObject::ApplyAngularImpulse>>, 1},
    {"physics_apply_local_force", OfBody<Push<&CPhysicsObject::ApplyLocalForce>>, 4},
    {"physics_apply_local_impulse", OfBody<Push<&CPhysicsObject::ApplyLocalImpulse>>, 4},
    {"physics_apply_torque", OfBody<Twist<&CPhysicsObject::ApplyTorque>, false>, 1},
    {"physics_mass_properties", OfBody<SetMass>, 4},
    {"physics_draw_debug", DrawBody, 0},
    {"physics_test_overlap", StructsAsNumbers<TestOverlap>, 4},
    {"physics_remove_fixture", RemoveFixture, 2},
    {"physics_get_friction", OfBody<GetMaterial<&b2Fixture::GetFriction>, false>, 1},
    {"physics_get_density", OfBody<GetDensity, false>, 1},
    {"physics_get_restitution", OfBody<GetMaterial<&b2Fixture::GetRestitution>, false>, 1},
    {"physics_set_friction", OfBody<SetFriction, false>, 2},
    {"physics_set_density", OfBody<SetDensity, false>, 2},
    {"physics_set_restitution", OfBody<SetRestitution, false>, 2},
};

} // namespace

BuiltinTable Physics_Builtins() { return ROWS; }
