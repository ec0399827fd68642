// Liquid and soft bodies: the particles of a physics world, all of one size, which push each other and the
// world's bodies about. They have nothing to do with the engine's particle systems. A particle is known by
// its index, which holds until the next step, because only then those that were deleted go. All is metres,
// seconds and radians.
#pragma once

#include <box2d/box2d.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

enum LiquidFlag : uint32_t {
    LIQUID_DELETED = 2,
    LIQUID_WALL = 4,     // stands still
    LIQUID_SPRING = 8,   // keeps its distance to its next neighbours
    LIQUID_ELASTIC = 16, // and to those behind them, so that the whole keeps its shape
    LIQUID_VISCOUS = 32,
    LIQUID_POWDER = 64,
    LIQUID_TENSILE = 128, // has a surface tension
    LIQUID_MIXES_COLOUR = 256,
};
enum LiquidGroupFlag : uint32_t { LIQUID_GROUP_SOLID = 1, LIQUID_GROUP_RIGID = 2 };

struct LiquidParticle {
    b2Vec2 position{0, 0}, velocity{0, 0};
    uint32_t flags = 0;
    uint32_t colour = 0; // a colour word
    int32_t category = 0;
    int32_t group = -1;
    bool bonded = false; // the next step ties it to its neighbours, if its flags ask for that
};

struct LiquidGroup {
    uint32_t flags = 0;
    float strength = 1; // of its bonds
    // Where it was made. Only a rigid group takes them along.
    b2Vec2 position{0, 0};
    float angle = 0;
};

// What game code gives piece by piece before it makes a group.
struct LiquidGroupPlan {
    LiquidGroup group;
    LiquidParticle particle; // what all are like
    float angularVelocity = 0;
    std::unique_ptr<b2Shape> shape;             // or
    std::optional<std::vector<b2Vec2>> corners; // those of a polygon
};

// A group as if it were one body.
struct LiquidGroupMotion {
    int32_t count = 0;
    float mass = 0, inertia = 0;
    b2Vec2 centre{0, 0}, velocity{0, 0};
    float angularVelocity = 0;
};

class LiquidSolver;

class Liquid {
  public:
    // Particles at rest lie this many diameters apart.
    static constexpr float STRIDE = 0.75f;

    Liquid();
    ~Liquid();

    int32_t CreateParticle(const LiquidParticle& particle); // its index, or -1
    LiquidParticle* Find(int32_t index);
    void SetFlags(LiquidParticle& particle, uint32_t flags);
    void DeleteWithin(const b2Shape& shape);

    int32_t CreateGroup(); // by the plan. Answers the lowest id that is free, or -1
    LiquidGroup* FindGroup(int32_t id);
    void DeleteGroup(int32_t id);
    void JoinGroups(int32_t keeping, int32_t joining);
    LiquidGroupMotion GetMotion(int32_t group);
    void GetAllMotions(std::vector<LiquidGroupMotion>& byGroup) const;

    float ParticleMass() const { return density * (2 * STRIDE * radius) * (2 * STRIDE * radius); }
    // Before the world's own step of the same length: the bodies take up what the liquid does to them.
    void Step(b2World& world, float seconds);

    std::vector<LiquidParticle> particles;
    std::vector<std::optional<LiquidGroup>> groups;
    LiquidGroupPlan plan;
    float radius = 0.5f;
    float density = 1, damping = 1, gravityScale = 1;
    int32_t maxCount = 0; // 0: no limit

  private:
    bool IsFull() const;

    std::unique_ptr<LiquidSolver> solver;
    // Every soft body asks for its own in every frame, and one walk over the particles answers them all.
    std::vector<LiquidGroupMotion> knownMotions; // by group; emptied by whatever changes them
    float knownParticleMass = 0;
};
