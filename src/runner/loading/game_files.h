// Finds the game's data file and reads it.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

extern std::vector<uint8_t> GameFile; // resources point into it until the game has ended

// Finds the game and reads its file. False, after a message, when there is none.
bool RunnerLoadGame();
void Runner_FreeGameData();

std::string Runner_GetExePath(); // the program itself

std::vector<uint8_t> File_ReadWhole(const std::string& path); // empty when it cannot be read
