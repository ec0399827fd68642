// An instance against a point, a shape and another instance. The cheapest test comes first; each can only say
// no, and the last one that applies has the final word.
#include <algorithm>
#include <cmath>

#include "collision/bounding_boxes.h"
#include "core/profiler_marks.h"
#include "skeleton/skeleton_instance.h"
#include "value/conversions.h"

namespace {

MaskPose GetMaskPose(const CInstance& instance) {
    return {.frame = Real_ToInt32(instance.image_index),
            .box = Instance_GetBox(instance),
            .x = instance.x,
            .y = instance.y,
            .xScale = instance.image_xscale,
            .yScale = instance.image_yscale,
            .angle = instance.image_angle};
}

// Shapes are compared with masks in whole pixels.
template<class Pose> Pose RoundPosition(Pose pose) {
    pose.x = std::nearbyint(pose.x);
    pose.y = std::nearbyint(pose.y);
    return pose;
}

void RefreshBox(CInstance& instance) {
    Instance_TakeSkeletonBox(instance);
    if (instance.Has(INSTANCE_BBOX_DIRTY)) Compute_BoundingBox(&instance, true);
}

bool BoxTouches(const CInstance& instance, const SpriteBox& shape) {
    const float tolerance = BBox_EdgeTolerance();
    return shape.left < instance.bbox_right + tolerance && shape.right >= instance.bbox_left &&
           shape.top < instance.bbox_bottom + tolerance && shape.bottom >= instance.bbox_top;
}

// Null when it touches nothing, wherever it is.
CSprite* GetTouchableSprite(const CInstance& instance) {
    CSprite* sprite = instance.Has(INSTANCE_DEAD) ? nullptr : Instance_GetMaskSprite(instance);
    return sprite && sprite->frameCount > 0 ? sprite : nullptr;
}

SpriteBox Around(float x1, float y1, float x2, float y2) {
    return {std::min(x1, x2), std::min(y1, y2), std::max(x1, x2), std::max(y1, y2)};
}

SpriteBox RoundBox(const SpriteBox& box) {
    return {std::nearbyint(box.left), std::nearbyint(box.top), std::nearbyint(box.right),
            std::nearbyint(box.bottom)};
}

} // namespace

// --- point and rectangle -----------------------------------------------------------------------------------

bool Instance_CollidePoint(CInstance& instance, float pointX, float pointY, bool precise) {
    RefreshBox(instance);
    if (!BoxTouches(instance, {pointX, pointY, pointX, pointY})) return false;
    CSprite* sprite = GetTouchableSprite(instance);
    if (!sprite) return false;
    if (sprite->rotatedMask && !Instance_GetRotatedBox(instance).ContainsPoint({pointX, pointY}))
        return false;
    if (!precise || !sprite->precise) return true;
    if (CSkeletonInstance* pose = instance.GetSkeletonInstance())
        return pose->CollidePoint(SkeletonPose(instance), pointX, pointY);
    return sprite->CollidePoint(RoundPosition(GetMaskPose(instance)), Real_RoundToInt32(pointX),
                                Real_RoundToInt32(pointY));
}

bool Instance_CollideRectangle(CInstance& instance, float x1, float y1, float x2, float y2, bool precise) {
    RefreshBox(instance);
    const SpriteBox rectangle = Around(x1, y1, x2, y2);
    if (!BoxTouches(instance, rectangle)) return false;
    CSprite* sprite = GetTouchableSprite(instance);
    if (!sprite) return false;
    if (sprite->rotatedMask &&
        !Instance_GetRotatedBox(instance).OverlapsBox({{{x1, y1}, {x2, y1}, {x2, y2}, {x1, y2}}}))
        return false;
    if (!precise || !instance.Has(INSTANCE_PRECISE)) return true;
    if (CSkeletonInstance* pose = instance.GetSkeletonInstance())
        return pose->CollideRectangle(SkeletonPose(instance), x1, y1, x2, y2);
    return sprite->CollideRect(RoundPosition(GetMaskPose(instance)), RoundBox(rectangle));
}

// --- line --------------------------------------------------------------------------------------------------

Segment::Segment(float startX, float startY, float endX, float endY)
    : x1(startX), y1(startY), x2(endX), y2(endY) {
    if (x1 <= x2) return;
    std::swap(x1, x2);
    std::swap(y1, y2);
}

bool Segment::ClipTo(const SpriteBox& box, float tolerance) {
    const float right = box.right + tolerance, bottom = box.bottom + tolerance;
    if (!(x1 < right && x2 >= box.left && std::min(y1, y2) < bottom && std::max(y1, y2) >= box.top))
        return false;
    if (x1 < box.left) {
        y1 += (box.left - x1) * (y2 - y1) / (x2 - x1);
        x1 = box.left;
    }
    if (x2 > right && x2 > x1) { // a box without a width can leave nothing but a point
        y2 += (right - x2) * (y2 - y1) / (x2 - x1);
        x2 = right;
    }
    return !(y1 < box.top && y2 < box.top) && !(y1 >= bottom && y2 >= bottom);
}

bool Instance_CollideLine(CInstance& instance, float startX, float startY, float endX, float endY,
                          bool precise) {
    RefreshBox(instance);
    Segment segment(startX, startY, endX, endY);
    if (!segment.ClipTo(Instance_GetBox(instance), BBox_EdgeTolerance())) return false;
    CSprite* sprite = GetTouchableSprite(instance);
    if (!sprite) return false;
    if (sprite->rotatedMask && !Instance_GetRotatedBox(instance).OverlapsSegment(segment)) return false;
    if (!precise || !instance.Has(INSTANCE_PRECISE)) return true;
    if (CSkeletonInstance* pose = instance.GetSkeletonInstance())
        return pose->CollideLine(SkeletonPose(instance), segment.x1, segment.y1, segment.x2, segment.y2);
    return sprite->CollideLine(RoundPosition(GetMaskPose(instance)), Real_RoundToInt32(segment.x1),
                               Real_RoundToInt32(segment.y1), Real_RoundToInt32(segment.x2),
                               Real_RoundToInt32(segment.y2));
}

// --- ellipse -----------------------------------------------------------------------------------------------

namespace {

// Whether the ellipse that fills the rectangle reaches one of the box's corners.
bool ReachesCorner(const SpriteBox& ellipse, const SpriteBox& box) {
    const double centreX = (double(ellipse.left) + ellipse.right) / 2;
    const double centreY = (double(ellipse.top) + ellipse.bottom) / 2;
    const double radiusX = (double(ellipse.right) - ellipse.left) / 2;
    const double radiusY = (double(ellipse.bottom) - ellipse.top) / 2;
    for (float x : {box.left, box.right})
        for (float y : {box.top, box.bottom}) {
            const double across = (std::trunc(x) - centreX) / radiusX,
                         down = (std::trunc(y) - centreY) / radiusY;
            if (across * across + down * down <= 1) return true;
        }
    return false;
}

bool IsWithin(float position, float low, float high) { return position >= low && position <= high; }

} // namespace

bool Instance_CollideEllipse(CInstance& instance, float x1, float y1, float x2, float y2, bool precise) {
    const SpriteBox rectangle = Around(x1, y1, x2, y2), rounded = RoundBox(rectangle);
    if (rounded.left == rounded.right || rounded.top == rounded.bottom)
        return Instance_CollideRectangle(instance, x1, y1, x2, y2, precise);
    RefreshBox(instance);
    if (!BoxTouches(instance, rectangle)) return false;
    const RotatedBox::Point centre = {(x1 + x2) / 2, (y1 + y2) / 2};
    const bool isBeside = !IsWithin(centre.x, instance.bbox_left, instance.bbox_right) &&
                          !IsWithin(centre.y, instance.bbox_top, instance.bbox_bottom);
    if (isBeside && !ReachesCorner(rounded, Instance_GetBox(instance))) return false;
    CSprite* sprite = GetTouchableSprite(instance);
    if (!sprite) return false;
    if (sprite->rotatedMask && !Instance_GetRotatedBox(instance).OverlapsEllipse(
                                   centre, std::abs(x1 - x2) / 2, std::abs(y2 - y1) / 2))
        return false;
    if (!precise || !instance.Has(INSTANCE_PRECISE)) return true;
    if (CSkeletonInstance* pose = instance.GetSkeletonInstance())
        return pose->CollideEllipse(RoundPosition(SkeletonPose(instance)), rounded);
    return sprite->CollideEllipse(RoundPosition(GetMaskPose(instance)), rounded);
}

// --- another instance --------------------------------------------------------------------------------------

namespace {

bool BoxesTouch(const CInstance& first, const CInstance& second) {
    const float tolerance = BBox_EdgeTolerance();
    return second.bbox_left < first.bbox_right + tolerance &&
           first.bbox_left < second.bbox_right + tolerance &&
           second.bbox_top < first.bbox_bottom + tolerance && first.bbox_top < second.bbox_bottom + tolerance;
}

// An instance with a mask of its own collides by that, whatever its skeleton does.
bool CollidesBySkeleton(CInstance& instance) {
    return instance.mask_index < 0 && instance.GetSkeletonInstance();
}

bool Collision_Skeleton(CInstance& first, CInstance& second) {
    RefreshBox(first);
    RefreshBox(second);
    if (!BoxesTouch(first, second)) return false;
    CSprite* sprite = GetTouchableSprite(second);
    CSkeletonInstance* skeleton = first.GetSkeletonInstance(); // its events may have given it another sprite
    if (!sprite || !skeleton) return false;
    const CSprite* ownSprite = Sprite_Get(first.sprite_index);
    if (!(ownSprite && ownSprite->precise) && !sprite->precise) return true;
    const SkeletonPose pose = SkeletonPose(first);
    if (CSkeletonInstance* other = second.GetSkeletonInstance())
        return skeleton->CollideSkeleton(pose, *other, SkeletonPose(second));
    return skeleton->CollideMask(pose, *sprite, GetMaskPose(second));
}

} // namespace

bool Collision_Instance(CInstance* first, CInstance* second, bool refresh) {
    const ProfilerMark mark(PROFILER_ENGINE, PROFILE_COLLISION_INSTANCE);
    if (first == second || first->Has(INSTANCE_DEAD) || second->Has(INSTANCE_DEAD)) return false;
    if (CollidesBySkeleton(*first)) return Collision_Skeleton(*first, *second);
    if (CollidesBySkeleton(*second)) return Collision_Skeleton(*second, *first);

    if (refresh)
        for (CInstance* instance : {second, first})
            if (instance->Has(INSTANCE_BBOX_DIRTY)) Compute_BoundingBox(instance, true);
    if (!BoxesTouch(*first, *second)) return false;
    CSprite* firstSprite = GetTouchableSprite(*first);
    CSprite* secondSprite = GetTouchableSprite(*second);
    if (!firstSprite || !secondSprite) return false;
    if ((firstSprite->rotatedMask || secondSprite->rotatedMask) &&
        !Instance_GetRotatedBox(*first).OverlapsBox(Instance_GetRotatedBox(*second)))
        return false;
    if (!firstSprite->precise && !secondSprite->precise) return true;
    const MaskPose firstPose = GetMaskPose(*first), secondPose = GetMaskPose(*second);
    return InclusiveBBoxCollision
               ? firstSprite->PreciseCollisionInclusive(firstPose, *secondSprite, secondPose)
               : firstSprite->PreciseCollision(firstPose, *secondSprite, secondPose);
}
