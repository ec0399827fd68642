// The names that the game's functions refer to. Loading the data file writes their ids in; the link record
// lists them in a fixed order (see link_record.cpp).
#pragma once

#include "script/link_record.h"

namespace references {

// The game's own variables.
extern LinkedVariableRef acceleration, ai_score, maxspd, player_score, vspd;
// Built-in variables.
extern LinkedVariableRef y, bbox_top, bbox_bottom, room_height, sprite_yoffset, direction, speed, x, vspeed;

extern LinkedFunctionRef clamp, randomize, room_restart, variable_global_exists, draw_text, string;

} // namespace references
