// Where a particle is going, both in degrees and as a way of length 1. Moving needs the way, and gravity
// changes it in every update; the degrees cost an arc tangent then, so they are worked out only when asked
// for.
#pragma once

#include <cmath>

#include "core/directions.h"

struct ParticleVelocity {
    static ParticleVelocity Of(float speed, float degrees) {
        const float angle = Degrees_ToRadians(degrees);
        return {speed * std::cos(angle), -speed * std::sin(angle)};
    }

    float x = 0, y = 0;
};

class ParticleHeading {
  public:
    float Degrees() const { return degreesAreKnown ? degrees : Direction_Of(way.x, way.y); }
    ParticleVelocity At(float speed) const { return {speed * way.x, speed * way.y}; }

    void SetDegrees(float value) {
        degrees = value;
        degreesAreKnown = true;
        way = ParticleVelocity::Of(1, value);
    }

    // Answers the speed. Whoever stands still keeps its heading.
    float Follow(ParticleVelocity velocity) {
        const float speed = std::sqrt(velocity.x * velocity.x + velocity.y * velocity.y);
        if (speed == 0) return 0;
        way = {velocity.x / speed, velocity.y / speed};
        degreesAreKnown = false;
        return speed;
    }

  private:
    ParticleVelocity way{1, 0};
    float degrees = 0;
    bool degreesAreKnown = true;
};
