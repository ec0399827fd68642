#include "room/room_edges.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "collision/bounding_boxes.h"
#include "core/game_format.h"
#include "core/profiler_marks.h"
#include "graphics/view/matrices.h"
#include "object/events.h"
#include "room/cameras/cameras.h"
#include "room/live_room.h"

namespace {

struct Point {
    float x, y;
};

// What an instance takes up: its bounding box, or its place when it has no shape.
struct Extent {
    float left, top, right, bottom;
    bool hasShape;

    explicit Extent(CInstance* instance) : hasShape(instance->HasShape()) {
        left = right = instance->x;
        top = bottom = instance->y;
        if (!hasShape) return;
        if (instance->Has(INSTANCE_BBOX_DIRTY)) Compute_BoundingBox(instance, false);
        left = instance->bbox_left;
        top = instance->bbox_top;
        right = instance->bbox_right;
        bottom = instance->bbox_bottom;
    }
    std::array<Point, 4> Corners() const {
        return {{{left, top}, {right, top}, {right, bottom}, {left, bottom}}};
    }
};

// --- the room ----------------------------------------------------------------------------------------------

void HandleRoomEdges(const CRoom& room) {
    const auto width = static_cast<float>(room.room_width), height = static_cast<float>(room.room_height);
    EventPass().ForEach(EVENT_OTHER, OTHER_OUTSIDE_ROOM, [=](CInstance* instance) {
        const Extent extent(instance);
        const bool outside =
            extent.right < 0 || extent.left > width || extent.bottom < 0 || extent.top > height;
        const bool hasJustLeft = outside && !instance->Has(INSTANCE_OUTSIDE_ROOM);
        instance->Set(INSTANCE_OUTSIDE_ROOM, outside);
        if (hasJustLeft) Instance_PerformEvent(instance, instance, EVENT_OTHER, OTHER_OUTSIDE_ROOM);
    });
    EventPass().ForEach(EVENT_OTHER, OTHER_INTERSECT_BOUNDARY, [=](CInstance* instance) {
        const Extent extent(instance);
        if (extent.left < 0 || extent.right > width || extent.top < 0 || extent.bottom > height)
            Instance_PerformEvent(instance, instance, EVENT_OTHER, OTHER_INTERSECT_BOUNDARY);
    });
}

// --- the views ---------------------------------------------------------------------------------------------

// What a view shows: a rectangle of the room, which may be turned.
class ShownArea {
  public:
    ShownArea(const std::array<Point, 4>& corners, bool turned) : corners(corners), turned(turned) {
        const auto [minX, maxX] = std::ranges::minmax(corners, {}, &Point::x);
        const auto [minY, maxY] = std::ranges::minmax(corners, {}, &Point::y);
        const auto whole = [turned](float value) {
            return turned ? std::trunc(value) : std::nearbyint(value);
        };
        left = whole(minX.x);
        right = whole(maxX.x);
        top = whole(minY.y);
        bottom = whole(maxY.y);
        // Cameras can mirror the room, so which side of an edge is inside is found out.
        const Point centre{(corners[0].x + corners[2].x) / 2, (corners[0].y + corners[2].y) / 2};
        inside = Side(0, centre) < 0 ? -1.0f : 1.0f;
    }

    bool LeavesOut(const Extent& extent) const {
        return extent.right < left || extent.left > right || extent.bottom < top || extent.top > bottom ||
               (turned && LiesBeyondAnEdge(extent));
    }
    bool Holds(const Extent& extent) const {
        if (!turned)
            return extent.left > left && extent.right < right && extent.top > top && extent.bottom < bottom;
        for (int edge = 0; edge < 4; ++edge)
            for (Point corner : extent.Corners())
                if (Side(edge, corner) * inside < 0) return false;
        return true;
    }

  private:
    bool LiesBeyondAnEdge(const Extent& extent) const {
        for (int edge = 0; edge < 4; ++edge) {
            const auto isBeyond = [&](Point corner) { return Side(edge, corner) * inside < 0; };
            if (std::ranges::all_of(extent.Corners(), isBeyond)) return true;
        }
        return false;
    }
    float Side(int edge, Point point) const {
        const Point from = corners[edge], to = corners[(edge + 1) % 4];
        return (to.x - from.x) * (point.y - from.y) - (to.y - from.y) * (point.x - from.x);
    }

    std::array<Point, 4> corners;
    float left, top, right, bottom;
    bool turned;
    float inside;
};

// Where the corners of the picture come from.
ShownArea AreaOfCamera(CCamera* camera) {
    if (!camera) return ShownArea({}, false);
    camera->UpdateIfDirty();
    const Matrix& m = camera->GetInvViewProjMat();
    const auto corner = [&m](float x, float y) {
        return Point{x * m[0] + y * m[4] + m[12], x * m[1] + y * m[5] + m[13]};
    };
    return ShownArea({corner(-1, 1), corner(1, 1), corner(1, -1), corner(-1, -1)}, true);
}

ShownArea AreaOfView(const RoomView& view) {
    const float halfWidth = view.view_wview / 2, halfHeight = view.view_hview / 2;
    const float centreX = view.view_xview + halfWidth, centreY = view.view_yview + halfHeight;
    const bool turned = view.view_angle > 0.0001f;
    const float angle = turned ? -view.view_angle * DEGREES_TO_RADIANS : 0;
    const float c = std::cos(angle), s = std::sin(angle);
    const auto corner = [=](float x, float y) {
        return Point{centreX + x * c + y * s, centreY - x * s + y * c};
    };
    return ShownArea({corner(-halfWidth, halfHeight), corner(halfWidth, halfHeight),
                      corner(halfWidth, -halfHeight), corner(-halfWidth, -halfHeight)},
                     turned);
}

bool AnybodyAsks(int event) { return !ObjectEventLists_Get(EVENT_OTHER, event).empty(); }

void HandleViewEdges(const RoomView& view, int number) {
    const int leaves = OTHER_OUTSIDE_VIEW_0 + number, touches = OTHER_BOUNDARY_VIEW_0 + number;
    if (!view.view_visible || (!AnybodyAsks(leaves) && !AnybodyAsks(touches))) return;
    const ShownArea area =
        LayersEnabled ? AreaOfCamera(Cameras.GetCamera(view.view_camera)) : AreaOfView(view);
    EventPass().ForEach(EVENT_OTHER, leaves, [&](CInstance* instance) {
        if (area.LeavesOut(Extent(instance))) Instance_PerformEvent(instance, instance, EVENT_OTHER, leaves);
    });
    EventPass().ForEach(EVENT_OTHER, touches, [&](CInstance* instance) {
        const Extent extent(instance);
        if (extent.hasShape && !area.LeavesOut(extent) && !area.Holds(extent))
            Instance_PerformEvent(instance, instance, EVENT_OTHER, touches);
    });
}

} // namespace

void HandleOther() {
    const ProfilerMark mark(PROFILER_ENGINE, PROFILE_HANDLE_OTHER);
    const CRoom* room = Room_Current();
    if (!room) return;
    HandleRoomEdges(*room);
    if (!room->view_enabled) return;
    for (int number = 0; number < ROOM_VIEWS; ++number)
        HandleViewEdges(room->views[number], number);
}
