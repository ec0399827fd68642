#include "sequence/drawing/clip_masks.h"

#include <array>

#include "graphics/device/render_state.h"
#include "host/gpu/gpu_device.h"

namespace {

int ClipDepth = 0; // clips that are being drawn

struct StencilPass {
    GpuCompare compare;
    int reference;
    GpuStencilAction action;
    int readMask = 0xFF, writeMask = 0xFF;
};

// What clip masks change.
constexpr std::array MASK_STATES{rsStencilReference, rsStencilTest,    rsStencilCompare,
                                 rsStencilPass,      rsColourMask,     rsDepthWrite,
                                 rsAlphaTest,        rsAlphaReference, rsAlphaCompare};
using MaskStates = std::array<int32_t, MASK_STATES.size()>;

MaskStates Draw_SaveMaskState() {
    MaskStates values;
    for (size_t place = 0; place < values.size(); ++place)
        values[place] = RenderStates.GetRenderState(MASK_STATES[place]);
    return values;
}

// The render states around one clip, and the passes that set out from them.
class ClipMaskState {
  public:
    ClipMaskState()
        : saved(Draw_SaveMaskState()), surrounding{GpuCompare(saved[2]), saved[0], GpuStencilAction(saved[3]),
                                                   RenderStates.GetRenderState(rsStencilReadMask),
                                                   RenderStates.GetRenderState(rsStencilWriteMask)} {
        ++ClipDepth;
    }
    ~ClipMaskState() {
        --ClipDepth;
        BeginSeen(surrounding);
        RenderStates.SetRenderState(rsStencilTest, saved[1]);
    }
    ClipMaskState(const ClipMaskState&) = delete;
    ClipMaskState& operator=(const ClipMaskState&) = delete;

    const StencilPass& Surrounding() const { return surrounding; }

    // Draws what would have been drawn without the clip.
    void BeginSeen(const StencilPass& pass) const {
        for (size_t place = 0; place < saved.size(); ++place)
            RenderStates.SetRenderState(MASK_STATES[place], saved[place]);
        RenderStates.SetRenderState(rsStencilTest, true);
        RenderStates.SetRenderState(rsStencilCompare, int(pass.compare));
        RenderStates.SetRenderState(rsStencilReference, pass.reference);
        RenderStates.SetRenderState(rsStencilPass, int(pass.action));
        RenderStates.SetRenderState(rsStencilReadMask, pass.readMask);
        RenderStates.SetRenderState(rsStencilWriteMask, pass.writeMask);
    }
    // Touches only the stencil, and that not where a picture is clear.
    void BeginUnseen(const StencilPass& pass) const {
        BeginSeen(pass);
        RenderStates.SetRenderState(rsColourMask, 0);
        RenderStates.SetRenderState(rsDepthWrite, false);
        if (RenderStates.GetRenderState(rsAlphaTest)) return;
        RenderStates.SetRenderState(rsAlphaTest, true);
        RenderStates.SetRenderState(rsAlphaReference, 0);
        RenderStates.SetRenderState(rsAlphaCompare, int(GpuCompare::greater));
    }

  private:
    const MaskStates saved;
    const StencilPass surrounding;
};

struct ClipPasses {
    StencilPass mark, subject, clear;
};

constexpr ClipPasses OUTERMOST{{GpuCompare::greater, 1, GpuStencilAction::replace},
                               {GpuCompare::lessOrEqual, 1, GpuStencilAction::increment},
                               {GpuCompare::equal, 1, GpuStencilAction::zero}};

// The outermost subject counts the stencil up wherever it draws, so no number can stand for a clip within it.
// Each takes one of the high bits, sets it only where the surrounding pass would draw, and lets its subject
// do to the other bits what that pass does.
ClipPasses NestedPasses(const StencilPass& around, int bit) {
    return {{around.compare, around.reference | bit, GpuStencilAction::replace, around.readMask & ~bit, bit},
            {GpuCompare::equal, around.reference | bit, around.action, bit, around.writeMask & ~bit},
            {GpuCompare::equal, bit, GpuStencilAction::zero, bit, bit}};
}

} // namespace

void ClipMask_Draw(const std::function<void()>& drawMask, const std::function<void()>& drawSubject) {
    constexpr int DEEPEST = 5; // the remaining bits are the outermost clip's
    if (ClipDepth > DEEPEST) return drawSubject();
    const int depth = ClipDepth;
    const ClipMaskState state;
    const ClipPasses passes = depth == 0 ? OUTERMOST : NestedPasses(state.Surrounding(), 0x100 >> depth);
    state.BeginUnseen(passes.mark);
    drawMask();
    state.BeginSeen(passes.subject);
    drawSubject();
    state.BeginUnseen(passes.clear);
    drawMask();
}
