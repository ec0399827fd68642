// Where liquid meets the world's bodies. A particle may come towards a shape only as fast as the gap between
// them allows, so it cannot pass even the thinnest wall; what it takes to hold it back is felt by the body,
// and that is all there is to buoyancy. The liquid takes several turns within one step of the bodies, so it
// moves copies of them along meanwhile.
#pragma once

#include <box2d/box2d.h>

#include <vector>

#include "physics/liquid/liquid.h"
#include "physics/liquid/liquid_grid.h"

// Something that moves as a whole: a body, a rigid group, or one particle.
struct LiquidMover {
    b2Vec2 VelocityAt(b2Vec2 point) const { return velocity + b2Cross(angularVelocity, point - centre); }
    // How much speed an impulse of 1 makes there.
    float Yield(b2Vec2 point, b2Vec2 direction) const {
        const float lever = b2Cross(point - centre, direction);
        return inverseMass + inverseInertia * lever * lever;
    }
    void Push(b2Vec2 point, b2Vec2 impulse) {
        velocity += inverseMass * impulse;
        angularVelocity += inverseInertia * b2Cross(point - centre, impulse);
    }

    b2Vec2 centre{0, 0}, velocity{0, 0};
    float angularVelocity = 0;
    float inverseMass = 0, inverseInertia = 0;
};

class LiquidObstacles : private b2QueryCallback {
  public:
    void Gather(const b2World& world, const b2AABB& reach); // at the start of a step
    // In each turn, in this order. `rigidGroups` has a mover with a mass for each group that is rigid.
    void FindTouches(const Liquid& liquid, const LiquidGrid& grid, float seconds);
    void AddWeights(std::vector<float>& loads) const; // a shape presses on a particle as neighbours do
    void MarkBeneath(std::vector<char>& marks, b2Vec2 down) const; // whoever has a shape above it
    void AddTouch(int32_t particle, b2Vec2 normal, float gap);     // with something that stands still
    // `shifts` are the parts of the velocities that last for this turn only, and lose what a shape takes.
    void HoldBack(Liquid& liquid, std::vector<LiquidMover>& rigidGroups, std::vector<b2Vec2>& shifts);
    void HandOver(); // at the step's end: the bodies take the velocities of their copies

  private:
    struct Obstacle {
        b2Body* body;
        LiquidMover mover;
        float angle;
        size_t firstPart, endPart;
    };
    struct Touch {
        int32_t particle;
        LiquidMover* obstacle;
        b2Vec2 normal;
        float leastSpeed; // away from the shape; below 0 while there is a gap
        float weight;
        float impulse = 0;
    };

    bool ReportFixture(b2Fixture* part) override;
    void FindTouches(const Liquid& liquid, const LiquidGrid& grid, Obstacle& obstacle);
    float LeastSpeed(float gap) const;

    std::vector<b2Fixture*> parts;
    std::vector<Obstacle> obstacles; // those that cannot be pushed come last, and so have the last word
    std::vector<Touch> touches;
    b2AABB reach{};
    LiquidMover still;
    float diameter = 1, turnSeconds = 1;
};
