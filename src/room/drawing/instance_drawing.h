// How the two kinds of rooms draw what lives in them.
#pragma once

#include "graphics/view/view.h"
#include "object/instance.h"

class CRoom;

inline bool Instance_IsDrawable(const CInstance& instance) {
    return instance.IsAlive() && instance.Has(INSTANCE_VISIBLE);
}
void Instance_Draw(CInstance* instance); // its Draw event, or else its sprite

// Backgrounds, tiles, instances and particles by their depths.
void Room_DrawWithoutLayers(const CRoom& room, const CullRectangle& area);

// Has the processor fetch what drawing the instance will read.
inline void Instance_FetchAhead(const CInstance& instance) {
    __builtin_prefetch(&instance.instanceFlags);
    __builtin_prefetch(&instance.x);
    __builtin_prefetch(&instance.sprite_index);
    __builtin_prefetch(&instance.skeleton);
}
