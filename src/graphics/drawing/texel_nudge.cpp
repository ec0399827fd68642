#include "graphics/drawing/texel_nudge.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "graphics/device/device.h"
#include "graphics/device/device_state.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/shaders/shaders.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/view/matrices.h"
#include "graphics/view/view.h"

namespace {

struct Step {
    float right, down; // in pixels
};

// How the view turns and scales.
struct FlatView {
    Step alongX, alongY;

    Step Between(const TexturedVertex& from, const TexturedVertex& to) const {
        const float x = to.x - from.x, y = to.y - from.y;
        return {x * alongX.right + y * alongY.right, x * alongX.down + y * alongY.down};
    }
};

std::optional<FlatView> FindFlatView() {
    const Matrix& matrix = GR_AllMatrices()[MATRIX_WORLD_VIEW_PROJECTION];
    const bool isFlat = matrix[3] == 0 && matrix[7] == 0 && matrix[11] == 0 && matrix[15] > 0 &&
                        matrix[8] == 0 && matrix[9] == 0;
    if (!isFlat) return {};
    const float width = float(CurrentViewport.width), height = float(CurrentViewport.height);
    return FlatView{{matrix[0] * width, -matrix[1] * height}, {matrix[4] * width, -matrix[5] * height}};
}

// Which way a coordinate grows to the right and below: 1, -1, or 0 where it stays the same. It changes by
// `first` and `second` along two sides of a triangle. Nothing when it hardly grows that way.
std::optional<float> FindDirection(Step side1, Step side2, float first, float second) {
    const float area = side1.right * side2.down - side2.right * side1.down;
    const float right = first * side2.down - second * side1.down;
    const float down = second * side1.right - first * side2.right;
    const float both = right + down;
    constexpr float CLEARLY = 0.01f;
    if (std::abs(both) < CLEARLY * std::max(std::abs(right), std::abs(down))) return {};
    return both == 0 ? 0 : std::copysign(1.0f, both) * std::copysign(1.0f, area);
}

} // namespace

bool TexelNudge_CopyCorners(TexturedVertex* out, const TexturedVertex* vertices, int count,
                            const TextureD3D* texture) {
    const float nudge = RenderState_TexelNudge();
    if (nudge == 0 || !GR_Device()->Capabilities().software || Shader_IsBound()) return false;
    const std::optional<FlatView> view = FindFlatView();
    if (!view || !texture || !texture->gpu || count % 3 != 0) return false;
    const float nudgeU = nudge / float(texture->gpu->description.width),
                nudgeV = nudge / float(texture->gpu->description.height);
    for (const TexturedVertex* corner = vertices; corner != vertices + count; corner += 3) {
        const Step side1 = view->Between(corner[0], corner[1]), side2 = view->Between(corner[0], corner[2]);
        const auto u = FindDirection(side1, side2, corner[1].u - corner[0].u, corner[2].u - corner[0].u);
        const auto v = FindDirection(side1, side2, corner[1].v - corner[0].v, corner[2].v - corner[0].v);
        if (!u || !v) return false;
        for (int i = 0; i < 3; ++i) {
            *out = corner[i];
            out->u += *u * nudgeU;
            out->v += *v * nudgeV;
            ++out;
        }
    }
    return true;
}
