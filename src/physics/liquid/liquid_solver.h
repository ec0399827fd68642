// Moves a liquid. Particles closer than a diameter are neighbours, weighing from 0 at that distance to 1 on
// top of each other. At rest the weights around a particle add up to 1, and what exceeds that is its
// pressure. All forces are given as shares of one speed, a diameter in a turn, which is also the fastest that
// a particle goes: so they are as stiff as can be without swinging up, whatever the size and the length of
// the turn.
#pragma once

#include <vector>

#include "physics/liquid/liquid.h"
#include "physics/liquid/liquid_grid.h"
#include "physics/liquid/liquid_obstacles.h"

class LiquidSolver {
  public:
    explicit LiquidSolver(Liquid& liquid) : liquid(liquid), particles(liquid.particles) {}
    void Step(b2World& world, float seconds);

  private:
    struct Neighbours {
        int32_t first, second;
        b2Vec2 normal; // from the first to the second
        float weight;
    };
    struct Bond {
        int32_t first, second;
        float length, strength;
    };

    void RemoveDeleted();
    void TieBonds();
    b2AABB Reach(int turns) const;
    void Turn(b2Vec2 gravity);
    void FindNeighbours();
    void LookAround();
    void ApplyPressure();
    void PartCrammed(const Neighbours& pair, float speed);
    void ApplyDamping();
    void ApplyFlags();
    void EjectFromSolids();
    void LimitGrowth();
    void PullBonds();
    void LimitVelocities();
    void GatherRigidGroups();
    void Move();

    void Part(int32_t first, int32_t second, b2Vec2 speed) {
        particles[first].velocity -= speed;
        particles[second].velocity += speed;
    }
    float Closing(const Neighbours& pair) const { // how fast they come together
        return b2Dot(particles[pair.first].velocity - particles[pair.second].velocity, pair.normal);
    }
    bool IsInSolid(const LiquidParticle& particle) const {
        return particle.group >= 0 && liquid.groups[particle.group]->flags & LIQUID_GROUP_SOLID;
    }

    Liquid& liquid;
    std::vector<LiquidParticle>& particles;
    std::vector<Bond> bonds;

    // Of the step at hand.
    uint32_t allFlags = 0, allGroupFlags = 0;
    float diameter = 1;
    float turnSeconds = 1;
    float topSpeed = 1;

    // Kept for their memory.
    LiquidGrid grid;
    LiquidObstacles obstacles;
    std::vector<Neighbours> neighbours;
    std::vector<float> loads;
    std::vector<float> speeds, speedLimits; // their squares, as they were before all that parts neighbours
    std::vector<b2Vec2> shifts;             // velocities that last for one turn
    std::vector<char> nearShapes;
    std::vector<int32_t> newIndices;
    std::vector<LiquidGroupMotion> motions;
    std::vector<LiquidMover> rigidGroups;
};
