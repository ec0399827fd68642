// A particle type says how its particles are born, move, change and die. All systems share one table of them.
// A particle knows its type by number only, so a change of the type reaches those that already fly. No value
// is checked when it is set: whoever uses one must stand anything.
#pragma once

#include <array>
#include <cstdint>

#include "core/memory_manager.h"

enum ParticleShape : int32_t {
    pt_shape_pixel,
    pt_shape_disk,
    pt_shape_square,
    pt_shape_line,
    pt_shape_star,
    pt_shape_circle,
    pt_shape_ring,
    pt_shape_sphere,
    pt_shape_flare,
    pt_shape_spark,
    pt_shape_explosion,
    pt_shape_cloud,
    pt_shape_smoke,
    pt_shape_snow,
    PARTICLE_SHAPE_COUNT
};

enum class ParticleColourMode {
    one,
    two,      // at birth and at death
    three,    // and halfway
    rgbRange, // least and most of each channel, drawn at birth
    hsvRange,
    mix, // somewhere between two, drawn at birth
};

// A quantity that is drawn at birth and grows with every update. The wiggle swings around it without changing
// it.
struct ParticleQuantity {
    float min = 0, max = 0;
    float increment = 0;
    float wiggle = 0;
};

struct ParticleSpawn {
    int32_t number = 0; // -n: one, with a chance of 1 in n
    int32_t type = 0;
};

struct CParticleType : EngineObject {
    void SetShape(int32_t newShape) {
        shape = newShape;
        sprite = -1;
    }
    void SetAlpha(float always) { alphas = {always, always, always}; }
    void SetAlpha(float birth, float death) { alphas = {birth, (birth + death) / 2, death}; }

    int32_t sprite = -1; // in place of the shape, while it exists
    bool animate = true;
    bool stretch = false; // the frames are spread over the life
    bool randomStartFrame = false;
    int32_t shape = pt_shape_pixel;
    ParticleQuantity size{1, 1};
    float xScale = 1, yScale = 1;
    int32_t lifeMin = 100, lifeMax = 100; // updates
    ParticleSpawn death, step;
    ParticleQuantity speed, direction, orientation;
    float gravity = 0, gravityDirection = 270;
    bool orientationRelative = false; // to the direction
    ParticleColourMode colourMode = ParticleColourMode::one;
    std::array<int32_t, 6> colours = {0xFFFFFF, 0xFFFFFF, 0xFFFFFF};
    std::array<float, 3> alphas = {1, 1, 1}; // at birth, halfway, at death
    bool additive = false;
};

int32_t ParticleType_Create();
CParticleType* ParticleType_Get(int32_t type); // null when there is none
bool ParticleType_Exists(int32_t type);
void ParticleType_Clear(int32_t type); // all but its blending and its last three colour numbers
void ParticleType_Destroy(int32_t type);
void ParticleType_FreeAll();
int ParticleType_CountLive();
