// Letters as pictures: the debug overlay's and those of the font that every game has.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "packer/game_builder.h"

// Each letter stands in a cell of its own, which is as wide as the distance to the next one.
struct DebugLetters {
    packer::Picture picture{256, 128, 0xFFFFFF};
    std::vector<std::array<int, 4>> cells; // x, y, width and height, from the space on
};
DebugLetters DrawDebugLetters(const std::string& fontFile);

struct FontPage {
    packer::Picture picture{256, 128, 0xFFFFFF};
    std::vector<std::array<int, 7>> letters; // character, x, y, width, height, shift, offset
};
FontPage DrawFontPage(const std::string& fontFile);
