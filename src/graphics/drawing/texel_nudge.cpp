#include "graphics/drawing/texel_nudge.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "graphics/device/device.h"
#include "graphics/device/device_state.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/shaders/shaders.h"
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
    const float halfWidth = float(CurrentViewport.width) / 2 / matrix[15],
                halfHeight = float(CurrentViewport.height) / 2 / matrix[15];
    return FlatView{{matrix[0] * halfWidth, -matrix[1] * halfHeight},
                    {matrix[4] * halfWidth, -matrix[5] * halfHeight}};
}

// This device cuts triangles along rounded corners, but runs their coordinates between the unrounded ones,
// which lie up to a 512th of a pixel further out. So the ends of a picture are drawn in, by as much as the
// nudge leaves over and a trace against rounding: else a pixel there may show what lies beside the picture.
void KeepToTexels(TexturedVertex* out, const TexturedVertex* corners, Step side1, Step side2,
                  float TexturedVertex::*coordinate) {
    const float area = side1.right * side2.down - side2.right * side1.down;
    if (area == 0) return;
    const std::array<float, 3> places = {corners[0].*coordinate, corners[1].*coordinate,
                                         corners[2].*coordinate};
    const float first = places[1] - places[0], second = places[2] - places[0];
    // How much it changes from one pixel to the next.
    const float right = (first * side2.down - second * side1.down) / area,
                down = (second * side1.right - first * side2.right) / area;
    const float change = std::abs(right) + std::abs(down);
    const bool isAskew = std::min(std::abs(right), std::abs(down)) > change / 1000;
    const float nudge = isAskew ? 0 : (right + down) / 512, inward = change / (isAskew ? 400 : 2048);
    const auto [low, high] = std::ranges::minmax(places);
    for (size_t i = 0; i < places.size(); ++i)
        out[i].*coordinate = places[i] + nudge + inward * float((places[i] == low) - (places[i] == high));
}

} // namespace

bool TexelNudge_Copy(TexturedVertex* out, const TexturedVertex* vertices, int count) {
    std::copy_n(vertices, count, out);
    const bool isWanted = RenderState_ShaderFeatures() & SHADER_TEXEL_NUDGE;
    if (!isWanted || !GR_Device()->Capabilities().software || Shader_IsBound()) return false;
    const std::optional<FlatView> view = FindFlatView();
    if (!view || count % 3 != 0) return false;
    for (const TexturedVertex* corner = vertices; corner != vertices + count; corner += 3, out += 3) {
        const Step side1 = view->Between(corner[0], corner[1]), side2 = view->Between(corner[0], corner[2]);
        KeepToTexels(out, corner, side1, side2, &TexturedVertex::u);
        KeepToTexels(out, corner, side1, side2, &TexturedVertex::v);
    }
    return true;
}
