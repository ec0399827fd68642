#include "host/desktop/gamepads.h"

#include <SDL.h>
#include <algorithm>

#include "host/desktop/joysticks.h"

bool Host_StartGamepads() {
    return Host_StartJoysticks() &&
           (SDL_WasInit(SDL_INIT_GAMECONTROLLER) || SDL_InitSubSystem(SDL_INIT_GAMECONTROLLER) == 0);
}

std::vector<int> Host_ListGamepads() {
    std::vector<int> numbers;
    for (int place = 0; place < SDL_NumJoysticks(); ++place)
        numbers.push_back(SDL_JoystickGetDeviceInstanceID(place));
    return numbers;
}

void Host_PollGamepads() { SDL_JoystickUpdate(); }

struct HostGamepad::Handles {
    SDL_Joystick* joystick;
    SDL_GameController* controller; // null for a device that the library does not know
};

std::unique_ptr<HostGamepad> HostGamepad::Open(int number) {
    const std::vector<int> numbers = Host_ListGamepads();
    const int place = int(std::ranges::find(numbers, number) - numbers.begin());
    SDL_Joystick* joystick = SDL_JoystickOpen(place);
    if (!joystick) return nullptr;
    SDL_GameController* controller = SDL_IsGameController(place) ? SDL_GameControllerOpen(place) : nullptr;
    return std::unique_ptr<HostGamepad>(
        new HostGamepad(std::make_unique<Handles>(Handles{joystick, controller})));
}

HostGamepad::HostGamepad(std::unique_ptr<Handles> handles) : handles(std::move(handles)) {}

HostGamepad::~HostGamepad() {
    if (handles->controller) SDL_GameControllerClose(handles->controller);
    SDL_JoystickClose(handles->joystick);
}

int HostGamepad::Number() const { return SDL_JoystickInstanceID(handles->joystick); }
uint16_t HostGamepad::Vendor() const { return SDL_JoystickGetVendor(handles->joystick); }
uint16_t HostGamepad::Product() const { return SDL_JoystickGetProduct(handles->joystick); }
bool HostGamepad::IsAttached() const { return SDL_JoystickGetAttached(handles->joystick); }
bool HostGamepad::IsKnown() const { return handles->controller != nullptr; }

std::string HostGamepad::Name() const {
    const char* name = SDL_JoystickName(handles->joystick);
    return name ? name : "";
}

HostGamepadKind HostGamepad::Kind() const {
    switch (SDL_JoystickGetType(handles->joystick)) {
    case SDL_JOYSTICK_TYPE_GAMECONTROLLER:
        return HostGamepadKind::pad;
    case SDL_JOYSTICK_TYPE_WHEEL:
        return HostGamepadKind::wheel;
    case SDL_JOYSTICK_TYPE_ARCADE_STICK:
        return HostGamepadKind::arcadeStick;
    case SDL_JOYSTICK_TYPE_FLIGHT_STICK:
        return HostGamepadKind::flightStick;
    case SDL_JOYSTICK_TYPE_DANCE_PAD:
        return HostGamepadKind::dancePad;
    case SDL_JOYSTICK_TYPE_GUITAR:
        return HostGamepadKind::guitar;
    case SDL_JOYSTICK_TYPE_DRUM_KIT:
        return HostGamepadKind::drums;
    case SDL_JOYSTICK_TYPE_ARCADE_PAD:
        return HostGamepadKind::arcadePad;
    default:
        return HostGamepadKind::other;
    }
}

std::string HostGamepad::Mapping() const {
    char* line = IsKnown() ? SDL_GameControllerMapping(handles->controller) : nullptr;
    std::string mapping = line ? line : "";
    SDL_free(line);
    return mapping;
}

void HostGamepad::ReadRaw(HostGamepadState& state) const {
    SDL_Joystick* joystick = handles->joystick;
    state.buttons.resize(std::max(SDL_JoystickNumButtons(joystick), 0));
    state.axes.resize(std::max(SDL_JoystickNumAxes(joystick), 0));
    state.hats.resize(std::max(SDL_JoystickNumHats(joystick), 0));
    for (int button = 0; button < std::ssize(state.buttons); ++button)
        state.buttons[button] = SDL_JoystickGetButton(joystick, button) != 0;
    for (int axis = 0; axis < std::ssize(state.axes); ++axis)
        state.axes[axis] = std::max(SDL_JoystickGetAxis(joystick, axis) / 32767.0f, -1.0f);
    for (int hat = 0; hat < std::ssize(state.hats); ++hat)
        state.hats[hat] = SDL_JoystickGetHat(joystick, hat);
}

// In the steps that games know: a trigger is a byte, a stick has 16 bits.
void HostGamepad::ReadStandard(HostGamepadState& state) const {
    SDL_GameController* pad = handles->controller;
    const auto button = [pad](SDL_GameControllerButton which) {
        return float(SDL_GameControllerGetButton(pad, which));
    };
    const auto trigger = [pad](SDL_GameControllerAxis which) {
        return float(std::max<int>(SDL_GameControllerGetAxis(pad, which), 0) >> 7) / 256;
    };
    const auto stick = [pad](SDL_GameControllerAxis which, int direction) {
        return float(std::min(SDL_GameControllerGetAxis(pad, which) * direction, 32767)) / 32768;
    };
    state.buttons = {button(SDL_CONTROLLER_BUTTON_DPAD_UP),
                     button(SDL_CONTROLLER_BUTTON_DPAD_DOWN),
                     button(SDL_CONTROLLER_BUTTON_DPAD_LEFT),
                     button(SDL_CONTROLLER_BUTTON_DPAD_RIGHT),
                     button(SDL_CONTROLLER_BUTTON_START),
                     button(SDL_CONTROLLER_BUTTON_BACK),
                     button(SDL_CONTROLLER_BUTTON_LEFTSTICK),
                     button(SDL_CONTROLLER_BUTTON_RIGHTSTICK),
                     button(SDL_CONTROLLER_BUTTON_LEFTSHOULDER),
                     button(SDL_CONTROLLER_BUTTON_RIGHTSHOULDER),
                     trigger(SDL_CONTROLLER_AXIS_TRIGGERLEFT),
                     trigger(SDL_CONTROLLER_AXIS_TRIGGERRIGHT),
                     button(SDL_CONTROLLER_BUTTON_A),
                     button(SDL_CONTROLLER_BUTTON_B),
                     button(SDL_CONTROLLER_BUTTON_X),
                     button(SDL_CONTROLLER_BUTTON_Y)};
    state.axes = {stick(SDL_CONTROLLER_AXIS_LEFTX, 1), stick(SDL_CONTROLLER_AXIS_LEFTY, -1),
                  stick(SDL_CONTROLLER_AXIS_RIGHTX, 1), stick(SDL_CONTROLLER_AXIS_RIGHTY, -1)};
    state.hats.clear();
}

void HostGamepad::Rumble(float left, float right) {
    constexpr Uint32 MILLISECONDS = 1000; // so that a game that hangs leaves the pad in peace
    SDL_JoystickRumble(handles->joystick, Uint16(left * 65535), Uint16(right * 65535), MILLISECONDS);
}
