// What the window tells of keys and mouse, noted for the next input step.
#include <numeric>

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

// A click between two frames reaches the game as the release only.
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
