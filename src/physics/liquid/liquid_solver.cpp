#include "physics/liquid/liquid_solver.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float STIFFNESS = 0.25f;
constexpr float TENSION = 0.05f;
constexpr float DAMPING = 0.75f;
constexpr float VISCOSITY = 0.4f;
constexpr float HARDNESS = 0.25f; // of grains and solid groups
constexpr float BOND_STIFFNESS = 0.15f, BOND_DAMPING = 0.05f;
constexpr float REST_WEIGHT = 1 - Liquid::STRIDE; // of one neighbour
constexpr float LEANING = 0.3f;                   // sideways, of drops on top of each other

// What pressure may add to a speed in one turn: enough of gravity to hold up what lies above, and of the top
// speed a little, or more for drops that pull each other together.
constexpr float HOLDING = 0.7f, GROWTH = 5e-5f, TENSE_GROWTH = 5e-4f;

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
        grid.ForEachPair([&](int32_t first, int32_t second, b2Vec2 way) {
            const LiquidParticle &one = particles[first], &other = particles[second];
            if (!isNew(first, second) || one.group != other.group || one.group < 0) return;
            const uint32_t either = one.flags | other.flags; // a wall holds on to whatever wants it
            const uint32_t wanted = either & LIQUID_WALL ? either : one.flags & other.flags;
            const float reach = wanted & LIQUID_ELASTIC  ? ELASTIC_REACH
                                : wanted & LIQUID_SPRING ? SPRING_REACH
                                                         : 0;
            const float length = way.Length();
            const float strength = liquid.groups[one.group]->strength;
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
    grid.Build(particles, diameter);
    obstacles.FindTouches(liquid, grid, turnSeconds);
    LookAround();
    ApplyPressure();
    if (allFlags & (LIQUID_WALL | LIQUID_VISCOUS | LIQUID_POWDER | LIQUID_MIXES_COLOUR)) ApplyFlags();
    if (allGroupFlags & LIQUID_GROUP_SOLID) EjectFromSolids();
    LimitGrowth(gravity);
    PullBonds();
    LimitVelocities();
    GatherRigidGroups();
    obstacles.HoldBack(liquid, rigidGroups, shifts);
    Move();
}

void LiquidSolver::LookAround() {
    loads.assign(particles.size(), 0);
    obstacles.AddWeights(loads);
    surroundings.clear();
    for (const LiquidParticle& particle : particles)
        surroundings.push_back({particle.velocity, particle.velocity.LengthSquared(), 0});
    neighbours.clear();
    const float damping = DAMPING * liquid.damping, scale = 1 / diameter;
    grid.ForEachPair([&, damping, scale, all = surroundings.data()](int32_t one, int32_t other, b2Vec2 way) {
        const float distance = way.Length(), weight = 1 - scale * distance;
        b2Vec2 normal = distance > 0 ? 1 / distance * way : b2Vec2_zero;
        // Those made at one spot part in all directions, and a line of those made one after the other bends.
        if (const float closeness = 2 * weight - 1; closeness > 0) {
            normal += (weight < 0.9999f ? LEANING * closeness : 2) * b2Rot(float(one + 7 * other)).GetXAxis();
            normal.Normalize();
        }
        Surroundings &first = all[one], &second = all[other];
        const float approach = b2Dot(first.velocity - second.velocity, normal);
        const float closing = (approach + std::abs(approach)) / 2; // 0 when they part; a branch is slower
        first.closing = std::max(first.closing, closing);
        second.closing = std::max(second.closing, closing);
        first.fastest = std::max(first.fastest, second.velocity.LengthSquared());
        second.fastest = std::max(second.fastest, first.velocity.LengthSquared());
        loads[one] += weight;
        loads[other] += weight;
        // Only those that come closer are damped: the liquid calms down without getting thick.
        neighbours.push_back({one, other, normal, weight, std::min(damping * weight, 0.5f) * closing});
    });
}

void LiquidSolver::ApplyPressure() {
    for (size_t i = 0; i < particles.size(); ++i) {
        const float excess = std::min(loads[i] - 1, 1.0f);
        const uint32_t flags = particles[i].flags;
        const float share = flags & LIQUID_POWDER ? 0 : excess > 0 ? 1 : flags & LIQUID_TENSILE ? TENSION : 0;
        loads[i] = share * excess * STIFFNESS * topSpeed;
    }
    for (const Neighbours& pair : neighbours)
        Part(pair.first, pair.second,
             ((loads[pair.first] + loads[pair.second]) * pair.weight + pair.damping) * pair.normal);
}

void LiquidSolver::ApplyFlags() {
    for (const Neighbours& pair : neighbours) {
        LiquidParticle &first = particles[pair.first], &second = particles[pair.second];
        const uint32_t either = first.flags | second.flags;
        if (either & LIQUID_VISCOUS || (either & LIQUID_POWDER && pair.weight > REST_WEIGHT)) // grains rub
            Part(pair.first, pair.second, VISCOSITY * pair.weight * (first.velocity - second.velocity));
        if (either & LIQUID_POWDER && pair.weight > REST_WEIGHT)
            Part(pair.first, pair.second, HARDNESS * (pair.weight - REST_WEIGHT) * topSpeed * pair.normal);
        if (either & LIQUID_WALL && first.group != second.group) {
            if (first.flags & LIQUID_WALL && !IsIn(LIQUID_GROUP_SOLID, first))
                HoldOff(pair.second, pair.normal, pair.weight);
            if (second.flags & LIQUID_WALL && !IsIn(LIQUID_GROUP_SOLID, second))
                HoldOff(pair.first, -pair.normal, pair.weight);
        }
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
            if (IsIn(LIQUID_GROUP_SOLID, particles[pair.first]))
                visit(pair.first, pair.second, pair.normal, pair.weight);
            if (IsIn(LIQUID_GROUP_SOLID, particles[pair.second]))
                visit(pair.second, pair.first, -pair.normal, pair.weight);
        }
    };
    forEachStranger([&](int32_t, int32_t stranger, b2Vec2, float weight) { loads[stranger] += weight; });
    forEachStranger([&](int32_t own, int32_t stranger, b2Vec2 outwards, float weight) {
        if (loads[stranger] > SURROUNDED) {
            outwards = particles[stranger].position - motions[particles[own].group].centre;
            if (outwards.Normalize() == 0) outwards.Set(0, -1);
        } else if (particles[own].flags & LIQUID_WALL) {
            HoldOff(stranger, outwards, weight);
        }
        Part(own, stranger, HARDNESS / 2 * weight * topSpeed * outwards);
    });
}

// Drops that were made or driven into each other would shoot away, with an energy that came from nowhere. So
// what parts them may pass on and turn the speeds that are there, but makes hardly any. The rest of it lasts
// for this turn only, in which they find room, though not higher up, as that would be energy too. It still
// carries what floats on them.
void LiquidSolver::LimitGrowth(b2Vec2 gravity) {
    b2Vec2 down = gravity;
    const float holding = HOLDING * turnSeconds * down.Normalize();
    shifts.resize(particles.size());
    beneath.assign(particles.size(), false);
    obstacles.MarkBeneath(beneath, down);
    for (size_t i = 0; i < particles.size(); ++i) {
        const Surroundings& around = surroundings[i];
        const float growth =
            holding + (particles[i].flags & LIQUID_TENSILE ? TENSE_GROWTH : GROWTH) * topSpeed;
        b2Vec2& velocity = particles[i].velocity;
        b2Vec2 lasting = around.velocity + Limited(velocity - around.velocity, around.closing + growth);
        if (lasting.LengthSquared() > around.fastest)
            lasting = Limited(lasting, std::sqrt(around.fastest) + growth);
        b2Vec2 shift = velocity - lasting;
        if (!beneath[i]) shift += std::max(-b2Dot(shift, down), 0.0f) * down;
        shifts[i] = IsIn(LIQUID_GROUP_RIGID, particles[i]) ? b2Vec2_zero : shift; // those move as a whole
        velocity = lasting;
    }
}

void LiquidSolver::PullBonds() {
    for (const Bond& bond : bonds) {
        b2Vec2 way = particles[bond.second].position - particles[bond.first].position;
        const float squeeze = bond.length - way.Normalize();
        const float parting = b2Dot(particles[bond.second].velocity - particles[bond.first].velocity, way);
        Part(bond.first, bond.second,
             (BOND_STIFFNESS * bond.strength * squeeze / turnSeconds - BOND_DAMPING * parting) * way);
    }
}

void LiquidSolver::LimitVelocities() {
    for (size_t i = 0; i < particles.size(); ++i) {
        b2Vec2& velocity = particles[i].velocity;
        const bool stands = particles[i].flags & LIQUID_WALL ||
                            !std::isfinite(velocity.LengthSquared() + shifts[i].LengthSquared());
        const b2Vec2 lasting = stands ? b2Vec2_zero : Limited(velocity, topSpeed);
        velocity = stands ? b2Vec2_zero : Limited(lasting + shifts[i], topSpeed);
        shifts[i] = velocity - lasting;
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
            particle.position += turnSeconds * particle.velocity;
            particle.velocity -= shifts[i];
        }
    }
    for (size_t group = 0; group < rigidGroups.size(); ++group) {
        if (rigidGroups[group].inverseMass == 0) continue;
        liquid.groups[group]->position = carry(rigidGroups[group], liquid.groups[group]->position);
        liquid.groups[group]->angle += turnSeconds * rigidGroups[group].angularVelocity;
    }
}
