// Draws posed skeletons into the batch: slot by slot in their draw order, cut by clipping attachments.
// Nothing here poses a skeleton or runs game code, but for the drawing of sprites, which sprite/upcalls.h
// declares.
#pragma once

#include <cstdint>

#include "skeleton/skeleton_instance.h"

void Skeleton_Draw(const CSkeletonInstance& skeleton, uint32_t colour, float alpha);
// The boxes and the rectangle around them, as lines in the current draw colour.
void Skeleton_DrawBounds(const rig::Bounds& bounds);
