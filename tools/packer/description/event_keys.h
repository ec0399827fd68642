// Events as descriptions name them, and the numbers by which the engine knows them.
#pragma once

#include <string>

#include "packer/game_builder.h"

namespace packer {

struct EventKey {
    int type = 0;
    int number = 0;
    Name other;       // collisions: the other object, whose number takes the place of `number`
    std::string name; // as it ends the name of the code entry: "Step_0", "Collision_obj_wall"
};

constexpr int EVENT_TYPE_COUNT = 15;

EventKey ParseEvent(const SourceText& text);

} // namespace packer
