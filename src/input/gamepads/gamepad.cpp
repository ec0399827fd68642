#include "input/gamepads/gamepad.h"

#include <algorithm>
#include <cmath>

#include "data/structures/ds_maps.h"
#include "network/async_events.h"

CGamepad::CGamepad(int slot, int buttonCount, int axisCount) : slot(slot) {
    current.buttons.resize(buttonCount);
    current.axes.resize(axisCount);
    previous = current;
}

void CGamepad::SetConnected(bool now) {
    if (connected == now) return;
    connected = now;
    PostConnection();
    if (connected) return;
    std::ranges::fill(current.buttons, 0);
    std::ranges::fill(current.axes, 0);
    std::ranges::fill(current.hats, 0);
    previous = current;
}

void CGamepad::PostConnection() const {
    AsyncEvent_Post(DsMap_CreateWithValues({{"event_type", connected ? "gamepad discovered" : "gamepad lost"},
                                            {"pad_index", slot}}),
                    ASYNC_SYSTEM);
}

void CGamepad::Update(const HostGamepadState& state) {
    std::swap(previous, current);
    current = state;
    previous.buttons.resize(state.buttons.size());
    previous.axes.resize(state.axes.size());
}

// --- buttons ---

float CGamepad::ReadButton(const HostGamepadState& state, int index) const {
    if (index < 0) return NAN;
    if (!(index & GAMEPAD_OTHER_KIND)) return index < std::ssize(state.buttons) ? state.buttons[index] : NAN;
    const int axis = index & ~(GAMEPAD_OTHER_KIND | GAMEPAD_NEGATIVE_HALF | GAMEPAD_POSITIVE_HALF);
    if (axis >= std::ssize(state.axes)) return NAN;
    const float value = index & GAMEPAD_NEGATIVE_HALF ? -state.axes[axis] : state.axes[axis];
    return value > axisDeadZone ? value : 0;
}

bool CGamepad::IsDown(const HostGamepadState& state, int index) const {
    return ReadButton(state, index) >= buttonThreshold;
}

bool CGamepad::ButtonDown(int index) const { return IsDown(current, index); }
bool CGamepad::ButtonPressed(int index) const { return IsDown(current, index) && !IsDown(previous, index); }
bool CGamepad::ButtonReleased(int index) const { return !IsDown(current, index) && IsDown(previous, index); }

float CGamepad::ButtonValue(int index) const {
    const float value = ReadButton(current, index);
    return std::isnan(value) ? 0 : value;
}

// --- axes, hats and motors ---

namespace {

// What lies outside the zone is stretched, so that a stick still reaches every value.
float WithoutDeadZone(float value, float zone) {
    if (zone <= 0) return value;
    if (std::abs(value) < zone) return 0;
    const float size = zone >= 1 ? 1 : (std::abs(value) - zone) / (1 - zone);
    return value >= 0 ? size : -size;
}

float Strength(float wanted) { return wanted > 0 ? std::min(wanted, 1.0f) : 0; }

} // namespace

float CGamepad::AxisValue(int index) const {
    if (index < 0) return 0;
    if (index & GAMEPAD_OTHER_KIND) return ButtonValue(index & ~GAMEPAD_OTHER_KIND);
    const int axis = index & ~GAMEPAD_NEGATED;
    if (axis >= std::ssize(current.axes)) return 0;
    const float value = WithoutDeadZone(current.axes[axis], axisDeadZone);
    return index & GAMEPAD_NEGATED ? 0 - value : value; // never the negative zero, which shows as "-0"
}

int CGamepad::HatValue(int hat) const {
    return hat >= 0 && hat < std::ssize(current.hats) ? current.hats[hat] : 0;
}

void CGamepad::SetVibration(float left, float right) {
    vibrationLeft = Strength(left);
    vibrationRight = Strength(right);
}
