#include "input/input_events.h"

#include <utility>

#include "collision/bounding_boxes.h"
#include "core/game_format.h"
#include "core/profiler_marks.h"
#include "graphics/window/window_services.h"
#include "input/gestures/gestures.h"
#include "input/input_state.h"
#include "input/io_state.h"
#include "object/events.h"

// --- keyboard ----------------------------------------------------------------------------------------------

void HandleKeyboard() {
    constexpr int FIRST_KEY = 8, LAST_KEY = 255;
    constexpr int NO_KEY = 0, ANY_KEY = 1;
    const KeyboardState& keyboard = FrameInput.keyboard;
    bool anyPressed = keyboard.anyPressed, anyReleased = keyboard.anyReleased;
    bool anyDown = keyboard.anyDown || anyPressed;
    for (int key = FIRST_KEY; key <= LAST_KEY; ++key) {
        if (IO_KeyDown(key) || IO_KeyPressed(key)) {
            EventPass().Perform(EVENT_KEYBOARD, key);
            anyDown = true;
        }
        if (IO_KeyPressed(key)) {
            EventPass().Perform(EVENT_KEY_PRESS, key);
            anyPressed = true;
        }
        if (IO_KeyReleased(key)) {
            EventPass().Perform(EVENT_KEY_RELEASE, key);
            anyReleased = true;
        }
    }
    EventPass().Perform(EVENT_KEYBOARD, anyDown ? ANY_KEY : NO_KEY);
    EventPass().Perform(EVENT_KEY_PRESS, anyPressed ? ANY_KEY : NO_KEY);
    EventPass().Perform(EVENT_KEY_RELEASE, anyReleased ? ANY_KEY : NO_KEY);
}

// --- mouse -------------------------------------------------------------------------------------------------

namespace {

constexpr int BUTTONS_WITH_EVENTS = 3;

struct {
    int x = 0, y = 0;
} MouseInRoom;

bool IsUnderMouse(CInstance* instance) {
    return Instance_CollidePoint(*instance, static_cast<float>(MouseInRoom.x),
                                 static_cast<float>(MouseInRoom.y), true);
}

void TellAll(int event) { EventPass().Perform(EVENT_MOUSE, event); }
void TellThoseUnderMouse(int event) {
    EventPass().ForEach(EVENT_MOUSE, event, [=](CInstance* instance) {
        if (IsUnderMouse(instance)) Instance_PerformEvent(instance, instance, EVENT_MOUSE, event);
    });
}

void TellOfHeldButtons() {
    bool any = false;
    for (int button = 0; button < BUTTONS_WITH_EVENTS; ++button) {
        if (!IO_ButtonDown(button + 1, 0) && !IO_ButtonPressed(button + 1, 0)) continue;
        any = true;
        TellThoseUnderMouse(MOUSE_HELD + button);
        TellAll(MOUSE_GLOBAL_HELD + button);
    }
    if (!any) TellThoseUnderMouse(MOUSE_NO_BUTTON);
}

void TellOfPressedButtons() {
    for (int button = 0; button < BUTTONS_WITH_EVENTS; ++button) {
        if (!IO_ButtonPressed(button + 1, 0)) continue;
        TellThoseUnderMouse(MOUSE_PRESSED + button);
        TellAll(MOUSE_ANY_PRESSED);
        TellAll(MOUSE_GLOBAL_PRESSED + button);
    }
}

void TellOfReleasedButtons() {
    for (int button = 0; button < BUTTONS_WITH_EVENTS; ++button) {
        if (!IO_ButtonReleased(button + 1, 0)) continue;
        TellThoseUnderMouse(MOUSE_RELEASED + button);
        TellAll(MOUSE_ANY_RELEASED);
        TellAll(MOUSE_GLOBAL_RELEASED + button);
    }
}

// --- where the mouse enters and leaves ---

// What an instance remembers in m_nMouseOver: where the mouse is, and what has changed since the frame
// before. A new instance knows neither, so it is told at once where the mouse is.
enum MouseOver : uint16_t { INSIDE = 1, OUTSIDE = 2, BECAME_INSIDE = 4, BECAME_OUTSIDE = 8 };

void LookForMouse(CInstance* instance) {
    const int before = instance->m_nMouseOver & (INSIDE | OUTSIDE);
    const int now = IsUnderMouse(instance) ? INSIDE : OUTSIDE;
    instance->m_nMouseOver = static_cast<uint16_t>(now | (before == now ? 0 : now << 2));
}

void TellWhereItChanged(int event, MouseOver change) {
    EventPass().ForEach(EVENT_MOUSE, event, [=](CInstance* instance) {
        if (instance->m_nMouseOver & change) Instance_PerformEvent(instance, instance, EVENT_MOUSE, event);
    });
}

// All look before the first one is told, since its code may move the others. Those that answer both events
// look once: they are marked as if they had been made in this pass, which later passes don't mind.
void TellOfEnteringAndLeaving() {
    const int64_t thisPass = EventPassCounter;
    const EventPass pass;
    for (int event : {MOUSE_ENTER, MOUSE_LEAVE}) {
        pass.ForEach(EVENT_MOUSE, event, [=](CInstance* instance) {
            if (std::exchange(instance->creationPass, thisPass) != thisPass) LookForMouse(instance);
        });
    }
    TellWhereItChanged(MOUSE_ENTER, BECAME_INSIDE);
    TellWhereItChanged(MOUSE_LEAVE, BECAME_OUTSIDE);
}

} // namespace

// Older games are told of a held button before they are told that it went down.
void HandleMouse() {
    const ProfilerMark mark(PROFILER_ENGINE, PROFILE_HANDLE_MOUSE);
    Gesture_Update();
    MouseInRoom = {Window_ViewsMouseGetX(0), Window_ViewsMouseGetY(0)};
    if (!LayersEnabled) TellOfHeldButtons();
    TellOfPressedButtons();
    if (LayersEnabled) TellOfHeldButtons();
    TellOfReleasedButtons();
    TellOfEnteringAndLeaving();
    if (IO_WheelUp(0)) TellAll(MOUSE_WHEEL_UP);
    if (IO_WheelDown(0)) TellAll(MOUSE_WHEEL_DOWN);
}
