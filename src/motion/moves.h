// How instances are set in motion and where that takes them. Their speed itself, in both its forms, stands in
// CInstance.
#pragma once

#include <cstdint>

class CInstance;

// --- speed ---

void Instance_ApplyFrictionGravity(CInstance& instance); // once in a step
void Instance_AddMotion(CInstance& instance, float direction, float speed);

// --- along a path ---

// A path that does not exist ends the one that the instance is on. CInstance::AdvancePath takes the steps.
void Instance_StartPath(CInstance& instance, int32_t path, float speed, float scale, float orientation,
                        bool relative, int32_t endAction);

// --- moves that depend on the room around it ---

// Turns back from what it is about to touch: any instance, or only solid ones. `advanced`: at an angle that
// follows the surface.
void Instance_Bounce(CInstance& instance, bool advanced, bool all);

// To a place where it touches nothing solid, on a grid where the numbers are above 0. Stays when a hundred
// tries find none.
void Motion_MoveRandom(CInstance& instance, int32_t horizontalSnap, int32_t verticalSnap);
// What has left the room by more than the margin comes back in on the other side.
void Motion_Wrap(CInstance& instance, bool horizontal, bool vertical, float margin);
