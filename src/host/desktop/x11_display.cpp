#include "host/desktop/x11_display.h"

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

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

// Null when the windows are on another kind of display.
Display* Connect() {
    const char* driver = SDL_GetCurrentVideoDriver();
    const auto open = X11<decltype(XOpenDisplay)>("XOpenDisplay");
    return driver && std::strcmp(driver, "x11") == 0 && open ? open(nullptr) : nullptr;
}
void Disconnect(Display* display) { X11<decltype(XCloseDisplay)>("XCloseDisplay")(display); }

// Windows of other programs vanish at any moment. Whoever asks for one that is gone would be ended for it.
class ErrorsIgnored {
  public:
    explicit ErrorsIgnored(Display* display) : display(display) {}
    ~ErrorsIgnored() {
        X11<decltype(XSync)>("XSync")(display, False);
        X11<decltype(XSetErrorHandler)>("XSetErrorHandler")(before);
    }
    ErrorsIgnored(const ErrorsIgnored&) = delete;
    ErrorsIgnored& operator=(const ErrorsIgnored&) = delete;

  private:
    Display* display;
    XErrorHandler before =
        X11<decltype(XSetErrorHandler)>("XSetErrorHandler")([](Display*, XErrorEvent*) { return 0; });
};

Atom FindAtom(Display* display, const char* name) {
    return X11<decltype(XInternAtom)>("XInternAtom")(display, name, True);
}

// The numbers that a property has, at most so many.
std::vector<unsigned long> ReadNumbers(Display* display, Window window, Atom property, long most) {
    Atom type = None;
    int format = 0;
    unsigned long count = 0, rest = 0;
    unsigned char* data = nullptr;
    if (property == None || X11<decltype(XGetWindowProperty)>("XGetWindowProperty")(
                                display, window, property, 0, most, False, AnyPropertyType, &type, &format,
                                &count, &rest, &data) != Success)
        return {};
    std::vector<unsigned long> numbers(format == 32 ? count : 0);
    if (!numbers.empty()) std::memcpy(numbers.data(), data, count * sizeof(unsigned long));
    if (data) X11<decltype(XFree)>("XFree")(data);
    return numbers;
}

// The first one; 0 where there is none.
unsigned long ReadNumber(Display* display, Window window, Atom property) {
    const std::vector<unsigned long> numbers = ReadNumbers(display, window, property, 1);
    return numbers.empty() ? 0 : numbers[0];
}

// One that was killed leaves its mark on the display, but not the window that this names.
bool HasManager(Display* display) {
    const ErrorsIgnored errors(display);
    const Atom mark = FindAtom(display, "_NET_SUPPORTING_WM_CHECK");
    const Window manager = ReadNumber(display, DefaultRootWindow(display), mark);
    return manager != None && ReadNumber(display, manager, mark) == manager;
}

// Whether the window on top of all is a dialog, and which.
Window FindDialog(Display* display) {
    const ErrorsIgnored errors(display);
    const auto look = X11<decltype(XGetWindowAttributes)>("XGetWindowAttributes");
    Window root, parent, *windows = nullptr, top = None;
    unsigned count = 0;
    X11<decltype(XQueryTree)>("XQueryTree")(display, DefaultRootWindow(display), &root, &parent, &windows,
                                            &count);
    for (XWindowAttributes state; count > 0 && top == None; --count)
        if (look(display, windows[count - 1], &state) && state.map_state == IsViewable &&
            !state.override_redirect) // those are menus and the like
            top = windows[count - 1];
    if (windows) X11<decltype(XFree)>("XFree")(windows);
    const Atom kind = top ? ReadNumber(display, top, FindAtom(display, "_NET_WM_WINDOW_TYPE")) : None;
    return kind && kind == FindAtom(display, "_NET_WM_WINDOW_TYPE_DIALOG") ? top : None;
}

struct NativeWindow {
    Display* display = nullptr; // null when the window is on another kind of display
    Window number = 0;
};

NativeWindow Native(HostWindow* window) {
    SDL_SysWMinfo native;
    SDL_VERSION(&native.version);
    if (!SDL_GetWindowWMInfo(window, &native) || native.subsystem != SDL_SYSWM_X11 ||
        !X11<decltype(XSync)>("XSync"))
        return {};
    return {native.info.x11.display, native.info.x11.window};
}

} // namespace

void X11_IgnoreErrors(const std::function<void()>& work) {
    Display* const display = Connect();
    if (!display) return work();
    {
        const ErrorsIgnored errors(display);
        work();
    }
    Disconnect(display);
}

void X11_CoverBareScreen(HostWindow* window) {
    const auto [display, number] = Native(window);
    if (!display || HasManager(display)) return;
    SDL_Rect screen;
    const auto place = X11<decltype(XMoveResizeWindow)>("XMoveResizeWindow");
    if (place && SDL_GetDisplayBounds(SDL_GetWindowDisplayIndex(window), &screen) == 0) {
        if (WindowLibrary_IsLayer()) // it gives up the full screen, and would take the size for the player's
            SDL_SetWindowSize(window, screen.w, screen.h);
        place(display, number, screen.x, screen.y, unsigned(screen.w), unsigned(screen.h));
    }
    X11_FindMouse(window);
}

void X11_AwaitFrame(HostWindow* window, HostSize screen) {
    constexpr int MOST_TURNS = 100, TURN = 10; // milliseconds; a busy machine may take most of them
    const auto [display, number] = Native(window);
    if (!display || !WindowLibrary_IsLayer()) return;
    const Atom frame = FindAtom(display, "_NET_FRAME_EXTENTS");
    for (int turn = 0; turn < MOST_TURNS; ++turn, SDL_Delay(TURN)) {
        SDL_PumpEvents();
        const HostWindowStyle style = Host_GetWindowStyle(window);
        // Some window managers never tell of their frames.
        const std::vector<unsigned long> sides = ReadNumbers(display, number, frame, 4);
        const bool hasFrame = sides.empty() || std::ranges::any_of(sides, std::identity());
        const bool isBack = !style.caption || (hasFrame && Host_GetWindowSize(window) != screen);
        if (!style.fullScreen && isBack) return;
    }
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

void X11_FindMouse(HostWindow* window) {
    const auto [display, number] = Native(window);
    if (!display || SDL_GetMouseFocus() != window) return;
    if (WindowLibrary_IsLayer()) { // it hears of the mouse from the display alone: move it by nothing
        X11<decltype(XWarpPointer)>("XWarpPointer")(display, None, None, 0, 0, 0, 0, 0, 0);
        return;
    }
    // Behind all that is under way, as if the mouse had moved.
    XEvent event{.xmotion = {.type = MotionNotify, .window = number, .same_screen = True}};
    XMotionEvent& mouse = event.xmotion;
    if (X11<decltype(XQueryPointer)>("XQueryPointer")(display, number, &mouse.root, &mouse.subwindow,
                                                      &mouse.x_root, &mouse.y_root, &mouse.x, &mouse.y,
                                                      &mouse.state))
        X11<decltype(XSendEvent)>("XSendEvent")(display, number, False, NoEventMask, &event);
}

bool X11_SetWindowCaption(HostWindow* window, const std::string& caption) {
    const auto [display, number] = Native(window);
    if (!display) return false;
    X11<decltype(XStoreName)>("XStoreName")(display, number, caption.c_str()); // some look only there
    const auto name = X11<decltype(XInternAtom)>("XInternAtom");
    X11<decltype(XChangeProperty)>("XChangeProperty")(
        display, number, name(display, "_NET_WM_NAME", False), name(display, "UTF8_STRING", False), 8,
        PropModeReplace, reinterpret_cast<const unsigned char*>(caption.data()), int(caption.size()));
    return true;
}

void X11_SetWindowClass(HostWindow* window, const std::string& name) {
    constexpr unsigned char FIRST_BEYOND_LATIN = 0xC4; // of the bytes that begin a letter
    const auto isLatin = [](unsigned char byte) { return byte < FIRST_BEYOND_LATIN; };
    const auto [display, number] = Native(window);
    if (!display || name.empty() || !std::ranges::all_of(name, isLatin)) return;
    char* latin = SDL_iconv_string("ISO-8859-1", "UTF-8", name.c_str(), name.size() + 1);
    if (!latin) return;
    const std::string end(1, '\0'), instanceAndClass = latin + end + latin + end;
    SDL_free(latin);
    X11<decltype(XChangeProperty)>("XChangeProperty")(
        display, number, XA_WM_CLASS, XA_STRING, 8, PropModeReplace,
        reinterpret_cast<const unsigned char*>(instanceAndClass.data()), int(instanceAndClass.size()));
}

unsigned long X11_GetGameWindow() { return Native(SDL_GL_GetCurrentWindow()).number; }

std::optional<bool> X11_KeepDialogInFront(pid_t program, bool modal) {
    constexpr long MOST_WINDOWS = 1000;
    HostWindow* gameWindow = SDL_GL_GetCurrentWindow();
    const auto [display, game] = Native(gameWindow);
    if (!display) return false;
    if (SDL_GetWindowFlags(gameWindow) & SDL_WINDOW_MINIMIZED) return {}; // it would hide the dialog, too
    const ErrorsIgnored errors(display);
    const Window root = DefaultRootWindow(display);
    const Atom owner = FindAtom(display, "_NET_WM_PID"), list = FindAtom(display, "_NET_CLIENT_LIST");
    for (const Window window : ReadNumbers(display, root, list, MOST_WINDOWS)) {
        if (ReadNumber(display, window, owner) != static_cast<unsigned long>(program)) continue;
        if (ReadNumber(display, window, XA_WM_TRANSIENT_FOR)) return true;
        if (!modal) { // newer versions say so of every dialog, and the game would get no more keys
            XEvent event{.xclient = {.type = ClientMessage, .window = window, .format = 32}};
            event.xclient.message_type = FindAtom(display, "_NET_WM_STATE");
            event.xclient.data.l[0] = 0; // no longer
            event.xclient.data.l[1] = long(FindAtom(display, "_NET_WM_STATE_MODAL"));
            X11<decltype(XSendEvent)>("XSendEvent")(
                display, root, False, SubstructureNotifyMask | SubstructureRedirectMask, &event);
        }
        X11<decltype(XSetTransientForHint)>("XSetTransientForHint")(display, window, game);
        X11<decltype(XRaiseWindow)>("XRaiseWindow")(display, window); // from behind a game that has come back
        return true;
    }
    return false;
}

unsigned long X11_GetMessageBoxOwner() {
    HostWindow* game = SDL_GL_GetCurrentWindow();
    if (!game || !(SDL_GetWindowFlags(game) & SDL_WINDOW_SHOWN)) return 0;
    const auto [display, number] = Native(game);
    return display && HasManager(display) ? number : 0;
}

void X11_LetDialogHaveKeys(bool isOpen) {
    static Display* display = nullptr; // of its own: an error at the start is told before there is a window
    static Window holder = None;
    if (isOpen && !display) display = Connect();
    if (!display) return;
    const Window dialog = isOpen && !HasManager(display) ? FindDialog(display) : None;
    if (dialog != std::exchange(holder, dialog)) {
        const Window game = X11_GetGameWindow(), other = game ? game : Window(PointerRoot);
        const ErrorsIgnored errors(display);
        X11<decltype(XSetInputFocus)>("XSetInputFocus")(display, dialog ? dialog : other, RevertToPointerRoot,
                                                        CurrentTime);
    }
    if (!isOpen) Disconnect(std::exchange(display, nullptr));
}

X11_Visit::X11_Visit() : display(Connect()) {}
X11_Visit::~X11_Visit() {
    if (display) Disconnect(static_cast<Display*>(display));
}

#else
void X11_IgnoreErrors(const std::function<void()>& work) { work(); }
void X11_CoverBareScreen(HostWindow*) {}
void X11_AwaitFrame(HostWindow*, HostSize) {}
std::optional<HostSize> X11_GetWindowSize(HostWindow*) { return {}; }
std::optional<HostPoint> X11_GetWindowPosition(HostWindow*) { return {}; }
void X11_FindMouse(HostWindow*) {}
bool X11_SetWindowCaption(HostWindow*, const std::string&) { return false; }
void X11_SetWindowClass(HostWindow*, const std::string&) {}
unsigned long X11_GetGameWindow() { return 0; }
std::optional<bool> X11_KeepDialogInFront(pid_t, bool) { return false; }
unsigned long X11_GetMessageBoxOwner() { return 0; }
void X11_LetDialogHaveKeys(bool) {}
X11_Visit::X11_Visit() : display(nullptr) {}
X11_Visit::~X11_Visit() = default;
#endif
