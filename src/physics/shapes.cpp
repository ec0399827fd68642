#include "physics/shapes.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <tuple>

// --- making them -------------------------------------------------------------------------------------------

namespace {

constexpr float SAME_POINT = b2_linearSlop / 2; // closer than this

// Twice the area of the triangle, above 0 when it runs in the library's sense.
double Turn(b2Vec2 a, b2Vec2 b, b2Vec2 c) {
    return (double(b.x) - a.x) * (double(c.y) - a.y) - (double(b.y) - a.y) * (double(c.x) - a.x);
}

std::vector<b2Vec2> HullOf(std::span<const b2Vec2> given) {
    std::vector<b2Vec2> points, hull;
    for (b2Vec2 point : given)
        if (std::ranges::none_of(points, [&](b2Vec2 other) { return b2Distance(point, other) < SAME_POINT; }))
            points.push_back(point);
    if (points.size() < 3) return {};
    std::ranges::sort(points, [](b2Vec2 a, b2Vec2 b) { return a.x != b.x ? a.x < b.x : a.y < b.y; });
    for (int side = 0; side < 2; ++side) {
        const size_t start = hull.size();
        for (b2Vec2 point : points) {
            while (hull.size() >= start + 2 && Turn(hull[hull.size() - 2], hull.back(), point) <= b2_epsilon)
                hull.pop_back();
            hull.push_back(point);
        }
        hull.pop_back(); // the other side begins with it
        std::ranges::reverse(points);
    }
    return hull;
}

} // namespace

b2PolygonShape Shape_MakePolygon(std::span<const b2Vec2> points) {
    const std::vector<b2Vec2> hull = HullOf(points);
    if (hull.size() < 3 || hull.size() > b2_maxPolygonVertices) return Shape_MakeBox(1, 1, b2Vec2_zero);
    b2PolygonShape polygon;
    polygon.m_count = int(hull.size());
    for (size_t i = 0; i < hull.size(); ++i) {
        polygon.m_vertices[i] = hull[i];
        polygon.m_normals[i] = b2Cross(hull[(i + 1) % hull.size()] - hull[i], 1.0f);
        polygon.m_normals[i].Normalize();
    }
    ShapeMass sums;
    sums.Add(polygon, 1);
    polygon.m_centroid.Set(float(sums.momentX / sums.mass), float(sums.momentY / sums.mass));
    return polygon;
}

b2PolygonShape Shape_MakeBox(float halfWidth, float halfHeight, b2Vec2 centre) {
    b2PolygonShape box;
    box.SetAsBox(std::abs(halfWidth), std::abs(halfHeight), centre, 0);
    return box;
}

b2CircleShape Shape_MakeCircle(float radius, b2Vec2 centre) {
    b2CircleShape circle;
    circle.m_radius = std::abs(radius);
    circle.m_p = centre;
    return circle;
}

b2EdgeShape Shape_MakeEdge(b2Vec2 from, b2Vec2 to) {
    b2EdgeShape edge;
    edge.SetTwoSided(from, b2Distance(from, to) < SAME_POINT ? from : to);
    return edge;
}

std::vector<b2EdgeShape> Shape_MakeChain(std::span<const b2Vec2> given, bool isLoop) {
    std::vector<b2Vec2> points;
    for (b2Vec2 point : given)
        if (points.empty() || b2Distance(point, points.back()) >= SAME_POINT) points.push_back(point);
    while (isLoop && points.size() > 1 && b2Distance(points.front(), points.back()) < SAME_POINT)
        points.pop_back();
    const size_t count = points.size();
    if (count < 2) return {Shape_MakeEdge(points[0], points[0])};

    std::vector<b2EdgeShape> edges;
    const size_t links = isLoop && count > 2 ? count : count - 1;
    for (size_t link = 0; link < links; ++link) {
        const b2Vec2 from = points[link], to = points[(link + 1) % count];
        // At an open end the line turns back on itself, and so has a tip there.
        const b2Vec2 before = link > 0 ? points[link - 1] : links == count ? points.back() : to;
        const b2Vec2 after = link + 1 < links || links == count ? points[(link + 2) % count] : from;
        edges.emplace_back().SetOneSided(before, from, to, after);
        edges.emplace_back().SetOneSided(after, to, from, before);
    }
    return edges;
}

bool Shape_IsBackOfLink(const b2Shape& shape) {
    if (shape.GetType() != b2Shape::e_edge) return false;
    const auto& edge = static_cast<const b2EdgeShape&>(shape);
    return edge.m_oneSided &&
           std::tie(edge.m_vertex1.x, edge.m_vertex1.y) > std::tie(edge.m_vertex2.x, edge.m_vertex2.y);
}

// --- mass --------------------------------------------------------------------------------------------------

void ShapeMass::Add(const b2Shape& shape, double density) {
    const auto addPiece = [&](double area, double x, double y, double spread) {
        const double piece = area * density;
        mass += piece;
        momentX += piece * x;
        momentY += piece * y;
        inertia += piece * (spread + x * x + y * y);
    };
    if (shape.GetType() == b2Shape::e_circle) {
        const b2Vec2 centre = static_cast<const b2CircleShape&>(shape).m_p;
        const double square = double(shape.m_radius) * shape.m_radius;
        addPiece(std::numbers::pi * square, centre.x, centre.y, square / 2);
    } else if (shape.GetType() == b2Shape::e_polygon) {
        const auto& polygon = static_cast<const b2PolygonShape&>(shape);
        for (int i = 1; i + 1 < polygon.m_count; ++i) {
            const b2Vec2 a = polygon.m_vertices[0], b = polygon.m_vertices[i], c = polygon.m_vertices[i + 1];
            addPiece(Turn(a, b, c) / 2, (double(a.x) + b.x + c.x) / 3, (double(a.y) + b.y + c.y) / 3,
                     (b2DistanceSquared(a, b) + b2DistanceSquared(b, c) + b2DistanceSquared(c, a)) / 36.0);
        }
    }
}

// --- distance ----------------------------------------------------------------------------------------------

namespace {

ShapeGap GapOf(b2Vec2 way) {
    const float length = way.Normalize();
    return {length, length > 0 ? way : b2Vec2(0, -1)};
}

b2Vec2 WayFromSegment(b2Vec2 from, b2Vec2 to, b2Vec2 point) {
    const b2Vec2 along = to - from;
    const float square = along.LengthSquared();
    const float share = square > 0 ? std::clamp(b2Dot(point - from, along) / square, 0.0f, 1.0f) : 0;
    return point - from - share * along;
}

ShapeGap GapFromPolygon(const b2PolygonShape& polygon, b2Vec2 point) {
    int nearest = 0;
    float farthestOut = -b2_maxFloat;
    for (int side = 0; side < polygon.m_count; ++side) {
        const float out = b2Dot(polygon.m_normals[side], point - polygon.m_vertices[side]);
        if (out <= farthestOut) continue;
        farthestOut = out;
        nearest = side;
    }
    if (farthestOut <= b2_linearSlop) return {farthestOut, polygon.m_normals[nearest]};
    return GapOf(WayFromSegment(polygon.m_vertices[nearest],
                                polygon.m_vertices[(nearest + 1) % polygon.m_count], point));
}

} // namespace

ShapeGap Shape_GapTo(const b2Shape& shape, b2Vec2 point) {
    if (shape.GetType() == b2Shape::e_polygon)
        return GapFromPolygon(static_cast<const b2PolygonShape&>(shape), point);
    if (shape.GetType() == b2Shape::e_edge) {
        const auto& edge = static_cast<const b2EdgeShape&>(shape);
        return GapOf(WayFromSegment(edge.m_vertex1, edge.m_vertex2, point));
    }
    ShapeGap gap = GapOf(point - static_cast<const b2CircleShape&>(shape).m_p);
    gap.distance -= shape.m_radius;
    return gap;
}
