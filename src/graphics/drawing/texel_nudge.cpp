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

constexpr size_t MOST_RUNS = 32; // each is a draw, and many take longer than the shader does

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

std::vector<TexelRun> TexelNudge_Copy(TexturedVertex* out, const TexturedVertex* vertices, int count,
                                      const TextureD3D* texture) {
    const auto leaveToShader = [&] {
        std::copy_n(vertices, count, out);
        return std::vector<TexelRun>{{count, false}};
    };
    const float nudge = RenderState_TexelNudge();
    if (nudge == 0 || !GR_Device()->Capabilities().software || Shader_IsBound()) return leaveToShader();
    const std::optional<FlatView> view = FindFlatView();
    if (!view || !texture || !texture->gpu || count % 3 != 0) return leaveToShader();
    const float nudgeU = nudge / float(texture->gpu->description.width),
                nudgeV = nudge / float(texture->gpu->description.height);
    std::vector<TexelRun> runs;
    for (const TexturedVertex* corner = vertices; corner != vertices + count; corner += 3) {
        const Step side1 = view->Between(corner[0], corner[1]), side2 = view->Between(corner[0], corner[2]);
        const auto u = FindDirection(side1, side2, corner[1].u - corner[0].u, corner[2].u - corner[0].u);
        const auto v = FindDirection(side1, side2, corner[1].v - corner[0].v, corner[2].v - corner[0].v);
        const bool isClear = u && v;
        if (runs.empty() || runs.back().isNudged != isClear) {
            if (runs.size() == MOST_RUNS) return leaveToShader();
            runs.push_back({0, isClear});
        }
        runs.back().count += 3;
        TexturedVertex* copy = std::copy_n(corner, 3, out + (corner - vertices)) - 3;
        if (!isClear) continue;
        for (int i = 0; i < 3; ++i) {
            copy[i].u += *u * nudgeU;
            copy[i].v += *v * nudgeV;
        }
    }
    return runs;
}
