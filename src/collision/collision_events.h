// The frame's collision stage: every pair of instances that touch, and whose objects want to know, gets its
// collision event.
#pragma once

void HandleCollision();
