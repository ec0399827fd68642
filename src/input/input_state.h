// Keyboard and mouse. The window's events may come at any time and are noted at once; the input step turns
// the notes into the state that a whole frame sees, with what was pressed and released since the frame
// before. Keys are numbered as games know them, 0 to 255. Mouse buttons are 1 left, 2 right, 3 middle, 4 and
// 5 at the side. There are ten devices, of which the mouse is the first.
#pragma once

#include <cstdint>
#include <string>

void IO_Init(); // before each game
void IO_Shutdown();
void IO_Update(); // the input step of a frame

// --- what the window tells ---
// Positions are in the client area.
void IO_OnKeyDown(int key, bool repeat);
void IO_OnKeyUp(int key);
void IO_OnChar(char32_t character);
void IO_OnMouseMove(int x, int y);
void IO_OnButtonDown(int button, int x, int y);
void IO_OnButtonUp(int button, int x, int y);
void IO_OnWheelUp();
void IO_OnWheelDown();
void IO_QueueButton(int button, bool isDown, int x, int y); // until an input step has time for it
bool IO_FollowLeftButton(int& x, int& y); // for whoever asks again and again while there are no input steps

// --- what the frame sees. What does not exist is never pressed ---
bool IO_KeyDown(int key);
bool IO_KeyPressed(int key);
bool IO_KeyReleased(int key);
bool IO_ButtonDown(int button, int device);
bool IO_ButtonPressed(int button, int device);
bool IO_ButtonReleased(int button, int device);
bool IO_WheelUp(int device);
bool IO_WheelDown(int device);

// --- the same state as game code reads and writes it. Values that cannot be are ignored ---
int IO_GetKey(); // held most recently; 0 for none
void IO_SetKey(int key);
int IO_GetLastKey();
void IO_SetLastKey(int key);
char32_t IO_GetLastChar();
void IO_SetLastChar(char32_t character);
std::string IO_GetKeyString(); // what was typed
void IO_SetKeyString(const char* text);
int IO_GetMouseButton(int device); // held; 0 for none
void IO_SetMouseButton(int button, int device);
int IO_GetMouseLastButton(int device);
void IO_SetMouseLastButton(int button, int device);

// --- forgetting, also of what has come in for the next frame ---
void IO_Clear();         // all of it
void IO_ClearKeyboard(); // but for the text that was typed
void IO_ClearMouseDevice(int device);
void IO_ClearKey(int key);
void IO_ClearButton(int button, int device);

// --- the key map: which key the game sees in place of another. At first each stands for itself ---
void IO_SetKeyMap(int key, int seenAs);
int IO_GetKeyMap(int key);
void IO_ResetKeyMap();
