// The frame's collision stage: every pair of instances that touch, and whose objects want to know, gets its
// collision event. Solid instances are put back to where they came from first. Object events are marked for
// it by CreateColPairs, after every change of them.
#pragma once

#include <cstdint>
#include <set>

void HandleCollision();

// Which objects have collision events for each other, by index, the larger one in the upper half. Filled only
// for games that may use physics.
extern std::set<uint64_t> g_CollisionObjectPairs;

void CreateColPairs();
void FreeColPairs();
