// Draws sprites. All of it writes into the batch at the current depth. Frames are wrapped into those that the
// sprite has; positions are where the sprite's origin comes to lie, unless said otherwise; angles are
// degrees, counter-clockwise; colours are 0xBBGGRR and multiply the picture. What cannot be drawn is said in
// the log.
#pragma once

#include <cstdint>

#include "sprite/sprites.h"

void SpriteDraw(const CSprite* sprite, float frame, float x, float y, float xScale, float yScale, float angle,
                uint32_t colour, float alpha);
// In white, with the current draw alpha.
void SpriteDrawSimple(const CSprite* sprite, int32_t frame, float x, float y);

// The instance that is being drawn, or tested for a collision; null in between. Skeletons take their pose
// from it.
extern CInstance* g_pDrawInstance;

class DrawInstanceScope {
  public:
    explicit DrawInstanceScope(CInstance* instance) { g_pDrawInstance = instance; }
    ~DrawInstanceScope() { g_pDrawInstance = nullptr; }
    DrawInstanceScope(const DrawInstanceScope&) = delete;
    DrawInstanceScope& operator=(const DrawInstanceScope&) = delete;
};

// Skeletons are drawn with the blend modes of their slots; set by game code.
extern bool SkeletonBlendModes;
