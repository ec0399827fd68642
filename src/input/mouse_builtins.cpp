// The mouse as game code sees it. Of the ten devices only the first one lives on a desktop machine.
#include <cmath>

#include "graphics/window/window_services.h"
#include "host/desktop/events.h"
#include "input/builtin_tables.h"
#include "input/input_state.h"
#include "input/io_state.h"
#include "value/arguments.h"

namespace {

// --- buttons ---

// In place of a button, games can ask for none and for any.
constexpr int NO_BUTTON = 0, ANY_BUTTON = -1;

using ButtonSet = std::bitset<INPUT_BUTTONS> SwitchStates<INPUT_BUTTONS>::*;

bool IsButton(ButtonSet states, int32_t device, int32_t button) {
    if (!Input_IsDevice(device)) return button == NO_BUTTON;
    const auto& buttons = FrameInput.devices[device].buttons.*states;
    if (button == NO_BUTTON) return buttons.none();
    if (button == ANY_BUTTON) return buttons.any();
    return Input_IsButton(button) && buttons[button - 1];
}

template<ButtonSet States>
void mouse_check_button(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(IsButton(States, 0, Arg_GetInt32(args, 0)));
}
template<ButtonSet States>
void device_mouse_check_button(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(IsButton(States, Arg_GetInt32(args, 0), Arg_GetInt32(args, 1)));
}

template<bool (*IsTurned)(int device)> void CheckWheel(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Real(IsTurned(0));
}

void mouse_clear(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const int32_t which = Arg_GetInt32(args, 0);
    Runner_ProcessMessages();
    for (int button = 1; button <= INPUT_BUTTONS; ++button)
        if (which == button || which == ANY_BUTTON) IO_ClearButton(button, 0);
}

// --- places ---

template<int (*Read)(int device)> void ReadInRoom(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(Read(Arg_GetInt32(args, 0)));
}

template<int HostPoint::*Axis> void ReadInWindow(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const int32_t device = Arg_GetInt32(args, 0);
    result = RValue::Real(Input_IsDevice(device) ? FrameInput.positions[device].*Axis : 0);
}

template<float GuiPoint::*Axis> void ReadInGui(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const int32_t device = Arg_GetInt32(args, 0);
    if (!Input_IsDevice(device)) return;
    result = RValue::Real(std::floor(GUI_TransformPoint(FrameInput.positions[device]).*Axis));
}

using States = SwitchStates<INPUT_BUTTONS>;
constexpr BuiltinRow ROWS[] = {
    {"mouse_check_button", mouse_check_button<&States::down>, 1},
    {"mouse_check_button_pressed", mouse_check_button<&States::pressed>, 1},
    {"mouse_check_button_released", mouse_check_button<&States::released>, 1},
    {"mouse_wheel_up", CheckWheel<IO_WheelUp>, 0},
    {"mouse_wheel_down", CheckWheel<IO_WheelDown>, 0},
    {"mouse_clear", mouse_clear, 1},
    {"device_mouse_dbclick_enable", Input_ForOtherMachines, 0},
    {"browser_input_capture", Input_ForOtherMachines, 1},

    // Each of these has two names, but for the last two.
    {"device_mouse_check_button", device_mouse_check_button<&States::down>, 2},
    {"Wuzu_MouseCheckButton", device_mouse_check_button<&States::down>, 2},
    {"device_mouse_check_button_pressed", device_mouse_check_button<&States::pressed>, 2},
    {"Wuzu_MouseCheckButtonPressed", device_mouse_check_button<&States::pressed>, 2},
    {"device_mouse_check_button_released", device_mouse_check_button<&States::released>, 2},
    {"Wuzu_MouseCheckButtonReleased", device_mouse_check_button<&States::released>, 2},
    {"device_mouse_x", ReadInRoom<Window_ViewsMouseGetX>, 1},
    {"Wuzu_MouseX", ReadInRoom<Window_ViewsMouseGetX>, 1},
    {"device_mouse_y", ReadInRoom<Window_ViewsMouseGetY>, 1},
    {"Wuzu_MouseY", ReadInRoom<Window_ViewsMouseGetY>, 1},
    {"device_mouse_raw_x", ReadInWindow<&HostPoint::x>, 1},
    {"Wuzu_MouseXRaw", ReadInWindow<&HostPoint::x>, 1},
    {"device_mouse_raw_y", ReadInWindow<&HostPoint::y>, 1},
    {"Wuzu_MouseYRaw", ReadInWindow<&HostPoint::y>, 1},
    {"device_mouse_x_to_gui", ReadInGui<&GuiPoint::x>, 1},
    {"device_mouse_y_to_gui", ReadInGui<&GuiPoint::y>, 1},
};

} // namespace

BuiltinTable Mouse_Builtins() { return ROWS; }
