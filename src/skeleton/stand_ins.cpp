// Holds the place of skeletal animation: no instance can have a skeleton yet.
#include "graphics/upcalls.h"
#include "object/upcalls.h"
#include "skeleton/skeleton_instance.h"

CSkeletonInstance* Skeleton_NewInstance(int) { return nullptr; }
CSkeletonInstance* Skeleton_CopyInstance(const CSkeletonInstance*) { return nullptr; }
void Skeleton_DeleteInstance(CSkeletonInstance*) {}
int Skeleton_GetFrameCount(const CSkeletonInstance*) { return 0; }
void Skeleton_ScaleFrame(CSkeletonInstance*, float) {}

std::vector<int> Skeleton_GetPageTextures(int) { return {}; } // no sprite has a skeleton

bool CSkeletonInstance::GetBoundingBox(const SkeletonPose&, SkeletonBox&) { return false; }
bool CSkeletonInstance::CollidePoint(const SkeletonPose&, float, float) { return false; }
bool CSkeletonInstance::CollideRectangle(const SkeletonPose&, float, float, float, float) { return false; }
bool CSkeletonInstance::CollideLine(const SkeletonPose&, float, float, float, float) { return false; }
bool CSkeletonInstance::CollideEllipse(const SkeletonPose&, const SpriteBox&) { return false; }
bool CSkeletonInstance::CollideSkeleton(const SkeletonPose&, CSkeletonInstance&, const SkeletonPose&) {
    return false;
}
bool CSkeletonInstance::CollideMask(const SkeletonPose&, CSprite&, const MaskPose&) { return false; }
