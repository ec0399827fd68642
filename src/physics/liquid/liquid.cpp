#include "physics/liquid/liquid.h"

#include <algorithm>
#include <cmath>

#include "physics/checked_values.h"
#include "physics/liquid/liquid_solver.h"
#include "physics/shapes.h"

namespace {

constexpr size_t MOST_PARTICLES = 1 << 18; // some fifty times what can be stepped within a frame

} // namespace

Liquid::Liquid() = default;
Liquid::~Liquid() = default;

// --- particles ---------------------------------------------------------------------------------------------

bool Liquid::IsFull() const {
    return particles.size() >= (maxCount > 0 ? std::min<size_t>(maxCount, MOST_PARTICLES) : MOST_PARTICLES);
}

int32_t Liquid::CreateParticle(const LiquidParticle& particle) {
    const b2Vec2 position = particle.position, velocity = particle.velocity;
    if (IsFull() || !Physics_AcceptLengths({position.x, position.y, velocity.x, velocity.y})) return -1;
    particles.push_back(particle);
    particles.back().bonded = particle.group < 0;
    if (particle.group >= 0) knownMotions.clear();
    return int32_t(particles.size()) - 1;
}

LiquidParticle* Liquid::Find(int32_t index) {
    return index >= 0 && size_t(index) < particles.size() ? &particles[index] : nullptr;
}

// Deleted ones stay so.
void Liquid::SetFlags(LiquidParticle& particle, uint32_t flags) {
    if ((particle.flags ^ flags) & (LIQUID_SPRING | LIQUID_ELASTIC)) particle.bonded = false;
    particle.flags = flags | (particle.flags & LIQUID_DELETED);
}

void Liquid::DeleteWithin(const b2Shape& shape) {
    for (LiquidParticle& particle : particles)
        if (Shape_GapTo(shape, particle.position).distance <= 0) particle.flags |= LIQUID_DELETED;
}

// --- groups ------------------------------------------------------------------------------------------------

int32_t Liquid::CreateGroup() {
    if (plan.corners) {
        if (!Physics_Require(plan.corners->size() >= 3, "3 <= count && count <= 8")) return -1;
        plan.shape = std::make_unique<b2PolygonShape>(Shape_MakePolygon(*plan.corners));
    }
    b2AABB box{{0, 0}, {-1, -1}};
    if (plan.shape) plan.shape->ComputeAABB(&box, {b2Vec2_zero, b2Rot(0)}, 0);
    const float stride = 2 * STRIDE * radius;
    const b2Vec2 first(std::floor(box.lowerBound.x / stride), std::floor(box.lowerBound.y / stride));
    const b2Vec2 size = 1 / stride * box.upperBound - first + b2Vec2(1, 1);
    if (!Physics_Require(!plan.shape || size.x * size.y <= 4 * MOST_PARTICLES, "count <= maxCount"))
        return -1;

    const auto id =
        int32_t(std::ranges::find(groups, false, &std::optional<LiquidGroup>::has_value) - groups.begin());
    groups.resize(std::max<size_t>(groups.size(), id + 1));
    groups[id] = plan.group;
    const b2Rot turn(plan.group.angle);
    for (int row = 0; plan.shape && row < size.y; ++row)
        for (int column = 0; column < size.x; ++column) {
            const b2Vec2 place = stride * (first + b2Vec2(float(column), float(row)));
            if (Shape_GapTo(*plan.shape, place).distance > 0) continue;
            LiquidParticle particle = plan.particle;
            particle.position = plan.group.position + b2Mul(turn, place);
            particle.velocity += b2Cross(plan.angularVelocity, b2Mul(turn, place));
            particle.group = id;
            CreateParticle(particle);
        }
    return id;
}

LiquidGroup* Liquid::FindGroup(int32_t id) {
    return id >= 0 && size_t(id) < groups.size() && groups[id] ? &*groups[id] : nullptr;
}

void Liquid::DeleteGroup(int32_t id) {
    if (!FindGroup(id)) return;
    for (LiquidParticle& particle : particles) {
        if (particle.group != id) continue;
        particle.flags |= LIQUID_DELETED;
        particle.group = -1;
    }
    groups[id].reset();
    knownMotions.clear();
}

void Liquid::JoinGroups(int32_t keeping, int32_t joining) {
    if (keeping == joining || !FindGroup(keeping) || !FindGroup(joining)) return;
    for (LiquidParticle& particle : particles) {
        if (particle.group != joining) continue;
        particle.group = keeping;
        particle.bonded = false;
    }
    groups[keeping]->flags |= groups[joining]->flags;
    groups[joining].reset();
    knownMotions.clear();
}

void Liquid::GetAllMotions(std::vector<LiquidGroupMotion>& byGroup) const {
    byGroup.assign(groups.size(), {});
    for (const LiquidParticle& particle : particles) {
        if (particle.group < 0) continue;
        LiquidGroupMotion& motion = byGroup[particle.group];
        const float share = 1 / float(++motion.count);
        motion.centre += share * (particle.position - motion.centre);
        motion.velocity += share * (particle.velocity - motion.velocity);
    }
    for (const LiquidParticle& particle : particles) {
        if (particle.group < 0) continue;
        LiquidGroupMotion& motion = byGroup[particle.group];
        const b2Vec2 arm = particle.position - motion.centre;
        motion.inertia += arm.LengthSquared();
        motion.angularVelocity += b2Cross(arm, particle.velocity - motion.velocity);
    }
    for (LiquidGroupMotion& motion : byGroup) {
        motion.angularVelocity = motion.inertia > 0 ? motion.angularVelocity / motion.inertia : 0;
        motion.mass = float(motion.count) * ParticleMass();
        motion.inertia *= ParticleMass();
    }
}

LiquidGroupMotion Liquid::GetMotion(int32_t group) {
    if (!FindGroup(group)) return {};
    if (knownMotions.size() != groups.size() || knownParticleMass != ParticleMass())
        GetAllMotions(knownMotions);
    knownParticleMass = ParticleMass();
    return knownMotions[group];
}

void Liquid::Step(b2World& world, float seconds) {
    if (particles.empty()) return;
    if (!solver) solver = std::make_unique<LiquidSolver>(*this);
    solver->Step(world, seconds);
    knownMotions.clear();
}
