// What the host layer expects of the floors above it.
#pragma once

// Writes a text to the engine's debug console, as it stands: the text brings its own line end (core).
void Host_Log(const char* text);

// The window's picture is damaged while the engine waits for the player (graphics).
void Host_ShowPictureAgain();

// The player has closed the window, and the game's code has not come to its end yet (runner).
bool Runner_IsLeaving();
