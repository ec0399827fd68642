// Holds the place of keyboard and mouse: no device has been read yet, so no key is ever down and the mouse
// stays in the corner.
#include "graphics/upcalls.h"
#include "input/input_events.h"
#include "input/input_state.h"

void Input_GetMousePosition(int, int& x, int& y) { x = y = 0; }

void IO_Init() {}
void IO_Shutdown() {}
void IO_Update() {}
void IO_Clear() {}
void IO_OnKeyDown(int, int, bool) {}
void IO_OnKeyUp(int, int) {}
void IO_OnChar(char32_t) {}
void IO_OnMouseMove(int, int) {}
void IO_OnButtonDown(int, int, int) {}
void IO_OnButtonUp(int, int, int) {}
void IO_OnWheelUp() {}
void IO_OnWheelDown() {}
void IO_ClearKeyboard() {}
void IO_ClearMouseDevice(int) {}

void HandleKeyboard() {}
void HandleJoystick() {}
void HandleMouse() {}
void Joystick_Detect() {}
