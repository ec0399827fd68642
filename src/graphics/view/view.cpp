#include "graphics/view/view.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "core/game_format.h"
#include "core/start_value.h"
#include "graphics/device/device.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/upcalls.h"
#include "graphics/view/matrices.h"

ViewRectangle CurrentView;
GpuRect CurrentViewport;
int CurrentViewNumber = 0;
bool DrawEventsEnabled = true;
float GR_Depth = 0;
CullRectangle ViewCull, WorldCull;
bool CullStale = true;
bool CullingDisabled = false;
bool InGuiPass = false;
ApplicationSurfaceState ApplicationSurface;
PortScale ViewPortScale;
const StartValue ViewAtStart(DrawEventsEnabled, GR_Depth, CullingDisabled, InGuiPass, ApplicationSurface,
                             ViewPortScale);

namespace {

constexpr float CAMERA_DISTANCE = 16000;

void BuildViewMatrices(const ViewRectangle& rectangle, Matrix& view, Matrix& projection) {
    float centreX = rectangle.x + rectangle.width / 2, centreY = rectangle.y + rectangle.height / 2;
    float turn = rectangle.angle * DEGREES_TO_RADIANS;
    Matrix_BuildLookAt(view, {centreX, centreY, -CAMERA_DISTANCE}, {centreX, centreY, 0},
                       {std::sin(-turn), std::cos(-turn), 0});
    Matrix_BuildOrtho(projection, rectangle.width, -rectangle.height, 1, 32000);
}

} // namespace

void GR_Set2DView(float x, float y, float width, float height, float angle) {
    CurrentView = {x, y, width, height, angle};
    GR_SetCullRect(x, y, width, height, angle);
    Matrix view, projection;
    BuildViewMatrices(CurrentView, view, projection);
    GR_SetMatrices(nullptr, &view, &projection);
}

void GR_Set2DViewMatrices(float x, float y, float width, float height, float angle) {
    Matrix view, projection;
    BuildViewMatrices({x, y, width, height, angle}, view, projection);
    GR_SetMatrix(MATRIX_VIEW, view);
    GR_SetMatrix(MATRIX_PROJECTION, projection);
    GR_InvalidateCullRect();
    CullingDisabled = true;
}

void GR_SetViewport(int x, int y, int width, int height) {
    if (!GR_HasDevice()) return;
    VertexBuilder_Flush();
    CurrentViewport = {x, y, width, height};
    GR_D3D_SetViewport(x, y, width, height);
}

void GR_SetPlainView(int width, int height, int viewWidth, int viewHeight) {
    GR_SetViewport(0, 0, width, height);
    if (LayersEnabled)
        GR_SetDefaultCamera(0, 0, float(viewWidth), float(viewHeight), 0);
    else
        GR_Set2DView(0, 0, float(viewWidth), float(viewHeight), 0);
}

void GR_SetDepth(float depth) {
    // Flat views begin at the distance 1 from their eye, and just there rounding decides what is seen.
    constexpr float NEAREST = 2 - CAMERA_DISTANCE, FARTHEST = 16000;
    GR_Depth = std::clamp(depth, NEAREST, FARTHEST);
}

// --- what is visible ---

namespace {

constexpr float ENDLESS = std::numeric_limits<float>::infinity();
constexpr CullRectangle EVERYWHERE = {-ENDLESS, -ENDLESS, ENDLESS, ENDLESS};

bool GameLooksFromAngle = false; // by matrices of its own; the rectangle is then the last one before

// The smallest rectangle around all that a matrix brings into `target`.
CullRectangle FindSource(const CullRectangle& target, const Matrix& matrix) {
    Matrix inverse = matrix;
    // Where things come to lie in depth does not count, and a matrix that is flat has an inverse without it.
    inverse[2] = inverse[6] = inverse[8] = inverse[9] = inverse[14] = 0;
    inverse[10] = 1;
    Matrix_Inverse(inverse, inverse); // one without an inverse is taken as it is
    CullRectangle source = {ENDLESS, ENDLESS, -ENDLESS, -ENDLESS};
    for (float targetX : {target.left, target.right})
        for (float targetY : {target.top, target.bottom}) {
            const float x = targetX * inverse[0] + targetY * inverse[4] + inverse[12];
            const float y = targetX * inverse[1] + targetY * inverse[5] + inverse[13];
            source = {std::min(source.left, x), std::min(source.top, y), std::max(source.right, x),
                      std::max(source.bottom, y)};
        }
    return source;
}

} // namespace

void GR_SetCullRect(float x, float y, float width, float height, float angle) {
    constexpr float MARGIN = 0.999f;
    if (std::abs(angle) < 0.001f) {
        ViewCull = {x - MARGIN, y - MARGIN, x + width + MARGIN, y + height + MARGIN};
    } else {
        float turn = angle * DEGREES_TO_RADIANS;
        float cosine = std::abs(std::cos(turn)), sine = std::abs(std::sin(turn));
        float across = cosine * width + sine * height, down = sine * width + cosine * height;
        ViewCull = {x + (width - across) / 2, y + (height - down) / 2, x + (width + across) / 2,
                    y + (height + down) / 2};
    }
    GameLooksFromAngle = false;
    GR_InvalidateCullRect();
}

void GR_SetCullRectByMatrices() {
    Matrix m;
    Matrix_Multiply(m, GR_GetMatrix(MATRIX_VIEW), GR_GetMatrix(MATRIX_PROJECTION));
    // In a flat view depth neither moves things aside nor makes them smaller.
    GameLooksFromAngle = m[3] != 0 || m[7] != 0 || m[8] != 0 || m[9] != 0 || m[11] != 0 || m[15] != 1;
    if (GameLooksFromAngle) return GR_InvalidateCullRect();
    const auto [left, top, right, bottom] = FindSource({-1, -1, 1, 1}, m);
    GR_SetCullRect(left, top, right - left, bottom - top, 0);
}

void GR_InvalidateCullRect() { CullStale = true; }

void GR_UpdateCullRect() {
    if (!CullStale) return;
    CullStale = false;
    const auto [left, top, right, bottom] =
        GameLooksFromAngle ? EVERYWHERE : FindSource(ViewCull, GR_GetMatrix(MATRIX_WORLD));
    WorldCull = {std::trunc(left), std::trunc(top), std::trunc(right), std::trunc(bottom)};
}

bool GR_IsCullingOff() { return CullingDisabled || (LayersEnabled && !Camera_IsActiveFlat()); }

CullRectangle GR_FindVisibleArea() {
    if (GR_IsCullingOff()) return EVERYWHERE;
    GR_UpdateCullRect();
    constexpr float ROUNDING = 1; // it is known in whole numbers
    return {WorldCull.left - ROUNDING, WorldCull.top - ROUNDING, WorldCull.right + ROUNDING,
            WorldCull.bottom + ROUNDING};
}

CullRectangle GR_FindAreaToTile() {
    return GameLooksFromAngle && !GR_IsCullingOff() ? FindSource(ViewCull, GR_GetMatrix(MATRIX_WORLD))
                                                    : GR_FindVisibleArea();
}
