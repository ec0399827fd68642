#include "host/desktop/x11_display.h"

#include "host/os/libraries.h"

#include <SDL_syswm.h> // last: it brings along macros with everyday names

#ifdef SDL_VIDEO_DRIVER_X11

namespace {

// The window library has loaded it, if the windows are on such a display.
template<class Function> Function* X11(const char* name) {
    static HostLibrary library;
    static std::string problem;
    static const bool isOpen = library.Open("libX11.so.6", problem);
    return isOpen ? reinterpret_cast<Function*>(library.Find(name)) : nullptr;
}

bool HasManager(Display* display) {
    const auto findAtom = X11<decltype(XInternAtom)>("XInternAtom");
    const auto read = X11<decltype(XGetWindowProperty)>("XGetWindowProperty");
    const auto release = X11<decltype(XFree)>("XFree");
    if (!findAtom || !read || !release) return true; // then it is best left alone
    const Atom manager = findAtom(display, "_NET_SUPPORTING_WM_CHECK", True);
    if (manager == None) return false;
    Atom type = None;
    int format = 0;
    unsigned long count = 0, rest = 0;
    unsigned char* data = nullptr;
    read(display, DefaultRootWindow(display), manager, 0, 1, False, AnyPropertyType, &type, &format, &count,
         &rest, &data);
    if (data) release(data);
    return type != None;
}

struct NativeWindow {
    Display* display = nullptr; // null when the window is on another kind of display
    Window number = 0;
};

NativeWindow Native(HostWindow* window) {
    SDL_SysWMinfo native;
    SDL_VERSION(&native.version);
    if (!SDL_GetWindowWMInfo(window, &native) || native.subsystem != SDL_SYSWM_X11) return {};
    return {native.info.x11.display, native.info.x11.window};
}

} // namespace

void X11_CoverBareScreen(HostWindow* window) {
    const auto [display, number] = Native(window);
    if (!display || HasManager(display)) return;
    SDL_Rect screen;
    const auto place = X11<decltype(XMoveResizeWindow)>("XMoveResizeWindow");
    if (place && SDL_GetDisplayBounds(SDL_GetWindowDisplayIndex(window), &screen) == 0)
        place(display, number, screen.x, screen.y, unsigned(screen.w), unsigned(screen.h));
}

std::optional<HostSize> X11_GetWindowSize(HostWindow* window) {
    const auto [display, number] = Native(window);
    const auto measure = display ? X11<decltype(XGetGeometry)>("XGetGeometry") : nullptr;
    Window root;
    int x, y;
    unsigned width, height, border, depth;
    if (!measure || !measure(display, number, &root, &x, &y, &width, &height, &border, &depth)) return {};
    return HostSize{int(width), int(height)};
}

std::optional<HostPoint> X11_GetWindowPosition(HostWindow* window) {
    const auto [display, number] = Native(window);
    const auto translate = display ? X11<decltype(XTranslateCoordinates)>("XTranslateCoordinates") : nullptr;
    Window under;
    HostPoint place;
    if (!translate ||
        !translate(display, number, DefaultRootWindow(display), 0, 0, &place.x, &place.y, &under))
        return {};
    return place;
}

unsigned long X11_GetGameWindow() { return Native(SDL_GL_GetCurrentWindow()).number; }

#else
void X11_CoverBareScreen(HostWindow*) {}
std::optional<HostSize> X11_GetWindowSize(HostWindow*) { return {}; }
std::optional<HostPoint> X11_GetWindowPosition(HostWindow*) { return {}; }
unsigned long X11_GetGameWindow() { return 0; }
#endif
