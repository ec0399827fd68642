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
constexpr std::array MASK_STATES{RS_STENCIL_REFERENCE, RS_STENCIL_TEST,    RS_STENCIL_COMPARE,
                                 RS_STENCIL_PASS,      RS_COLOUR_MASK,     RS_DEPTH_WRITE,
                                 RS_ALPHA_TEST,        RS_ALPHA_REFERENCE, RS_ALPHA_COMPARE};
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
                                                   RenderStates.GetRenderState(RS_STENCIL_READ_MASK),
                                                   RenderStates.GetRenderState(RS_STENCIL_WRITE_MASK)} {
        ++ClipDepth;
    }
    ~ClipMaskState() {
        --ClipDepth;
        BeginSeen(surrounding);
        RenderStates.SetRenderState(RS_STENCIL_TEST, saved[1]);
    }
    ClipMaskState(const ClipMaskState&) = delete;
    ClipMaskState& operator=(const ClipMaskState&) = delete;

    const StencilPass& Surrounding() const { return surrounding; }

    // Draws what would have been drawn without the clip.
    void BeginSeen(const StencilPass& pass) const {
        for (size_t place = 0; place < saved.size(); ++place)
            RenderStates.SetRenderState(MASK_STATES[place], saved[place]);
        RenderStates.SetRenderState(RS_STENCIL_TEST, true);
        RenderStates.SetRenderState(RS_STENCIL_COMPARE, int(pass.compare));
        RenderStates.SetRenderState(RS_STENCIL_REFERENCE, pass.reference);
        RenderStates.SetRenderState(RS_STENCIL_PASS, int(pass.action));
        RenderStates.SetRenderState(RS_STENCIL_READ_MASK, pass.readMask);
        RenderStates.SetRenderState(RS_STENCIL_WRITE_MASK, pass.writeMask);
    }
    // Touches only the stencil, and that not where a picture is clear.
    void BeginUnseen(const StencilPass& pass) const {
        BeginSeen(pass);
        RenderStates.SetRenderState(RS_COLOUR_MASK, 0);
        RenderStates.SetRenderState(RS_DEPTH_WRITE, false);
        if (RenderStates.GetRenderState(RS_ALPHA_TEST)) return;
        RenderStates.SetRenderState(RS_ALPHA_TEST, true);
        RenderStates.SetRenderState(RS_ALPHA_REFERENCE, 0);
        RenderStates.SetRenderState(RS_ALPHA_COMPARE, int(GpuCompare::greater));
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
