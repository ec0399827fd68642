// The ten best scores with the names of those who reached them. They are loaded when a game starts. Each is
// in the file as soon as it is added, so that no crash takes it, and the whole table is saved when the game
// ends.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

constexpr int HIGHSCORE_COUNT = 10;

void Highscore_Reset(); // before a game's own scores are loaded
void Highscore_Load();
void Highscore_Save(); // if a score was added

void Highscore_Clear();
void Highscore_Add(std::string_view name, int32_t value); // below those who reached as much before
// Positions count from 1, the best. Beyond the table there are "" and 0.
std::string Highscore_GetName(int32_t position);
int32_t Highscore_GetValue(int32_t position);
