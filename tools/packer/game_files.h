// Writes a game to where it is played: the data file, and what lies beside it.
#pragma once

#include <filesystem>

#include "packer/chunks/code_table.h"
#include "packer/game_builder.h"

namespace packer {

// Throws a PackError for a game that is packed but would not run.
using GameCheck = void (*)(const std::vector<uint8_t>& game, const CodeTable& code);

// Writes all of them or, with a PackError, none: when something is wrong with the game, and when one would
// take the place of a file that the game is made from. Debug information of an older game is removed, unless
// this one has its own.
void WriteGameFiles(const GameBuilder& game, const std::filesystem::path& dataFile,
                    GameCheck check = nullptr);

} // namespace packer
