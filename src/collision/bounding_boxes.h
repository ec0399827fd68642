// Whether an instance touches a point, a shape or another instance. The box decides first; where a sprite
// asks for it, the box turned with the instance comes next, and its mask last. Boxes are brought up to date
// on the way, nothing else changes. Neither the dead nor instances without a sprite ever touch anything;
// callers leave out deactivated ones themselves.
#pragma once

#include "object/instance.h"
#include "sprite/sprites.h"

// What it collides with: its mask_index or else its sprite. Null when there is none.
CSprite* Instance_GetMaskSprite(const CInstance& instance);
inline SpriteBox Instance_GetBox(const CInstance& instance) {
    return {instance.bbox_left, instance.bbox_top, instance.bbox_right, instance.bbox_bottom};
}
inline void Instance_SetBox(CInstance& instance, const SpriteBox& box) { // its flags stay as they are
    instance.bbox_left = box.left;
    instance.bbox_top = box.top;
    instance.bbox_right = box.right;
    instance.bbox_bottom = box.bottom;
}
// Makes the box fit the pose of its skeleton. False when it has no skeleton, or one without a box.
bool Instance_TakeSkeletonBox(CInstance& instance);

bool Instance_CollidePoint(CInstance& instance, float pointX, float pointY, bool precise);
bool Instance_CollideRectangle(CInstance& instance, float x1, float y1, float x2, float y2, bool precise);
bool Instance_CollideLine(CInstance& instance, float x1, float y1, float x2, float y2, bool precise);
bool Instance_CollideEllipse(CInstance& instance, float x1, float y1, float x2, float y2, bool precise);
// Without `refresh` the boxes are taken as they were last computed.
bool Collision_Instance(CInstance* first, CInstance* second, bool refresh);

// How far right and bottom edges reach beyond the numbers of a box, see InclusiveBBoxCollision.
inline float BBox_EdgeTolerance() { return InclusiveBBoxCollision ? 1.0f : -0.00001f; }

// A straight line that runs from left to right.
struct Segment {
    float x1, y1, x2, y2;

    Segment(float startX, float startY, float endX, float endY);
    // Cuts off what lies to the left and right of the box. False when the line misses it.
    bool ClipTo(const SpriteBox& box, float tolerance);
};

// The box of an instance's mask as it lies in the room when the instance is turned.
struct RotatedBox {
    struct Point {
        float x, y;
    };
    Point corners[4]; // upper left, upper right, lower right and lower left before the turn

    // Shapes that only share an edge do not overlap.
    bool OverlapsBox(const RotatedBox& other) const;
    bool OverlapsSegment(const Segment& segment) const;
    bool OverlapsEllipse(Point centre, float radiusX, float radiusY) const; // generous near the corners
    bool ContainsPoint(Point point) const;
};
RotatedBox Instance_GetRotatedBox(const CInstance& instance);

// Refreshes the box and its flags; with `updateTree` also the instance's entry in the collision tree.
void Compute_BoundingBox(CInstance* instance, bool updateTree);
