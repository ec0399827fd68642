#include <gtest/gtest.h>

#include "script/reports/event_names.h"

TEST(EventNames, ReportsNameEveryKindOfEvent) {
    const struct {
        int type, number;
        const char* name;
    } cases[] = {
        {0, 0, "Create Event"},
        {2, 11, "Alarm Event for alarm 11"},
        {3, 2, " Step Event2"},
        {5, 65, "Keyboard Event for A-key Key"},
        {5, 55, "Keyboard Event for 7-key Key"},
        {5, 0, "Keyboard Event for <no key> Key"},
        {5, 58, "Keyboard Event for <unknown> Key"},
        {5, 105, "Keyboard Event for Keypad-9 Key"},
        {6, 6, "Mouse Event for Middle Pressed"},
        {6, 28, "Mouse Event for Joystick 1 Button 8"},
        {6, 59, "Mouse Event for <unknown>"},
        {7, 25, "Other Event: User Defined 15"},
        {7, 50, "Other Event: Boundary View 0"},
        {7, 59, "Other Event: <unknown>"},
        {7, 62, "Async Event: HTTP"},
        {7, 64, "Async Event: <unknown>"},
        {9, 113, "Key Press Event for F2 Key"},
        {10, 38, "Key Release Event for <Up> Key"},
        {12, 0, "<Unknown Event>"},
        {14, 0, "PreCreate Event"},
    };
    for (const auto& c : cases)
        EXPECT_STREQ(Event_GetName(c.type, c.number), c.name) << c.type << ", " << c.number;
}
