#include "host/desktop/events.h"

#include <SDL.h>
#include <algorithm>
#include <atomic>
#include <bitset>
#include <deque>
#include <utility>

#include "host/desktop/event_intake.h"
#include "host/desktop/x11_display.h"
#include "host/os/clock.h"
#include "host/os/language.h"
#include "host/os/process.h"
#include "host/upcalls.h"

namespace {

// The user holds the window's edge until the mouse buttons are up and the size has rested this long.
constexpr uint32_t SIZING_REST = 150; // milliseconds

enum Modifier { MODIFIER_SHIFT = 1, MODIFIER_ALT = 2, MODIFIER_CONTROL = 4 };

std::deque<HostEvent> waiting;
std::atomic<bool> quitPosted{false};
int openDialogs = 0;
bool exposed = false; // something that lay over a window has moved away
int64_t lookedAt = 0; // when the last look at the events was over

int heldKeys[SDL_NUM_SCANCODES]; // by scancode: the number its key-down reported, so that its key-up matches
std::bitset<256> keysDown;       // as of the last event polled
std::bitset<256> keysSent;       // held by Host_SendKey

SDL_WindowEvent lastWindowEvent; // that was taken
HostWindow* sizedWindow = nullptr;
uint32_t sizedAt = 0;

HostEvent& Add(HostEventKind kind, HostWindow* window) {
    HostEvent& event = waiting.emplace_back();
    event.kind = kind;
    event.window = window;
    return event;
}

// Some players double-click everything. The second click on the close button would count as an answer to what
// the game asks at its end. It may have waited since the last look, as games save before they ask.
bool IsNewRequestToClose() {
    constexpr int64_t DOUBLE_CLICK = 500'000;
    static int64_t requestedAt = -DOUBLE_CLICK;
    if (lookedAt - requestedAt < DOUBLE_CLICK) return false;
    requestedAt = Host_Microseconds();
    return true;
}

// --- keys -------------------------------------------------------------------------------------------------

bool HasSides(int key) { return key >= KEY_LEFT_SHIFT && key <= KEY_RIGHT_ALT; }
int EitherSide(int key) { return KEY_SHIFT + (key - KEY_LEFT_SHIFT) / 2; }
int LeftSide(int key) { return KEY_LEFT_SHIFT + 2 * (key - KEY_SHIFT); } // of Shift, Ctrl or Alt

int KeyFromPlace(int scancode, int state) {
    const int key = Host_KeyFromScancode(scancode);
    return state & KMOD_NUM ? key : Host_KeypadAction(key);
}

int Modifiers(int state) {
    return (state & KMOD_SHIFT ? MODIFIER_SHIFT : 0) | (state & KMOD_ALT ? MODIFIER_ALT : 0) |
           (state & KMOD_CTRL ? MODIFIER_CONTROL : 0);
}

void AddCharacter(HostWindow* window, char32_t character) {
    Add(HostEventKind::character, window).character = character;
}

// Keys that type a control character, which text input leaves out.
char32_t ControlCharacter(int key, int modifiers) {
    if (modifiers & MODIFIER_ALT) return 0;
    if (key == KEY_BACKSPACE || key == KEY_TAB || key == KEY_ENTER || key == KEY_ESCAPE) return char32_t(key);
    return (modifiers & MODIFIER_CONTROL) && key >= 'A' && key <= 'Z' ? char32_t(key - 'A' + 1) : 0;
}

void AddKey(HostWindow* window, int key, bool down, bool repeat, int modifiers) {
    const bool system = (modifiers & MODIFIER_ALT) && !(modifiers & MODIFIER_CONTROL);
    if (system && down && key == KEY_F4) {
        if (!repeat && IsNewRequestToClose())
            Add(HostEventKind::command, window).command = HostCommand::closeWindow;
        return;
    }
    HostEvent& event = Add(down ? HostEventKind::keyDown : HostEventKind::keyUp, window);
    event.key = HasSides(key) ? EitherSide(key) : key;
    event.side = HasSides(key) ? key : 0;
    event.repeat = repeat;
    event.system = system;
    if (!down) return;
    if (system && key == KEY_ENTER && !repeat)
        Add(HostEventKind::command, window).command = HostCommand::switchFullScreen;
    if (const char32_t character = ControlCharacter(key, modifiers)) AddCharacter(window, character);
}

void TakeKey(HostWindow* window, const SDL_KeyboardEvent& from) {
    const bool down = from.type == SDL_KEYDOWN;
    int& held = heldKeys[from.keysym.scancode];
    const int key = held ? held : KeyFromPlace(from.keysym.scancode, from.keysym.mod);
    held = down ? key : 0;
    if (key) AddKey(window, key, down, from.repeat != 0, Modifiers(from.keysym.mod));
}

void TakeText(HostWindow* window, const char* text) {
    if (heldKeys[SDL_SCANCODE_LALT]) // shortcuts type nothing
        return;
    for (char32_t character : Host_DecodeText(text))
        AddCharacter(window, character);
}

// What a key types by itself. With Shift only letters are the same in every layout.
char32_t PlainCharacter(int key, int modifiers) {
    const int typed = SDL_GetKeyFromScancode(SDL_Scancode(Host_ScancodeFromKey(key)));
    if (typed < ' ' || typed > '~' || (modifiers & ~MODIFIER_SHIFT)) return 0;
    if (!(modifiers & MODIFIER_SHIFT)) return char32_t(typed);
    return typed >= 'a' && typed <= 'z' ? char32_t(typed - 'a' + 'A') : 0;
}

// --- windows and mouse ------------------------------------------------------------------------------------

void TakeSize(HostWindow* window, const SDL_WindowEvent& from) {
    if (SDL_GetWindowFlags(window) & SDL_WINDOW_MINIMIZED) return; // it comes back as it was
    // The window library reports every change, and right behind it, which ones came from outside. Newer ones
    // tell that right before it.
    SDL_Event next;
    const SDL_WindowEvent& before = lastWindowEvent;
    const bool isTold = before.event == SDL_WINDOWEVENT_RESIZED && before.windowID == from.windowID &&
                        before.data1 == from.data1 && before.data2 == from.data2;
    const bool willBeTold = SDL_PeepEvents(&next, 1, SDL_PEEKEVENT, SDL_FIRSTEVENT, SDL_LASTEVENT) == 1 &&
                            next.type == SDL_WINDOWEVENT && next.window.event == SDL_WINDOWEVENT_RESIZED &&
                            next.window.windowID == from.windowID;
    const bool byUser = !Host_GetWindowStyle(window).fullScreen && (isTold || willBeTold);
    if (byUser) {
        sizedWindow = window;
        sizedAt = Host_Milliseconds();
    }
    HostEvent& event = Add(HostEventKind::size, window);
    event.size = {from.data1, from.data2};
    event.sizing = byUser;
}

void EndSizing() {
    if (!sizedWindow || SDL_GetGlobalMouseState(nullptr, nullptr) ||
        Host_Milliseconds() - sizedAt < SIZING_REST)
        return;
    Add(HostEventKind::sizingEnd, sizedWindow).size = Host_GetWindowSize(sizedWindow);
    sizedWindow = nullptr;
}

void TakeWindowEvent(HostWindow* window, const SDL_WindowEvent& from) {
    switch (from.event) {
    case SDL_WINDOWEVENT_CLOSE:
        if (IsNewRequestToClose()) Add(HostEventKind::close, window);
        break;
    case SDL_WINDOWEVENT_EXPOSED:
        exposed = true;
        break;
    case SDL_WINDOWEVENT_MOVED:
        X11_FindMouse(window);
        break;
    case SDL_WINDOWEVENT_SIZE_CHANGED:
        TakeSize(window, from);
        break;
    case SDL_WINDOWEVENT_FOCUS_GAINED:
        Add(HostEventKind::activated, window);
        Add(HostEventKind::focusGained, window);
        break;
    case SDL_WINDOWEVENT_FOCUS_LOST:
        Add(HostEventKind::deactivated, window).otherProgram = openDialogs == 0 && !SDL_GetKeyboardFocus();
        Add(HostEventKind::focusLost, window);
        break;
    }
}

void TakeButton(HostWindow* window, const SDL_MouseButtonEvent& from) {
    constexpr int NUMBERS[] = {0, 1, 3, 2, 4, 5}; // the library counts the middle one before the right one
    if (from.button < 1 || from.button > 5) return;
    HostEvent& event =
        Add(from.type == SDL_MOUSEBUTTONDOWN ? HostEventKind::buttonDown : HostEventKind::buttonUp, window);
    event.button = NUMBERS[from.button];
    event.position = {from.x, from.y};
}

// --- intake -----------------------------------------------------------------------------------------------

void Take(const SDL_Event& from) {
    HostWindow* window = nullptr;
    switch (from.type) {
    case SDL_WINDOWEVENT:
    case SDL_KEYDOWN:
    case SDL_KEYUP:
    case SDL_TEXTINPUT:
    case SDL_MOUSEMOTION:
    case SDL_MOUSEBUTTONDOWN:
    case SDL_MOUSEBUTTONUP:
    case SDL_MOUSEWHEEL: // all of these have the window in the same place
        window = SDL_GetWindowFromID(from.window.windowID);
        if (!window && from.window.windowID != 0) // it was destroyed in the meantime
            return;
    }
    switch (from.type) {
    case SDL_QUIT:
        Add(HostEventKind::quit, nullptr);
        break;
    case SDL_WINDOWEVENT:
        TakeWindowEvent(window, from.window);
        lastWindowEvent = from.window;
        break;
    case SDL_KEYDOWN:
    case SDL_KEYUP:
        TakeKey(window, from.key);
        break;
    case SDL_TEXTINPUT:
        TakeText(window, from.text.text);
        break;
    case SDL_MOUSEMOTION:
        Add(HostEventKind::mouseMove, window).position = {from.motion.x, from.motion.y};
        break;
    case SDL_MOUSEBUTTONDOWN:
    case SDL_MOUSEBUTTONUP:
        TakeButton(window, from.button);
        break;
    case SDL_MOUSEWHEEL:
        if (from.wheel.y != 0) Add(HostEventKind::wheel, window).wheel = from.wheel.y;
        break;
    case SDL_JOYDEVICEADDED:
    case SDL_JOYDEVICEREMOVED:
        Add(HostEventKind::devicesChange, nullptr);
        break;
    }
}

// Asking the display takes microseconds, and a script in a long loop polls ten thousands of times a second:
// once in a millisecond is enough, unless something is ready.
bool IsTimeToAsk() {
    static Uint64 asked = 0;
    const Uint64 now = SDL_GetTicks64();
    if (now == asked && !SDL_HasEvents(SDL_FIRSTEVENT, SDL_LASTEVENT)) return false;
    asked = now;
    return true;
}

// The key state belongs to the event that is being handed out, not to what has arrived since.
void FollowKeys(const HostEvent& event) {
    const bool down = event.kind == HostEventKind::keyDown;
    if (!down && event.kind != HostEventKind::keyUp) return;
    if (event.side == 0) {
        keysDown[event.key] = down;
        return;
    }
    keysDown[event.side] = down;
    keysDown[event.key] = keysDown[LeftSide(event.key)] || keysDown[LeftSide(event.key) + 1];
}

} // namespace

void Events_Take() {
    SDL_Event event;
    while (SDL_PollEvent(&event))
        Take(event);
    lookedAt = Host_Microseconds();
    if (openDialogs > 0) X11_LetDialogHaveKeys(true);
}

void Events_Idle() {
    Events_Take();
    if (std::exchange(exposed, false)) Host_ShowPictureAgain();
    Host_Sleep(10'000);
}

bool Events_QuitIsUnderWay() {
    const auto ends = [](const HostEvent& event) {
        return event.kind == HostEventKind::quit || event.kind == HostEventKind::close ||
               (event.kind == HostEventKind::command && event.command == HostCommand::closeWindow);
    };
    return quitPosted || Runner_IsLeaving() || std::ranges::any_of(waiting, ends);
}

void Events_ForgetWindow(HostWindow* window) {
    std::erase_if(waiting, [window](const HostEvent& event) { return event.window == window; });
    if (sizedWindow == window) sizedWindow = nullptr;
}

// Both take what has arrived: a change of focus counts for the dialog that caused it.
OpenDialogMark::OpenDialogMark() {
    Events_Take();
    exposed = false; // the frames have seen to it
    ++openDialogs;
}
OpenDialogMark::~OpenDialogMark() {
    Events_Take();
    if (--openDialogs == 0) X11_LetDialogHaveKeys(false);
}

bool Host_PollEvent(HostEvent& event) {
    if (!Host_IsMainThread()) return false;
    if (waiting.empty() && IsTimeToAsk()) Events_Take();
    if (waiting.empty()) EndSizing();
    if (waiting.empty() && quitPosted.exchange(false)) Add(HostEventKind::quit, nullptr);
    if (waiting.empty()) return false;
    event = waiting.front();
    waiting.pop_front();
    FollowKeys(event);
    return true;
}

namespace {
HostEventHandler EventHandler = [](const HostEvent&) {};
}
void Host_SetEventHandler(HostEventHandler handler) { EventHandler = handler; }

void Runner_ProcessMessages() {
    for (HostEvent event; Host_PollEvent(event);)
        EventHandler(event);
}

void Host_PostQuit() { quitPosted = true; }

// --- keyboard ---------------------------------------------------------------------------------------------

bool Host_IsKeyDown(int key) { return key >= 0 && key < 256 && keysDown[key]; }

std::bitset<256> Host_KeysDownNow() {
    SDL_PumpEvents();
    std::bitset<256> held = keysSent;
    // The mouse buttons have key numbers too: left, right, then the middle one and those at the side.
    constexpr Uint32 BUTTONS[] = {
        0, SDL_BUTTON_LMASK, SDL_BUTTON_RMASK, 0, SDL_BUTTON_MMASK, SDL_BUTTON_X1MASK, SDL_BUTTON_X2MASK};
    for (size_t key = 1; key < std::size(BUTTONS); ++key)
        held[key] = SDL_GetMouseState(nullptr, nullptr) & BUTTONS[key];
    int count = 0;
    const Uint8* places = SDL_GetKeyboardState(&count);
    for (int scancode = 0; scancode < count; ++scancode)
        if (places[scancode]) held.set(size_t(KeyFromPlace(scancode, SDL_GetModState())));
    held.reset(0); // keys without a number
    for (int side = KEY_LEFT_SHIFT; side <= KEY_RIGHT_ALT; ++side)
        if (held[size_t(side)]) held.set(size_t(EitherSide(side)));
    return held;
}
bool Host_IsKeyDownNow(int key) { return key >= 0 && key < 256 && Host_KeysDownNow()[size_t(key)]; }

bool Host_IsNumLockOn() { return (SDL_GetModState() & KMOD_NUM) != 0; }

void Host_SendKey(int key, bool down) {
    if (key <= 0 || key >= 256) return;
    if (key >= KEY_SHIFT && key <= KEY_ALT) // games press either side; it has to be one of them
        key = LeftSide(key);
    const bool repeat = down && keysSent[key];
    keysSent[key] = down;
    if (key == KEY_NUM_LOCK && down && !repeat) SDL_SetModState(SDL_Keymod(SDL_GetModState() ^ KMOD_NUM));

    int modifiers = Modifiers(SDL_GetModState());
    modifiers |= keysSent[KEY_LEFT_SHIFT] || keysSent[KEY_RIGHT_SHIFT] ? MODIFIER_SHIFT : 0;
    modifiers |= keysSent[KEY_LEFT_CONTROL] || keysSent[KEY_RIGHT_CONTROL] ? MODIFIER_CONTROL : 0;
    modifiers |= keysSent[KEY_LEFT_ALT] || keysSent[KEY_RIGHT_ALT] ? MODIFIER_ALT : 0;
    HostWindow* window = SDL_GetKeyboardFocus();
    AddKey(window, key, down, repeat, modifiers);
    if (const char32_t character = down ? PlainCharacter(key, modifiers) : 0) AddCharacter(window, character);
}
