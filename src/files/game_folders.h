// Where the running game lies, and the folders that follow from its place and its name.
#pragma once

#include <string>

extern std::string Run_GameFilePath; // absolute; empty until a game is known

// These end in a "/" unless they are empty.
std::string Runner_GetProgramDirectory(); // where the data file lies
std::string Runner_GetSaveDirectory();    // the game's own; empty for a game without a name

// The project's name becomes a folder in the player's home, and must not lead out of it.
bool Header_CanNameFolder();
