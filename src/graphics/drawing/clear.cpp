// Clearing what is drawn into, or the part of it that the viewport shows, and looking at its pixels.
#include "graphics/colours.h"
#include "graphics/device/device.h"
#include "graphics/device/device_state.h"
#include "graphics/device/render_state.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/shaders/shaders.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/textures/texture_pixels.h"
#include "graphics/view/matrices.h"
#include "graphics/view/view.h"

namespace {

// How the states must stand for a rectangle that only fills. They bypass the game's own, which come back with
// the saved block.
void SetClearStates(int flags) {
    bool depth = flags & CLEAR_DEPTH;
    RenderState_Apply(RS_CULL_MODE, 0);
    RenderState_Apply(RS_FILL_MODE, 3);
    RenderState_Apply(RS_ALPHA_TEST, 0);
    RenderState_Apply(RS_FOG, 0);
    RenderState_Apply(RS_BLEND, 0);
    RenderState_Apply(RS_COLOUR_MASK, flags & CLEAR_COLOUR ? 15 : 0);
    RenderState_Apply(RS_DEPTH_TEST, depth);
    RenderState_Apply(RS_DEPTH_WRITE, depth);
    RenderState_Apply(RS_DEPTH_COMPARE, int(GpuCompare::always));
    RenderState_Apply(RS_STENCIL_TEST, depth);
    RenderState_Apply(RS_STENCIL_COMPARE, int(GpuCompare::always));
    for (RenderState action : {RS_STENCIL_FAIL, RS_STENCIL_DEPTH_FAIL, RS_STENCIL_PASS})
        RenderState_Apply(action, int(GpuStencilAction::zero));
    RenderState_Apply(RS_STENCIL_WRITE_MASK, 0xFF);
}

void FillViewport(uint32_t colour, float depth) {
    auto corners = static_cast<ColourVertex*>(
        VertexBuilder_Alloc(TRIANGLE_STRIP, GR_GetDefaultTexture(), FORMAT_COLOUR, 4));
    corners[0] = {-1, -1, depth, colour};
    corners[1] = {-1, 1, depth, colour};
    corners[2] = {1, -1, depth, colour};
    corners[3] = {1, 1, depth, colour};
    VertexBuilder_Flush();
}

// The fill writes to the first target only, so the others take its place in turn.
void FillEachTarget(const RenderTargetSet& targets, uint32_t colour, float depth) {
    FillViewport(colour, depth);
    for (int slot = 1; slot < GPU_COLOUR_TARGETS; ++slot) {
        TextureD3D* target = targets.colour[size_t(slot)];
        if (!target || !GR_D3D_PushRenderTargets()) continue;
        for (int other = 1; other < GPU_COLOUR_TARGETS; ++other)
            GR_D3D_SetRenderTarget(other, nullptr);
        GR_D3D_SetRenderTarget(0, target);
        FillViewport(colour, depth);
        GR_D3D_PopRenderTargets();
    }
}

void ClearViewport(const RenderTargetSet& targets, uint32_t colour, float depth, int flags) {
    const Matrix world = GR_GetMatrix(MATRIX_WORLD), view = GR_GetMatrix(MATRIX_VIEW);
    const Matrix projection = GR_GetMatrix(MATRIX_PROJECTION);
    CShader* shader = Shader_GetCurrent();
    Shader_SetCurrent(nullptr);
    Shader_ApplyPending();
    GR_SetMatrices(&IDENTITY_MATRIX, &IDENTITY_MATRIX, &IDENTITY_MATRIX);
    RenderState_SaveBlock();
    SetClearStates(flags);

    FillEachTarget(targets, colour, depth);

    RenderState_RestoreBlock();
    GR_SetMatrices(&world, &view, &projection);
    Shader_SetCurrent(shader);
    Shader_ApplyPending();
}

} // namespace

void GR_Clear(uint32_t colour, float depth, int, int flags) {
    if (!flags || !GR_HasDevice()) return;
    VertexBuilder_Flush(); // with it the game's states reach the block that a partial clear saves
    const RenderTargetSet targets = GR_D3D_GetRenderTargets();
    const TextureD3D* first = targets.colour[0];
    HostSize size = first ? HostSize{first->width, first->height} : GameDisplay.windowSize;
    if (CurrentViewport != GpuRect{0, 0, size.width, size.height})
        return ClearViewport(targets, colour, depth, flags);

    GpuDevice& device = *GR_Device();
    if (flags & CLEAR_COLOUR)
        for (int slot = 0; slot < GPU_COLOUR_TARGETS; ++slot)
            if (targets.colour[size_t(slot)] || (slot == 0 && !first))
                device.ClearColour(slot, Colour_ToFloats(colour));
    if (flags & CLEAR_DEPTH) device.ClearDepthStencil(1, 0);
}

uint32_t GR_GetPixel(int x, int y) {
    TextureD3D* target = GR_D3D_GetRenderTargets().colour[0];
    auto pixel = target ? GR_Texture_ReadPixels(target, x, y, 1, 1) : GR_ReadScreenPixels(x, y, 1, 1);
    return pixel ? pixel[0] : 0;
}
