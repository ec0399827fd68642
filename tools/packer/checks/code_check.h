// Asks the engine itself whether it would run the code of a packed game, and tells the author of a listing
// in his own terms what is wrong. Only the program links this: tests pack damaged code on purpose, and the
// engine contains pictures that the packer has made.
#pragma once

#include <cstdint>
#include <vector>

#include "packer/chunks/code_table.h"

namespace packer {

// Throws a PackError. Can be called once.
void CheckCode(const std::vector<uint8_t>& game, const CodeTable& code);

} // namespace packer
