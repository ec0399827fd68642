// What the system folder expects of the floors above it.
#pragma once

// --- runner

void Runner_ShowMessage(const char* text); // returns when the player has closed it
void Run_ClearInput();    // after a dialog: what the player did behind it is not meant for the game
extern bool Run_IsPaused; // for the one step after the player has turned to another program
