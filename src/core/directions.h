// Directions as game code knows them: in degrees, counter-clockwise, while y grows downwards. In single
// precision throughout, since games see the last digits.
#pragma once

#include <cmath>

inline float Degrees_ToRadians(float degrees) { return degrees * 3.1415927f / 180; }

// One pixel in a direction. No number is exactly pi, so the sines and cosines of right angles miss 0 by a
// hair: what falls for long would creep aside until it hangs on a wall.
struct PixelStep {
    float x, y;
};
inline PixelStep Direction_Step(float degrees) {
    const auto share = [](float part) { return std::fabs(part) < 1e-6f ? 0 : part; };
    const float angle = Degrees_ToRadians(degrees);
    return {share(std::cos(angle)), share(-std::sin(angle))};
}

// Of the way that leads (x, y) pixels off; 0 when it leads nowhere.
inline float Direction_Of(float x, float y) {
    if (x == 0) return y > 0 ? 270.0f : y < 0 ? 90.0f : 0.0f;
    const float angle = std::atan2(y, x) * 180 / 3.1415927f;
    return angle > 0 ? 360 - angle : -angle;
}
