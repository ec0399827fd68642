// Keyboard and mouse. The window's events may come at any time and are noted at once; the input step turns
// the notes into the state that a whole frame sees, with what was pressed and released since the frame
// before.
#pragma once

#include <cstdint>

void IO_Init(); // when the window is there
void IO_Shutdown();
void IO_Update(); // the input step of a frame
void IO_Clear();  // nothing is held, nothing was typed

// --- what the window tells. Keys are numbered as games know them, modifiers as in host/events.h ---
void IO_OnKeyDown(int key, int modifiers, bool repeat);
void IO_OnKeyUp(int key, int modifiers);
void IO_OnChar(char32_t character);
void IO_OnMouseMove(int x, int y); // in the window's client area, as below
void IO_OnButtonDown(int button, int x, int y);
void IO_OnButtonUp(int button, int x, int y);
void IO_OnWheelUp();
void IO_OnWheelDown();

void IO_ClearKeyboard();
void IO_ClearMouseDevice(int device);
