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

void GR_SetDepth(float depth) { GR_Depth = std::clamp(depth, -16000.0f, 16000.0f); }

// --- what is visible ---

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
    GR_InvalidateCullRect();
}

void GR_InvalidateCullRect() { CullStale = true; }

void GR_UpdateCullRect() {
    if (!CullStale) return;
    CullStale = false;
    Matrix inverse = GR_GetMatrix(MATRIX_WORLD);
    // Where things come to lie in depth does not count, and a world that is flat has an inverse without it.
    inverse[2] = inverse[6] = inverse[8] = inverse[9] = inverse[14] = 0;
    inverse[10] = 1;
    Matrix_Inverse(inverse, inverse); // a world without an inverse is taken as it is
    bool first = true;
    for (float x : {ViewCull.left, ViewCull.right})
        for (float y : {ViewCull.top, ViewCull.bottom}) {
            float worldX = std::trunc(x * inverse[0] + y * inverse[4] + inverse[12]);
            float worldY = std::trunc(x * inverse[1] + y * inverse[5] + inverse[13]);
            if (first) WorldCull = {worldX, worldY, worldX, worldY};
            first = false;
            WorldCull = {std::min(WorldCull.left, worldX), std::min(WorldCull.top, worldY),
                         std::max(WorldCull.right, worldX), std::max(WorldCull.bottom, worldY)};
        }
}

CullRectangle GR_FindVisibleArea() {
    constexpr float ENDLESS = std::numeric_limits<float>::infinity();
    if (CullingDisabled || (LayersEnabled && !Camera_IsActiveFlat()))
        return {-ENDLESS, -ENDLESS, ENDLESS, ENDLESS};
    GR_UpdateCullRect();
    constexpr float ROUNDING = 1; // it is known in whole numbers
    return {WorldCull.left - ROUNDING, WorldCull.top - ROUNDING, WorldCull.right + ROUNDING,
            WorldCull.bottom + ROUNDING};
}
