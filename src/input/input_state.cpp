#include "input/input_state.h"

#include <algorithm>
#include <utility>

#include "core/text/text_encodings.h"
#include "graphics/device/device.h"
#include "graphics/upcalls.h"
#include "graphics/window/window_services.h"
#include "host/desktop/events.h"
#include "host/os/process.h"
#include "input/gamepads/gamepad_slots.h"
#include "input/input_events.h"
#include "input/io_state.h"
#include "input/recording/input_file.h"
#include "input/recording/input_playback.h"
#include "input/virtual_keys/virtual_keys.h"
#include "room/cameras/gui_transform.h"

IOState FrameInput;

namespace {

bool GameIsNew = true; // no frame has asked for input yet

} // namespace

// --- start and end -----------------------------------------------------------------------------------------

void IO_Init() {
    FrameInput = {};
    IO_Clear();
    LiveInput.touching = false;
    IO_ResetKeyMap();
    Joystick_Detect();
    InputFile_Open();
    GameIsNew = true;
}

void IO_Shutdown() {
    Gamepad_Shutdown();
    InputFile_Close();
    InputPlayback_Shutdown();
    VirtualKeys_FreeAll();
}

// --- the input step ----------------------------------------------------------------------------------------

namespace {

// What the player did while the game was loading does not concern it.
void ForgetLoadingTime() {
    LiveInput.keyboard = FrameInput.keyboard;
    LiveInput.keyString = FrameInput.keyString;
    Input_ForgetButtons();
    LiveInput.mouse = FrameInput.devices[0];
}

// The window has told nothing of the mouse yet. One that is elsewhere counts as just having left.
void FindMouse() {
    // The window had no frame when game code set it, and has moved since.
    if (const auto asked = GameDisplay.mouseAsked) Window_MouseSet(asked->x, asked->y);
    const auto [width, height] = GameDisplay.windowSize;
    IO_OnMouseMove(std::clamp(Display_GetMouseX() - Window_GetX(), 0, width - 1),
                   std::clamp(Display_GetMouseY() - Window_GetY(), 0, height - 1));
}

// The window tells of Shift, but not of which one.
void AddShiftSide(int side) {
    auto& [down, pressed, released] = LiveInput.keyboard.keys;
    const bool wasDown = FrameInput.keyboard.keys.down[side];
    const bool isDown = down[KEY_SHIFT] && Host_IsKeyDown(side);
    down[side] = isDown;
    pressed[side] = isDown && !wasDown;
    released[side] = !isDown && wasDown;
}

void Poll() {
    if (std::exchange(GameIsNew, false)) {
        ForgetLoadingTime();
        if (Host_HasDisplay()) FindMouse();
    }
    AddShiftSide(KEY_LEFT_SHIFT);
    AddShiftSide(KEY_RIGHT_SHIFT);
    FrameInput.keyboard = LiveInput.keyboard;
    FrameInput.keyString = LiveInput.keyString;
    FrameInput.devices[0] = LiveInput.mouse;
    FrameInput.positions[0] = LiveInput.clickedAt.value_or(LiveInput.mousePosition);
}

void BeginNotes() {
    LiveInput.keyboard.keys.ForgetChanges();
    LiveInput.mouse.ForgetChanges();
}

} // namespace

void IO_Update() {
    FrameInput.keyboard.keys.ForgetChanges();
    for (MouseState& device : FrameInput.devices)
        device.ForgetChanges();
    Input_TakeButtons();
    if (InputFile_IsPlayedBack()) return InputFile_ReadFrame();
    Poll();
    BeginNotes();
    Gamepad_Update();
    VirtualKeys_Update(LiveInput.touching ? std::optional(FrameInput.positions[0]) : std::nullopt);
    InputPlayback_Update();
    InputFile_WriteFrame();
}

GuiPoint GUI_TransformPoint(HostPoint inWindow) {
    const auto x = static_cast<float>(inWindow.x), y = static_cast<float>(inWindow.y);
    const Matrix& toGui = GUIInverseMatrix;
    return {x * toGui[0] + y * toGui[4] + toGui[12], x * toGui[1] + y * toGui[5] + toGui[13]};
}

bool IO_FollowLeftButton(int& x, int& y) {
    Input_TakeButtons();
    const HostPoint position = LiveInput.clickedAt.value_or(LiveInput.mousePosition);
    x = position.x;
    y = position.y;
    return LiveInput.mouse.buttons.down[0];
}

void Input_GetMousePosition(int device, int& x, int& y) {
    const HostPoint position = Input_IsDevice(device) ? FrameInput.positions[device] : HostPoint{};
    x = position.x;
    y = position.y;
}

// --- questions ---------------------------------------------------------------------------------------------

namespace {

bool Holds(const std::bitset<INPUT_KEYS>& keys, int key) { return Input_IsKey(key) && keys[key]; }

using ButtonStates = SwitchStates<INPUT_BUTTONS>;
bool Holds(std::bitset<INPUT_BUTTONS> ButtonStates::*buttons, int button, int device) {
    return Input_IsButton(button) && Input_IsDevice(device) &&
           (FrameInput.devices[device].buttons.*buttons)[button - 1];
}

} // namespace

bool IO_KeyDown(int key) { return Holds(FrameInput.keyboard.keys.down, key); }
bool IO_KeyPressed(int key) { return Holds(FrameInput.keyboard.keys.pressed, key); }
bool IO_KeyReleased(int key) { return Holds(FrameInput.keyboard.keys.released, key); }

bool IO_ButtonDown(int button, int device) { return Holds(&ButtonStates::down, button, device); }
bool IO_ButtonPressed(int button, int device) { return Holds(&ButtonStates::pressed, button, device); }
bool IO_ButtonReleased(int button, int device) { return Holds(&ButtonStates::released, button, device); }

bool IO_WheelUp(int device) { return Input_IsDevice(device) && FrameInput.devices[device].wheelUp; }
bool IO_WheelDown(int device) { return Input_IsDevice(device) && FrameInput.devices[device].wheelDown; }

// --- what game code may write ------------------------------------------------------------------------------

int IO_GetKey() { return FrameInput.keyboard.key; }
void IO_SetKey(int key) {
    if (Input_IsKey(key)) FrameInput.keyboard.key = key;
}

int IO_GetLastKey() { return FrameInput.keyboard.lastkey; }
void IO_SetLastKey(int key) {
    FrameInput.keyboard.lastkey = LiveInput.keyboard.lastkey = key;
    LiveInput.keyboard.key = 0;
}

char32_t IO_GetLastChar() { return FrameInput.keyboard.lastchar; }
void IO_SetLastChar(char32_t character) {
    FrameInput.keyboard.lastchar = LiveInput.keyboard.lastchar = character;
}

std::string IO_GetKeyString() {
    std::string text(FrameInput.keyString.size() * 4, 0);
    char* end = text.data();
    for (char32_t character : FrameInput.keyString)
        UTF8_Encode(end, static_cast<int32_t>(character));
    text.resize(end - text.data());
    return text;
}
void IO_SetKeyString(const char* text) {
    constexpr size_t MOST_SET = 1024;
    std::u32string& typed = FrameInput.keyString;
    typed.clear();
    while (*text && typed.size() < MOST_SET)
        typed += static_cast<char32_t>(UTF8_Decode(text));
    LiveInput.keyString = typed;
}

int IO_GetMouseButton(int device) { return Input_IsDevice(device) ? FrameInput.devices[device].button : 0; }
void IO_SetMouseButton(int button, int device) {
    if (Input_IsButton(button) && Input_IsDevice(device)) FrameInput.devices[device].button = button;
}
int IO_GetMouseLastButton(int device) {
    return Input_IsDevice(device) ? FrameInput.devices[device].lastbutton : 0;
}
void IO_SetMouseLastButton(int button, int device) {
    if (Input_IsButton(button) && Input_IsDevice(device)) FrameInput.devices[device].lastbutton = button;
}

// --- forgetting --------------------------------------------------------------------------------------------

void IO_ClearKey(int key) {
    if (!Input_IsKey(key)) return;
    FrameInput.keyboard.keys.Clear(key);
    LiveInput.keyboard.keys.Clear(key);
}

void IO_ClearButton(int button, int device) {
    if (!Input_IsButton(button) || !Input_IsDevice(device)) return;
    FrameInput.devices[device].buttons.Clear(button - 1);
    if (device != 0) return;
    Input_ForgetNewPresses(button);
    LiveInput.mouse.buttons.Clear(button - 1);
}

void IO_ClearKeyboard() { FrameInput.keyboard = LiveInput.keyboard = {}; }

void IO_ClearMouseDevice(int device) {
    if (!Input_IsDevice(device)) return;
    FrameInput.devices[device] = {};
    if (device != 0) return;
    Input_ForgetButtons();
    LiveInput.mouse = {};
}

void IO_Clear() {
    FrameInput.keyString.clear();
    LiveInput.keyString.clear();
    IO_ClearKeyboard();
    IO_ClearMouseDevice(0);
}
