#include "sprite/sprite_drawing.h"

#include <algorithm>
#include <cmath>

#include "core/consoles.h"
#include "core/directions.h"
#include "core/profiler_marks.h"
#include "core/start_value.h"
#include "graphics/drawing/textured_quads.h"
#include "graphics/view/view.h"
#include "script/errors.h"
#include "sprite/nine_slice/nine_slice.h"
#include "sprite/upcalls.h"

CInstance* g_pDrawInstance = nullptr;
bool SkeletonBlendModes = false;
const StartValue BlendModesAtStart(SkeletonBlendModes);

namespace {

// --- which frame -------------------------------------------------------------------------------------------

// For positions without a fraction. What is no number shows the first frame.
int32_t WrapPosition(float frame, int32_t count) {
    if (frame >= 0 && frame < static_cast<float>(count)) return static_cast<int32_t>(frame);
    const float wrapped = Sprite_WrapFrame(frame, static_cast<float>(count));
    return wrapped >= 0 && wrapped < static_cast<float>(count) ? static_cast<int32_t>(wrapped) : 0;
}

// Sprites that play a sequence have no frames before the first one.
bool HasFrame(const CSprite& sprite, float frame) {
    return sprite.frameCount > 0 && !(sprite.sequence && frame < 0);
}

// --- what is visible ---------------------------------------------------------------------------------------

bool IsSpriteVisible(const CSprite& sprite, float x, float y, float xScale = 1, float yScale = 1) {
    const float radius = static_cast<float>(sprite.cullRadius);
    return GR_IsVisible(x, y, std::max(std::abs(radius * xScale), std::abs(radius * yScale)));
}

// --- what can be drawn -------------------------------------------------------------------------------------

bool IsPlainBitmap(const CSprite& sprite) {
    return sprite.type == SPRITE_BITMAP && !sprite.DrawsNineSlices();
}

// Game code that cuts a frame into pieces of its own must not do so with a sprite that is drawn in slices.
bool RefuseNineSlices(const CSprite& sprite) {
    if (!sprite.DrawsNineSlices()) return false;
    Error_Raise("This function can't be used to draw sprites that have nine-slice drawing enabled");
    return true;
}

// The number behind the sprite in the log tells where it could not be drawn, and how.
struct Marks {
    const char* byEntry;
    const char* byTexture;
};

void ReportFailure(const CSprite& sprite, const char* mark) {
    OutputConsole.Output("Error attempting to draw sprite %s%s\n", mark, sprite.name);
}

const TPageEntry* GetEntry(const CSprite& sprite, int32_t frame) {
    const size_t number = frame;
    return number < sprite.frameEntries.size() ? sprite.frameEntries[number] : nullptr;
}

template<class DrawEntry, class DrawTexture, class... Arguments>
void DrawFrame(const CSprite& sprite, int32_t frame, const Marks& marks, DrawEntry drawEntry,
               DrawTexture drawTexture, Arguments... arguments) {
    if (!sprite.frameEntries.empty()) {
        if (!drawEntry(GetEntry(sprite, frame), arguments...)) ReportFailure(sprite, marks.byEntry);
        return;
    }
    const size_t number = frame;
    const int texture = number < sprite.textures.size() ? sprite.textures[number] : -1;
    if (!drawTexture(texture, arguments...)) ReportFailure(sprite, marks.byTexture);
}

void DrawVectorOrSlices(const CSprite& sprite, int32_t frame, float x, float y, float xScale, float yScale,
                        float angle, uint32_t colour, float alpha) {
    if (sprite.type == SPRITE_VECTOR)
        sprite.DrawVector(frame, float(sprite.xOrigin), float(sprite.yOrigin), x, y, xScale, yScale, angle,
                          colour, alpha);
    else
        sprite.nineSlice->Draw(x, y, float(sprite.width) * xScale, float(sprite.height) * yScale, angle,
                               colour, alpha, frame, &sprite, false);
}

void DrawSkeletonOf(CInstance* instance, const CSprite& sprite, const InstanceLook& look) {
    const DrawInstanceScope drawing(instance);
    Skeleton_DrawSprite(sprite, Skeleton_GetFramePosition(sprite, Instance_GetImageIndex(instance)), look);
}

void DrawTransformed(const CSprite& sprite, int32_t frame, const Marks& marks, float x, float y, float xScale,
                     float yScale, float angle, uint32_t colour, float alpha) {
    if (!IsPlainBitmap(sprite))
        return DrawVectorOrSlices(sprite, frame, x, y, xScale, yScale, angle, colour, alpha);
    DrawFrame(sprite, frame, marks, GR_TPE_DrawExt, GR_Texture_DrawExt, float(sprite.xOrigin),
              float(sprite.yOrigin), x, y, xScale, yScale, Degrees_ToRadians(angle), colour, alpha);
}

void DrawUntransformed(const CSprite& sprite, int32_t frame, const Marks& marks, float x, float y) {
    if (!IsPlainBitmap(sprite)) return DrawVectorOrSlices(sprite, frame, x, y, 1, 1, 0, 0xFFFFFF, 1);
    DrawFrame(sprite, frame, marks, GR_TPE_Draw, GR_Texture_Draw, x - float(sprite.xOrigin),
              y - float(sprite.yOrigin));
}

} // namespace

// --- whole frames ------------------------------------------------------------------------------------------

void SpriteDraw(const CSprite* sprite, float frame, float x, float y, float xScale, float yScale, float angle,
                uint32_t colour, float alpha) {
    if (!HasFrame(*sprite, frame)) return;
    const ProfilerMark mark(PROFILER_ENGINE, PROFILE_SPRITE_DRAW);
    if (sprite->type == SPRITE_SKELETON)
        return Skeleton_DrawSprite(*sprite, Skeleton_GetFramePosition(*sprite, frame),
                                   {sprite->index, x, y, xScale, yScale, angle, colour, alpha});
    if (!IsSpriteVisible(*sprite, x, y, xScale, yScale)) return;
    DrawTransformed(*sprite, WrapPosition(std::floor(frame), sprite->frameCount), {"", ""}, x, y, xScale,
                    yScale, angle, colour, alpha);
}

void CSprite::DrawInstance(CInstance* instance) const {
    if (frameCount <= 0) return;
    const ProfilerMark mark(PROFILER_ENGINE, PROFILE_SPRITE_DRAW);
    const InstanceLook look = Instance_GetLook(instance);
    if (type == SPRITE_SKELETON) return DrawSkeletonOf(instance, *this, look);
    if (!IsSpriteVisible(*this, look.x, look.y, look.xScale, look.yScale)) return;
    const float frame = std::trunc(Instance_GetImageIndex(instance));
    DrawTransformed(*this, WrapPosition(frame, frameCount), {"(3) ", "(4) "}, look.x, look.y, look.xScale,
                    look.yScale, look.angle, look.blend, look.alpha);
}

void SpriteDrawSimple(const CSprite* sprite, int32_t frame, float x, float y) {
    const ProfilerMark mark(PROFILER_ENGINE, PROFILE_SPRITE_DRAW_SIMPLE);
    if (!HasFrame(*sprite, float(frame))) return;
    if (sprite->type == SPRITE_SKELETON)
        return Skeleton_DrawSprite(*sprite, float(sprite->WrapFrame(frame)), {.x = x, .y = y});
    if (!IsSpriteVisible(*sprite, x, y)) return;
    DrawUntransformed(*sprite, sprite->WrapFrame(frame), {"(7) ", "(6) "}, x, y);
}

void CSprite::DrawInstanceSimple(CInstance* instance) const {
    const ProfilerMark mark(PROFILER_ENGINE, PROFILE_SPRITE_DRAW_SIMPLE);
    const InstanceLook look = Instance_GetLook(instance);
    if (type == SPRITE_SKELETON) return DrawSkeletonOf(instance, *this, {.x = look.x, .y = look.y});
    if (!IsSpriteVisible(*this, look.x, look.y) || frameCount <= 0) return;
    const float frame = std::trunc(Instance_GetImageIndex(instance));
    DrawUntransformed(*this, WrapPosition(frame, frameCount), {"(9) ", "(8) "}, look.x, look.y);
}

void CSprite::DrawStretched(int32_t frame, float x, float y, float targetWidth, float targetHeight,
                            uint32_t colour, float alpha) const {
    if (!HasFrame(*this, float(frame)) || !(targetWidth > 0 && targetHeight > 0) || width <= 0 || height <= 0)
        return;
    if (type == SPRITE_SKELETON) return; // has no frames that could be stretched
    const float xScale = targetWidth / float(width), yScale = targetHeight / float(height);
    if (type == SPRITE_VECTOR) return DrawVector(frame, 0, 0, x, y, xScale, yScale, 0, colour, alpha);
    if (DrawsNineSlices())
        return nineSlice->Draw(x, y, targetWidth, targetHeight, 0, colour, alpha, frame, this, true);
    DrawFrame(*this, WrapFrame(frame), {"(10) ", "(11) "}, GR_TPE_DrawExt, GR_Texture_DrawExt, 0.0f, 0.0f, x,
              y, xScale, yScale, 0.0f, colour, alpha);
}

void CSprite::DrawTiled(int32_t frame, float x, float y, float xScale, float yScale, bool across, bool down,
                        float areaLeft, float areaTop, float areaWidth, float areaHeight, uint32_t colour,
                        float alpha) const {
    if (!HasFrame(*this, float(frame)) || type == SPRITE_SKELETON) return;
    if (type == SPRITE_VECTOR)
        return DrawVectorTiled(frame, x, y, xScale, yScale, across, down, areaLeft, areaTop, areaWidth,
                               areaHeight, colour, alpha);
    if (RefuseNineSlices(*this)) return;
    const float originX = float(xOrigin), originY = float(yOrigin);
    DrawFrame(
        *this, WrapFrame(frame), {"(16) ", "(17) "},
        [=](const TPageEntry* entry) {
            return GR_TPE_DrawTiled(entry, originX, originY, x, y, xScale, yScale, across, down, colour,
                                    alpha);
        },
        [=](int texture) {
            return GR_Texture_DrawTiled(texture, originX, originY, x, y, xScale, yScale, across, down,
                                        areaLeft, areaTop, areaWidth, areaHeight, colour, alpha);
        });
}

void CSprite::DrawPos(int32_t frame, float x1, float y1, float x2, float y2, float x3, float y3, float x4,
                      float y4, uint32_t colour, float alpha) const {
    if (!HasFrame(*this, float(frame)) || RefuseNineSlices(*this) || frameEntries.empty()) return;
    const TPageEntry* entry = GetEntry(*this, WrapFrame(frame));
    if (!GR_TPE_DrawPos(entry, x1, y1, x2, y2, x3, y3, x4, y4, colour, alpha)) ReportFailure(*this, "(5) ");
}

// --- parts of frames ---------------------------------------------------------------------------------------

void CSprite::DrawPart(int32_t frame, float left, float top, float partWidth, float partHeight, float x,
                       float y, float xScale, float yScale, uint32_t colour, float alpha) const {
    if (!HasFrame(*this, float(frame)) || type != SPRITE_BITMAP || RefuseNineSlices(*this)) return;
    DrawFrame(*this, WrapFrame(frame), {"(12) ", "(13) "}, GR_TPE_DrawPart, GR_Texture_DrawPart, left, top,
              partWidth, partHeight, x, y, xScale, yScale, 0.0f, colour, alpha);
}

void CSprite::DrawGeneral(int32_t frame, float left, float top, float partWidth, float partHeight, float x,
                          float y, float xScale, float yScale, float angle, uint32_t colour1,
                          uint32_t colour2, uint32_t colour3, uint32_t colour4, float alpha) const {
    if (!HasFrame(*this, float(frame)) || type != SPRITE_BITMAP) return;
    // The part turns around its corner, so what is looked for is the place of its centre.
    const float radians = Degrees_ToRadians(angle), sine = std::sin(radians), cosine = std::cos(radians);
    const float across = partWidth / 2 * xScale, down = partHeight / 2 * yScale;
    const float radius = std::hypot(partWidth, partHeight) / 2 * std::max(std::abs(xScale), std::abs(yScale));
    if (!GR_IsVisible(x + cosine * across + sine * down, y - sine * across + cosine * down, radius)) return;
    if (RefuseNineSlices(*this)) return;
    DrawFrame(*this, WrapFrame(frame), {"(14) ", "(15) "}, GR_TPE_DrawGeneral, GR_Texture_DrawGeneral, left,
              top, partWidth, partHeight, x, y, xScale, yScale, radians, colour1, colour2, colour3, colour4,
              alpha);
}
