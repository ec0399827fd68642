#include "script/reports/event_names.h"

#include <cstdio>
#include <span>

#include "script/upcalls.h"

namespace {

struct NumberedName {
    int number;
    const char* name;
};

// Runs of numbers that share a name but for a count: "F1" to "F12".
struct NameRange {
    int first;
    int last;
    const char* format;
    int offset; // added to the number before it is printed
};

constexpr NumberedName KEY_NAMES[] = {
    {0, "<no key>"},   {1, "<any key>"},    {8, "<Backspace>"}, {9, "<Tab>"},      {13, "<Enter>"},
    {16, "<Shift>"},   {17, "<Ctrl>"},      {18, "<Alt>"},      {27, "<Escape>"},  {32, "<Space>"},
    {33, "<Page Up>"}, {34, "<Page Down>"}, {35, "<End>"},      {36, "<Home>"},    {37, "<Left>"},
    {38, "<Up>"},      {39, "<Right>"},     {40, "<Down>"},     {45, "<Insert>"},  {46, "<Delete>"},
    {106, "Keypad *"}, {107, "Keypad +"},   {109, "Keypad -"},  {110, "Keypad ."}, {111, "Keypad /"},
};
constexpr NameRange KEY_RANGES[] = {
    {48, 57, "%c-key", 0},
    {65, 90, "%c-key", 0},
    {96, 105, "Keypad-%d", -96},
    {112, 123, "F%d", -111},
};

constexpr NumberedName MOUSE_NAMES[] = {
    {0, "Left Button"},           {1, "Right Button"},
    {2, "Middle Button"},         {3, "No Button"},
    {4, "Left Pressed"},          {5, "Right Pressed"},
    {6, "Middle Pressed"},        {7, "Left Released"},
    {8, "Right Released"},        {9, "Middle Released"},
    {10, "Mouse Enter"},          {11, "Mouse Leave"},
    {16, "Joystick 1 Left"},      {17, "Joystick 1 Right"},
    {18, "Joystick 1 Up"},        {19, "Joystick 1 Down"},
    {31, "Joystick 2 Left"},      {32, "Joystick 2 Right"},
    {33, "Joystick 2 Up"},        {34, "Joystick 2 Down"},
    {50, "Glob Left Button"},     {51, "Glob Right Button"},
    {52, "Glob Middle Button"},   {53, "Glob Left Pressed"},
    {54, "Glob Right Pressed"},   {55, "Glob Middle Pressed"},
    {56, "Glob Left Released"},   {57, "Glob Right Released"},
    {58, "Glob Middle Released"}, {60, "Mouse Wheel Up"},
    {61, "Mouse Wheel Down"},
};
constexpr NameRange MOUSE_RANGES[] = {
    {21, 28, "Joystick 1 Button %d", -20},
    {36, 43, "Joystick 2 Button %d", -35},
};

constexpr NumberedName OTHER_NAMES[] = {
    {0, "Outside Room"}, {1, "Intersect Boundary"}, {2, "Game Start"},    {3, "Game End"},
    {4, "Room Start"},   {5, "Room End"},           {6, "No More Lives"}, {7, "Animation End"},
    {8, "End Of Path"},  {9, "No More Health"},     {30, "Close Button"}, {58, "Animation Update"},
};
constexpr NameRange OTHER_RANGES[] = {
    {10, 25, "User Defined %d", -10},
    {40, 47, "Outside View %d", -40},
    {50, 57, "Boundary View %d", -50},
};

constexpr NumberedName ASYNC_NAMES[] = {
    {60, "Image Loaded"},    {61, "Sound Loaded"},   {62, "HTTP"},         {63, "Dialog"}, {67, "Cloud"},
    {68, "Networking"},      {69, "Steam"},          {70, "Social"},       {71, "Push"},   {72, "Save-Load"},
    {73, "Audio Recording"}, {74, "Audio Playback"}, {75, "System Event"},
};

constexpr int FIRST_ASYNC_EVENT = 60;

const char* FindName(int number, std::span<const NumberedName> names,
                     std::span<const NameRange> ranges = {}) {
    static char text[64];
    for (const NumberedName& entry : names)
        if (entry.number == number) return entry.name;
    for (const NameRange& range : ranges) {
        if (number >= range.first && number <= range.last) {
            std::snprintf(text, sizeof text, range.format, number + range.offset);
            return text;
        }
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
    case 0:
        return "Create Event";
    case 1:
        return "Destroy Event";
    case 2:
        return format("Alarm Event for alarm %d", number);
    case 3:
        return format(" Step Event%d", number);
    case 4:
        return format("Collision Event with object %s", Object_GetName(number));
    case 5:
        return format("Keyboard Event for %s Key", Event_KeyName(number));
    case 6:
        return format("Mouse Event for %s", Event_MouseName(number));
    case 7:
        return number >= FIRST_ASYNC_EVENT ? format("Async Event: %s", Event_AsyncName(number))
                                           : format("Other Event: %s", Event_OtherName(number));
    case 8:
        return "Draw Event";
    case 9:
        return format("Key Press Event for %s Key", Event_KeyName(number));
    case 10:
        return format("Key Release Event for %s Key", Event_KeyName(number));
    case 14:
        return "PreCreate Event";
    default:
        return "<Unknown Event>";
    }
}
