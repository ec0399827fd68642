#include "physics/liquid/liquid_solver.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float STIFFNESS = 0.25f;
constexpr float TENSION = 0.05f;
constexpr float DAMPING = 0.75f;
constexpr float VISCOSITY = 0.4f;
constexpr float HARDNESS = 0.25f; // of grains, walls and solid groups
constexpr float BOND_STIFFNESS = 0.15f;
constexpr float REST_WEIGHT = 1 - Liquid::STRIDE; // of one neighbour
constexpr float LEANING = 0.3f;                   // sideways, of drops on top of each other
constexpr float CRAMMED = 0.1f; // the excess from which drops lie too close to be pushed apart by speed
constexpr float GROWTH = 5e-4f; // of a speed in one turn, enough to hold up what lies above

// In diameters: the first takes in four neighbours of a group's grid, the second twelve.
constexpr float SPRING_REACH = 1, ELASTIC_REACH = 1.6f;

// Turns so short that a pool forty particles deep is hardly squeezed by its own weight.
int CountTurns(float seconds, float gravity, float diameter) {
    const float turns = seconds * std::sqrt(gravity / (7.5e-4f * diameter));
    return int(std::clamp(std::ceil(turns), 2.0f, 8.0f));
}

b2Vec2 Limited(b2Vec2 velocity, float most) {
    const float square = velocity.LengthSquared();
    return square > most * most ? most / std::sqrt(square) * velocity : velocity;
}

// Each gives an eighth of the difference to the other.
void MixColours(uint32_t& first, uint32_t& second) {
    for (int shift = 0; shift < 32; shift += 8) {
        const int share = (int(second >> shift & 255) - int(first >> shift & 255)) / 8;
        first += uint32_t(share) << shift;
        second -= uint32_t(share) << shift;
    }
}

} // namespace

// --- once in a step ----------------------------------------------------------------------------------------

void LiquidSolver::Step(b2World& world, float seconds) {
    diameter = 2 * liquid.radius;
    allFlags = allGroupFlags = 0;
    for (const LiquidParticle& particle : particles)
        allFlags |= particle.flags;
    for (const std::optional<LiquidGroup>& group : liquid.groups)
        allGroupFlags |= group ? group->flags : 0;
    if (allFlags & LIQUID_DELETED) RemoveDeleted();
    if (particles.empty()) return;
    TieBonds();

    const b2Vec2 gravity = liquid.gravityScale * world.GetGravity();
    const int turns = CountTurns(seconds, gravity.Length(), diameter);
    turnSeconds = seconds / float(turns);
    topSpeed = diameter / turnSeconds;
    obstacles.Gather(world, Reach(turns));
    for (int turn = 0; turn < turns; ++turn)
        Turn(gravity);
    obstacles.HandOver();
}

void LiquidSolver::RemoveDeleted() {
    newIndices.clear();
    int32_t kept = 0;
    for (const LiquidParticle& particle : particles)
        newIndices.push_back(particle.flags & LIQUID_DELETED ? -1 : kept++);
    std::erase_if(particles, [](const LiquidParticle& particle) { return particle.flags & LIQUID_DELETED; });
    for (Bond& bond : bonds) {
        bond.first = newIndices[bond.first];
        bond.second = newIndices[bond.second];
    }
    std::erase_if(bonds, [](const Bond& bond) { return bond.first < 0 || bond.second < 0; });
}

// Bonds keep the distances that particles of one group had when they came to want them.
void LiquidSolver::TieBonds() {
    if (std::ranges::all_of(particles, &LiquidParticle::bonded)) return;
    const auto isNew = [&](int32_t first, int32_t second) {
        return !particles[first].bonded || !particles[second].bonded;
    };
    std::erase_if(bonds, [&](const Bond& bond) { return isNew(bond.first, bond.second); });
    if (allFlags & (LIQUID_SPRING | LIQUID_ELASTIC)) {
        grid.Build(particles, ELASTIC_REACH * diameter);
        grid.ForEachPair([&](int32_t first, int32_t second) {
            const LiquidParticle &one = particles[first], &other = particles[second];
            if (!isNew(first, second) || one.group != other.group) return;
            const uint32_t either = one.flags | other.flags; // a wall holds on to whatever wants it
            const uint32_t wanted = either & LIQUID_WALL ? either : one.flags & other.flags;
            const float reach = wanted & LIQUID_ELASTIC  ? ELASTIC_REACH
                                : wanted & LIQUID_SPRING ? SPRING_REACH
                                                         : 0;
            const float length = b2Distance(one.position, other.position);
            const float strength = one.group >= 0 ? liquid.groups[one.group]->strength : 1;
            if (length < reach * diameter)
                bonds.push_back({first, second, length, std::clamp(strength, 0.0f, 1.5f)});
        });
    }
    for (LiquidParticle& particle : particles)
        particle.bonded = true;
}

// All that the particles can get to, or near, in so many turns.
b2AABB LiquidSolver::Reach(int turns) const {
    b2AABB box{particles[0].position, particles[0].position};
    for (const LiquidParticle& particle : particles) {
        box.lowerBound = b2Min(box.lowerBound, particle.position);
        box.upperBound = b2Max(box.upperBound, particle.position);
    }
    const float margin = float(turns + 1) * diameter;
    return {box.lowerBound - b2Vec2(margin, margin), box.upperBound + b2Vec2(margin, margin)};
}

// --- once in a turn ----------------------------------------------------------------------------------------

void LiquidSolver::Turn(b2Vec2 gravity) {
    for (LiquidParticle& particle : particles)
        particle.velocity += turnSeconds * gravity;
    FindNeighbours();
    obstacles.FindTouches(liquid, grid, turnSeconds);
    LookAround();
    ApplyPressure();
    if (allFlags & (LIQUID_WALL | LIQUID_VISCOUS | LIQUID_POWDER | LIQUID_MIXES_COLOUR)) ApplyFlags();
    if (allGroupFlags & LIQUID_GROUP_SOLID) EjectFromSolids();
    LimitGrowth();
    PullBonds();
    ApplyDamping();
    LimitVelocities();
    GatherRigidGroups();
    obstacles.HoldBack(liquid, rigidGroups, turnSeconds);
    Move();
}

void LiquidSolver::FindNeighbours() {
    grid.Build(particles, diameter);
    neighbours.clear();
    // Most pairs end with the first three lines, which must not look all of this up anew.
    grid.ForEachPair(
        [this, all = particles.data(), reach = diameter * diameter](int32_t first, int32_t second) {
            const b2Vec2 way = all[second].position - all[first].position;
            const float square = way.LengthSquared();
            if (!(square < reach)) return;
            const float distance = std::sqrt(square);
            b2Vec2 normal = distance > 0 ? 1 / distance * way : b2Vec2_zero;
            // Those made at one spot part in all directions, and those made one after the other do not stay
            // in line.
            if (const float closeness = 1 - 2 * distance / diameter; closeness > 0) {
                normal += (distance > 1e-4f * diameter ? LEANING * closeness : 2) *
                          b2Rot(float(first + 7 * second)).GetXAxis();
                normal.Normalize();
            }
            neighbours.push_back({first, second, normal, 1 - distance / diameter});
        });
}

void LiquidSolver::LookAround() {
    loads.assign(particles.size(), 0);
    obstacles.AddWeights(loads);
    speeds.clear();
    for (const LiquidParticle& particle : particles)
        speeds.push_back(particle.velocity.LengthSquared());
    speedLimits = speeds;
    for (const Neighbours& pair : neighbours) {
        loads[pair.first] += pair.weight;
        loads[pair.second] += pair.weight;
        speedLimits[pair.first] = std::max(speedLimits[pair.first], speeds[pair.second]);
        speedLimits[pair.second] = std::max(speedLimits[pair.second], speeds[pair.first]);
    }
}

// Drops that were made or driven into each other would shoot away, with an energy that came from nowhere. So
// what parts them may turn the speeds that are there and pass them on, but makes hardly any.
void LiquidSolver::LimitGrowth() {
    for (size_t i = 0; i < particles.size(); ++i) {
        b2Vec2& velocity = particles[i].velocity;
        if (velocity.LengthSquared() > speedLimits[i])
            velocity = Limited(velocity, std::sqrt(speedLimits[i]) + GROWTH * topSpeed);
    }
}

void LiquidSolver::ApplyPressure() {
    float highest = 0;
    for (size_t i = 0; i < particles.size(); ++i) {
        const float excess = std::min(loads[i] - 1, 1.0f);
        const uint32_t flags = particles[i].flags;
        const float share = flags & LIQUID_POWDER ? 0 : excess > 0 ? 1 : flags & LIQUID_TENSILE ? TENSION : 0;
        loads[i] = share * excess * STIFFNESS * topSpeed;
        highest = std::max(highest, loads[i]);
    }
    shifts.assign(particles.size(), b2Vec2_zero);
    const float crammed = CRAMMED * STIFFNESS * topSpeed;
    if (highest > crammed || allFlags & LIQUID_POWDER) obstacles.MarkNearby(nearShapes, particles.size());
    for (const Neighbours& pair : neighbours) {
        const float first = loads[pair.first], second = loads[pair.second];
        const float speed = (first + second) * pair.weight;
        if (std::max(first, second) > crammed)
            PartCrammed(pair, speed);
        else
            Part(pair.first, pair.second, speed * pair.normal);
    }
}

// They bounce, and then find room without getting faster; but not where a shape may stand in the way.
void LiquidSolver::PartCrammed(const Neighbours& pair, float speed) {
    float lasting = speed;
    if (!nearShapes[pair.first] && !nearShapes[pair.second]) {
        lasting = std::min(speed, std::max(Closing(pair), 0.0f) + GROWTH * topSpeed);
        shifts[pair.first] -= (speed - lasting) * pair.normal;
        shifts[pair.second] += (speed - lasting) * pair.normal;
    }
    Part(pair.first, pair.second, lasting * pair.normal);
}

// Only of neighbours that come closer: the liquid calms down without getting thick.
void LiquidSolver::ApplyDamping() {
    const float damping = DAMPING * liquid.damping;
    for (const Neighbours& pair : neighbours)
        Part(pair.first, pair.second,
             std::max(Closing(pair), 0.0f) * std::min(damping * pair.weight, 0.5f) * pair.normal);
}

void LiquidSolver::ApplyFlags() {
    for (const Neighbours& pair : neighbours) {
        LiquidParticle &first = particles[pair.first], &second = particles[pair.second];
        const uint32_t either = first.flags | second.flags;
        if (either & LIQUID_VISCOUS || (either & LIQUID_POWDER && pair.weight > REST_WEIGHT)) // grains rub
            Part(pair.first, pair.second, VISCOSITY * pair.weight * (first.velocity - second.velocity));
        if (either & LIQUID_POWDER && pair.weight > REST_WEIGHT)
            PartCrammed(pair, HARDNESS * (pair.weight - REST_WEIGHT) * topSpeed);
        if (either & LIQUID_WALL && first.group != second.group)
            Part(pair.first, pair.second, HARDNESS * pair.weight * topSpeed * pair.normal);
        if (first.flags & second.flags & LIQUID_MIXES_COLOUR) MixColours(first.colour, second.colour);
    }
}

// A stranger is kept off the surface. One that is inside feels the same from all sides, and is led out, away
// from the group's centre.
void LiquidSolver::EjectFromSolids() {
    constexpr float SURROUNDED = 0.9f;
    liquid.GetAllMotions(motions);
    loads.assign(particles.size(), 0);
    const auto forEachStranger = [&](auto visit) {
        for (const Neighbours& pair : neighbours) {
            if (particles[pair.first].group == particles[pair.second].group) continue;
            if (IsInSolid(particles[pair.first])) visit(pair.first, pair.second, pair.normal, pair.weight);
            if (IsInSolid(particles[pair.second])) visit(pair.second, pair.first, -pair.normal, pair.weight);
        }
    };
    forEachStranger([&](int32_t, int32_t stranger, b2Vec2, float weight) { loads[stranger] += weight; });
    forEachStranger([&](int32_t own, int32_t stranger, b2Vec2 outwards, float weight) {
        if (loads[stranger] > SURROUNDED) {
            outwards = particles[stranger].position - motions[particles[own].group].centre;
            if (outwards.Normalize() == 0) outwards.Set(0, -1);
        }
        Part(own, stranger, HARDNESS / 2 * weight * topSpeed * outwards);
    });
}

void LiquidSolver::PullBonds() {
    for (const Bond& bond : bonds) {
        b2Vec2 way = particles[bond.second].position - particles[bond.first].position;
        const float squeeze = bond.length - way.Normalize();
        Part(bond.first, bond.second, BOND_STIFFNESS * bond.strength * squeeze / turnSeconds * way);
    }
}

void LiquidSolver::LimitVelocities() {
    for (LiquidParticle& particle : particles) {
        const bool stands = particle.flags & LIQUID_WALL || !std::isfinite(particle.velocity.LengthSquared());
        particle.velocity = stands ? b2Vec2_zero : Limited(particle.velocity, topSpeed);
    }
}

void LiquidSolver::GatherRigidGroups() {
    rigidGroups.assign(liquid.groups.size(), {});
    if (!(allGroupFlags & LIQUID_GROUP_RIGID)) return;
    liquid.GetAllMotions(motions);
    for (size_t group = 0; group < motions.size(); ++group) {
        const LiquidGroupMotion& motion = motions[group];
        if (motion.count > 0 && liquid.groups[group]->flags & LIQUID_GROUP_RIGID)
            rigidGroups[group] = {motion.centre, motion.velocity, motion.angularVelocity, 1 / motion.mass,
                                  motion.inertia > 1e-9f ? 1 / motion.inertia : 0};
    }
}

void LiquidSolver::Move() {
    const auto carry = [&](const LiquidMover& mover, b2Vec2 point) {
        return mover.centre + turnSeconds * mover.velocity +
               b2Mul(b2Rot(turnSeconds * mover.angularVelocity), point - mover.centre);
    };
    for (size_t i = 0; i < particles.size(); ++i) {
        LiquidParticle& particle = particles[i];
        if (particle.flags & LIQUID_WALL) continue;
        if (particle.group >= 0 && rigidGroups[particle.group].inverseMass > 0) {
            const LiquidMover& mover = rigidGroups[particle.group];
            particle.position = carry(mover, particle.position);
            particle.velocity = mover.VelocityAt(particle.position - turnSeconds * mover.velocity);
        } else {
            const bool isShifted = shifts[i] != b2Vec2_zero;
            particle.position += turnSeconds * (isShifted ? Limited(particle.velocity + shifts[i], topSpeed)
                                                          : particle.velocity);
        }
    }
    for (size_t group = 0; group < rigidGroups.size(); ++group) {
        if (rigidGroups[group].inverseMass == 0) continue;
        liquid.groups[group]->position = carry(rigidGroups[group], liquid.groups[group]->position);
        liquid.groups[group]->angle += turnSeconds * rigidGroups[group].angularVelocity;
    }
}
