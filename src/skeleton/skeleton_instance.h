// The skeleton of one instance. So far it is only known what collisions ask of it.
#pragma once

#include <cstdint>

#include "object/instance.h"
#include "sprite/sprites.h"

struct SkeletonPose {
    SkeletonPose() = default;
    explicit SkeletonPose(const CInstance& instance)
        : frame(instance.image_index), x(instance.x), y(instance.y), xScale(instance.image_xscale),
          yScale(instance.image_yscale), angle(instance.image_angle) {}

    float frame = 0;
    float x = 0, y = 0;
    float xScale = 1, yScale = 1;
    float angle = 0; // degrees
};

struct SkeletonBox {
    int32_t left, top, right, bottom;
};

class CSkeletonInstance {
  public:
    // Each takes the pose first. A skeleton without bounding boxes has no box and touches nothing.

    // Runs the events of the animation on g_pDrawInstance, which is the instance.
    bool GetBoundingBox(const SkeletonPose& pose, SkeletonBox& box);
    bool CollidePoint(const SkeletonPose& pose, float x, float y);
    bool CollideRectangle(const SkeletonPose& pose, float x1, float y1, float x2, float y2);
    bool CollideLine(const SkeletonPose& pose, float x1, float y1, float x2, float y2);
    bool CollideEllipse(const SkeletonPose& pose, const SpriteBox& rectangle);
    bool CollideSkeleton(const SkeletonPose& pose, CSkeletonInstance& other, const SkeletonPose& otherPose);
    bool CollideMask(const SkeletonPose& pose, CSprite& sprite, const MaskPose& spritePose);
};
