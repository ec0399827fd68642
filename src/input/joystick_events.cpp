// Two joysticks can move a game by events, which count among those of the mouse.
#include <utility>

#include "host/desktop/joysticks.h"
#include "input/input_events.h"
#include "object/events.h"

bool JoystickEventsOff = false;

namespace {

bool DetectionPending = true;

constexpr int BUTTONS_WITH_EVENTS = 8;

struct JoystickEvents {
    int left, firstButton;
    int right = left + 1, up = left + 2, down = left + 3;
};
constexpr JoystickEvents JOYSTICKS[] = {{MOUSE_JOYSTICK_1, MOUSE_JOYSTICK_1_BUTTON},
                                        {MOUSE_JOYSTICK_2, MOUSE_JOYSTICK_2_BUTTON}};

bool IsWanted(int event) { return !ObjectEventLists_Get(EVENT_MOUSE, event).empty(); }

bool AnyIsWanted(const JoystickEvents& events) {
    for (int event : {events.left, events.right, events.up, events.down})
        if (IsWanted(event)) return true;
    for (int button = 0; button < BUTTONS_WITH_EVENTS; ++button)
        if (IsWanted(events.firstButton + button)) return true;
    return false;
}
// Most games never touch a joystick, and then nobody looks for any.
bool GameHasJoystickEvents() { return AnyIsWanted(JOYSTICKS[0]) || AnyIsWanted(JOYSTICKS[1]); }

void TellOf(const HostJoystick& joystick, const JoystickEvents& events) {
    constexpr int LOW = 20000, HIGH = 44000;
    const std::pair<int, bool> directions[] = {{events.left, joystick.x < LOW},
                                               {events.right, joystick.x > HIGH},
                                               {events.up, joystick.y < LOW},
                                               {events.down, joystick.y > HIGH}};
    for (const auto& [event, applies] : directions)
        if (applies) EventPass().Perform(EVENT_MOUSE, event);
    for (int button = 0; button < BUTTONS_WITH_EVENTS; ++button)
        if (joystick.buttons >> button & 1) EventPass().Perform(EVENT_MOUSE, events.firstButton + button);
}

} // namespace

void Joystick_Detect() { DetectionPending = true; }

void HandleJoystick() {
    if (JoystickEventsOff || !GameHasJoystickEvents()) return;
    if (std::exchange(DetectionPending, false)) Host_FindJoysticks();
    HostJoystick joystick;
    for (int number = 0; number < 2; ++number)
        if (Host_ReadJoystick(number, joystick)) TellOf(joystick, JOYSTICKS[number]);
}
