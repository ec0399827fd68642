// Where the boxes of instances lie. How scales and turns are rounded decides whether things touch that stand
// side by side, so the order of the arithmetic matters.
#include "collision/bounding_boxes.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "collision/collision_tree.h"
#include "core/directions.h"
#include "core/profiler_marks.h"
#include "core/scoped_change.h"
#include "skeleton/skeleton_instance.h"
#include "sprite/sprite_drawing.h"

CSprite* Instance_GetMaskSprite(const CInstance& instance) {
    return Sprite_Get(instance.mask_index >= 0 ? instance.mask_index : instance.sprite_index);
}

// --- the box -----------------------------------------------------------------------------------------------

namespace {

// The box of the mask around the instance's position before it is turned. Right and bottom edges are left
// out.
SpriteBox GetExtents(const CInstance& instance, const CSprite& sprite) {
    const float xScale = instance.image_xscale, yScale = instance.image_yscale;
    if (sprite.DrawsNineSlices()) {
        SpriteBox scaled = sprite.ScaleBBox(xScale, yScale);
        if (InclusiveBBoxCollision) {
            scaled.right += 1;
            scaled.bottom += 1;
        }
        return scaled;
    }
    const auto [left, right] = std::minmax(sprite.bbox.left, sprite.bbox.right);
    const auto [top, bottom] = std::minmax(sprite.bbox.top, sprite.bbox.bottom);
    const auto xOrigin = float(sprite.xOrigin), yOrigin = float(sprite.yOrigin);
    return {(left - xOrigin) * xScale, (top - yOrigin) * yScale, (right - xOrigin + 1) * xScale,
            (bottom - yOrigin + 1) * yScale};
}

SpriteBox ComputeTurned(const CInstance& instance, const CSprite& sprite) {
    const SpriteBox extents = GetExtents(instance, sprite);
    const float angle = Degrees_ToRadians(instance.image_angle);
    const float cosine = std::cos(angle), sine = std::sin(angle);
    const auto [lowXAcross, highXAcross] = std::minmax({cosine * extents.left, cosine * extents.right});
    const auto [lowYAcross, highYAcross] = std::minmax({sine * extents.top, sine * extents.bottom});
    const auto [lowXDown, highXDown] = std::minmax({sine * extents.left, sine * extents.right});
    const auto [lowYDown, highYDown] = std::minmax({cosine * extents.top, cosine * extents.bottom});
    const SpriteBox box = {instance.x + lowXAcross + lowYAcross, instance.y + lowYDown - highXDown,
                           instance.x + highXAcross + highYAcross, instance.y + highYDown - lowXDown};
    if (!InclusiveBBoxCollision) return box;
    return {std::nearbyint(box.left), std::nearbyint(box.top), std::nearbyint(box.right) - 1,
            std::nearbyint(box.bottom) - 1};
}

void PlaceEdges(float& low, float& high, float spriteLow, float spriteHigh, float origin, float scale,
                float position) {
    low = (spriteLow - origin) * scale + position;
    high = scale * (spriteHigh - spriteLow + 1) + low;
    if (InclusiveBBoxCollision) {
        low = std::nearbyint(low);
        high = std::nearbyint(high);
    }
    if (low > high) std::swap(low, high);
    if (InclusiveBBoxCollision) high -= 1;
}

SpriteBox ComputeUpright(const CInstance& instance, const CSprite& sprite) {
    SpriteBox box;
    if (sprite.DrawsNineSlices()) {
        box = sprite.ScaleBBox(instance.image_xscale, instance.image_yscale);
        return {instance.x + box.left, instance.y + box.top, instance.x + box.right, instance.y + box.bottom};
    }
    PlaceEdges(box.left, box.right, sprite.bbox.left, sprite.bbox.right, float(sprite.xOrigin),
               instance.image_xscale, instance.x);
    PlaceEdges(box.top, box.bottom, sprite.bbox.top, sprite.bbox.bottom, float(sprite.yOrigin),
               instance.image_yscale, instance.y);
    return box;
}

void SetBox(CInstance& instance, const SpriteBox& box) {
    Instance_SetBox(instance, box);
    instance.Set(INSTANCE_BBOX_DIRTY, false);
}

} // namespace

void Compute_BoundingBox(CInstance* instance, bool updateTree) {
    const ProfilerMark mark(PROFILER_ENGINE, PROFILE_COMPUTE_BOUNDING_BOX);
    const CSprite* sprite = Instance_GetMaskSprite(*instance);
    instance->Set(INSTANCE_PRECISE, sprite && sprite->precise);
    if (!sprite) return SetBox(*instance, {instance->x, instance->y, instance->x, instance->y});
    SetBox(*instance, instance->image_angle == 0 ? ComputeUpright(*instance, *sprite)
                                                 : ComputeTurned(*instance, *sprite));
    if (updateTree) CollisionTree_Update(instance);
}

// --- skeletons ---------------------------------------------------------------------------------------------

bool Instance_TakeSkeletonBox(CInstance& instance) {
    CSkeletonInstance* skeleton = instance.GetSkeletonInstance();
    if (!skeleton) return false;
    // The events of a skeleton's animation go to the instance that takes a pose. That can happen while
    // another one is being drawn.
    const ScopedChange posing(g_pDrawInstance, &instance);
    SkeletonBox box;
    if (!skeleton->GetBoundingBox(SkeletonPose(instance), box)) return false;
    SetBox(instance, {float(box.left), float(box.top), float(box.right), float(box.bottom)});
    instance.Set(INSTANCE_PRECISE);
    return true;
}

// --- the turned box ----------------------------------------------------------------------------------------

RotatedBox Instance_GetRotatedBox(const CInstance& instance) {
    const CSprite* sprite = Instance_GetMaskSprite(instance);
    const SpriteBox extents = sprite ? GetExtents(instance, *sprite) : SpriteBox();
    const float angle = Degrees_ToRadians(-instance.image_angle);
    const float cosine = std::cos(angle), sine = std::sin(angle);
    const auto turn = [&](float px, float py) -> RotatedBox::Point {
        // The centres of pixels come to lie on whole numbers.
        return {instance.x - 0.5f + cosine * px - sine * py, instance.y - 0.5f + sine * px + cosine * py};
    };
    return {{turn(extents.left, extents.top), turn(extents.right, extents.top),
             turn(extents.right, extents.bottom), turn(extents.left, extents.bottom)}};
}

namespace {

using Point = RotatedBox::Point;

struct Range {
    float low, high;
};

// Across the edge from one point to the other. An edge without a length gives an axis on which nothing is
// apart from anything.
Point AxisOf(Point start, Point end) {
    const float dx = end.x - start.x, dy = end.y - start.y;
    const float length = std::sqrt(dx * dx + dy * dy);
    return {-dy / length, dx / length};
}

float Project(Point point, Point axis) { return point.x * axis.x + point.y * axis.y; }

template<int Count> Range Project(const Point (&points)[Count], Point axis) {
    Range range{Project(points[0], axis), Project(points[0], axis)};
    for (Point point : points) {
        range.low = std::min(range.low, Project(point, axis));
        range.high = std::max(range.high, Project(point, axis));
    }
    return range;
}

bool AreApart(Range first, Range second) { return first.high <= second.low || second.high <= first.low; }

// On one of the box's own axes.
template<int Count> bool AreApart(const RotatedBox& box, const Point (&points)[Count]) {
    for (int i = 0; i < 2; ++i) {
        const Point axis = AxisOf(box.corners[i], box.corners[i + 1]);
        if (AreApart(Project(box.corners, axis), Project(points, axis))) return true;
    }
    return false;
}

} // namespace

bool RotatedBox::OverlapsBox(const RotatedBox& other) const {
    return !AreApart(*this, other.corners) && !AreApart(other, corners);
}

bool RotatedBox::ContainsPoint(Point point) const { return !AreApart(*this, {point}); }

bool RotatedBox::OverlapsSegment(const Segment& segment) const {
    const Point ends[] = {{segment.x1, segment.y1}, {segment.x2, segment.y2}};
    const Point axis = AxisOf(ends[0], ends[1]);
    return !AreApart(*this, ends) && !AreApart(Project(corners, axis), Project(ends, axis));
}

bool RotatedBox::OverlapsEllipse(Point centre, float radiusX, float radiusY) const {
    // Everything is stretched until the ellipse is a circle.
    const float stretch = std::abs(radiusY / radiusX), radius = std::abs(radiusY);
    RotatedBox box = *this;
    for (Point& corner : box.corners)
        corner.x *= stretch;
    centre.x *= stretch;
    for (int i = 0; i < 2; ++i) {
        const Point axis = AxisOf(box.corners[i], box.corners[i + 1]);
        const float middle = Project(centre, axis);
        if (AreApart(Project(box.corners, axis), {middle - radius, middle + radius})) return false;
    }
    return true;
}
