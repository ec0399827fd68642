#include "particle/particle_drawing.h"

#include <algorithm>
#include <cmath>

#include "graphics/colours.h"
#include "graphics/device/render_state.h"
#include "graphics/drawing/textured_quads.h"
#include "graphics/images/builtin_images.h"
#include "graphics/textures/texture_groups.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/view/matrices.h"
#include "particle/particle_systems.h"
#include "particle/particle_types.h"
#include "room/upcalls.h"
#include "sprite/sprite_drawing.h"
#include "value/conversions.h"

// --- shapes ------------------------------------------------------------------------------------------------

namespace {

constexpr const char* SHAPE_NAMES[PARTICLE_SHAPE_COUNT] = {
    "pt_shape_pixel",     "pt_shape_disk",  "pt_shape_square", "pt_shape_line",  "pt_shape_star",
    "pt_shape_circle",    "pt_shape_ring",  "pt_shape_sphere", "pt_shape_flare", "pt_shape_spark",
    "pt_shape_explosion", "pt_shape_cloud", "pt_shape_smoke",  "pt_shape_snow",
};
constexpr float SHAPE_RADIUS = 32;
// The first shape, which every new type has, is one pixel in an empty picture. Filling only its middle saves
// all but a 256th of the work.
constexpr float PIXEL_SHAPE_RADIUS = 2;

struct Shape {
    const TPageEntry* image = nullptr; // the game's own
    TextureD3D* texture = nullptr;
    float radius = SHAPE_RADIUS; // of the part of the texture that is drawn
};
Shape Shapes[PARTICLE_SHAPE_COUNT];

} // namespace

void Particle_CreateTextures() {
    for (int shape = 0; shape < PARTICLE_SHAPE_COUNT; ++shape)
        Shapes[shape].texture = BuiltinImage_Decode(BUILTIN_FIRST_SHAPE + shape);
    Shapes[0].radius = PIXEL_SHAPE_RADIUS;
}

void Particle_LoadShapeImages() {
    for (int shape = 0; shape < PARTICLE_SHAPE_COUNT; ++shape)
        Shapes[shape].image = EmbeddedImage_Find(SHAPE_NAMES[shape], true);
}

void Particle_FreeShapes() {
    for (Shape& shape : Shapes) {
        if (shape.texture) TextureD3D_Free(shape.texture);
        shape = {};
    }
}

// --- one system --------------------------------------------------------------------------------------------

namespace {

// Blending is taken to be normal at first, and is so in the end, however the drawing ends.
class Blending {
  public:
    ~Blending() { GR_SetBlendPreset(0); }
    void Use(bool wanted) {
        if (wanted != additive) GR_SetBlendPreset(wanted ? 1 : 0);
        additive = wanted;
    }

  private:
    bool additive = false;
};

struct Pose {
    float x, y;
    float xScale, yScale;
    float angle; // degrees
};

Pose PoseOf(const Particle& particle, const CParticleType& type, const CParticleSystem& system) {
    const float size = particle.size + particle.Wiggle<16>(1) * type.size.wiggle;
    const float angle = particle.orientation + (type.orientationRelative ? particle.heading.Degrees() : 0);
    return {system.x + particle.x, system.y + particle.y, size * type.xScale, size * type.yScale,
            angle + particle.Wiggle<16>(2) * type.orientation.wiggle};
}

float FrameOf(const Particle& particle, const CParticleType& type, int64_t frames) {
    const int64_t played = !type.animate  ? 0
                           : type.stretch ? frames * particle.age / particle.life
                                          : particle.age;
    return float(particle.startFrame + played);
}

// Around a whole pixel.
void DrawShapeTexture(const Shape& shape, const Pose& pose, uint32_t word) {
    const float x = float(Real_ToInt32(pose.x)), y = float(Real_ToInt32(pose.y));
    float cosine = 1, sine = 0;
    if (std::abs(pose.angle) >= 0.0001f) {
        cosine = std::cos(pose.angle * DEGREES_TO_RADIANS);
        sine = std::sin(pose.angle * DEGREES_TO_RADIANS);
    }
    const float halfWidth = shape.radius * pose.xScale, halfHeight = shape.radius * pose.yScale;
    const float rightX = halfWidth * cosine, rightY = -halfWidth * sine;
    const float downX = halfHeight * sine, downY = halfHeight * cosine;
    const float from = 0.5f - shape.radius / (2 * SHAPE_RADIUS), to = 1 - from;
    GR_EmitTexturedQuad(shape.texture, x - rightX - downX, y - rightY - downY, x + rightX - downX,
                        y + rightY - downY, x + rightX + downX, y + rightY + downY, x - rightX + downX,
                        y - rightY + downY, from, from, to, to, word, word, word, word);
}

void DrawShape(const Shape& shape, const Pose& pose, const Particle& particle) {
    if (shape.image)
        GR_TPE_DrawExt(shape.image, SHAPE_RADIUS, SHAPE_RADIUS, pose.x, pose.y, pose.xScale, pose.yScale,
                       pose.angle * DEGREES_TO_RADIANS, particle.colour, particle.alpha);
    else if (shape.texture)
        DrawShapeTexture(shape, pose, Colour_PackAlpha(particle.colour, Colour_AlphaToByte(particle.alpha)));
}

// A particle without a picture ends the drawing.
void ParticleSystem_Draw(int32_t id, int32_t from, int32_t to, int32_t step) {
    const CParticleSystem* system = ParticleSystem_Get(id);
    Blending blending;
    for (int32_t index = from; index != to; index += step) {
        const Particle& particle = system->particles[index];
        const CParticleType* type = ParticleType_Get(particle.type);
        if (particle.life <= 0 || !type) continue;
        const CSprite* sprite = type->sprite >= 0 ? Sprite_Get(type->sprite) : nullptr;
        if (sprite ? sprite->frameCount <= 0 : type->shape < 0 || type->shape >= PARTICLE_SHAPE_COUNT) return;
        const Pose pose = PoseOf(particle, *type, *system);
        blending.Use(type->additive);
        if (!sprite) {
            DrawShape(Shapes[type->shape], pose, particle);
            continue;
        }
        SpriteDraw(sprite, FrameOf(particle, *type, sprite->frameCount), pose.x, pose.y, pose.xScale,
                   pose.yScale, pose.angle, particle.colour, particle.alpha);
        system = ParticleSystem_Get(id); // a skeleton's events are game code, which may have done anything
        if (!system || size_t(index + step) >= system->particles.size()) return;
    }
}

} // namespace

void ParticleSystem_DrawIt(int32_t id) {
    const CParticleSystem* system = ParticleSystem_Get(id);
    if (!system) return;
    const int32_t count = int32_t(system->particles.size());
    if (system->oldToNew)
        ParticleSystem_Draw(id, 0, count, 1);
    else
        ParticleSystem_Draw(id, count - 1, -1, -1);
}

// --- as part of a room -------------------------------------------------------------------------------------

void ParticleSystem_DrawElement(int id) {
    const CParticleSystem* system = ParticleSystem_Get(id);
    if (system && system->automaticDraw) ParticleSystem_DrawIt(id);
}

void ParticleSystem_DrawAtDepth(float depth) {
    ParticleSystem_ForEach([depth](int32_t id, const CParticleSystem& system) {
        if (std::abs(system.depth - depth) < 0.01f) ParticleSystem_DrawElement(id);
    });
}

float ParticleSystem_NextDepthBelow(float depth) {
    float greatest = -1e9f;
    ParticleSystem_ForEach([&](int32_t, const CParticleSystem& system) {
        if (system.automaticDraw && system.depth < depth) greatest = std::max(greatest, system.depth);
    });
    return greatest;
}

float ParticleSystem_MaxDepth() { return ParticleSystem_NextDepthBelow(INFINITY); }
