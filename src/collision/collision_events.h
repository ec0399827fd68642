// The frame's collision stage: every pair of instances that touch, and whose objects want to know, gets its
// collision event. Solid instances are put back to where they came from first. Object events are marked for
// it by CreateColPairs, after every change of them.
#pragma once

#include <cstdint>
#include <unordered_map>
#include <unordered_set>

void HandleCollision();

// Which objects have collision events for each other, and with how many others (or itself) each has one.
// Filled only for games that may use physics.
uint64_t CollisionPair_Of(int32_t object, int32_t other); // the larger index in the upper half
extern std::unordered_set<uint64_t> g_CollisionObjectPairs;
extern std::unordered_map<int32_t, int32_t> g_CollisionPartnerCounts; // by object

void CreateColPairs();
void FreeColPairs();
