// What the system folder expects of the floors above it.
#pragma once

#include <string>

// --- runner

void Runner_ShowMessage(const char* text); // returns when the player has closed it
void Run_ClearInput(); // after a dialog: what the player did behind it is not meant for the game
std::string Runner_GetSaveDirectory(); // with a "/" at its end
extern bool Run_IsPaused;              // for the one step after the player has turned to another program
