// The events of keyboard, joysticks and mouse: three stages of the frame, in this order. They tell of the
// state that the input step has left, so game code that changes it changes the events to come.
#pragma once

void HandleKeyboard();
void HandleJoystick();
void HandleMouse();

extern bool JoystickEventsOff; // by the command line
void Joystick_Detect();        // when a device came or went
