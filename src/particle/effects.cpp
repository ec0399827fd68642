#include "particle/effects.h"

#include <array>
#include <cmath>

#include "core/game_format.h"
#include "core/time/game_speed.h"
#include "particle/particle_layers.h"
#include "particle/particle_life.h"
#include "particle/particle_systems.h"
#include "particle/particle_types.h"
#include "room/live_room.h"
#include "value/conversions.h"
#include "value/random.h"

namespace {

// Where the types of each effect begin. Game code sees the ids that they take, the two unused ones included.
enum TypeSlot {
    EXPLOSION_TYPES = 0, // flames and smoke for each size
    RING_TYPES = 6,
    ELLIPSE_TYPES = 9,
    FIREWORK_TYPE = 13,
    SMOKE_TYPES = 15,
    SMOKE_UP_TYPES = 18,
    STAR_TYPES = 21,
    SPARK_TYPES = 24,
    FLARE_TYPES = 27,
    CLOUD_TYPES = 30,
    RAIN_TYPE = 33,
    SNOW_TYPE = 34,
    TYPE_COUNT
};

struct EffectState {
    int32_t below = -1, above = -1;
    bool typesCreated = false;
    std::array<int32_t, TYPE_COUNT> types{};
} Effects;

void PrepareSystem(int32_t& id, float depth) {
    if (ParticleSystem_Get(id)) return;
    id = ParticleSystem_Create(-1, true);
    ParticleSystem_SetDepth(id, depth);
}

void Effect_Prepare() {
    PrepareSystem(Effects.below, LayersEnabled ? 50 : 100000);
    PrepareSystem(Effects.above, LayersEnabled ? -15000 : -100000);
    if (Effects.typesCreated) return;
    for (int32_t& type : Effects.types)
        type = ParticleType_Create();
    Effects.typesCreated = true;
}

// The effects are designed for 30 frames a second.
float Effect_SpeedFactor() {
    if (!LayersEnabled && !Room_Current()) return 1;
    const int32_t wanted = LayersEnabled ? Real_ToInt32(GameSpeed_GetFPS()) : Room_Current()->room_speed;
    const int32_t reached = Run_FramesLastSecond;
    if (wanted <= 30 || reached <= 30) return 1;
    return 30.0f / float(double(wanted) / reached < 1.2 ? wanted : reached);
}

constexpr ParticleQuantity ANY_ANGLE{0, 360};

// One call of an effect. Lists of three numbers are those for small, medium and large.
class Effect {
  public:
    Effect(int32_t system, float x, float y, int32_t givenSize, uint32_t colour)
        : system(system), x(x), y(y), size(givenSize == 0 || givenSize == 2 ? givenSize : 1), colour(colour) {
    }

    void Explosion() {
        const float start = Sized({0.1f, 0.3f, 0.4f}), speed = Sized({2, 4, 7}) * factor;
        const float longest = Sized({15, 17, 20});
        CParticleType& flames =
            Choose(EXPLOSION_TYPES + 2 * size, pt_shape_explosion, Sized({10, 12, 15}), longest);
        flames.size = {start, start, Sized({0.05f, 0.1f, 0.2f}) * factor};
        flames.orientation = flames.direction = ANY_ANGLE;
        flames.speed = {speed, speed, -Sized({0.1f, 0.18f, 0.2f}) * factor};
        flames.SetAlpha(0.6f, 0);
        Create(x, y, 20);

        CParticleType& smoke = Choose(EXPLOSION_TYPES + 2 * size + 1, pt_shape_explosion, longest, longest);
        smoke.size = {start, start, Sized({0.1f, 0.2f, 0.4f}) * factor};
        smoke.orientation = ANY_ANGLE;
        smoke.SetAlpha(0.8f, 0);
        colour = 0;
        Create(x, y, 1);
    }

    void Ring(bool flat) {
        CParticleType& ring = Choose((flat ? ELLIPSE_TYPES : RING_TYPES) + size, pt_shape_ring,
                                     Sized({10, 13, 18}), Sized({12, 15, 20}));
        ring.SetAlpha(1, 0);
        ring.size = {0, 0, (flat ? Sized({0.2f, 0.35f, 0.6f}) : Sized({0.15f, 0.25f, 0.4f})) * factor};
        if (flat) Flatten(ring);
        Create(x, y, 1);
    }

    void Firework() {
        CParticleType& sparks =
            Choose(FIREWORK_TYPE, pt_shape_flare, Sized({15, 20, 30}), Sized({25, 30, 40}));
        sparks.size = {0.1f, 0.2f};
        sparks.speed = {0.5f * factor, Sized({3, 6, 8}) * factor};
        sparks.direction = ANY_ANGLE;
        sparks.SetAlpha(1, 0.4f);
        sparks.gravity = Sized({0.1f, 0.15f, 0.17f}) * factor;
        sparks.gravityDirection = 270;
        Create(x, y, int32_t(Sized({75, 150, 250})));
    }

    void Smoke(bool rises) {
        const float life = Sized({25, 30, 50}), reach = Sized({5, 15, 30});
        CParticleType& smoke =
            Choose((rises ? SMOKE_UP_TYPES : SMOKE_TYPES) + size, pt_shape_explosion, life, life);
        smoke.size = {Sized({0.2f, 0.4f, 0.4f}), Sized({0.4f, 0.7f, 1}), -0.01f * factor};
        smoke.SetAlpha(0.4f, 0);
        if (rises) {
            smoke.speed = {Sized({3, 5, 6}) * factor, Sized({4, 6, 7}) * factor};
            smoke.direction = {90, 90};
        }
        for (int left = int(Sized({6, 11, 16})); left > 0; --left) {
            const float down = float(Random_Int(int32_t(2 * reach)));
            const float across = float(Random_Int(int32_t(2 * reach)));
            Create(x - reach + across, y - reach + down, 1);
        }
    }

    void Twinkle(int firstSlot, ParticleShape shape) {
        const float life = Sized({20, 25, 30}), start = Sized({0.4f, 0.75f, 1.2f});
        CParticleType& twinkle = Choose(firstSlot + size, shape, life, life);
        twinkle.size = {start, start, -Sized({0.02f, 0.03f, 0.04f}) * factor};
        twinkle.orientation = ANY_ANGLE;
        Create(x, y, 1);
    }

    void Cloud() {
        CParticleType& cloud = Choose(CLOUD_TYPES + size, pt_shape_explosion, 100, 100);
        cloud.size = {Sized({2, 4, 8}), Sized({2, 4, 8})};
        Flatten(cloud);
        cloud.alphas = {0, 0.3f, 0};
        Create(x, y, 1);
    }

    void Rain(const CRoom& room) {
        const double life = room.room_height * 0.2;
        CParticleType& rain = Choose(RAIN_TYPE, pt_shape_line, life, life);
        rain.size = {0.2f, 0.3f};
        rain.orientation = {};
        rain.orientationRelative = true;
        rain.speed = {7 * factor, 7 * factor};
        rain.direction = {260, 260};
        rain.SetAlpha(0.4f);
        FallFromAbove(room, 0, int(Sized({2, 5, 9})));
    }

    void Snow(const CRoom& room) {
        const double life = room.room_height * 0.5;
        CParticleType& snow = Choose(SNOW_TYPE, pt_shape_snow, life, life);
        snow.size = {0.1f, 0.25f};
        snow.SetAlpha(0.6f);
        snow.orientation = ANY_ANGLE;
        snow.speed = {2.5f * factor, 3 * factor};
        snow.direction = {240, 300, 0, 20};
        FallFromAbove(room, -60, int(Sized({1, 3, 7})));
    }

  private:
    float Sized(const std::array<float, 3>& choices) const { return choices[size]; }

    // The type that Create makes from now on. Game code may have destroyed it.
    CParticleType& Choose(int slot, ParticleShape shape, double shortestLife, double longestLife) {
        type = Effects.types[slot];
        CParticleType& record = ParticleType_Exists(type) ? *ParticleType_Get(type) : unused;
        record.SetShape(shape);
        record.lifeMin = Real_ToInt32(std::rint(shortestLife / factor));
        record.lifeMax = Real_ToInt32(std::rint(longestLife / factor));
        return record;
    }

    static void Flatten(CParticleType& record) {
        record.xScale = 1;
        record.yScale = 0.5f;
    }

    void Create(float atX, float atY, int32_t number) const {
        Particle_CreateColour(system, atX, atY, type, colour, number);
    }

    void FallFromAbove(const CRoom& room, double left, int number) const {
        for (; number > 0; --number) {
            const double across = room.room_width * Random_Real(1) * 1.2 + left;
            Create(float(across), float(Random_Real(20) - 30), 1);
        }
    }

    const int32_t system;
    const float x, y;
    const int size;
    uint32_t colour;
    const float factor = Effect_SpeedFactor();
    int32_t type = -1;
    CParticleType unused;
};

} // namespace

void Effect_Create(bool below, int32_t kind, float x, float y, int32_t size, uint32_t colour) {
    Effect_Prepare();
    Effect effect(below ? Effects.below : Effects.above, x, y, size, colour);
    switch (kind) {
    case EFFECT_EXPLOSION:
        return effect.Explosion();
    case EFFECT_RING:
    case EFFECT_ELLIPSE:
        return effect.Ring(kind == EFFECT_ELLIPSE);
    case EFFECT_FIREWORK:
        return effect.Firework();
    case EFFECT_SMOKE:
    case EFFECT_SMOKE_UP:
        return effect.Smoke(kind == EFFECT_SMOKE_UP);
    case EFFECT_STAR:
        return effect.Twinkle(STAR_TYPES, pt_shape_star);
    case EFFECT_SPARK:
        return effect.Twinkle(SPARK_TYPES, pt_shape_spark);
    case EFFECT_FLARE:
        return effect.Twinkle(FLARE_TYPES, pt_shape_flare);
    case EFFECT_CLOUD:
        return effect.Cloud();
    case EFFECT_RAIN:
        if (Room_Current()) effect.Rain(*Room_Current());
        return;
    case EFFECT_SNOW:
        if (Room_Current()) effect.Snow(*Room_Current());
        return;
    }
}

void Effect_Clear() {
    Particle_ClearAll(Effects.below);
    Particle_ClearAll(Effects.above);
}

void Effect_Forget() { Effects = {}; }
