// The first joysticks of the machine, as simple as games with joystick events know them: one stick and some
// buttons each. Main thread only.
#pragma once

#include <cstdint>

struct HostJoystick {
    int x = 0, y = 0;     // 0 at the left and the top, 65535 at the right and the bottom
    uint32_t buttons = 0; // a bit for each that is held, the lowest for the first button
};

// From the first call on, the events tell when one comes or goes. False when the machine cannot have any.
bool Host_StartJoysticks();
void Host_FindJoysticks(); // starts them, and looks which there are
// From 0 on. False when there is none of this number.
bool Host_ReadJoystick(int number, HostJoystick& joystick);
