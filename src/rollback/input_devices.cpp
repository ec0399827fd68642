#include "rollback/input_devices.h"

#include "graphics/window/window_services.h"
#include "input/gamepads/gamepad_slots.h"
#include "input/input_state.h"

using enum InputSource;

InputSource InputSource_Of(int32_t constant) {
    constexpr int MOUSE_BUTTONS = 5, FIRST_TRIGGER = 32775, TRIGGERS = 2, FIRST_COORDINATE = 40960;
    constexpr InputSource COORDINATES[] = {roomX, roomY, windowX, windowY};
    const auto isAmong = [=](int first, int count) { return constant >= first && constant < first + count; };
    if (isAmong(1, MOUSE_BUTTONS)) return mouseButton;
    if (isAmong(FIRST_TRIGGER, TRIGGERS)) return padTrigger;
    if (isAmong(GAMEPAD_FIRST_BUTTON, GAMEPAD_BUTTONS)) return padButton;
    if (isAmong(GAMEPAD_FIRST_AXIS, GAMEPAD_AXES)) return padAxis;
    if (isAmong(FIRST_COORDINATE, std::size(COORDINATES))) return COORDINATES[constant - FIRST_COORDINATE];
    return key;
}

namespace {

constexpr int MOUSE = 0, PAD = 0;

const CGamepad* ConnectedPad() {
    const CGamepad* pad = Gamepad_Get(PAD);
    return pad && pad->IsConnected() ? pad : nullptr;
}

} // namespace

SwitchReading InputDevices_ReadSwitch(int32_t constant) {
    const InputSource source = InputSource_Of(constant);
    if (source == key) return {IO_KeyDown(constant), IO_KeyPressed(constant), IO_KeyReleased(constant)};
    if (source == mouseButton)
        return {IO_ButtonDown(constant, MOUSE), IO_ButtonPressed(constant, MOUSE),
                IO_ButtonReleased(constant, MOUSE)};
    const CGamepad* pad = ConnectedPad();
    if (!pad) return {};
    const int button = Gamepad_MapButton(PAD, constant);
    return {pad->ButtonDown(button), pad->ButtonPressed(button), pad->ButtonReleased(button)};
}

std::optional<float> InputDevices_ReadAnalog(int32_t constant) {
    const CGamepad* pad = ConnectedPad();
    if (!pad) return std::nullopt;
    return InputSource_Of(constant) == padTrigger ? pad->ButtonValue(Gamepad_MapButton(PAD, constant))
                                                  : pad->AxisValue(Gamepad_MapAxis(PAD, constant));
}

int InputSource_MouseCoordinate(InputSource source, int inWindowX, int inWindowY) {
    int x = inWindowX, y = inWindowY;
    if (source == roomX || source == roomY) Window_ToRoomViaViews(inWindowX, inWindowY, x, y);
    return InputSource_IsMouseX(source) ? x : y;
}
