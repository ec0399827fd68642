#include "sequence/drawing/clip_masks.h"

#include <array>

#include "graphics/device/render_state.h"
#include "host/gpu/gpu_device.h"

namespace {

int ClipDepth = 0; // clips that are being drawn

struct StencilPass {
    GpuCompare compare = GpuCompare::always;
    int reference = 0;
    GpuStencilAction action = GpuStencilAction::keep;
    int readMask = 0xFF, writeMask = 0xFF;
};

// What clip masks change.
constexpr std::array MASK_STATES{RS_STENCIL_TEST,    RS_STENCIL_COMPARE,   RS_STENCIL_REFERENCE,
                                 RS_STENCIL_PASS,    RS_STENCIL_READ_MASK, RS_STENCIL_WRITE_MASK,
                                 RS_COLOUR_MASK,     RS_DEPTH_WRITE,       RS_ALPHA_TEST,
                                 RS_ALPHA_REFERENCE, RS_ALPHA_COMPARE};
using MaskStates = std::array<int32_t, MASK_STATES.size()>;

MaskStates SaveMaskStates() {
    MaskStates values;
    for (size_t place = 0; place < values.size(); ++place)
        values[place] = RenderStates.GetRenderState(MASK_STATES[place]);
    return values;
}

StencilPass CurrentPass() {
    if (!RenderStates.GetRenderState(RS_STENCIL_TEST)) return {};
    return {GpuCompare(RenderStates.GetRenderState(RS_STENCIL_COMPARE)),
            RenderStates.GetRenderState(RS_STENCIL_REFERENCE),
            GpuStencilAction(RenderStates.GetRenderState(RS_STENCIL_PASS)),
            RenderStates.GetRenderState(RS_STENCIL_READ_MASK),
            RenderStates.GetRenderState(RS_STENCIL_WRITE_MASK)};
}

// The render states around one clip, and the passes that set out from them.
class ClipMaskState {
  public:
    ClipMaskState() { ++ClipDepth; }
    ~ClipMaskState() {
        --ClipDepth;
        Restore();
    }
    ClipMaskState(const ClipMaskState&) = delete;
    ClipMaskState& operator=(const ClipMaskState&) = delete;

    // Draws what would have been drawn without the clip.
    void BeginSeen(const StencilPass& pass) const {
        Restore();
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

    const StencilPass surrounding = CurrentPass();

  private:
    void Restore() const {
        for (size_t place = 0; place < saved.size(); ++place)
            RenderStates.SetRenderState(MASK_STATES[place], saved[place]);
    }

    const MaskStates saved = SaveMaskStates();
};

} // namespace

// Each clip takes one bit of the stencil, the outermost the highest. The mask sets it only where the
// surrounding pass would draw, the subject does to the other bits what that pass does, and at the end the bit
// is clear again everywhere, for the next clip beside this one. Shapes count masks of their own in the bits
// below the lowest one of the reference.
void ClipMask_Draw(const std::function<void()>& drawMask, const std::function<void()>& drawSubject) {
    const int bit = 0x80 >> ClipDepth;
    if (bit == 0) return drawSubject();
    const ClipMaskState state;
    const StencilPass& around = state.surrounding;
    const int marked = around.reference | bit;
    state.BeginUnseen({around.compare, marked, GpuStencilAction::replace, around.readMask & ~bit, bit});
    drawMask();
    state.BeginSeen({GpuCompare::equal, marked, around.action, bit, around.writeMask & ~bit});
    drawSubject();
    state.BeginUnseen({GpuCompare::equal, bit, GpuStencilAction::zero, bit, bit});
    drawMask();
}
