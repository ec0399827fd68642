// One gamepad as game code sees it: the values of this frame and of the one before, and the settings by which
// they are judged. Pads stay while their devices come and go, see gamepad_slots.h.
#pragma once

#include <memory>
#include <string>

#include "host/desktop/gamepads.h"

class GamepadMapping;

// Bits of a button's or an axis's index.
enum GamepadIndexBits : int {
    GAMEPAD_OTHER_KIND = 0x1000,    // an axis is read as a button, or a button as an axis
    GAMEPAD_NEGATIVE_HALF = 0x2000, // of an axis that is read as a button
    GAMEPAD_POSITIVE_HALF = 0x4000,
    GAMEPAD_NEGATED = 0x8000, // of an axis
};

class CGamepad {
  public:
    CGamepad(int slot, int buttonCount, int axisCount);

    bool IsConnected() const { return connected; }
    void SetConnected(bool now); // game code is told of a change
    void PostConnection() const;
    void Update(const HostGamepadState& state);

    // 0 while it is not connected.
    int ButtonCount() const { return connected ? int(current.buttons.size()) : 0; }
    int AxisCount() const { return connected ? int(current.axes.size()) : 0; }
    int HatCount() const { return connected ? int(current.hats.size()) : 0; }

    // What does not exist is at rest.
    bool ButtonDown(int index) const;
    bool ButtonPressed(int index) const;
    bool ButtonReleased(int index) const;
    float ButtonValue(int index) const;
    float AxisValue(int index) const;
    int HatValue(int hat) const;

    void SetVibration(float left, float right);

    std::string description;
    std::string guid; // empty in the standard slots
    std::shared_ptr<const GamepadMapping> mapping;
    float buttonThreshold = 0.5f;
    float axisDeadZone = 0;
    float vibrationLeft = 0, vibrationRight = 0;

  private:
    bool IsDown(const HostGamepadState& state, int index) const;
    float ReadButton(const HostGamepadState& state, int index) const; // not a number where there is none

    int slot;
    bool connected = false;
    HostGamepadState current, previous;
};
