// What skeletons expect of the floors above them.
#pragma once

#include <optional>

// --- room

std::optional<int> Room_GetCurrentSpeed(); // frames a second, in games without layers; none without a room
