// The game's data file and what may lie beside it, and the folders that follow from its place and its name.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

extern std::string Run_GameFilePath;  // absolute; empty until a game is known
extern std::vector<uint8_t> GameFile; // resources point into it until the game has ended

// Finds the game and reads its file. False, after a message, when there is none.
bool RunnerLoadGame();
void Runner_FreeGameData();

// These end in a "/" unless they are empty.
std::string Runner_GetExePath();          // the program itself
std::string Runner_GetProgramDirectory(); // where the data file lies
std::string Runner_GetSaveDirectory();    // empty for a game without a name

std::vector<uint8_t> File_ReadWhole(const std::string& path); // empty when it cannot be read
