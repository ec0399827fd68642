// What the constants of an input definition stand for, and what this machine's keyboard, mouse and first
// gamepad say of them in the current frame.
#pragma once

#include <cstdint>
#include <optional>

enum class InputSource { key, mouseButton, padButton, padTrigger, padAxis, roomX, roomY, windowX, windowY };

InputSource InputSource_Of(int32_t constant); // what is nothing else is a key
inline bool InputSource_IsSwitch(InputSource source) { return source <= InputSource::padButton; }
inline bool InputSource_IsMouseX(InputSource source) {
    return source == InputSource::roomX || source == InputSource::windowX;
}
inline bool InputSource_IsMouseY(InputSource source) {
    return source == InputSource::roomY || source == InputSource::windowY;
}

struct SwitchReading {
    bool down = false, pressed = false, released = false;
};
SwitchReading InputDevices_ReadSwitch(int32_t constant);
std::optional<float> InputDevices_ReadAnalog(int32_t constant); // a trigger or an axis; nothing without a pad

// One of the four coordinates of a mouse that stands at this place of the window.
int InputSource_MouseCoordinate(InputSource source, int inWindowX, int inWindowY);
