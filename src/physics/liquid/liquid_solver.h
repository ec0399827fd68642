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
        float damping; // a speed
    };
    struct Surroundings { // of a particle, before anything parts neighbours
        b2Vec2 velocity;  // its own
        float fastest;    // the square of the highest speed
        float closing;    // how fast another one comes
    };
    struct Bond {
        int32_t first, second;
        float length, strength;
    };

    void RemoveDeleted();
    void TieBonds();
    b2AABB Reach(int turns) const;
    void Turn(b2Vec2 gravity);
    void LookAround();
    void ApplyPressure();
    void ApplyFlags();
    void EjectFromSolids();
    void LimitGrowth(b2Vec2 gravity);
    void PullBonds();
    void LimitVelocities();
    void GatherRigidGroups();
    void Move();

    void Part(int32_t first, int32_t second, b2Vec2 speed) {
        particles[first].velocity -= speed;
        particles[second].velocity += speed;
    }
    void HoldOff(int32_t stranger, b2Vec2 outwards, float weight) { // a wall is as tight as a shape
        obstacles.AddTouch(stranger, outwards, (1 - weight - Liquid::STRIDE) * diameter);
    }
    bool IsIn(LiquidGroupFlag kind, const LiquidParticle& particle) const {
        return allGroupFlags & kind && particle.group >= 0 && liquid.groups[particle.group]->flags & kind;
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
    std::vector<Surroundings> surroundings;
    std::vector<b2Vec2> shifts; // velocities that last for one turn
    std::vector<char> beneath;  // which ones have a shape above them
    std::vector<int32_t> newIndices;
    std::vector<LiquidGroupMotion> motions;
    std::vector<LiquidMover> rigidGroups;
};
