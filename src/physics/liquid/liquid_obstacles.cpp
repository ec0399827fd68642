#include "physics/liquid/liquid_obstacles.h"

#include <algorithm>
#include <tuple>

#include "physics/physics_object.h"
#include "physics/shapes.h"

namespace {

constexpr int ROUNDS = 3;           // for particles between two shapes, and shapes among many particles
constexpr float RECOVERY = 0.1f;    // of an overlap, in one turn
constexpr float WALL_WEIGHT = 0.3f; // of the neighbours that a particle at a wall does without
constexpr float STICKING = 0.25f;   // of a viscous particle's sliding, in one turn

// Particles that all kept the same distance would stand along a wall in a perfect line, which nothing could
// topple, and the pool would push it up like a rod.
float Roughness(int32_t particle) {
    return 1 + float((uint32_t(particle) * 0x9E3779B1u) >> 24) * (0.3f / 256);
}

LiquidMover MoverOf(const b2Body& body) {
    const b2Vec2 centre = body.GetLocalCenter();
    const float mass = body.GetMass(), inertia = body.GetInertia() - mass * b2Dot(centre, centre);
    return {body.GetWorldCenter(), body.GetLinearVelocity(), body.GetAngularVelocity(),
            mass > 0 ? 1 / mass : 0, inertia > 1e-9f && !body.IsFixedRotation() ? 1 / inertia : 0};
}

} // namespace

bool LiquidObstacles::ReportFixture(b2Fixture* part) {
    if (!part->IsSensor() && !Shape_IsBackOfLink(*part->GetShape())) parts.push_back(part);
    return true;
}

void LiquidObstacles::Gather(const b2World& world, const b2AABB& liquidReach) {
    reach = liquidReach;
    parts.clear();
    obstacles.clear();
    world.QueryAABB(this, reach);
    // Not by address: the same game must flow the same way every time.
    std::ranges::sort(parts, {}, [](b2Fixture* part) {
        return std::pair(part->GetBody()->GetType() != b2_dynamicBody, BoundFixture::Of(*part).instance.id);
    });
    for (size_t i = 0; i < parts.size(); ++i) {
        b2Body* body = parts[i]->GetBody();
        if (obstacles.empty() || obstacles.back().body != body)
            obstacles.push_back({body, MoverOf(*body), body->GetAngle(), i});
        obstacles.back().endPart = i + 1;
    }
}

void LiquidObstacles::FindTouches(const Liquid& liquid, const LiquidGrid& grid, Obstacle& obstacle) {
    const float clearance = Liquid::STRIDE * liquid.radius;
    const float margin = 1.3f * clearance + diameter; // no particle goes farther in one turn
    const auto rigid = [&](int32_t particle) {
        const int32_t group = liquid.particles[particle].group;
        return group >= 0 && liquid.groups[group]->flags & LIQUID_GROUP_RIGID;
    };
    const b2Rot turn(obstacle.angle);
    const b2Transform place(obstacle.mover.centre - b2Mul(turn, obstacle.body->GetLocalCenter()), turn);
    for (size_t part = obstacle.firstPart; part < obstacle.endPart; ++part) {
        const b2Shape& shape = *parts[part]->GetShape();
        b2AABB box;
        shape.ComputeAABB(&box, place, 0);
        box.lowerBound = b2Max(box.lowerBound - b2Vec2(margin, margin), reach.lowerBound);
        box.upperBound = b2Min(box.upperBound + b2Vec2(margin, margin), reach.upperBound);
        grid.ForEachIn(box, [&](int32_t particle) {
            const ShapeGap gap = Shape_GapTo(shape, b2MulT(place, liquid.particles[particle].position));
            if (!(gap.distance < margin)) return;
            const float free = gap.distance - clearance * (rigid(particle) ? 1 : Roughness(particle));
            touches.push_back({particle, &obstacle.mover, b2Mul(turn, gap.normal), LeastSpeed(free),
                               WALL_WEIGHT * std::clamp(1 - free / clearance, 0.0f, 1.0f)});
        });
    }
}

void LiquidObstacles::FindTouches(const Liquid& liquid, const LiquidGrid& grid, float seconds) {
    diameter = 2 * liquid.radius;
    turnSeconds = seconds;
    touches.clear();
    for (Obstacle& obstacle : obstacles)
        FindTouches(liquid, grid, obstacle);
}

float LiquidObstacles::LeastSpeed(float gap) const {
    return (gap > 0 ? -gap : RECOVERY * std::min(-gap, diameter)) / turnSeconds;
}

void LiquidObstacles::AddTouch(int32_t particle, b2Vec2 normal, float gap) {
    touches.push_back({particle, &still, normal, LeastSpeed(gap), 0});
}

void LiquidObstacles::AddWeights(std::vector<float>& loads) const {
    for (const Touch& touch : touches)
        loads[touch.particle] += touch.weight;
}

void LiquidObstacles::MarkBeneath(std::vector<char>& marks, b2Vec2 down) const {
    for (const Touch& touch : touches)
        if (b2Dot(touch.normal, down) > 0) marks[touch.particle] = true;
}

void LiquidObstacles::HoldBack(Liquid& liquid, std::vector<LiquidMover>& rigidGroups,
                               std::vector<b2Vec2>& shifts) {
    const float inverseMass = 1 / liquid.ParticleMass();
    for (int round = 0; round < ROUNDS; ++round)
        for (Touch& touch : touches) {
            LiquidParticle& particle = liquid.particles[touch.particle];
            const b2Vec2 point = particle.position;
            LiquidMover alone{point, particle.velocity, 0, particle.flags & LIQUID_WALL ? 0 : inverseMass};
            const bool rigid = particle.group >= 0 && rigidGroups[particle.group].inverseMass > 0;
            LiquidMover &own = rigid ? rigidGroups[particle.group] : alone, &other = *touch.obstacle;
            const auto part = [&](b2Vec2 direction, float speed, float& total, float least) {
                const float yield = own.Yield(point, direction) + other.Yield(point, direction);
                if (!(yield > 0)) return;
                const float impulse = std::max(total + speed / yield, least) - total;
                total += impulse;
                own.Push(point, impulse * direction);
                other.Push(point, -impulse * direction);
            };
            const b2Vec2 relative = own.VelocityAt(point) - other.VelocityAt(point),
                         along = touch.normal.Skew();
            part(touch.normal, touch.leastSpeed - b2Dot(relative, touch.normal), touch.impulse, 0);
            // A block that could not hold on to the ground would slide for ever.
            const bool sticks = rigid || particle.flags & (LIQUID_VISCOUS | LIQUID_POWDER | LIQUID_ELASTIC);
            if (float drag = 0; round == 0 && sticks && touch.impulse > 0)
                part(along, -STICKING * b2Dot(relative, along), drag, -b2_maxFloat);
            particle.velocity = alone.velocity;
        }
    for (const Touch& touch : touches)
        if (const float into = -b2Dot(shifts[touch.particle], touch.normal); into > 0)
            shifts[touch.particle] += std::min(into, inverseMass * touch.impulse) * touch.normal;
    for (Obstacle& obstacle : obstacles) {
        obstacle.mover.centre += turnSeconds * obstacle.mover.velocity;
        obstacle.angle += turnSeconds * obstacle.mover.angularVelocity;
    }
}

void LiquidObstacles::HandOver() {
    for (const Obstacle& obstacle : obstacles) {
        const LiquidMover& mover = obstacle.mover;
        const bool pushed = mover.velocity != obstacle.body->GetLinearVelocity();
        if (!pushed || !mover.velocity.IsValid() || !b2IsValid(mover.angularVelocity)) continue;
        obstacle.body->SetLinearVelocity(mover.velocity);
        obstacle.body->SetAngularVelocity(mover.angularVelocity);
    }
}
