// Holds the place of skeletal animation: no instance can have a skeleton yet.
#include "graphics/upcalls.h"
#include "object/upcalls.h"

CSkeletonInstance* Skeleton_NewInstance(int) { return nullptr; }
CSkeletonInstance* Skeleton_CopyInstance(const CSkeletonInstance*) { return nullptr; }
void Skeleton_DeleteInstance(CSkeletonInstance*) {}
int Skeleton_GetFrameCount(const CSkeletonInstance*) { return 0; }
void Skeleton_ScaleFrame(CSkeletonInstance*, float) {}

std::vector<int> Skeleton_GetPageTextures(int) { return {}; } // no sprite has a skeleton
