// The events of keyboard, mouse and joysticks: three stages of the frame, in this order.
#pragma once

void HandleKeyboard();
void HandleJoystick();
void HandleMouse();

void Joystick_Detect(); // when a device came or went
