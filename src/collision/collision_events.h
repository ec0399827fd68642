// The frame's collision stage: every pair of instances that touch, and whose objects want to know, gets its
// collision event. Solid instances are put back to where they came from first.
#pragma once

void HandleCollision();
