// A world's liquid as game code sees it, in pixels and degrees.
#include <algorithm>
#include <string_view>

#include "core/directions.h"
#include "data/buffers/buffer_table.h"
#include "data/structures/ds_lists.h"
#include "graphics/colours.h"
#include "physics/builtin_tables.h"
#include "physics/checked_values.h"
#include "physics/liquid/liquid_drawing.h"
#include "physics/physics_calls.h"
#include "physics/shapes.h"
#include "sprite/sprites.h"

namespace {

// Some functions go by another name in their message.
const char* NameInMessage() {
    constexpr std::pair<std::string_view, const char*> OTHER_NAMES[] = {
        {"physics_particle_draw", "physics_particles_draw"},
        {"physics_particle_draw_ext", "physics_particles_draw"},
        {"physics_particle_get_data", "physics_particle_data"},
        {"physics_particle_get_max_count", "physics_particle_max_count"},
        {"physics_particle_get_radius", "physics_particle_radius"},
        {"physics_particle_get_density", "physics_particle_density"},
        {"physics_particle_get_damping", "physics_particle_damping"},
        {"physics_particle_get_gravity_scale", "physics_particle_gravity_scale"},
    };
    for (const auto& [name, other] : OTHER_NAMES)
        if (name == Function_CurrentName()) return other;
    return Function_CurrentName();
}

template<auto Routine> void OfWorld(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    Physics_Call(result, Routine, args, 0, [] {
        if (!PhysicsWorld_Current()) Error_Raise("%s() %s", NameInMessage(), NO_PHYSICS_WORLD);
        return PhysicsWorld_Current();
    });
}

// An alpha beyond 0 to 1 wraps around.
uint32_t ColourWord(int32_t colour, float alpha) {
    return Colour_PackAlpha(colour, uint8_t(Real_ToInt32(alpha * 255)));
}

// --- particles ---------------------------------------------------------------------------------------------

int32_t Create(CPhysicsWorld& world, uint32_t flags, float x, float y, float speedX, float speedY,
               int32_t colour, float alpha, int32_t category) {
    return world.liquid.CreateParticle(
        {world.ToMetres(x, y), world.ToMetres(speedX, speedY), flags, ColourWord(colour, alpha), category});
}

void Delete(CPhysicsWorld& world, int32_t index) {
    if (LiquidParticle* particle = world.liquid.Find(index)) particle->flags |= LIQUID_DELETED;
}

void DeleteInCircle(CPhysicsWorld& world, float x, float y, float radius) {
    if (Physics_AcceptAmounts({x, y, radius}))
        world.liquid.DeleteWithin(Shape_MakeCircle(radius * world.scale, world.ToMetres(x, y)));
}

void DeleteInBox(CPhysicsWorld& world, float x, float y, float halfWidth, float halfHeight) {
    if (Physics_AcceptAmounts({x, y, halfWidth, halfHeight}))
        world.liquid.DeleteWithin(
            Shape_MakeBox(halfWidth * world.scale, halfHeight * world.scale, world.ToMetres(x, y)));
}

void DeleteInPolygon(CPhysicsWorld& world, int32_t listIndex) {
    // Looked up each time, as the number of an entry can come from code that changes the list.
    const auto entry = [=](int place) {
        const CDS_List* list = DsList_Get(listIndex);
        return list ? list->Get(place) : nullptr;
    };
    if (!entry(0)) return;
    std::vector<b2Vec2> corners;
    for (int i = 0; i < 2 * b2_maxPolygonVertices && entry(i + 1); i += 2) {
        const auto x = float(RValue_ToReal(*entry(i)));
        const RValue* y = entry(i + 1);
        corners.push_back(world.ToMetres(x, y ? float(RValue_ToReal(*y)) : 0));
        if (!Physics_AcceptLengths({corners.back().x, corners.back().y})) return;
    }
    if (Physics_Require(corners.size() >= 3, "3 <= count && count <= 8"))
        world.liquid.DeleteWithin(Shape_MakePolygon(corners));
}

void SetFlags(CPhysicsWorld& world, int32_t index, uint32_t flags) {
    if (LiquidParticle* particle = world.liquid.Find(index)) world.liquid.SetFlags(*particle, flags);
}

void SetCategoryFlags(CPhysicsWorld& world, int32_t category, uint32_t flags) {
    for (LiquidParticle& particle : world.liquid.particles)
        if (category == 0 || category == particle.category) world.liquid.SetFlags(particle, flags);
}

int32_t Count(CPhysicsWorld& world) { return int32_t(world.liquid.particles.size()); }

void Draw(CPhysicsWorld& world, uint32_t mask, int32_t category, int32_t sprite, int32_t frame) {
    if (const CSprite* found = Sprite_Get(sprite)) Liquid_Draw(world, *found, {mask, category, frame});
}

void DrawExt(CPhysicsWorld& world, uint32_t mask, int32_t category, int32_t sprite, int32_t frame,
             float xScale, float yScale, float angle, int32_t colour, float alpha) {
    if (const CSprite* found = Sprite_Get(sprite))
        Liquid_Draw(world, *found,
                    {mask, category, frame, xScale, yScale, Degrees_ToRadians(angle),
                     Colour_PackAlpha(colour, Colour_AlphaToByte(alpha))});
}

// --- into buffers ------------------------------------------------------------------------------------------

enum ParticleDataFlags {
    DATA_FLAGS = 1,
    DATA_POSITION = 2,
    DATA_VELOCITY = 4,
    DATA_COLOUR = 8,
    DATA_CATEGORY = 16
};

void WriteParticle(IBuffer& buffer, const LiquidParticle& particle, uint32_t fields, float scale) {
    const auto writePair = [&](b2Vec2 metres) {
        buffer.Write(buffer_f32, RValue::Real(metres.x / scale));
        buffer.Write(buffer_f32, RValue::Real(metres.y / scale));
    };
    const uint32_t word = particle.colour; // red and blue change places
    if (fields & DATA_FLAGS) buffer.Write(buffer_u32, RValue::Real(particle.flags));
    if (fields & DATA_POSITION) writePair(particle.position);
    if (fields & DATA_VELOCITY) writePair(particle.velocity);
    if (fields & DATA_COLOUR)
        buffer.Write(buffer_u32, RValue::Real((word & 0xFF00FF00) | (word & 255) << 16 | (word >> 16 & 255)));
    if (fields & DATA_CATEGORY) buffer.Write(buffer_s32, RValue::Real(particle.category));
}

// `write` is given what writes one particle. The buffer's position stays.
template<class Write>
int WriteParticleData(const CPhysicsWorld& world, int32_t index, uint32_t fields, Write write) {
    IBuffer* buffer = Physics_Need(Buffer_Get(index), "Illegal Buffer Index");
    if (!buffer) return -1;
    const int32_t position = buffer->position;
    write([&](const LiquidParticle& particle) { WriteParticle(*buffer, particle, fields, world.scale); });
    buffer->Seek(BUFFER_SEEK_START, position);
    return -1;
}

int GetData(CPhysicsWorld& world, int32_t buffer, uint32_t fields) {
    return WriteParticleData(world, buffer, fields,
                             [&](auto one) { std::ranges::for_each(world.liquid.particles, one); });
}

int GetDataOfParticle(CPhysicsWorld& world, int32_t index, int32_t buffer, uint32_t fields) {
    return WriteParticleData(world, buffer, fields, [&](auto one) {
        if (const LiquidParticle* particle = world.liquid.Find(index)) one(*particle);
    });
}

int GetDataOfGroup(CPhysicsWorld& world, int32_t group, int32_t buffer, uint32_t fields) {
    return WriteParticleData(world, buffer, fields, [&](auto one) {
        for (const LiquidParticle& particle : world.liquid.particles)
            if (group >= 0 && particle.group == group) one(particle);
    });
}

// --- groups ------------------------------------------------------------------------------------------------

void BeginGroup(CPhysicsWorld& world, uint32_t flags, uint32_t groupFlags, float x, float y, float angle,
                float speedX, float speedY, float spin, int32_t colour, float alpha, float strength,
                int32_t category) {
    const b2Vec2 position = world.ToMetres(x, y), velocity = world.ToMetres(speedX, speedY);
    if (!Physics_AcceptLengths({position.x, position.y, velocity.x, velocity.y, angle, spin, strength}))
        return;
    LiquidGroupPlan& plan = world.liquid.plan;
    plan.group = {groupFlags, strength, position, 0 - Degrees_ToRadians(angle)};
    plan.particle = {position, velocity, flags, ColourWord(colour, alpha), category};
    plan.angularVelocity = Degrees_ToRadians(spin);
}

template<class Shape> void PlanShape(CPhysicsWorld& world, const Shape& shape) {
    world.liquid.plan.shape = std::make_unique<Shape>(shape);
    world.liquid.plan.corners.reset();
}

void PlanCircle(CPhysicsWorld& world, float radius) {
    if (Physics_AcceptLengths({radius * world.scale}))
        PlanShape(world, Shape_MakeCircle(radius * world.scale, b2Vec2_zero));
}

void PlanBox(CPhysicsWorld& world, float halfWidth, float halfHeight) {
    const b2Vec2 half = world.ToMetres(halfWidth != 0 ? halfWidth : 1, halfHeight != 0 ? halfHeight : 1);
    if (Physics_AcceptLengths({half.x, half.y})) PlanShape(world, Shape_MakeBox(half.x, half.y, b2Vec2_zero));
}

void PlanPolygon(CPhysicsWorld& world) { world.liquid.plan.corners.emplace(); }

void PlanPoint(CPhysicsWorld& world, float x, float y) {
    std::optional<std::vector<b2Vec2>>& corners = world.liquid.plan.corners;
    const b2Vec2 point = world.ToMetres(x, y);
    if (corners && corners->size() < b2_maxPolygonVertices && Physics_AcceptLengths({point.x, point.y}))
        corners->push_back(point);
}

int32_t EndGroup(CPhysicsWorld& world) { return world.liquid.CreateGroup(); }
void JoinGroups(CPhysicsWorld& world, int32_t to, int32_t from) { world.liquid.JoinGroups(to, from); }
void DeleteGroup(CPhysicsWorld& world, int32_t group) { world.liquid.DeleteGroup(group); }

template<auto Field> double GetOfMotion(CPhysicsWorld& world, int32_t group) {
    return world.liquid.GetMotion(group).*Field;
}
template<auto Field, int Axis> float GetScaledOfMotion(CPhysicsWorld& world, int32_t group) {
    return (world.liquid.GetMotion(group).*Field)(Axis) / world.scale;
}
float GetSpin(CPhysicsWorld& world, int32_t group) {
    return Radians_ToDegrees(world.liquid.GetMotion(group).angularVelocity);
}

LiquidGroup GroupOrNothing(CPhysicsWorld& world, int32_t id) {
    const LiquidGroup* group = world.liquid.FindGroup(id);
    return group ? *group : LiquidGroup();
}
template<int Axis> float GetPosition(CPhysicsWorld& world, int32_t id) {
    return GroupOrNothing(world, id).position(Axis) / world.scale;
}
float GetAngle(CPhysicsWorld& world, int32_t id) {
    return Radians_ToDegrees(GroupOrNothing(world, id).angle);
}
uint32_t GetGroupFlags(CPhysicsWorld& world, int32_t id) { return GroupOrNothing(world, id).flags; }

void SetGroupFlags(CPhysicsWorld& world, int32_t id, uint32_t flags) {
    if (LiquidGroup* group = world.liquid.FindGroup(id)) group->flags = flags;
}

// --- settings ----------------------------------------------------------------------------------------------

template<auto Field> double GetSetting(CPhysicsWorld& world) { return world.liquid.*Field; }
float GetRadius(CPhysicsWorld& world) { return world.liquid.radius / world.scale; }

void SetMaxCount(CPhysicsWorld& world, int32_t count) { world.liquid.maxCount = count; }
void SetRadius(CPhysicsWorld& world, float pixels) {
    const float radius = pixels * world.scale;
    if (Physics_Require(radius >= 1e-4f && radius <= 1e4f, "radius > 0")) world.liquid.radius = radius;
}
void SetDensity(CPhysicsWorld& world, float density) {
    if (Physics_Require(density >= 1e-6f && density <= 1e6f, "density > 0")) world.liquid.density = density;
}
void SetDamping(CPhysicsWorld& world, float damping) {
    if (Physics_AcceptNotNegative({damping})) world.liquid.damping = damping;
}
void SetGravityScale(CPhysicsWorld& world, float scale) {
    if (Physics_AcceptLengths({scale})) world.liquid.gravityScale = scale;
}

using Motion = LiquidGroupMotion;

constexpr BuiltinRow ROWS[] = {
    {"physics_particle_create", OfWorld<Create>, 8},
    {"physics_particle_delete", OfWorld<Delete>, 1},
    {"physics_particle_delete_region_circle", OfWorld<DeleteInCircle>, 3},
    {"physics_particle_delete_region_box", OfWorld<DeleteInBox>, 4},
    {"physics_particle_delete_region_poly", OfWorld<DeleteInPolygon>, 1},
    {"physics_particle_set_flags", OfWorld<SetFlags>, 2},
    {"physics_particle_set_category_flags", OfWorld<SetCategoryFlags>, 2},
    {"physics_particle_draw", OfWorld<Draw>, 4},
    {"physics_particle_draw_ext", OfWorld<DrawExt>, 9},
    {"physics_particle_count", OfWorld<Count>, 0},
    {"physics_particle_get_data", OfWorld<GetData>, 2},
    {"physics_particle_get_data_particle", OfWorld<GetDataOfParticle>, 3},
    {"physics_particle_group_begin", OfWorld<BeginGroup>, 12},
    {"physics_particle_group_circle", OfWorld<PlanCircle>, 2},
    {"physics_particle_group_box", OfWorld<PlanBox>, 3},
    {"physics_particle_group_polygon", OfWorld<PlanPolygon>, 1},
    {"physics_particle_group_add_point", OfWorld<PlanPoint>, 3},
    {"physics_particle_group_end", OfWorld<EndGroup>, 0},
    {"physics_particle_group_join", OfWorld<JoinGroups>, 2},
    {"physics_particle_group_delete", OfWorld<DeleteGroup>, 1},
    {"physics_particle_group_count", OfWorld<GetOfMotion<&Motion::count>>, 1},
    {"physics_particle_group_get_data", OfWorld<GetDataOfGroup>, 3},
    {"physics_particle_group_get_mass", OfWorld<GetOfMotion<&Motion::mass>>, 1},
    {"physics_particle_group_get_inertia", OfWorld<GetOfMotion<&Motion::inertia>>, 1},
    {"physics_particle_group_get_centre_x", OfWorld<GetScaledOfMotion<&Motion::centre, 0>>, 1},
    {"physics_particle_group_get_centre_y", OfWorld<GetScaledOfMotion<&Motion::centre, 1>>, 1},
    {"physics_particle_group_get_vel_x", OfWorld<GetScaledOfMotion<&Motion::velocity, 0>>, 1},
    {"physics_particle_group_get_vel_y", OfWorld<GetScaledOfMotion<&Motion::velocity, 1>>, 1},
    {"physics_particle_group_get_ang_vel", OfWorld<GetSpin>, 1},
    {"physics_particle_group_get_x", OfWorld<GetPosition<0>>, 1},
    {"physics_particle_group_get_y", OfWorld<GetPosition<1>>, 1},
    {"physics_particle_group_get_angle", OfWorld<GetAngle>, 1},
    {"physics_particle_set_group_flags", OfWorld<SetGroupFlags>, 2},
    {"physics_particle_get_group_flags", OfWorld<GetGroupFlags>, 1},
    {"physics_particle_get_max_count", OfWorld<GetSetting<&Liquid::maxCount>>, 0},
    {"physics_particle_get_radius", OfWorld<GetRadius>, 0},
    {"physics_particle_get_density", OfWorld<GetSetting<&Liquid::density>>, 0},
    {"physics_particle_get_damping", OfWorld<GetSetting<&Liquid::damping>>, 0},
    {"physics_particle_get_gravity_scale", OfWorld<GetSetting<&Liquid::gravityScale>>, 0},
    {"physics_particle_set_max_count", OfWorld<SetMaxCount>, 1},
    {"physics_particle_set_radius", OfWorld<SetRadius>, 1},
    {"physics_particle_set_density", OfWorld<SetDensity>, 1},
    {"physics_particle_set_damping", OfWorld<SetDamping>, 1},
    {"physics_particle_set_gravity_scale", OfWorld<SetGravityScale>, 1},
};

} // namespace

BuiltinTable Liquid_Builtins() { return ROWS; }
