// Surfaces as pictures: drawn, copied into each other, and taken back into memory.
#include <cmath>
#include <cstring>

#include "core/consoles.h"
#include "graphics/device/device.h"
#include "graphics/device/render_state.h"
#include "graphics/drawing/textured_quads.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/images/bitmaps.h"
#include "graphics/images/image_sizes.h"
#include "graphics/shaders/shaders.h"
#include "graphics/surfaces/surfaces.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/textures/texture_pixels.h"
#include "graphics/textures/textures.h"
#include "graphics/view/matrices.h"
#include "graphics/view/view.h"
#include "script/errors.h"

// --- drawing; without a surface there is no texture, and nothing is drawn ---------------------------------

void GR_Surface_Draw(int id, float x, float y) { GR_Texture_Draw(GR_Surface_GetTexture(id), x, y); }

void GR_Surface_DrawExt(int id, float x, float y, float scaleX, float scaleY, float angle, uint32_t colour,
                        float alpha) {
    GR_Texture_DrawExt(GR_Surface_GetTexture(id), 0, 0, x, y, scaleX, scaleY, angle * DEGREES_TO_RADIANS,
                       colour, alpha);
}

void GR_Surface_DrawStretched(int id, float x, float y, float width, float height, uint32_t colour,
                              float alpha) {
    int ownWidth = GR_Surface_GetWidth(id), ownHeight = GR_Surface_GetHeight(id);
    if (!(width > 0 && height > 0) || ownWidth < 1 || ownHeight < 1) return;
    GR_Texture_DrawExt(GR_Surface_GetTexture(id), 0, 0, x, y, width / float(ownWidth),
                       height / float(ownHeight), 0, colour, alpha);
}

bool GR_Surface_DrawPart(int id, float left, float top, float width, float height, float x, float y,
                         float scaleX, float scaleY, uint32_t colour, float alpha) {
    if (!GR_Surface_Exists(id)) {
        Error_Raise("Trying to use non-existing surface.");
        return false;
    }
    return GR_Texture_DrawPart(GR_Surface_GetTexture(id), left, top, width, height, x, y, scaleX, scaleY, 0,
                               colour, alpha);
}

void GR_Surface_DrawGeneral(int id, float left, float top, float width, float height, float x, float y,
                            float scaleX, float scaleY, float angle, uint32_t colour1, uint32_t colour2,
                            uint32_t colour3, uint32_t colour4, float alpha) {
    GR_Texture_DrawGeneral(GR_Surface_GetTexture(id), left, top, width, height, x, y, scaleX, scaleY,
                           angle * DEGREES_TO_RADIANS, colour1, colour2, colour3, colour4, alpha);
}

void GR_Surface_DrawTiled(int id, float x, float y, float scaleX, float scaleY, bool across, bool down,
                          float left, float top, float width, float height, uint32_t colour, float alpha) {
    GR_Texture_DrawTiled(GR_Surface_GetTexture(id), 0, 0, x, y, scaleX, scaleY, across, down, left, top,
                         width, height, colour, alpha);
}

namespace {

bool IsNear(float number, float wanted) { return std::abs(number - wanted) < 1e-5f; }

// Whether one unit is one pixel, from the target's upper left corner on.
bool ViewShowsPixels() {
    const Matrix& m = GR_GetMatrix(MATRIX_WORLD_VIEW_PROJECTION);
    const GpuRect& view = CurrentViewport;
    return view.x == 0 && view.y == 0 && IsNear(m[0], 2 / float(view.width)) &&
           IsNear(m[5], -2 / float(view.height)) && IsNear(m[12], -1) && IsNear(m[13], 1) &&
           IsNear(m[1], 0) && IsNear(m[4], 0) && IsNear(m[3], 0) && IsNear(m[7], 0) && IsNear(m[15], 1);
}

} // namespace

bool GR_Surface_CopyToView(int id, int x, int y) {
    constexpr int ALL_CHANNELS = 15;
    if (Shader_IsBound() || RenderStates.GetRenderState(RS_COLOUR_MASK) != ALL_CHANNELS || !ViewShowsPixels())
        return false;
    return GR_D3D_CopyToTarget(GR_Texture_GetTexture(GR_Surface_GetTexture(id)), x, y);
}

// --- copying ----------------------------------------------------------------------------------------------

namespace {

struct FreeTexture {
    void operator()(TextureD3D* texture) const { TextureD3D_Free(texture); }
};
using TemporaryTexture = std::unique_ptr<TextureD3D, FreeTexture>;

void TakePart(TextureD3D* copy, TextureD3D* picture, const GpuRect& part) {
    for (TextureD3D* record : {picture, copy})
        TextureD3D_Prefetch(record);
    if (picture->gpu && copy->gpu)
        GR_Device()->Blit(copy->gpu->texture, {0, 0, part.width, part.height}, picture->gpu->texture, part,
                          false);
}

TemporaryTexture CopyWhole(TextureD3D* picture) {
    TemporaryTexture copy(
        TextureD3D_Create(picture->width, picture->height, 1, CREATE_TARGET, TEXTURE_RGBA8));
    TakePart(copy.get(), picture, {0, 0, picture->width, picture->height});
    return copy;
}

} // namespace

void GR_Surface_TakePart(int id, int from, const GpuRect& part) {
    VertexBuilder_Flush();
    TextureD3D* copy = GR_Texture_GetTexture(GR_Surface_GetTexture(id));
    TextureD3D* picture = GR_Texture_GetTexture(GR_Surface_GetTexture(from));
    if (copy && picture) TakePart(copy, picture, part);
}

void GR_CopyTextureRect(TextureD3D* destination, float x, float y, TextureD3D* source, float sourceX,
                        float sourceY, float width, float height) {
    VertexBuilder_Flush();
    // Nothing can be read while it is drawn into. Games scroll a picture by copying it onto itself.
    TemporaryTexture before;
    if (source == destination) {
        before = CopyWhole(source);
        source = before.get();
    }
    const Matrix view = GR_GetMatrix(MATRIX_VIEW), projection = GR_GetMatrix(MATRIX_PROJECTION);
    const Matrix world = GR_GetMatrix(MATRIX_WORLD);
    const GpuRect viewport = CurrentViewport;
    const bool cullingDisabled = CullingDisabled;
    GR_SetViewport(0, 0, destination->width, destination->height);
    GR_Set2DViewMatrices(0, 0, float(destination->width), float(destination->height), 0);
    GR_SetMatrix(MATRIX_WORLD, IDENTITY_MATRIX);
    float sourceWidth = float(source->width), sourceHeight = float(source->height);
    constexpr uint32_t WHITE = 0xFFFFFFFF;
    GR_EmitTexturedQuad(source, x, y, x + width, y, x + width, y + height, x, y + height,
                        sourceX / sourceWidth, sourceY / sourceHeight, (sourceX + width) / sourceWidth,
                        (sourceY + height) / sourceHeight, WHITE, WHITE, WHITE, WHITE);
    VertexBuilder_Flush();
    GR_SetMatrices(&world, &view, &projection);
    GR_SetViewport(viewport.x, viewport.y, viewport.width, viewport.height);
    CullingDisabled = cullingDisabled;
}

// --- pixels -----------------------------------------------------------------------------------------------

std::unique_ptr<IBitmap> GR_Surface_GrabPixels(int id, int x, int y, int width, int height) {
    TextureD3D* texture = GR_Texture_GetTexture(GR_Surface_GetTexture(id));
    if (!GR_HasDevice() || !texture || !Image_IsSizeAllowed(width, height)) return nullptr;
    if (x < 0 || y < 0 || width > texture->width - x || height > texture->height - y)
        OutputConsole.Output(
            "Trying to grab data from outside surface bounds: x = %d, y = %d, w = %d, h = %d\n", x, y, width,
            height);
    auto bitmap = TBitmap_Create();
    bitmap->SetFormat(BITMAP_32_BITS);
    bitmap->SetWidth(width);
    bitmap->SetHeight(height);
    uint8_t* first = bitmap->Lock(0);
    if (auto pixels = GR_Texture_ReadPixels(texture, x, y, width, height))
        std::memcpy(first, pixels.get(), size_t(width) * size_t(height) * 4);
    bitmap->Unlock();
    return bitmap;
}
