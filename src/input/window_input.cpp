// What the window tells of keys and mouse, noted for the next input step.
#include <algorithm>
#include <numeric>
#include <utility>

#include "core/time/timing.h"
#include "graphics/window/window_services.h"
#include "host/desktop/events.h"
#include "input/input_state.h"
#include "input/io_state.h"

IOLiveState LiveInput;

// --- keys --------------------------------------------------------------------------------------------------

namespace {

int KeyMap[INPUT_KEYS];

} // namespace

void IO_SetKeyMap(int key, int seenAs) {
    if (Input_IsKey(key)) KeyMap[key] = seenAs;
}
int IO_GetKeyMap(int key) { return Input_IsKey(key) ? KeyMap[key] : key; }
void IO_ResetKeyMap() { std::iota(std::begin(KeyMap), std::end(KeyMap), 0); }

void IO_OnKeyDown(int pressedKey, bool repeat) {
    const int key = IO_GetKeyMap(pressedKey);
    if (!Input_IsKey(key)) return;
    KeyboardState& keyboard = LiveInput.keyboard;
    LiveInput.previousKey = keyboard.key;
    keyboard.key = keyboard.lastkey = key;
    if (!keyboard.keys.down[key] && !repeat) keyboard.keys.pressed.set(key);
    keyboard.keys.down.set(key);
}

void IO_OnKeyUp(int releasedKey) {
    const bool hasSides = releasedKey >= KEY_SHIFT && releasedKey <= KEY_ALT;
    if (hasSides && Host_IsKeyDown(releasedKey)) return; // the other one is still held
    const int key = IO_GetKeyMap(releasedKey);
    if (!Input_IsKey(key)) return;
    KeyboardState& keyboard = LiveInput.keyboard;
    keyboard.keys.down.reset(key);
    keyboard.keys.released.set(key);
    if (keyboard.key == key)
        keyboard.key = keyboard.keys.down[LiveInput.previousKey] ? LiveInput.previousKey : 0;
}

void IO_OnChar(char32_t character) {
    constexpr size_t MOST_TYPED = 1023;
    constexpr char32_t BACKSPACE = 8;
    LiveInput.keyboard.lastchar = character;
    std::u32string& text = LiveInput.keyString;
    if (text.size() >= MOST_TYPED) text.erase(0, text.size() - 1);
    if (character >= U' ')
        text += character;
    else if (character == BACKSPACE && !text.empty())
        text.pop_back();
}

// --- mouse -------------------------------------------------------------------------------------------------

void IO_OnMouseMove(int x, int y) { LiveInput.mousePosition = {x, y}; }

void IO_OnButtonDown(int button, int x, int y) {
    if (!Input_IsButton(button)) return;
    IO_OnMouseMove(x, y);
    MouseState& mouse = LiveInput.mouse;
    mouse.button = mouse.lastbutton = button;
    if (!mouse.buttons.down[button - 1]) mouse.buttons.pressed.set(button - 1);
    mouse.buttons.down.set(button - 1);
    if (button == 1) LiveInput.touching = true;
}

// A press that no input step has seen is lost with it. So each waits for a step of its own, see below.
void IO_OnButtonUp(int button, int x, int y) {
    if (!Input_IsButton(button)) return;
    IO_OnMouseMove(x, y);
    MouseState& mouse = LiveInput.mouse;
    mouse.button = 0;
    mouse.buttons.Clear(button - 1);
    mouse.buttons.released.set(button - 1);
    if (button == 1) LiveInput.touching = false;
}

void IO_OnWheelUp() { LiveInput.mouse.wheelUp = true; }
void IO_OnWheelDown() { LiveInput.mouse.wheelDown = true; }

// --- buttons that wait -------------------------------------------------------------------------------------

// A step may take longer than a click, or than several, and a touchpad or a remote desktop lets go at once.
// So that the game sees them all, each input step takes the next press or release.

namespace {

void TakeNow(const WaitingButton& event) {
    const auto [x, y] = LiveInput.mousePosition;
    (event.isDown ? IO_OnButtonDown : IO_OnButtonUp)(event.button, x, y);
}

bool WasStepSlow() {
    constexpr int64_t SLOW_STEP = 50'000;
    static int64_t lastTime = 0;
    const int64_t now = Timing_Time();
    return now - std::exchange(lastTime, now) >= SLOW_STEP;
}

// Whether clicks come faster than steps for more than a moment.
bool FallsBehind(bool wasSlow) {
    static int slowSteps = 0; // since some clicks or others wait
    if (LiveInput.waiting.empty())
        slowSteps = 0;
    else if (wasSlow && !LiveInput.waiting.front().isNew)
        ++slowSteps;
    return slowSteps >= 4; // a level that loads, and what comes after it, are fewer
}

// After a slow step the mouse may be far from where it clicked. Otherwise it is seen where it is by now, and
// so it always is in games that turn the view by the mouse: they put it back in every step, and would lose a
// part of its way.
void DecideOnPlaces(bool wasSlow) {
    const bool wasSet = Window_TakeMouseWasSet();
    for (WaitingButton& event : LiveInput.waiting) {
        event.keepsPlace = !wasSet && (wasSlow || event.keepsPlace);
        event.isNew = false;
    }
}

} // namespace

void IO_QueueButton(int button, bool isDown, int x, int y) {
    LiveInput.waiting.push_back({button, isDown, {x, y}});
}

void Input_TakeButtons() {
    // Where clicks come faster than steps, the game would answer them ever later. So with many behind it a
    // release shares its step with the next press, and with still more the oldest clicks are lost. Quick
    // steps soon make up for a few long ones.
    constexpr size_t MOST_BEHIND_RELEASE = 4, MOST_BEHIND_PRESS = 8;
    const bool wasSlow = WasStepSlow();
    const size_t more = FallsBehind(wasSlow) ? 0 : 28;
    DecideOnPlaces(wasSlow);
    LiveInput.clickedAt.reset();
    std::vector<WaitingButton>& waiting = LiveInput.waiting;
    for (bool isLate = true; isLate && !waiting.empty();) {
        const WaitingButton first = waiting.front();
        LiveInput.clickedAt = first.keepsPlace ? std::optional(first.position) : std::nullopt;
        // Games may ask for two buttons that are pressed at once.
        const auto rest = std::ranges::find_if(waiting, [&first](const WaitingButton& event) {
            return event.isDown != first.isDown || (first.keepsPlace && event.position != first.position);
        });
        std::for_each(waiting.begin(), rest, TakeNow);
        waiting.erase(waiting.begin(), rest);
        isLate = waiting.size() > more + (first.isDown ? MOST_BEHIND_PRESS : MOST_BEHIND_RELEASE);
    }
}

// They are taken first: game code cannot clear the finger that holds a key on the screen.
void Input_ForgetButtons() {
    for (const WaitingButton& event : std::exchange(LiveInput.waiting, {}))
        TakeNow(event);
    LiveInput.clickedAt.reset();
}

// Those that have come since the step began. The release of a press that the game has seen still comes, or it
// would drag things on.
void Input_ForgetNewPresses(int button) {
    std::vector<WaitingButton>& waiting = LiveInput.waiting;
    const auto firstPress = std::ranges::find_if(waiting, [button](const WaitingButton& event) {
        return event.isNew && event.isDown && event.button == button;
    });
    const auto forgotten = std::stable_partition(
        firstPress, waiting.end(), [button](const WaitingButton& event) { return event.button != button; });
    std::for_each(forgotten, waiting.end(), TakeNow);
    waiting.erase(forgotten, waiting.end());
}
