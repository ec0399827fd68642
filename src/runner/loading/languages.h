// The texts of a game in the languages that it speaks. They stay in the data file.
#pragma once

#include <vector>

class ByteReader;

struct GameLanguage {
    const char* name = "";
    const char* region = "";
    std::vector<const char*> texts; // one for each of the game's entries
};
struct GameLanguages {
    std::vector<const char*> entries; // the ids by which game code asks for them
    std::vector<GameLanguage> languages;
    int current = -1; // none
};
extern GameLanguages Languages;

bool Language_Load(ByteReader chunk, const ByteReader& file);
