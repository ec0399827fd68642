// How the two kinds of rooms draw what lives in them.
#pragma once

#include <algorithm>

#include "graphics/view/view.h"
#include "object/instance.h"

class CRoom;

inline bool Instance_IsDrawable(const CInstance& instance) {
    return instance.IsAlive() && instance.Has(INSTANCE_VISIBLE);
}
void Instance_Draw(CInstance* instance); // its Draw event, or else its sprite

// Whether a tile of either kind can be seen that stands at (x, y). Its scales may mirror it.
template<class Tile> bool Tile_IsInView(const Tile& tile, float x, float y) {
    const CullRectangle area = GR_FindVisibleArea();
    const float farX = x + float(tile.width) * tile.xscale, farY = y + float(tile.height) * tile.yscale;
    return area.right >= std::min(x, farX) && area.left <= std::max(x, farX) &&
           area.bottom >= std::min(y, farY) && area.top <= std::max(y, farY);
}

// Backgrounds, tiles, instances and particles by their depths.
void Room_DrawWithoutLayers(const CRoom& room);

// Has the processor fetch what drawing the instance will read.
inline void Instance_FetchAhead(const CInstance& instance) {
    __builtin_prefetch(&instance.instanceFlags);
    __builtin_prefetch(&instance.x);
    __builtin_prefetch(&instance.sprite_index);
    __builtin_prefetch(&instance.skeleton);
}
