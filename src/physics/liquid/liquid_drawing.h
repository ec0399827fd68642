// Draws a frame of a sprite for each of a liquid's particles.
#pragma once

#include <cstdint>
#include <optional>

class CPhysicsWorld;
class CSprite;

struct LiquidLook {
    uint32_t typeMask = 0; // particles with one of these flags are drawn, and those without any
    int32_t category = 0;  // 0: of all categories
    int32_t frame = 0;
    float xScale = 1, yScale = 1;
    float angle = 0;                // radians
    std::optional<uint32_t> colour; // a colour word, in place of each particle's own
};
void Liquid_Draw(const CPhysicsWorld& world, const CSprite& sprite, const LiquidLook& look);
