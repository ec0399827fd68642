#include "room/cameras/gui_transform.h"

#include <cmath>

#include "core/start_value.h"
#include "graphics/device/device.h"
#include "graphics/surfaces/surfaces.h"
#include "graphics/upcalls.h"
#include "graphics/window/window_services.h"

GuiSettings Gui;
const StartValue GuiAtStart(Gui);
Matrix GUIInverseMatrix = IDENTITY_MATRIX;

namespace {

struct Placement { // of the GUI's units among the window's pixels, whose middle is 0
    float scaleX, scaleY;
    float left, top; // of the GUI's upper left corner
};

// A size or a scale of 0 is as good as none.
float Or(int32_t size, int otherwise) { return static_cast<float>(size > 0 ? size : std::max(otherwise, 1)); }
float OrOne(float scale) { return scale != 0 ? scale : 1; }

Placement FindPlacement() {
    const HostSize window = GameDisplay.windowSize;
    // Where the size is odd, it lies within a pixel.
    const float middleX = float(window.width) * 0.5f, middleY = float(window.height) * 0.5f;
    if (Gui.guiMaximise)
        return {OrOne(Gui.guiScaleX), OrOne(Gui.guiScaleY), Gui.guiOffsetX.value_or(0) - middleX,
                Gui.guiOffsetY.value_or(0) - middleY};
    const bool hasSurface = GR_Surface_Exists(ApplicationSurface.surface);
    const float guiWidth = Or(Gui.guiWidth, hasSurface ? ApplicationSurface.width : window.width),
                guiHeight = Or(Gui.guiHeight, hasSurface ? ApplicationSurface.height : window.height);
    const WindowRectangle picture = AppSurface_GetPosition();
    const float width = Or(picture.right - picture.left, 1), height = Or(picture.bottom - picture.top, 1);
    return {width / guiWidth, height / guiHeight, float(picture.left) - middleX,
            float(picture.top) - middleY};
}

} // namespace

GuiTransform GUI_ComputeTransform() {
    constexpr float MIDDLE_DEPTH = 16000; // of what the camera sees
    const auto [scaleX, scaleY, left, top] = FindPlacement();
    const float halfWidth = float(GameDisplay.windowSize.width) * 0.5f,
                halfHeight = float(GameDisplay.windowSize.height) * 0.5f;
    GuiTransform transform;
    transform.view = {scaleX, 0, 0, 0, 0, scaleY, 0, 0, 0, 0, 1, 0, left, top, MIDDLE_DEPTH, 1};
    transform.inverse = {1 / scaleX,
                         0,
                         0,
                         0,
                         0,
                         1 / scaleY,
                         0,
                         0,
                         0,
                         0,
                         1,
                         0,
                         -(halfWidth + left) / scaleX,
                         -(halfHeight + top) / scaleY,
                         -1,
                         1};
    transform.window = {std::floor((-halfWidth - left) / scaleX), std::floor((-halfHeight - top) / scaleY),
                        std::ceil((halfWidth - left) / scaleX), std::ceil((halfHeight - top) / scaleY)};
    return transform;
}

void GUI_UpdateBounds() {
    const GuiTransform transform = GUI_ComputeTransform();
    GUIInverseMatrix = transform.inverse;
    GR_SetMatrix(MATRIX_VIEW, transform.view);
    const CullRectangle& window = transform.window;
    GR_SetCullRect(window.left, window.top, window.right - window.left, window.bottom - window.top, 0);
}

void Draw_RestoreGuiView() {
    const auto [width, height] = GameDisplay.windowSize;
    GR_SetViewport(0, 0, width, height);
    Matrix projection;
    Matrix_BuildOrtho(projection, float(width), -float(height), 1, 32000);
    GR_SetMatrix(MATRIX_PROJECTION, projection);
    GUI_UpdateBounds();
}
