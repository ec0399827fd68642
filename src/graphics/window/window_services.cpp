#include "graphics/window/window_services.h"

#include <algorithm>
#include <utility>

#include "core/consoles.h"
#include "core/game_format.h"
#include "core/start_value.h"
#include "graphics/device/device.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/upcalls.h"

WindowLimits GameWindowLimits;

namespace {

std::string caption;
uint32_t colour = 0xFFFFFFFF;
int cursor = 0;
bool pauseEvent = false;
bool mouseWasSet = false;
const StartValue WindowAtStart(GameWindowLimits, caption, colour, cursor, pauseEvent, mouseWasSet);

HostWindow* Window() { return GameDisplay.window; }

// The window's client area; all 0 without a window.
HostSize ClientSize() {
    if (Window()) return Host_GetWindowSize(Window());
    OutputConsole.Output("GetClientRect failed (%d)\n", 0);
    return {};
}

// Desktops count in 16 bits, and game code may name any place.
int OnDesktop(int64_t coordinate) { return int(std::clamp<int64_t>(coordinate, INT16_MIN, INT16_MAX)); }

// The picture is a texture of the window's size, so a larger window would show nothing.
HostSize Drawable(int width, int height) {
    return {std::min(width, MaxTextureSize), std::min(height, MaxTextureSize)};
}

void SendLimits() {
    if (Window())
        Host_SetWindowLimits(Window(), Drawable(GameWindowLimits.minWidth, GameWindowLimits.minHeight),
                             Drawable(GameWindowLimits.maxWidth, GameWindowLimits.maxHeight));
}

} // namespace

// --- caption and colour -----------------------------------------------------------------------------------

void Window_SetCaption(const char* text, bool force) {
    int buildMode = Header_GetWindow().buildMode;
    if (!force && buildMode != 2 && buildMode != 3) return;
    caption = text ? text : "";
    if (Window()) Host_SetWindowCaption(Window(), caption);
}

const std::string& Window_GetCaption() { return caption; }

void Window_SetColour(uint32_t wanted) { colour = wanted | 0xFF000000; }

int Window_GetColour() { return int(colour & 0xFFFFFF); }

// --- size and place ---------------------------------------------------------------------------------------

void Window_SetMinWidth(int width) {
    GameWindowLimits.minWidth = width;
    SendLimits();
}
void Window_SetMaxWidth(int width) {
    GameWindowLimits.maxWidth = width;
    SendLimits();
}
void Window_SetMinHeight(int height) {
    GameWindowLimits.minHeight = height;
    SendLimits();
}
void Window_SetMaxHeight(int height) {
    GameWindowLimits.maxHeight = height;
    SendLimits();
}

int Window_GetWidth() { return ClientSize().width; }
int Window_GetHeight() { return Window() ? ClientSize().height : 0; }
int Window_GetGameWidth() { return GameDisplay.gameSize.width; }
int Window_GetGameHeight() { return GameDisplay.gameSize.height; }

int Window_GetX() { return Window() ? Host_GetWindowPosition(Window()).x : 0; }
int Window_GetY() { return Window() ? Host_GetWindowPosition(Window()).y : 0; }

void Window_SetPosition(int x, int y) {
    if (!Window() || GameDisplay.fullscreenWanted) return;
    GameDisplay.placeAsked = {OnDesktop(x), OnDesktop(y)};
    Host_SetWindowPosition(Window(), *GameDisplay.placeAsked);
}

void Window_SetSize(int width, int height) {
    if (width < 1 || height < 1) return;
    GameDisplay.pendingSize = Drawable(width, height);
    if (ClientSize() == GameDisplay.pendingSize || GameDisplay.fullscreenWanted) return;
    int& countdown = GameDisplay.resetCountdown;
    if (countdown <= 10 && countdown != 1) countdown = 10;
}

void Window_SetRectangle(int x, int y, int width, int height) {
    Window_SetSize(width, height);
    const HostSize size = GameDisplay.pendingSize;
    if (!GameDisplay.fullscreenWanted && size != NO_SIZE && size != ClientSize())
        Host_SetWindowSize(Window(), size); // as long as it is maximised, it would not move
    Window_SetPosition(x, y);
    GameDisplay.skipReposition = true;
}

void Window_Center() {
    if (!Window() || GameDisplay.fullscreenWanted) return;
    GameDisplay.placeAsked.reset();
    HostSize size = Host_GetWindowSize(Window());
    HostFrame frame = Host_GetWindowFrame(Window());
    int outerWidth = size.width + frame.left + frame.right,
        outerHeight = size.height + frame.top + frame.bottom;
    Host_SetWindowPosition(Window(), {(Display_GetWidth() - outerWidth) / 2 + frame.left,
                                      (Display_GetHeight() - outerHeight) / 2 + frame.top});
}

void Window_SetFullscreen(bool on) {
    if (on == GameDisplay.fullscreenWanted) return;
    const bool coversScreen = GameDisplay.savedSize != NO_SIZE; // also until the reset after leaving
    if (on && !coversScreen) GameDisplay.savedSize = GameDisplay.windowSize;
    GameDisplay.fullscreenWanted = on;
    GameDisplay.resetCountdown = 10;
}

bool Window_GetFullscreen() { return GameDisplay.fullscreenWanted; }

std::vector<VisibleRectangle> Window_GetVisibleRects(double x1, double y1, double x2, double y2) {
    std::vector<VisibleRectangle> rectangles;
    for (const HostOutput& output : Host_Outputs()) {
        double left = output.left, top = output.top, right = output.right, bottom = output.bottom;
        VisibleRectangle rectangle{.screen = {left, top, right, bottom}};
        if (x2 > left && x1 < right && y2 > top && y1 < bottom) {
            const double part[] = {std::max(x1, left), std::max(y1, top), std::min(x2, right),
                                   std::min(y2, bottom)};
            std::copy_n(part, 4, rectangle.visible);
        }
        rectangles.push_back(rectangle);
    }
    return rectangles;
}

// --- cursor and mouse -------------------------------------------------------------------------------------

namespace {

// False for the numbers that leave the cursor as it is.
bool FindCursor(int number, HostCursor& found) {
    using enum HostCursor;
    static constexpr HostCursor BY_NUMBER[] = {arrow,
                                               none,
                                               arrow,
                                               cross,
                                               textBeam,
                                               none,
                                               sizeNorthEastSouthWest,
                                               sizeNorthSouth,
                                               sizeNorthWestSouthEast,
                                               sizeWestEast,
                                               upArrow,
                                               wait,
                                               hand,
                                               no,
                                               no,
                                               no,
                                               no,
                                               no,
                                               no,
                                               appStarting};
    if (number == -21)
        found = hand;
    else if (number == -22)
        found = sizeAll;
    else if (number <= 0 && number > -int(std::size(BY_NUMBER)))
        found = BY_NUMBER[-number];
    else
        return false;
    return true;
}

} // namespace

void Window_SetCursor(int number) {
    cursor = number;
    HostCursor found;
    if (FindCursor(number, found) && GameOptions_ShowCursor) Host_SetCursor(found);
}

int Window_GetCursor() { return cursor; }

int Window_MouseGetX() {
    int x = 0, y = 0;
    Input_GetMousePosition(0, x, y);
    return x;
}
int Window_MouseGetY() {
    int x = 0, y = 0;
    Input_GetMousePosition(0, x, y);
    return y;
}

void Window_MouseSet(int x, int y) {
    Display_SetMouse(OnDesktop(int64_t(x) + Window_GetX()), OnDesktop(int64_t(y) + Window_GetY()));
    if (GameDisplay.firstPresent) GameDisplay.mouseAsked = {x, y};
}

int Display_GetMouseX() { return Host_GetMousePosition().x; }
int Display_GetMouseY() { return Host_GetMousePosition().y; }
void Display_SetMouse(int x, int y) {
    GameDisplay.mouseAsked.reset();
    const bool mayHaveFocus = GameDisplay.focused || GameDisplay.firstPresent; // it comes with the window
    if (!mayHaveFocus) return;
    mouseWasSet = true;
    Host_SetMousePosition({OnDesktop(x), OnDesktop(y)});
}
bool Window_TakeMouseWasSet() { return std::exchange(mouseWasSet, false); }

// --- pause events -----------------------------------------------------------------------------------------

void Window_RegisterPauseEvent() { pauseEvent = true; }
bool Window_TakePauseEvent() { return std::exchange(pauseEvent, false); }
