// Sizes of the window and of the picture. Wishes are collected in GameDisplay and carried out between two
// frames.
#include <algorithm>

#include "core/consoles.h"
#include "core/game_format.h"
#include "graphics/device/device.h"
#include "graphics/device/render_state.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/surfaces/surfaces.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/upcalls.h"
#include "graphics/view/view.h"

namespace {

HostWindowStyle WindowStyle(bool fullscreen) {
    return {.caption = !(GameDisplay.flags & HEADER_NO_CAPTION),
            .resizable = (GameDisplay.flags & HEADER_RESIZABLE) != 0,
            .fullScreen = fullscreen};
}

// The one on which the window lies.
HostOutput Screen() { return Host_OutputOf(GameDisplay.window).value_or(HostOutput()); }

void PlaceInMiddle(HostSize size) {
    HostWindow* window = GameDisplay.window;
    const HostOutput screen = Screen();
    HostFrame frame = Host_GetWindowFrame(window);
    Host_SetWindowPosition(window, {(screen.left + screen.right - size.width) / 2 + frame.left,
                                    (screen.top + screen.bottom - size.height) / 2 + frame.top});
}

// Once it covers the screen, the window knows best: it also follows a change of resolution.
HostSize ScreenSize() {
    if (GameDisplay.fullscreenActive) return Host_GetWindowSize(GameDisplay.window);
    const HostOutput screen = Screen();
    return {screen.right - screen.left, screen.bottom - screen.top};
}

void ResizeToScreen() {
    GameDisplay.windowSize = GameDisplay.backBufferSize = ScreenSize();
    Host_SetWindowStyle(GameDisplay.window, WindowStyle(true));
    if (GameDisplay.pendingSize != NO_SIZE)
        GameDisplay.gameSize = GameDisplay.savedSize = GameDisplay.pendingSize; // the window gets it later
    if (!GameDisplay.skipReposition) OutputConsole.Output("Resizing fullscreen window...\n");
}

void ResizeWindowed() {
    Runner_ResendWindowIcons();
    Window_ApplyPendingSize(); // there may have been no frame for that
    GameDisplay.windowSize = GameDisplay.backBufferSize = Host_SettleWindowSize(GameDisplay.window);
    if (GameDisplay.pendingSize != NO_SIZE) GameDisplay.gameSize = GameDisplay.windowSize;
    if (GameDisplay.skipReposition) return;
    OutputConsole.Output("Resizing window...\n");
    PlaceInMiddle(GameDisplay.windowSize);
}

} // namespace

// --- the reset --------------------------------------------------------------------------------------------

bool GR_CheckDisplayReset() {
    GR_Surface_FreeAll();
    GR_ResizeWindow();
    GR_Clear(0, 1, 0, CLEAR_ALL);
    if (LayersEnabled)
        RenderStates.ApplyAll();
    else
        GR_ResetGpuState();
    return true;
}

bool GR_ResizeWindow() {
    GamePacing.sleepFallback = false;
    if (!GameDisplay.fullscreenWanted && GameDisplay.savedSize != NO_SIZE) {
        if (GameDisplay.pendingSize == NO_SIZE) GameDisplay.pendingSize = GameDisplay.savedSize;
        GameDisplay.savedSize = NO_SIZE;
        Host_SetWindowStyle(GameDisplay.window, WindowStyle(false));
    }
    // The recorded size: the window itself has had the new one since the frames before the reset.
    if (GameDisplay.pendingSize == NO_SIZE || GameDisplay.pendingSize == GameDisplay.windowSize)
        GameDisplay.skipReposition = true;
    if (GameDisplay.fullscreenWanted)
        ResizeToScreen();
    else
        ResizeWindowed();
    HostSize size = GameDisplay.windowSize;
    GR_D3D_ResizeSwapChain(GameDisplay.window, size.width, size.height, GameDisplay.flags);
    GameDisplay.skipReposition = false;
    GR_D3D_ResetDisplayTarget();
    GR_SetRenderSize(size.width, size.height);
    GR_Clear(0, 1, 0, CLEAR_ALL);
    GameDisplay.pendingSize = NO_SIZE;
    return true;
}

void GR_ApplyPendingWindowSize() { Window_ApplyPendingSize(); }

void Window_ApplyPendingSize() {
    HostSize size = GameDisplay.pendingSize;
    if (GameDisplay.fullscreenWanted || size == NO_SIZE || !GameDisplay.window) return;
    if (Host_GetWindowSize(GameDisplay.window) != size) Host_SetWindowSize(GameDisplay.window, size);
    GR_SetRenderSize(size.width, size.height);
}

// --- sizes ------------------------------------------------------------------------------------------------

void GR_SetRenderSize(int width, int height) {
    HostSize size = {std::min(width, GameDisplay.backBufferSize.width),
                     std::min(height, GameDisplay.backBufferSize.height)};
    if (size == GameDisplay.renderSize) return;
    VertexBuilder_Flush();
    GameDisplay.renderSize = size;
    GR_SetViewport(0, 0, size.width, size.height);
    GR_Set2DView(0, 0, float(size.width), float(size.height), 0);
}

void GR_GetRenderSize(int& width, int& height) {
    width = GameDisplay.renderSize.width;
    height = GameDisplay.renderSize.height;
}

int GR_GetBackbufferWidth() { return GameDisplay.backBufferSize.width; }
int GR_GetBackbufferHeight() { return GameDisplay.backBufferSize.height; }
int Display_GetWidth() { return GameDisplay.displaySize.width; }
int Display_GetHeight() { return GameDisplay.displaySize.height; }

void Display_SetAntialias(int level) {
    bool known = level == 2 || level == 4 || level == 8 || level == 16;
    GameDisplay.antialiasLevel = known && GameDisplay.antialiasLevels & uint32_t(level) ? level : 0;
}

void Display_SetVsync(bool on) { GameDisplay.vsync = on; }
