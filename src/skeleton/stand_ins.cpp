// Holds the place of skeletal animation: no instance can have a skeleton yet.
#include "object/upcalls.h"

CSkeletonInstance* Skeleton_NewInstance(int) { return nullptr; }
CSkeletonInstance* Skeleton_CopyInstance(const CSkeletonInstance*) { return nullptr; }
void Skeleton_DeleteInstance(CSkeletonInstance*) {}
int Skeleton_GetFrameCount(const CSkeletonInstance*) { return 0; }
void Skeleton_ScaleFrame(CSkeletonInstance*, float) {}
