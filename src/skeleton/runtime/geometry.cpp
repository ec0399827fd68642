#include "skeleton/runtime/geometry.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace rig {

namespace {

constexpr float DEGREE = std::numbers::pi_v<float> / 180;

Point Between(Point from, Point to, float share) {
    return {from.x + (to.x - from.x) * share, from.y + (to.y - from.y) * share};
}

} // namespace

// --- transformations ---------------------------------------------------------------------------------------

Point Affine::Undo(Point point) const {
    const float determinant = a * d - b * c, x = point.x - origin.x, y = point.y - origin.y;
    if (determinant == 0) return {};
    return {(x * d - y * b) / determinant, (y * a - x * c) / determinant};
}

Affine Affine::operator*(const Affine& inner) const {
    return {a * inner.a + b * inner.c, a * inner.b + b * inner.d, c * inner.a + d * inner.c,
            c * inner.b + d * inner.d, Apply(inner.origin)};
}

Affine Placement::ToAffine() const {
    const float xAxis = (rotation + shearX) * DEGREE, yAxis = (rotation + shearY) * DEGREE;
    const float sineX = std::sin(xAxis), cosineX = std::cos(xAxis);
    const float sineY = xAxis == yAxis ? sineX : std::sin(yAxis);
    const float cosineY = xAxis == yAxis ? cosineX : std::cos(yAxis);
    return {cosineX * scaleX, -sineY * scaleY, sineX * scaleX, cosineY * scaleY, {x, y}};
}

float Degrees(float x, float y) { return std::atan2(y, x) / DEGREE; }

// --- polygons ----------------------------------------------------------------------------------------------

bool Contains(Polygon polygon, Point point) {
    bool inside = false;
    AnyEdge(polygon, [&](Point from, Point to) {
        if ((from.y < point.y) != (to.y < point.y) &&
            from.x + (point.y - from.y) / (to.y - from.y) * (to.x - from.x) < point.x)
            inside = !inside;
        return false;
    });
    return inside;
}

bool CrossesEdge(Polygon polygon, Point from, Point to) {
    // Touching counts, running along each other does not.
    const auto separates = [](Point start, Point end, Point first, Point second) {
        const float one = Turn(start, end, first), other = Turn(start, end, second);
        return one != other && std::min(one, other) <= 0 && std::max(one, other) >= 0;
    };
    return AnyEdge(polygon, [&](Point start, Point end) {
        return separates(start, end, from, to) && separates(from, to, start, end);
    });
}

// --- clipping ----------------------------------------------------------------------------------------------

void Clipper::Start(Polygon polygon) {
    outline.assign(polygon.begin(), polygon.end());
    float area = 0;
    for (size_t i = 2; i < outline.size(); ++i)
        area += Turn(outline[0], outline[i - 1], outline[i]);
    if (area < 0) std::ranges::reverse(outline);

    const size_t count = outline.size();
    bool isConvex = true;
    for (size_t i = 0; i < count; ++i)
        isConvex = isConvex && Turn(outline[i], outline[(i + 1) % count], outline[(i + 2) % count]) >= 0;
    pieces.clear();
    pieceSize = isConvex ? count : 3;
    if (area == 0) return; // nothing is inside
    if (isConvex)
        pieces = outline;
    else
        CutEars();
}

// An ear is a corner whose triangle holds no other point. A polygon that crosses itself may run out of ears,
// and loses the rest.
void Clipper::CutEars() {
    for (size_t corner = 0, tried = 0; outline.size() >= 3 && tried < outline.size();) {
        const size_t count = outline.size();
        const Point before = outline[corner % count], tip = outline[(corner + 1) % count],
                    after = outline[(corner + 2) % count];
        const auto liesInside = [&](Point point) {
            return Turn(before, tip, point) > 0 && Turn(tip, after, point) > 0 &&
                   Turn(after, before, point) >= 0;
        };
        const float turn = Turn(before, tip, after);
        if (!(turn >= 0) || std::ranges::any_of(outline, liesInside)) {
            ++corner;
            ++tried;
            continue;
        }
        if (turn > 0) pieces.insert(pieces.end(), {before, tip, after});
        outline.erase(outline.begin() + ptrdiff_t((corner + 1) % count));
        tried = 0;
    }
}

void Clipper::KeepInside(Point from, Point to) {
    next.clear();
    for (size_t i = 0; i < kept.size(); ++i) {
        const TexturedPoint &start = kept[i], &end = kept[(i + 1) % kept.size()];
        const float startSide = Turn(from, to, start.position), endSide = Turn(from, to, end.position);
        if (startSide >= 0) next.push_back(start);
        if ((startSide > 0 && endSide < 0) || (startSide < 0 && endSide > 0)) {
            const float share = startSide / (startSide - endSide);
            next.push_back({Between(start.position, end.position, share), Between(start.uv, end.uv, share)});
        }
    }
    std::swap(kept, next);
}

void Clipper::Clip(std::span<const TexturedPoint, 3> triangle, std::vector<TexturedPoint>& out) {
    for (size_t first = 0; first < pieces.size(); first += pieceSize) {
        kept.assign(triangle.begin(), triangle.end());
        AnyEdge(Polygon(pieces).subspan(first, pieceSize), [this](Point from, Point to) {
            KeepInside(from, to);
            return kept.empty();
        });
        for (size_t i = 2; i < kept.size(); ++i)
            out.insert(out.end(), {kept[0], kept[i - 1], kept[i]});
    }
}

} // namespace rig
