// Whether points and rectangles lie in other shapes, for game code. Everything is worked out in single
// precision, as are the places of instances.
#include <algorithm>
#include <cmath>
#include <span>

#include "builtins/builtin_tables.h"
#include "script/builtin_parameters.h"

namespace {

// How a rectangle lies to another shape.
enum Overlap { OUTSIDE = 0, INSIDE = 1, PARTLY = 2 };

struct Point {
    float x, y;
};
Point operator-(Point a, Point b) { return {a.x - b.x, a.y - b.y}; }
float Dot(Point a, Point b) { return a.x * b.x + a.y * b.y; }

bool PointInCircle(float x, float y, float centreX, float centreY, float radius) {
    const Point way = Point{x, y} - Point{centreX, centreY};
    return static_cast<float>(std::sqrt(static_cast<double>(Dot(way, way)))) <= radius;
}

// A rectangle whose corners are given the wrong way round contains nothing.
bool PointInRectangle(float x, float y, float x1, float y1, float x2, float y2) {
    return x1 <= x && x <= x2 && y1 <= y && y <= y2;
}

Overlap RectangleInCircle(float x1, float y1, float x2, float y2, float centreX, float centreY,
                          float radius) {
    const Point centre{centreX, centreY};
    const auto reaches = [&](Point point) {
        const Point way = point - centre;
        return Dot(way, way) <= radius * radius;
    };
    const Point nearest{std::min(x2, std::max(x1, centreX)), std::min(y2, std::max(y1, centreY))};
    if (!reaches(nearest)) return OUTSIDE;
    const Point corners[] = {{x1, y1}, {x2, y1}, {x2, y2}, {x1, y2}};
    return std::all_of(std::begin(corners), std::end(corners), reaches) ? INSIDE : PARTLY;
}

// Rectangles that only touch overlap. Their corners may be given in any order.
Overlap RectangleInRectangle(float x1, float y1, float x2, float y2, float otherX1, float otherY1,
                             float otherX2, float otherY2) {
    const auto [left, right] = std::minmax({x1, x2});
    const auto [top, bottom] = std::minmax({y1, y2});
    const auto [otherLeft, otherRight] = std::minmax({otherX1, otherX2});
    const auto [otherTop, otherBottom] = std::minmax({otherY1, otherY2});
    if (left > otherRight || right < otherLeft || top > otherBottom || bottom < otherTop) return OUTSIDE;
    const bool within = left >= otherLeft && right <= otherRight && top >= otherTop && bottom <= otherBottom;
    return within ? INSIDE : PARTLY;
}

struct Range {
    float low, high;
};
Range ProjectPoints(std::span<const Point> points, Point axis) {
    Range range{INFINITY, -INFINITY};
    for (const Point point : points) {
        const float place = Dot(point, axis);
        range = {std::min(range.low, place), std::max(range.high, place)};
    }
    return range;
}

// Convex shapes miss each other when, seen along one of their edges, there is a gap between them.
bool HasGap(std::span<const Point> triangle, std::span<const Point> rectangle, Point axis) {
    const Range a = ProjectPoints(triangle, axis), b = ProjectPoints(rectangle, axis);
    return a.low >= b.high || b.low >= a.high;
}

// By the weights that the second and the third corner have in the point. The edge between these two is not
// part of the triangle, the others are.
bool PointInTriangle(float x, float y, float x1, float y1, float x2, float y2, float x3, float y3) {
    const Point second = Point{x2, y2} - Point{x1, y1}, third = Point{x3, y3} - Point{x1, y1};
    const Point way = Point{x, y} - Point{x1, y1};
    const float secondSquared = Dot(second, second), thirdSquared = Dot(third, third),
                mixed = Dot(second, third);
    const float secondWay = Dot(second, way), thirdWay = Dot(third, way);
    const float scale = 1 / (secondSquared * thirdSquared - mixed * mixed);
    const float thirdWeight = (secondSquared * thirdWay - mixed * secondWay) * scale;
    const float secondWeight = (thirdSquared * secondWay - mixed * thirdWay) * scale;
    return thirdWeight >= 0 && secondWeight >= 0 && thirdWeight + secondWeight < 1;
}

Overlap RectangleInTriangle(float x1, float y1, float x2, float y2, float triangleX1, float triangleY1,
                            float triangleX2, float triangleY2, float triangleX3, float triangleY3) {
    const Point rectangle[] = {{x1, y1}, {x2, y1}, {x2, y2}, {x1, y2}};
    const Point triangle[] = {{triangleX1, triangleY1}, {triangleX2, triangleY2}, {triangleX3, triangleY3}};
    const auto inside = std::count_if(std::begin(rectangle), std::end(rectangle), [&](Point corner) {
        return PointInTriangle(corner.x, corner.y, triangleX1, triangleY1, triangleX2, triangleY2, triangleX3,
                               triangleY3);
    });
    if (inside > 0) return inside == 4 ? INSIDE : PARTLY;
    if (HasGap(triangle, rectangle, {0, 1}) || HasGap(triangle, rectangle, {1, 0})) return OUTSIDE;
    for (int corner = 0; corner < 3; ++corner) {
        const Point edge = triangle[(corner + 1) % 3] - triangle[corner];
        if (HasGap(triangle, rectangle, {-edge.y, edge.x})) return OUTSIDE;
    }
    return PARTLY;
}

constexpr BuiltinRow TABLE[] = {
    {"point_in_circle", PlainRoutine<PointInCircle>, 5},
    {"point_in_rectangle", PlainRoutine<PointInRectangle>, 6},
    {"point_in_triangle", PlainRoutine<PointInTriangle>, 8},
    {"rectangle_in_circle", PlainRoutine<RectangleInCircle>, 7},
    {"rectangle_in_rectangle", PlainRoutine<RectangleInRectangle>, 8},
    {"rectangle_in_triangle", PlainRoutine<RectangleInTriangle>, 10},
};

constexpr QuickForm QUICK_FORMS[] = {
    QUICK<TABLE, "point_in_circle", "nnnnn">,           QUICK<TABLE, "point_in_rectangle", "nnnnnn">,
    QUICK<TABLE, "point_in_triangle", "nnnnnnnn">,      QUICK<TABLE, "rectangle_in_circle", "nnnnnnn">,
    QUICK<TABLE, "rectangle_in_rectangle", "nnnnnnnn">, QUICK<TABLE, "rectangle_in_triangle", "nnnnnnnnnn">,
};

} // namespace

BuiltinTable Geometry_Builtins() { return TABLE; }
QuickFormTable Geometry_QuickForms() { return QUICK_FORMS; }
