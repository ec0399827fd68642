// What the files expect of the floors above them.
#pragma once

#include <string>

// --- runner: the folders of the running game, each with a "/" at its end

std::string Runner_GetProgramDirectory(); // where the game's data file lies; empty without a game
std::string Runner_GetSaveDirectory();    // the game's own; empty for a game without a name
