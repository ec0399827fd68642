// Saving the whole game to a file or a buffer, and bringing it back. A save is written at once. A load waits
// for the start of the next step, so that rooms and instances are never replaced under running game code;
// only one can wait at a time.
#pragma once

void GameSave_SaveFile(const char* name);
// At the buffer's position. False when there is no such buffer, or no room in it.
bool GameSave_SaveBuffer(int index);

void GameSave_LoadFile(const char* name);
// From the buffer's start, as it is when the step begins. Deleting it before then calls the load off.
bool GameSave_LoadBuffer(int index);

bool GameSave_PerformQueuedLoad(); // true when a game was loaded
void GameSave_DropQueuedLoad();
