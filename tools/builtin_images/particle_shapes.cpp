#include "particle_shapes.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int SIDE = 64;
constexpr float PI = 3.14159265f;

// A shape as a formula over -1 to 1 in both directions, y downwards.
struct Sample {
    float alpha = 0;
    float brightness = 1;
};
using Formula = Sample (*)(float x, float y);

packer::Picture Draw(Formula formula) {
    constexpr int FINE = 4; // samples a pixel, each way
    packer::Picture picture(SIDE, SIDE);
    for (int y = 0; y < SIDE; ++y)
        for (int x = 0; x < SIDE; ++x) {
            float alpha = 0, light = 0;
            for (int i = 0; i < FINE * FINE; ++i) {
                float sampleX = float(x) + (float(i % FINE) + 0.5f) / FINE;
                float sampleY = float(y) + (float(i / FINE) + 0.5f) / FINE;
                Sample sample = formula(sampleX * 2 / SIDE - 1, sampleY * 2 / SIDE - 1);
                alpha += std::clamp(sample.alpha, 0.0f, 1.0f);
                light += std::clamp(sample.alpha, 0.0f, 1.0f) * std::clamp(sample.brightness, 0.0f, 1.0f);
            }
            auto grey = alpha > 0 ? uint32_t(std::lround(255 * light / alpha)) : 255;
            auto opacity = uint32_t(std::lround(255 * alpha / (FINE * FINE)));
            picture.At(x, y) = opacity << 24 | grey * 0x010101;
        }
    return picture;
}

// --- helpers ----------------------------------------------------------------------------------------------

float Bell(float distance, float width) { return std::exp(-distance * distance / (width * width)); }

// 0 up to `from`, 1 beyond `to`, smooth in between; the other way round when `to` is the smaller.
float Step(float from, float to, float value) {
    float t = std::clamp((value - from) / (to - from), 0.0f, 1.0f);
    return t * t * (3 - 2 * t);
}

float Random(int x, int y) {
    uint32_t bits = uint32_t(x) * 0x9E3779B9u ^ uint32_t(y) * 0x85EBCA6Bu;
    bits = (bits ^ bits >> 15) * 0x2C1B3C6Du;
    bits = (bits ^ bits >> 12) * 0x297A2D39u;
    return float((bits ^ bits >> 15) >> 8) / float(1 << 24);
}

// Soft lumps of the size 1, from 0 to 1, with finer ones on top.
float Noise(float x, float y) {
    float sum = 0, weight = 0.5f;
    for (int octave = 0; octave < 4; ++octave, weight /= 2, x = x * 2 + 17, y = y * 2 + 31) {
        int left = int(std::floor(x)), top = int(std::floor(y));
        float across = Step(0, 1, x - float(left)), down = Step(0, 1, y - float(top));
        float upper = std::lerp(Random(left, top), Random(left + 1, top), across);
        float lower = std::lerp(Random(left, top + 1), Random(left + 1, top + 1), across);
        sum += weight * std::lerp(upper, lower, down);
    }
    return sum / 0.9375f;
}

// The same sector again and again around the middle: the angle from the nearest of `count` spokes, of which
// one points up.
float AngleFromSpoke(float x, float y, int count) {
    float sector = 2 * PI / float(count);
    float turn = std::atan2(x, -y) / sector;
    return std::abs(turn - std::round(turn)) * sector;
}

float DistanceToLine(float x, float y, float fromX, float fromY, float toX, float toY) {
    float alongX = toX - fromX, alongY = toY - fromY;
    float t = ((x - fromX) * alongX + (y - fromY) * alongY) / (alongX * alongX + alongY * alongY);
    t = std::clamp(t, 0.0f, 1.0f);
    return std::hypot(x - fromX - t * alongX, y - fromY - t * alongY);
}

// --- the shapes -------------------------------------------------------------------------------------------

Sample Pixel(float x, float y) {
    constexpr float ONE_PIXEL = 2.0f / SIDE;
    return {x >= 0 && x < ONE_PIXEL && y >= 0 && y < ONE_PIXEL ? 1.0f : 0.0f};
}

Sample Disk(float x, float y) { return {std::hypot(x, y) < 0.94f ? 1.0f : 0.0f}; }

Sample Square(float x, float y) { return {std::max(std::abs(x), std::abs(y)) < 0.94f ? 1.0f : 0.0f}; }

Sample Line(float x, float y) { return {1.2f * Bell(y, 0.05f) * Step(1, 0.75f, std::abs(x))}; }

Sample Star(float x, float y) {
    // Straight edges from each tip to the notch beside it.
    constexpr float TIP = 0.98f, NOTCH = 0.44f;
    float angle = AngleFromSpoke(x, y, 5), radius = std::hypot(x, y);
    float px = radius * std::sin(angle), py = radius * std::cos(angle);
    float notchX = NOTCH * std::sin(PI / 5), notchY = NOTCH * std::cos(PI / 5);
    float side = notchX * (py - TIP) - px * (notchY - TIP); // below 0 inside
    return {Step(0.012f, -0.05f, side)};
}

Sample Circle(float x, float y) { return {std::abs(std::hypot(x, y) - 0.9f) < 0.045f ? 1.0f : 0.0f}; }

Sample Ring(float x, float y) {
    float radius = std::hypot(x, y);
    return {radius < 0.8f ? Bell(radius - 0.8f, 0.22f) : Step(0.97f, 0.8f, radius)};
}

Sample Sphere(float x, float y) {
    float radius = std::hypot(x, y) / 0.94f;
    if (radius >= 1) return {};
    float height = std::sqrt(1 - radius * radius);
    float lit = std::max(0.0f, (-x * 0.5f - y * 0.6f + height * 0.62f));
    return {1, 0.18f + 0.72f * lit + 0.5f * std::pow(lit, 24.0f)};
}

Sample Flare(float x, float y) {
    float radius = std::hypot(x, y);
    float rays = Bell(x, 0.05f) * Step(1, 0, std::abs(y)) + Bell(y, 0.05f) * Step(1, 0, std::abs(x));
    return {(Bell(radius, 0.2f) + 0.45f * Bell(radius, 0.45f) + 0.7f * rays) * Step(1, 0.7f, radius)};
}

Sample Spark(float x, float y) {
    float light = Bell(std::hypot(x, y), 0.14f);
    for (int ray = 0; ray < 14; ++ray) {
        float angle = (float(ray) + 0.7f * Random(ray, 1)) * 2 * PI / 14,
              length = 0.45f + 0.53f * Random(ray, 2);
        float endX = length * std::cos(angle), endY = length * std::sin(angle);
        float far = std::hypot(x, y) / length;
        light += 0.9f * Bell(DistanceToLine(x, y, 0, 0, endX, endY), 0.05f) * Step(1, 0.2f, far);
    }
    return {light};
}

Sample Explosion(float x, float y) {
    float radius = std::hypot(x, y), angle = std::atan2(y, x);
    float lumps = Noise(3 * x + 2.5f, 3 * y + 4.5f);
    float edge = 0.6f + 0.5f * Noise(1.6f * std::cos(angle) + 3, 1.6f * std::sin(angle) + 3);
    float burst = Step(edge, edge * 0.35f, radius);
    float heat = lumps + 0.35f * Bell(radius, 0.25f);
    return {burst * (0.2f + heat), 0.3f + 0.9f * heat};
}

Sample Cloud(float x, float y) {
    constexpr struct {
        float x, y, radius;
    } Puffs[] = {{-0.46f, 0.14f, 0.4f},
                 {-0.12f, -0.16f, 0.48f},
                 {0.3f, -0.02f, 0.42f},
                 {0.58f, 0.2f, 0.3f},
                 {0.05f, 0.22f, 0.42f}};
    float clear = 1;
    for (const auto& puff : Puffs)
        clear *= 1 - Step(puff.radius, puff.radius * 0.3f, std::hypot(x - puff.x, y - puff.y));
    return {(1 - clear) * (0.65f + 0.5f * Noise(3 * x + 7, 3 * y + 2))};
}

Sample Smoke(float x, float y) {
    float bentX = x + 0.35f * (Noise(2 * x + 1, 2 * y + 4) - 0.5f);
    float bentY = y + 0.35f * (Noise(2 * x + 8, 2 * y + 6) - 0.5f);
    float lumps = Noise(2.6f * bentX + 11, 2.6f * bentY + 3);
    return {Step(0.95f, 0.1f, std::hypot(bentX, bentY)) * Step(0.15f, 0.85f, lumps) * 0.95f};
}

Sample Snow(float x, float y) {
    float angle = AngleFromSpoke(x, y, 6), radius = std::hypot(x, y);
    float px = radius * std::sin(angle), py = radius * std::cos(angle);
    float distance = DistanceToLine(px, py, 0, 0, 0, 0.92f);
    for (float at : {0.36f, 0.62f}) {
        float length = 0.3f - 0.16f * (at - 0.36f);
        distance = std::min(distance, DistanceToLine(px, py, 0, at, length * 0.8f, at + length * 0.6f));
    }
    return {Step(0.075f, 0.03f, distance)};
}

Sample Glow(float x, float y) {
    float radius = std::hypot(x, y);
    return {Bell(radius, 0.45f) * Step(1, 0.6f, radius)};
}

} // namespace

std::vector<packer::Picture> DrawParticleShapes() {
    std::vector<packer::Picture> pictures;
    for (Formula formula :
         {Pixel, Disk, Square, Line, Star, Circle, Ring, Sphere, Flare, Spark, Explosion, Cloud, Smoke, Snow})
        pictures.push_back(Draw(formula));
    return pictures;
}

packer::Picture DrawGlow() { return Draw(Glow); }
