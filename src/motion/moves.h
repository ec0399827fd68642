// Moves that depend on the room around an instance.
#pragma once

#include <cstdint>

class CInstance;

// To a place where it touches nothing solid, on a grid where the numbers are above 0. Stays when a hundred
// tries find none.
void Motion_MoveRandom(CInstance& instance, int32_t horizontalSnap, int32_t verticalSnap);
// What has left the room by more than the margin comes back in on the other side.
void Motion_Wrap(CInstance& instance, bool horizontal, bool vertical, float margin);
