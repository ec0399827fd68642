// What the input state is made of, for the files of this folder: the state that a frame sees, and the notes
// of what the window has told since.
#pragma once

#include <bitset>
#include <cstddef>
#include <optional>
#include <string>
#include <vector>

#include "host/desktop/window.h"

constexpr int INPUT_KEYS = 256;
constexpr int INPUT_DEVICES = 10;
constexpr int INPUT_BUTTONS = 5;

// Keys or buttons. Pressed and released tell what happened since the frame before.
template<size_t Count> struct SwitchStates {
    std::bitset<Count> down, pressed, released;

    void Clear(size_t number) {
        down.reset(number);
        pressed.reset(number);
        released.reset(number);
    }
    void ForgetChanges() {
        pressed.reset();
        released.reset();
    }
};

struct KeyboardState {
    SwitchStates<INPUT_KEYS> keys;
    int key = 0; // held most recently
    int lastkey = 0;
    char32_t lastchar = 0;
    bool anyPressed = false, anyReleased = false, anyDown = false; // besides the keys; only replays set them
};

struct MouseState {
    SwitchStates<INPUT_BUTTONS> buttons; // the first one is button 1
    int button = 0;
    int lastbutton = 0;
    bool wheelUp = false, wheelDown = false;

    void ForgetChanges() {
        buttons.ForgetChanges();
        wheelUp = wheelDown = false;
    }
};

// What a frame sees.
struct IOState {
    KeyboardState keyboard;
    std::u32string keyString;
    MouseState devices[INPUT_DEVICES];
    HostPoint positions[INPUT_DEVICES]; // in the window
};
extern IOState FrameInput;

// A press or release that no input step has taken yet.
struct WaitingButton {
    int button;
    bool isDown;
    HostPoint position;      // of the mouse at that moment
    bool isNew = true;       // no input step has seen it waiting
    bool keepsPlace = false; // the step that takes it sees the mouse there
};

// What the window has told. Pressed and released mean: since the last input step.
struct IOLiveState {
    KeyboardState keyboard;
    int previousKey = 0; // that was held when the latest one went down
    std::u32string keyString;
    MouseState mouse;
    HostPoint mousePosition;
    std::vector<WaitingButton> waiting; // the oldest first
    std::optional<HostPoint> clickedAt; // where the next step sees the mouse, if not where it is
    bool touching = false;              // the left button as a finger, which game code cannot clear
};
extern IOLiveState LiveInput;

void Input_TakeButtons();   // the next of those that wait
void Input_ForgetButtons(); // all of them
void Input_ForgetNewPresses(int button);

struct GuiPoint {
    float x, y;
};
GuiPoint GUI_TransformPoint(HostPoint inWindow);

constexpr bool Input_IsKey(int key) { return key >= 0 && key < INPUT_KEYS; }
constexpr bool Input_IsButton(int button) { return button >= 1 && button <= INPUT_BUTTONS; }
constexpr bool Input_IsDevice(int device) { return device >= 0 && device < INPUT_DEVICES; }
