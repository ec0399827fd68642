#include "script/reports/event_names.h"

#include <cstdio>
#include <span>

#include "core/event_numbers.h"
#include "script/upcalls.h"

namespace {

struct NumberedName {
    int number;
    const char* name;
};

// Runs of numbers that share a name but for a count: "F1" to "F12".
struct NameRange {
    int first, count;
    const char* format;
    int firstPrinted;
};

constexpr NumberedName KEY_NAMES[] = {
    {0, "<no key>"},   {1, "<any key>"},    {8, "<Backspace>"}, {9, "<Tab>"},      {13, "<Enter>"},
    {16, "<Shift>"},   {17, "<Ctrl>"},      {18, "<Alt>"},      {27, "<Escape>"},  {32, "<Space>"},
    {33, "<Page Up>"}, {34, "<Page Down>"}, {35, "<End>"},      {36, "<Home>"},    {37, "<Left>"},
    {38, "<Up>"},      {39, "<Right>"},     {40, "<Down>"},     {45, "<Insert>"},  {46, "<Delete>"},
    {106, "Keypad *"}, {107, "Keypad +"},   {109, "Keypad -"},  {110, "Keypad ."}, {111, "Keypad /"},
};
constexpr NameRange KEY_RANGES[] = {
    {'0', 10, "%c-key", '0'},
    {'A', 26, "%c-key", 'A'},
    {96, 10, "Keypad-%d", 0},
    {112, 12, "F%d", 1},
};

constexpr NumberedName MOUSE_NAMES[] = {
    {MOUSE_HELD, "Left Button"},
    {MOUSE_HELD + 1, "Right Button"},
    {MOUSE_HELD + 2, "Middle Button"},
    {MOUSE_NO_BUTTON, "No Button"},
    {MOUSE_PRESSED, "Left Pressed"},
    {MOUSE_PRESSED + 1, "Right Pressed"},
    {MOUSE_PRESSED + 2, "Middle Pressed"},
    {MOUSE_RELEASED, "Left Released"},
    {MOUSE_RELEASED + 1, "Right Released"},
    {MOUSE_RELEASED + 2, "Middle Released"},
    {MOUSE_ENTER, "Mouse Enter"},
    {MOUSE_LEAVE, "Mouse Leave"},
    {MOUSE_JOYSTICK_1, "Joystick 1 Left"},
    {MOUSE_JOYSTICK_1 + 1, "Joystick 1 Right"},
    {MOUSE_JOYSTICK_1 + 2, "Joystick 1 Up"},
    {MOUSE_JOYSTICK_1 + 3, "Joystick 1 Down"},
    {MOUSE_JOYSTICK_2, "Joystick 2 Left"},
    {MOUSE_JOYSTICK_2 + 1, "Joystick 2 Right"},
    {MOUSE_JOYSTICK_2 + 2, "Joystick 2 Up"},
    {MOUSE_JOYSTICK_2 + 3, "Joystick 2 Down"},
    {MOUSE_GLOBAL_HELD, "Glob Left Button"},
    {MOUSE_GLOBAL_HELD + 1, "Glob Right Button"},
    {MOUSE_GLOBAL_HELD + 2, "Glob Middle Button"},
    {MOUSE_GLOBAL_PRESSED, "Glob Left Pressed"},
    {MOUSE_GLOBAL_PRESSED + 1, "Glob Right Pressed"},
    {MOUSE_GLOBAL_PRESSED + 2, "Glob Middle Pressed"},
    {MOUSE_GLOBAL_RELEASED, "Glob Left Released"},
    {MOUSE_GLOBAL_RELEASED + 1, "Glob Right Released"},
    {MOUSE_GLOBAL_RELEASED + 2, "Glob Middle Released"},
    {MOUSE_WHEEL_UP, "Mouse Wheel Up"},
    {MOUSE_WHEEL_DOWN, "Mouse Wheel Down"},
};
constexpr NameRange MOUSE_RANGES[] = {
    {MOUSE_JOYSTICK_1_BUTTON, 8, "Joystick 1 Button %d", 1},
    {MOUSE_JOYSTICK_2_BUTTON, 8, "Joystick 2 Button %d", 1},
};

constexpr NumberedName OTHER_NAMES[] = {
    {OTHER_OUTSIDE_ROOM, "Outside Room"},   {OTHER_INTERSECT_BOUNDARY, "Intersect Boundary"},
    {OTHER_GAME_START, "Game Start"},       {OTHER_GAME_END, "Game End"},
    {OTHER_ROOM_START, "Room Start"},       {OTHER_ROOM_END, "Room End"},
    {OTHER_NO_MORE_LIVES, "No More Lives"}, {OTHER_ANIMATION_END, "Animation End"},
    {OTHER_END_OF_PATH, "End Of Path"},     {OTHER_NO_MORE_HEALTH, "No More Health"},
    {OTHER_CLOSE_BUTTON, "Close Button"},   {OTHER_ANIMATION_UPDATE, "Animation Update"},
};
constexpr NameRange OTHER_RANGES[] = {
    {OTHER_USER_0, 16, "User Defined %d", 0},
    {OTHER_OUTSIDE_VIEW_0, 8, "Outside View %d", 0},
    {OTHER_BOUNDARY_VIEW_0, 8, "Boundary View %d", 0},
};

constexpr NumberedName ASYNC_NAMES[] = {
    {ASYNC_IMAGE_LOADED, "Image Loaded"},
    {ASYNC_SOUND_LOADED, "Sound Loaded"},
    {ASYNC_HTTP, "HTTP"},
    {ASYNC_DIALOG, "Dialog"},
    {ASYNC_CLOUD, "Cloud"},
    {ASYNC_NETWORKING, "Networking"},
    {ASYNC_STEAM, "Steam"},
    {ASYNC_SOCIAL, "Social"},
    {ASYNC_PUSH, "Push"},
    {ASYNC_SAVE_LOAD, "Save-Load"},
    {ASYNC_AUDIO_RECORDING, "Audio Recording"},
    {ASYNC_AUDIO_PLAYBACK, "Audio Playback"},
    {ASYNC_SYSTEM, "System Event"},
};

const char* FindName(int number, std::span<const NumberedName> names,
                     std::span<const NameRange> ranges = {}) {
    static char text[64];
    for (const NumberedName& entry : names)
        if (entry.number == number) return entry.name;
    for (const NameRange& range : ranges) {
        const int place = number - range.first;
        if (place < 0 || place >= range.count) continue;
        std::snprintf(text, sizeof text, range.format, range.firstPrinted + place);
        return text;
    }
    return "<unknown>";
}

} // namespace

const char* Event_KeyName(int key) { return FindName(key, KEY_NAMES, KEY_RANGES); }
const char* Event_MouseName(int number) { return FindName(number, MOUSE_NAMES, MOUSE_RANGES); }
const char* Event_OtherName(int number) { return FindName(number, OTHER_NAMES, OTHER_RANGES); }
const char* Event_AsyncName(int number) { return FindName(number, ASYNC_NAMES); }

const char* Event_GetName(int type, int number) {
    static char text[512];
    auto format = [](const char* form, auto... values) {
        std::snprintf(text, sizeof text, form, values...);
        return text;
    };
    switch (type) {
    case EVENT_CREATE:
        return "Create Event";
    case EVENT_DESTROY:
        return "Destroy Event";
    case EVENT_ALARM:
        return format("Alarm Event for alarm %d", number);
    case EVENT_STEP:
        return format(" Step Event%d", number);
    case EVENT_COLLISION:
        return format("Collision Event with object %s", Object_GetName(number));
    case EVENT_KEYBOARD:
        return format("Keyboard Event for %s Key", Event_KeyName(number));
    case EVENT_MOUSE:
        return format("Mouse Event for %s", Event_MouseName(number));
    case EVENT_OTHER:
        return number >= OTHER_ASYNC_FIRST ? format("Async Event: %s", Event_AsyncName(number))
                                           : format("Other Event: %s", Event_OtherName(number));
    case EVENT_DRAW:
        return "Draw Event";
    case EVENT_KEY_PRESS:
        return format("Key Press Event for %s Key", Event_KeyName(number));
    case EVENT_KEY_RELEASE:
        return format("Key Release Event for %s Key", Event_KeyName(number));
    case EVENT_PRE_CREATE:
        return "PreCreate Event";
    default:
        return "<Unknown Event>";
    }
}
