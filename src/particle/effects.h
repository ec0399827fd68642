// Ready-made effects, for games that set up no particles themselves. They are ordinary particles in two
// systems, one below and one above the room's contents, which are made at the first call together with their
// types. Every call sets its types anew, for the speed at which the game runs just then.
#pragma once

#include <cstdint>

enum EffectKind : int32_t {
    EFFECT_EXPLOSION,
    EFFECT_RING,
    EFFECT_ELLIPSE,
    EFFECT_FIREWORK,
    EFFECT_SMOKE,
    EFFECT_SMOKE_UP,
    EFFECT_STAR,
    EFFECT_SPARK,
    EFFECT_FLARE,
    EFFECT_CLOUD,
    EFFECT_RAIN,
    EFFECT_SNOW,
};

// `size` 0 is small, 2 large, any other medium.
void Effect_Create(bool below, int32_t kind, float x, float y, int32_t size, uint32_t colour);
void Effect_Clear();  // their particles
void Effect_Forget(); // their types and systems are gone
