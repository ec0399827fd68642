// Reads a game from a text file, in sections for its resources:
//
//     [object obj_ball]
//     sprite = spr_ball
//     on = Step
//         push.v self.x        indented lines are the code of the line above them
//
// tools/packer/README.md lists the sections and their keys.
#pragma once

#include <string>

#include "packer/game_builder.h"

namespace packer {

// Pictures and fonts are looked up beside the description. Throws a PackError that names file and line.
GameBuilder ReadDescription(const std::string& path);

} // namespace packer
