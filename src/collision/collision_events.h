// The frame's collision stage: every pair of instances that touch, and whose objects want to know, gets its
// collision event. Solid instances are put back to where they came from first.
#pragma once

#include <cstdint>

void HandleCollision();
void CollisionEvents_Prepare(); // after any change of the objects' events
void CollisionEvents_Free();

// The stage begins with this. False when all candidates have to search for those whom they touch, else only
// those with the mark.
bool MarkThoseNearFew();
constexpr int32_t NEAR_FEW = -2; // in place of the last pass
