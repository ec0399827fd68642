// Skeletons collide by the polygons of their bounding boxes.
#include <algorithm>
#include <cmath>

#include "graphics/view/matrices.h"
#include "skeleton/skeleton_instance.h"
#include "sprite/sprite_drawing.h"
#include "value/conversions.h"

namespace {

using rig::Point;

// Whole numbers from one limit to the other, both included. Of a stretch that no screen could show only some
// are taken, so that a test always comes to its end.
struct Pixels {
    Pixels(float from, float to) : first(Whole(from)), last(Whole(to)), step(1 + (last - first) / 4096) {}
    static int64_t Whole(float limit) {
        return std::isnan(limit) ? 0 : int64_t(std::clamp(limit, -1e9f, 1e9f));
    }
    int64_t first, last, step;
};

// Whether a point of the overlap that passes the test lies in a box.
template<class Test> bool AnyPixelInside(const rig::Bounds& bounds, const SpriteBox& area, Test test) {
    if (bounds.boxes.empty()) return false;
    const Pixels columns(std::max(bounds.least.x, area.left), std::min(bounds.most.x, area.right));
    const Pixels rows(std::max(bounds.least.y, area.top), std::min(bounds.most.y, area.bottom));
    if (columns.first > columns.last || rows.first > rows.last) return false;
    for (int64_t x = columns.first; x <= columns.last; x += columns.step)
        for (int64_t y = rows.first; y <= rows.last; y += rows.step)
            if (const Point point{float(x), float(y)}; test(point) && bounds.ContainsPoint(point))
                return true;
    return false;
}

// Whether the polygon and a bounding box have a point in common.
bool Overlaps(const rig::Bounds& bounds, rig::Polygon polygon) {
    return bounds.ContainsPoint(polygon.front()) ||
           std::ranges::any_of(
               bounds.boxes,
               [=](const rig::Bounds::Box& box) { return rig::Contains(polygon, box.points.front()); }) ||
           rig::AnyEdge(polygon, [&](Point from, Point to) { return bounds.IntersectsSegment(from, to); });
}

// For a convex polygon. On a mirrored skeleton it runs the other way round.
bool Surrounds(rig::Polygon polygon, Point point) {
    const auto isBesideAll = [=](float side) {
        return !rig::AnyEdge(polygon,
                             [=](Point from, Point to) { return !(rig::Turn(from, to, point) * side > 0); });
    };
    return isBesideAll(1) || isBesideAll(-1);
}

bool IsHit(const rig::Attachment& attachment, rig::Polygon vertices, Point point) {
    if (attachment.kind == rig::AttachmentKind::region || attachment.kind == rig::AttachmentKind::box)
        return Surrounds(vertices, point);
    for (auto corner = attachment.triangles.begin(); corner != attachment.triangles.end(); corner += 3) {
        const Point triangle[] = {vertices[corner[0]], vertices[corner[1]], vertices[corner[2]]};
        if (Surrounds(triangle, point)) return true;
    }
    return false;
}

} // namespace

bool CSkeletonInstance::GetBoundingBox(const SkeletonPose& pose, SkeletonBox& box) {
    const HeldSkeleton held(*this);
    Pose(pose, g_pDrawInstance, nullptr);
    if (bounds.boxes.empty()) return false;
    box = {Real_ToInt32(bounds.least.x + 0.5f), Real_ToInt32(bounds.least.y + 0.5f),
           Real_ToInt32(bounds.most.x + 0.5f), Real_ToInt32(bounds.most.y + 0.5f)};
    return true;
}

std::vector<std::string> CSkeletonInstance::FindSlotsAt(CInstance& instance, float x, float y) {
    const HeldSkeleton held(*this);
    Pose(SkeletonPose(instance), &instance, nullptr);
    std::vector<std::string> names;
    std::vector<Point> vertices;
    for (auto slot = skeleton.drawOrder.rbegin(); slot != skeleton.drawOrder.rend(); ++slot) {
        const rig::Attachment* attachment = skeleton.slots[*slot].attachment;
        if (!attachment) continue;
        skeleton.ComputeWorldVertices(*slot, vertices);
        if (IsHit(*attachment, vertices, {x, y})) names.push_back(skeleton.data.slots[*slot].name);
    }
    return names;
}

// --- shapes ------------------------------------------------------------------------------------------------

bool CSkeletonInstance::CollidePoint(const SkeletonPose& pose, float x, float y) {
    return PoseForTest(pose).ContainsPoint({x, y});
}

bool CSkeletonInstance::CollideLine(const SkeletonPose& pose, float x1, float y1, float x2, float y2) {
    const Point from{x1, y1}, to{x2, y2};
    PoseForTest(pose);
    return bounds.IntersectsSegment(from, to) || bounds.ContainsPoint(from) || bounds.ContainsPoint(to);
}

bool CSkeletonInstance::CollideRectangle(const SkeletonPose& pose, float x1, float y1, float x2, float y2) {
    const Point corners[] = {{x1, y1}, {x2, y1}, {x2, y2}, {x1, y2}};
    return Overlaps(PoseForTest(pose), corners);
}

bool CSkeletonInstance::CollideEllipse(const SkeletonPose& pose, const SpriteBox& rectangle) {
    const Point centre{(rectangle.left + rectangle.right) / 2, (rectangle.top + rectangle.bottom) / 2};
    const Point radius{rectangle.right - centre.x, rectangle.bottom - centre.y};
    // The boxes are already turned and scaled, so the pixels are tested as they lie in the room.
    return AnyPixelInside(PoseForTest(pose), rectangle, [=](Point point) {
        const float across = (point.x - centre.x) / radius.x, down = (point.y - centre.y) / radius.y;
        return across * across + down * down <= 1;
    });
}

// --- other instances ---------------------------------------------------------------------------------------

bool CSkeletonInstance::CollideSkeleton(const SkeletonPose& pose, CSkeletonInstance& other,
                                        const SkeletonPose& otherPose) {
    PoseForTest(pose);
    return std::ranges::any_of(other.PoseForTest(otherPose).boxes,
                               [this](const rig::Bounds::Box& box) { return Overlaps(bounds, box.points); });
}

bool CSkeletonInstance::CollideMask(const SkeletonPose& pose, CSprite& sprite, const MaskPose& spritePose) {
    PoseForTest(pose);
    if (sprite.frameCount <= 0) return false;
    sprite.UnpackMasks();
    const SpriteMasks& masks = sprite.masks;
    const uint8_t* mask =
        masks.count > 0 ? masks.Get((spritePose.frame % masks.count + masks.count) % masks.count) : nullptr;
    const int32_t width = mask ? masks.width : sprite.width, height = mask ? masks.height : sprite.height;
    const float angle = -spritePose.angle * DEGREES_TO_RADIANS, sine = std::sin(angle),
                cosine = std::cos(angle);
    return AnyPixelInside(bounds, spritePose.box, [&](Point point) {
        const float x = point.x - spritePose.x, y = point.y - spritePose.y;
        const Point inFrame{(y * sine + x * cosine) / spritePose.xScale,
                            (y * cosine - x * sine) / spritePose.yScale};
        const int32_t column = Real_ToInt32(inFrame.x + float(sprite.xOrigin));
        const int32_t row = Real_ToInt32(inFrame.y + float(sprite.yOrigin));
        if (column < 0 || column >= width || row < 0 || row >= height) return false;
        return !mask || mask[size_t(row) * size_t(width) + size_t(column)] != 0;
    });
}
