// Gamepads as game code sees them. Nearly all functions take a slot first; one that does not exist is no
// error.
#include <functional>

#include "core/consoles.h"
#include "input/builtin_tables.h"
#include "input/gamepads/gamepad_mappings.h"
#include "input/gamepads/gamepad_slots.h"
#include "script/builtin_parameters.h"
#include "script/errors.h"

namespace {

// --- facts and settings ---

template<auto Member> double Ask(int32_t slot) {
    const CGamepad* pad = Gamepad_Get(slot);
    return pad ? double(std::invoke(Member, *pad)) : 0;
}

std::string GetDescription(int32_t slot) { return Gamepad_Get(slot) ? Gamepad_Get(slot)->description : ""; }

double SetFraction(int32_t slot, float CGamepad::*setting, float value, const char* name) {
    CGamepad* pad = Gamepad_Get(slot);
    if (!pad) return 0;
    if (value >= 0 && value <= 1)
        pad->*setting = value;
    else
        Error_Raise("%s is outside the accepted range", name);
    return 0;
}
double SetThreshold(int32_t slot, float value) {
    return SetFraction(slot, &CGamepad::buttonThreshold, value, "Button threshold");
}
double SetDeadZone(int32_t slot, float value) {
    return SetFraction(slot, &CGamepad::axisDeadZone, value, "Axis dead zone");
}

// --- values and motors ---

int SameNumber(int, int hat) { return hat; }

template<auto Question, int (*Map)(int slot, int code)> double Read(int32_t slot, int32_t code) {
    Gamepad_WarnIfUnsupported();
    const CGamepad* pad = Gamepad_Get(slot);
    return pad ? double((pad->*Question)(Map(slot, code))) : 0;
}

double SetVibration(int32_t slot, float left, float right) {
    Gamepad_WarnIfUnsupported();
    if (CGamepad* pad = Gamepad_Get(slot)) pad->SetVibration(left, right);
    return 0;
}

// --- lights and options, which only the pads of other machines have ---

double SetColour(int32_t, int32_t) {
    Gamepad_WarnIfUnsupported();
    return 0;
}

void RefuseOption(const char* verb, const RValue* args) {
    Gamepad_WarnIfUnsupported();
    const int32_t slot = Arg_GetInt32(args, 0);
    if (Gamepad_Get(slot))
        DebugConsole.Output("%s option '%s' for gamepad %d.\n", verb, RValue_GetText(args[1]), slot);
}
void SetOption(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    RefuseOption("Failed to set", args);
    result = RValue::Bool(false);
}
void GetOption(RValue&, CInstance*, CInstance*, int, RValue* args) { RefuseOption("Could not get", args); }

// --- mappings ---

constexpr char NO_SUCH_SLOT[] = "device index out of range";

std::string GetGuid(int32_t slot) {
    const CGamepad* pad = Gamepad_Get(slot);
    return !pad ? NO_SUCH_SLOT : pad->guid.empty() ? "none" : pad->guid;
}
std::string GetMapping(int32_t slot) {
    const CGamepad* pad = Gamepad_Get(slot);
    return !pad ? NO_SUCH_SLOT : pad->mapping ? pad->mapping->ToText() : "no mapping";
}
void TestMapping(int32_t slot, std::string_view line) {
    if (CGamepad* pad = Gamepad_Get(slot)) pad->mapping = GamepadMapping_Parse(line);
}
void RemoveMapping(int32_t slot) {
    if (CGamepad* pad = Gamepad_Get(slot)) pad->mapping.reset();
}
int AddMappingFile(std::string_view name) { return GamepadMapping_LoadFile(name.data()); }
void AddMapping(std::string_view line) {
    if (!GamepadMapping_Add(line)) DebugConsole.Output("Unable to parse mapping string - %s\n", line.data());
}

constexpr BuiltinRow ROWS[] = {
    {"gamepad_is_supported", PlainRoutine<Gamepad_IsSupported>, 0},
    {"gamepad_get_device_count", PlainRoutine<Gamepad_Count>, 0},
    {"gamepad_is_connected", PlainRoutine<Ask<&CGamepad::IsConnected>>, 1},
    {"gamepad_get_description", PlainRoutine<GetDescription>, 1},
    {"gamepad_get_button_threshold", PlainRoutine<Ask<&CGamepad::buttonThreshold>>, 1},
    {"gamepad_set_button_threshold", PlainRoutine<SetThreshold>, 2},
    {"gamepad_get_axis_deadzone", PlainRoutine<Ask<&CGamepad::axisDeadZone>>, 1},
    {"gamepad_set_axis_deadzone", PlainRoutine<SetDeadZone>, 2},
    {"gamepad_button_count", PlainRoutine<Ask<&CGamepad::ButtonCount>>, 1},
    {"gamepad_button_check", PlainRoutine<Read<&CGamepad::ButtonDown, Gamepad_MapButton>>, 2},
    {"gamepad_button_check_pressed", PlainRoutine<Read<&CGamepad::ButtonPressed, Gamepad_MapButton>>, 2},
    {"gamepad_button_check_released", PlainRoutine<Read<&CGamepad::ButtonReleased, Gamepad_MapButton>>, 2},
    {"gamepad_button_value", PlainRoutine<Read<&CGamepad::ButtonValue, Gamepad_MapButton>>, 2},
    {"gamepad_axis_count", PlainRoutine<Ask<&CGamepad::AxisCount>>, 1},
    {"gamepad_axis_value", PlainRoutine<Read<&CGamepad::AxisValue, Gamepad_MapAxis>>, 2},
    {"gamepad_hat_count", PlainRoutine<Ask<&CGamepad::HatCount>>, 1},
    {"gamepad_hat_value", PlainRoutine<Read<&CGamepad::HatValue, SameNumber>>, 2},
    {"gamepad_get_guid", PlainRoutine<GetGuid>, 1},
    {"gamepad_get_mapping", PlainRoutine<GetMapping>, 1},
    {"gamepad_test_mapping", PlainRoutine<TestMapping>, 2},
    {"gamepad_remove_mapping", PlainRoutine<RemoveMapping>, 1},
    {"gamepad_add_hardware_mapping_from_file", PlainRoutine<AddMappingFile>, 1},
    {"gamepad_add_hardware_mapping_from_string", PlainRoutine<AddMapping>, 1},
    {"gamepad_get_hardware_mappings", PlainRoutine<GamepadMapping_ListAsText>, 0},
    {"gamepad_set_vibration", PlainRoutine<SetVibration>, 3},
    {"gamepad_set_colour", PlainRoutine<SetColour>, 2},
    {"gamepad_set_color", PlainRoutine<SetColour>, 2},
    {"gamepad_set_option", SetOption, 3},
    {"gamepad_get_option", GetOption, 2},
};

} // namespace

BuiltinTable Gamepad_Builtins() { return ROWS; }
