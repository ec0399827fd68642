#include "host/desktop/window.h"

#include <algorithm>
#include <cstdlib>
#include <string_view>

#include "host/desktop/event_intake.h"
#include "host/desktop/window_native.h"
#include "host/desktop/x11_display.h"
#include "host/gpu/gpu_context.h"
#include "host/os/process.h"
#include "host/upcalls.h"

namespace {

constexpr float USUAL_DPI = 96;
constexpr int NO_LIMIT = 32767; // as large as a display can name

// What a screen says of its size in inches is often missing and sometimes nonsense.
float ScreenDpi(bool horizontal) {
    float x = 0, y = 0;
    if (SDL_GetDisplayDPI(0, nullptr, &x, &y) != 0) return USUAL_DPI;
    const float dpi = horizontal ? x : y;
    return dpi >= 40 && dpi <= 1000 ? dpi : USUAL_DPI;
}

} // namespace

// --- screens ----------------------------------------------------------------------------------------------

namespace {

std::optional<HostOutput> Output(int number) {
    SDL_Rect area;
    SDL_DisplayMode mode;
    if (SDL_GetDisplayBounds(number, &area) != 0 || SDL_GetDesktopDisplayMode(number, &mode) != 0) return {};
    return HostOutput{area.x, area.y, area.x + area.w, area.y + area.h, float(mode.refresh_rate)};
}

} // namespace

std::vector<HostOutput> Host_Outputs() {
    std::vector<HostOutput> outputs;
    for (int i = 0; i < SDL_GetNumVideoDisplays(); ++i)
        if (const auto output = Output(i)) outputs.push_back(*output);
    return outputs;
}

std::optional<HostOutput> Host_OutputOf(HostWindow* window) {
    return Output(SDL_GetWindowDisplayIndex(window));
}

HostSize Host_ScreenSize() {
    SDL_Rect area{};
    SDL_GetDisplayBounds(0, &area);
    return {area.w, area.h};
}

float Host_GetDpiX() { return ScreenDpi(true); }
float Host_GetDpiY() { return ScreenDpi(false); }

// --- windows ----------------------------------------------------------------------------------------------

namespace {

HostSize SizeOutsideFullScreen; // which the game's window goes back to

HostWindow* MakeWindow(const HostWindowDescription& description) {
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, 4);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MINOR_VERSION, 5);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_CORE);
    SDL_GL_SetAttribute(SDL_GL_DOUBLEBUFFER, 1);
    SDL_GL_SetAttribute(SDL_GL_DEPTH_SIZE, 24);
    SDL_GL_SetAttribute(SDL_GL_STENCIL_SIZE, 8);

    const HostWindowStyle& style = description.style;
    Uint32 flags = SDL_WINDOW_HIDDEN | SDL_WINDOW_OPENGL;
    flags |= style.caption ? 0 : SDL_WINDOW_BORDERLESS;
    flags |= style.resizable ? SDL_WINDOW_RESIZABLE : 0;
    flags |= style.fullScreen ? SDL_WINDOW_FULLSCREEN_DESKTOP : 0;
    HostWindow* window =
        SDL_CreateWindow("", description.position.x, description.position.y,
                         std::max(description.size.width, 1), std::max(description.size.height, 1), flags);
    if (!window) {
        Host_Log((std::string("No window: ") + SDL_GetError() + "\n").c_str());
        return nullptr;
    }
    SizeOutsideFullScreen = description.size;
    Host_SetWindowCaption(window, description.caption);
    X11_SetWindowClass(window, description.caption);
    return window;
}

// Mesa looks for its driver when a display is opened, and takes the one in software while this lives.
// Programs that the game starts are not to know of it.
class SoftwareDriver {
  public:
    SoftwareDriver() { setenv(VARIABLE, "1", 1); }
    ~SoftwareDriver() { before ? setenv(VARIABLE, before->c_str(), 1) : unsetenv(VARIABLE); }
    SoftwareDriver(const SoftwareDriver&) = delete;
    SoftwareDriver& operator=(const SoftwareDriver&) = delete;

  private:
    static constexpr char VARIABLE[] = "LIBGL_ALWAYS_SOFTWARE";
    std::optional<std::string> before = Host_GetEnvironment(VARIABLE);
};

// Mesa's other way to a display, for one that has no GLX. The library takes one colour for another there,
// unless the screen has as many as most.
bool MayDrawThroughEgl() {
    SDL_DisplayMode mode;
    return SDL_GetDesktopDisplayMode(0, &mode) == 0 && SDL_BITSPERPIXEL(mode.format) == 24;
}

void ReopenDisplay() {
    const X11_Visit visit;
    SDL_QuitSubSystem(SDL_INIT_VIDEO);
    Events_Take(); // what it has left is not for the next one
    SDL_InitSubSystem(SDL_INIT_VIDEO);
}

} // namespace

HostWindow* Host_CreateWindow(const HostWindowDescription& description) {
    static bool driverSuffices = false; // one window has shown it for all that follow
    HostWindow* window = nullptr;
    bool canDraw = driverSuffices;
    const auto open = [&] {
        window = MakeWindow(description);
        if (window && !canDraw) canDraw = GpuContext_Prepare(window);
    };
    X11_IgnoreErrors(open); // as a driver that does not load gives them
    driverSuffices = canDraw;
    if (canDraw || (!window && !Host_HasDisplay())) return window;

    const SoftwareDriver driver;
    const auto openAgain = [&] {
        Host_DestroyWindow(window);
        ReopenDisplay();
        X11_IgnoreErrors(open);
    };
    openAgain();
    if (!canDraw && MayDrawThroughEgl()) {
        SDL_SetHint(SDL_HINT_VIDEO_X11_FORCE_EGL, "1");
        openAgain();
    }
    if (canDraw)
        Host_Log("The graphics driver has no OpenGL 4.5: software draws in its place, which is slow\n");
    return window;
}

void Host_DestroyWindow(HostWindow* window) {
    if (!window) return;
    Events_ForgetWindow(window);
    GpuContext_Drop(window);
    SDL_DestroyWindow(window);
}

void Host_ShowWindow(HostWindow* window) { SDL_ShowWindow(window); }
void Host_RaiseWindow(HostWindow* window) {
    SDL_ShowWindow(window);
    SDL_RaiseWindow(window);
}
// The library shrinks one that covers its screen, until it is restored. Nobody has to follow it there.
void Host_MinimiseWindow(HostWindow* window) {
    Events_Take();
    SDL_MinimizeWindow(window);
    SDL_FlushEvent(SDL_WINDOWEVENT);
}
void Host_RestoreWindow(HostWindow* window) { SDL_RestoreWindow(window); }

namespace {

void LeaveFullScreen(HostWindow* window) {
    const bool coversScreen = Host_GetWindowStyle(window).fullScreen;
    const HostSize screen = Host_GetWindowSize(window);
    SDL_SetWindowFullscreen(window, 0);
    if (coversScreen) X11_AwaitFrame(window, SizeOutsideFullScreen == screen ? HostSize() : screen);
}

} // namespace

void Host_SetWindowStyle(HostWindow* window, HostWindowStyle style) {
    // Out of full screen first and into it last: a window that covers the screen has no frame to change.
    if (!style.fullScreen) LeaveFullScreen(window);
    SDL_SetWindowBordered(window, style.caption ? SDL_TRUE : SDL_FALSE);
    SDL_SetWindowResizable(window, style.resizable ? SDL_TRUE : SDL_FALSE);
    if (!style.fullScreen) return;
    if (!Host_GetWindowStyle(window).fullScreen) SizeOutsideFullScreen = Host_GetWindowSize(window);
    SDL_SetWindowFullscreen(window, SDL_WINDOW_FULLSCREEN_DESKTOP);
    X11_CoverBareScreen(window);
}

HostWindowStyle Host_GetWindowStyle(HostWindow* window) {
    const Uint32 flags = SDL_GetWindowFlags(window);
    return {!(flags & SDL_WINDOW_BORDERLESS), (flags & SDL_WINDOW_RESIZABLE) != 0,
            (flags & SDL_WINDOW_FULLSCREEN) != 0};
}

void Host_SetWindowCaption(HostWindow* window, const std::string& caption) {
    if (!X11_SetWindowCaption(window, caption)) SDL_SetWindowTitle(window, caption.c_str());
}

void Host_SetWindowIcon(HostWindow* window, const uint32_t* pixels, HostSize size) {
    SDL_Surface* icon = SDL_CreateRGBSurfaceWithFormatFrom(
        const_cast<uint32_t*>(pixels), size.width, size.height, 32, size.width * 4, SDL_PIXELFORMAT_RGBA32);
    SDL_SetWindowIcon(window, icon);
    SDL_FreeSurface(icon);
}

HostSize Host_GetWindowSize(HostWindow* window) {
    const Uint32 flags = SDL_GetWindowFlags(window);
    SDL_Rect screen;
    // The library lets a window cover its screen only once it is shown.
    if (flags & SDL_WINDOW_HIDDEN && flags & SDL_WINDOW_FULLSCREEN &&
        SDL_GetDisplayBounds(SDL_GetWindowDisplayIndex(window), &screen) == 0)
        return {screen.w, screen.h};
    HostSize size;
    SDL_GetWindowSize(window, &size.width, &size.height);
    return size;
}
void Host_SetWindowSize(HostWindow* window, HostSize size) {
    // One that is maximised would keep the size it has.
    if (SDL_GetWindowFlags(window) & SDL_WINDOW_MAXIMIZED && size != Host_GetWindowSize(window))
        SDL_RestoreWindow(window);
    SDL_SetWindowSize(window, std::max(size.width, 1), std::max(size.height, 1));
}
HostSize Host_SettleWindowSize(HostWindow* window) {
    const HostSize size = X11_GetWindowSize(window).value_or(Host_GetWindowSize(window));
    if (size != Host_GetWindowSize(window)) SDL_SetWindowSize(window, size.width, size.height);
    return size;
}

HostPoint Host_GetWindowPosition(HostWindow* window) {
    HostPoint position;
    SDL_GetWindowPosition(window, &position.x, &position.y);
    // One that covers its screen begins where that does, also before it is shown.
    if (SDL_GetWindowFlags(window) & SDL_WINDOW_FULLSCREEN) return position;
    return X11_GetWindowPosition(window).value_or(position);
}
void Host_SetWindowPosition(HostWindow* window, HostPoint position) {
    SDL_PumpEvents(); // a new frame comes with one of them, and the place is that of what lies inside
    SDL_SetWindowPosition(window, position.x, position.y);
    X11_FindMouse(window);
}

HostFrame Host_GetWindowFrame(HostWindow* window) {
    SDL_PumpEvents(); // a new frame comes with one of them
    HostFrame frame;
    SDL_GetWindowBordersSize(window, &frame.top, &frame.left, &frame.bottom, &frame.right);
    return frame;
}

void Host_SetWindowLimits(HostWindow* window, HostSize smallest, HostSize largest) {
    smallest = {std::max(smallest.width, 1), std::max(smallest.height, 1)};
    largest = {largest.width > 0 ? std::max(largest.width, smallest.width) : NO_LIMIT,
               largest.height > 0 ? std::max(largest.height, smallest.height) : NO_LIMIT};
    // A limit that contradicts the old other one is refused, so the old ones have to go first.
    SDL_SetWindowMaximumSize(window, NO_LIMIT, NO_LIMIT);
    SDL_SetWindowMinimumSize(window, smallest.width, smallest.height);
    SDL_SetWindowMaximumSize(window, largest.width, largest.height);
}

bool Host_WindowHasFocus(HostWindow* window) { return window && SDL_GetKeyboardFocus() == window; }
// --- cursor and mouse -------------------------------------------------------------------------------------

namespace {

// The one usual cursor that desktops don't bring along: "#" is black, "." white.
constexpr int ARROW_WIDTH = 16, ARROW_HEIGHT = 16;
constexpr std::string_view UP_ARROW = "       #        "
                                      "      #.#       "
                                      "     #...#      "
                                      "    #.....#     "
                                      "   #.......#    "
                                      "  #####.#####   "
                                      "      #.#       "
                                      "      #.#       "
                                      "      #.#       "
                                      "      #.#       "
                                      "      #.#       "
                                      "      #.#       "
                                      "      #.#       "
                                      "      #.#       "
                                      "      #.#       "
                                      "      ###       ";
static_assert(UP_ARROW.size() == ARROW_WIDTH * ARROW_HEIGHT);

SDL_Cursor* MakeUpArrow() {
    Uint8 black[ARROW_WIDTH * ARROW_HEIGHT / 8] = {}, solid[ARROW_WIDTH * ARROW_HEIGHT / 8] = {};
    for (size_t i = 0; i < UP_ARROW.size(); ++i) {
        const Uint8 bit = Uint8(0x80 >> (i % 8));
        black[i / 8] |= UP_ARROW[i] == '#' ? bit : 0;
        solid[i / 8] |= UP_ARROW[i] != ' ' ? bit : 0;
    }
    return SDL_CreateCursor(black, solid, ARROW_WIDTH, ARROW_HEIGHT, 7, 0);
}

SDL_SystemCursor SystemCursor(HostCursor cursor) {
    switch (cursor) {
    case HostCursor::cross:
        return SDL_SYSTEM_CURSOR_CROSSHAIR;
    case HostCursor::textBeam:
        return SDL_SYSTEM_CURSOR_IBEAM;
    case HostCursor::sizeAll:
        return SDL_SYSTEM_CURSOR_SIZEALL;
    case HostCursor::sizeNorthEastSouthWest:
        return SDL_SYSTEM_CURSOR_SIZENESW;
    case HostCursor::sizeNorthSouth:
        return SDL_SYSTEM_CURSOR_SIZENS;
    case HostCursor::sizeNorthWestSouthEast:
        return SDL_SYSTEM_CURSOR_SIZENWSE;
    case HostCursor::sizeWestEast:
        return SDL_SYSTEM_CURSOR_SIZEWE;
    case HostCursor::wait:
        return SDL_SYSTEM_CURSOR_WAIT;
    case HostCursor::no:
        return SDL_SYSTEM_CURSOR_NO;
    case HostCursor::hand:
        return SDL_SYSTEM_CURSOR_HAND;
    case HostCursor::appStarting:
        return SDL_SYSTEM_CURSOR_WAITARROW;
    default:
        return SDL_SYSTEM_CURSOR_ARROW;
    }
}

} // namespace

void Host_SetCursor(HostCursor cursor) {
    SDL_ShowCursor(cursor == HostCursor::none ? SDL_DISABLE : SDL_ENABLE);
    if (cursor == HostCursor::none) return;
    SDL_Cursor* before = SDL_GetCursor();
    SDL_Cursor* fresh =
        cursor == HostCursor::upArrow ? MakeUpArrow() : SDL_CreateSystemCursor(SystemCursor(cursor));
    if (!fresh) return;
    SDL_SetCursor(fresh);
    if (before != SDL_GetDefaultCursor()) // one that an earlier call made; it had to stay until now
        SDL_FreeCursor(before);
}

HostPoint Host_GetMousePosition() {
    HostPoint position;
    SDL_GetGlobalMouseState(&position.x, &position.y);
    return position;
}
void Host_SetMousePosition(HostPoint position) { SDL_WarpMouseGlobal(position.x, position.y); }
void Host_CaptureMouse(bool capture) { SDL_CaptureMouse(capture ? SDL_TRUE : SDL_FALSE); }
