// The game's window, and the one place where its events are read: keys and mouse go to the input folder,
// sizes and the focus to the display.
#pragma once

struct HostEvent;

bool Runner_CreateMainWindow(int width, int height); // false without a display
void Runner_DestroyWindow();
void Runner_TakeEvent(const HostEvent& event); // for Runner_ProcessMessages
void Runner_PostQuit();                        // ends the game at the next look at the events
bool Runner_HasQuit();                         // also while the game still loads
void Runner_BeginLastEvents();                 // those at the game's end may ask the player again
void Runner_BringToFront();
void Runner_ShowMessage(const char* text); // returns when the player has closed it

// The player has changed the window's size since the last call.
bool Runner_TakeUserResize();
