#include "physics/liquid/liquid_drawing.h"

#include <algorithm>
#include <cmath>

#include "graphics/drawing/textured_quads.h"
#include "graphics/textures/textures.h"
#include "physics/physics_world.h"
#include "sprite/sprites.h"

void Liquid_Draw(const CPhysicsWorld& world, const CSprite& sprite, const LiquidLook& look) {
    const TPageEntry* entry = TexturePage_FindEntry(sprite.GetFrameTexture(look.frame));
    if (!entry || !GR_Texture_Exists(entry->texture)) return;
    const TextureEntry& page = *GR_Texture_GetEntry(entry->texture);
    const float u1 = entry->x * page.texelWidth, u2 = float(entry->x + entry->sourceWidth) * page.texelWidth;
    const float v1 = entry->y * page.texelHeight,
                v2 = float(entry->y + entry->sourceHeight) * page.texelHeight;

    const float left = (float(entry->xOffset) - float(sprite.xOrigin)) * look.xScale;
    const float top = (float(entry->yOffset) - float(sprite.yOrigin)) * look.yScale;
    const float right = left + std::max<float>(entry->targetWidth, 1) * look.xScale;
    const float bottom = top + std::max<float>(entry->targetHeight, 1) * look.yScale;
    b2Vec2 corners[] = {{left, top}, {right, top}, {right, bottom}, {left, bottom}};
    for (b2Vec2& corner : corners)
        if (std::abs(look.angle) >= 0.001f) corner = b2MulT(b2Rot(look.angle), corner);

    for (const LiquidParticle& particle : world.liquid.particles) {
        if (particle.flags != 0 && !(particle.flags & look.typeMask)) continue;
        if (look.category != 0 && look.category != particle.category) continue;
        const float x = particle.position.x / world.scale, y = particle.position.y / world.scale;
        const uint32_t word = look.colour.value_or(particle.colour);
        GR_EmitTexturedQuad(page.texture, x + corners[0].x, y + corners[0].y, x + corners[1].x,
                            y + corners[1].y, x + corners[2].x, y + corners[2].y, x + corners[3].x,
                            y + corners[3].y, u1, v1, u2, v2, word, word, word, word);
    }
}
