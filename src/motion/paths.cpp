#include "motion/paths.h"

#include <algorithm>
#include <cmath>

#include "core/byte_reader.h"
#include "core/directions.h"
#include "graphics/device/device.h"
#include "graphics/drawing/primitives.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/view/view.h"
#include "object/record_allowance.h"

namespace {

constexpr int32_t FINEST = 8; // levels of division; each doubles the points

PathPoint operator+(const PathPoint& a, const PathPoint& b) {
    return {a.x + b.x, a.y + b.y, a.speed + b.speed};
}
PathPoint operator-(const PathPoint& a, const PathPoint& b) {
    return {a.x - b.x, a.y - b.y, a.speed - b.speed};
}
PathPoint operator*(const PathPoint& a, float factor) {
    return {a.x * factor, a.y * factor, a.speed * factor};
}
PathPoint operator/(const PathPoint& a, float divisor) {
    return {a.x / divisor, a.y / divisor, a.speed / divisor};
}

float SquaredDistance(const PathPoint& a, const PathPoint& b) {
    const float x = b.x - a.x, y = b.y - a.y;
    return x * x + y * y;
}

} // namespace

// --- points ------------------------------------------------------------------------------------------------

int32_t CPath::AddPoint(const PathPoint& point) {
    points.push_back(point);
    if (kind == PATH_SMOOTH || closed)
        Compute();
    else
        AddToLine(point); // planners build long paths this way
    return GetNumber() - 1;
}

void CPath::InsertPoint(int32_t index, const PathPoint& point) {
    if (index < 0 || index > GetNumber()) return;
    points.insert(points.begin() + index, point);
    Compute();
}

void CPath::ChangePoint(int32_t index, const PathPoint& point) {
    if (index < 0 || index >= GetNumber()) return;
    points[index] = point;
    Compute();
}

void CPath::DeletePoint(int32_t index) {
    if (index < 0 || index >= GetNumber()) return;
    points.erase(points.begin() + index);
    Compute();
}

void CPath::Clear() {
    points.clear();
    line.clear();
}

void CPath::Append(const CPath& other) {
    const std::vector<PathPoint> added = other.points; // which may be this path's own
    points.insert(points.end(), added.begin(), added.end());
    Compute();
}

void CPath::Assign(const CPath& source) {
    kind = source.kind;
    closed = source.closed;
    precision = source.precision;
    points = source.points;
    Compute();
}

PathPoint CPath::GetPoint(int32_t index) const {
    return index >= 0 && index < GetNumber() ? points[index] : PathPoint{0, 0, 1};
}

void CPath::SetKind(int32_t value) {
    kind = value == PATH_SMOOTH ? PATH_SMOOTH : PATH_STRAIGHT;
    Compute();
}
void CPath::SetClosed(bool value) {
    closed = value;
    Compute();
}
void CPath::SetPrecision(int32_t value) {
    precision = std::clamp(value, 0, FINEST);
    Compute();
}

// --- all points --------------------------------------------------------------------------------------------

void CPath::Shift(float x, float y) {
    for (PathPoint& point : points) {
        point.x += x;
        point.y += y;
    }
    Compute();
}

void CPath::Reverse() {
    std::ranges::reverse(points);
    Compute();
}

PathPoint CPath::GetCentre() const {
    if (points.empty()) return {};
    const auto [left, right] = std::ranges::minmax(points, {}, &PathPoint::x);
    const auto [top, bottom] = std::ranges::minmax(points, {}, &PathPoint::y);
    return {(left.x + right.x) / 2, (top.y + bottom.y) / 2};
}

// `change` gets the coordinates as seen from the middle.
template<class Change> void CPath::TransformAroundCentre(Change change) {
    const PathPoint centre = GetCentre();
    for (PathPoint& point : points) {
        point.x -= centre.x;
        point.y -= centre.y;
        change(point.x, point.y);
        point.x += centre.x;
        point.y += centre.y;
    }
    Compute();
}

void CPath::Flip() {
    TransformAroundCentre([](float&, float& y) { y = -y; });
}
void CPath::Mirror() {
    TransformAroundCentre([](float& x, float&) { x = -x; });
}
void CPath::Rescale(float xScale, float yScale) {
    TransformAroundCentre([=](float& x, float& y) {
        x *= xScale;
        y *= yScale;
    });
}
void CPath::Rotate(float degrees) {
    const float angle = Degrees_ToRadians(degrees);
    const float cosine = std::cos(angle), sine = std::sin(angle);
    TransformAroundCentre([=](float& x, float& y) {
        const float turnedX = cosine * x + sine * y;
        y = cosine * y - sine * x;
        x = turnedX;
    });
}

// --- the line ----------------------------------------------------------------------------------------------

void CPath::AddToLine(const PathPoint& point) {
    const float length =
        line.empty() ? 0 : line.back().length + std::sqrt(SquaredDistance(line.back(), point));
    line.push_back({point, length});
}

void CPath::Compute() {
    line.clear();
    if (points.empty()) return;
    if (kind == PATH_SMOOTH) return ComputeSmooth();
    for (const PathPoint& point : points)
        AddToLine(point);
    if (closed) AddToLine(points.front());
}

// Each point bends the line that leads from the middle of its way in to the middle of its way out. Only the
// ends of an open path lie on the line.
void CPath::ComputeSmooth() {
    const int32_t count = GetNumber();
    const int32_t depth = static_cast<uint32_t>(precision) <= FINEST ? precision : FINEST;
    if (!closed) AddToLine(points.front());
    for (int32_t i = 0; i < (closed ? count : count - 2); ++i) {
        const PathPoint &before = points[i], &bend = points[(i + 1) % count],
                        &after = points[(i + 2) % count];
        Subdivide(depth, (before + bend) / 2, bend, (bend + after) / 2);
    }
    if (!closed)
        AddToLine(points.back());
    else if (!line.empty())
        AddToLine(line.front());
}

// Legs of up to 4 pixels are fine enough.
void CPath::Subdivide(int32_t depth, const PathPoint& from, const PathPoint& control, const PathPoint& to) {
    constexpr float SHORT_LEG = 16; // squared
    if (depth == 0) return;
    const PathPoint middle = (from + control * 2 + to) / 4;
    if (SquaredDistance(from, control) > SHORT_LEG) Subdivide(depth - 1, from, (from + control) / 2, middle);
    AddToLine(middle);
    if (SquaredDistance(control, to) > SHORT_LEG) Subdivide(depth - 1, middle, (control + to) / 2, to);
}

PathPoint CPath::GetPosition(float fraction) const {
    if (line.empty()) return {};
    fraction = std::clamp(fraction, 0.0f, 1.0f);
    if (fraction == 0 || GetLength() == 0) return line.front();
    if (fraction == 1) return line.back();
    const float length = GetLength() * fraction;
    const auto isBefore = [](float wanted, const LinePoint& point) { return wanted < point.length; };
    const auto next = std::upper_bound(line.begin() + 1, line.end() - 1, length, isBefore);
    const LinePoint &from = next[-1], &to = *next;
    const float span = to.length - from.length;
    if (span == 0) return from;
    return from + (to - from) * (length - from.length) / span;
}

// --- drawing -----------------------------------------------------------------------------------------------

// One corner for every 4 pixels. The strip ends one corner short of the path.
void CPath::Draw(float x, float y, bool absolute) const {
    constexpr float MOST_CORNERS = 1'000'000; // paths can be endless
    const float wanted = std::nearbyint(std::min(GetLength() * 0.25f, MOST_CORNERS));
    if (!(wanted >= 1)) return;
    const int corners = static_cast<int>(wanted) + (closed ? 1 : 0);
    const PathPoint start = GetPosition(0);
    const float shiftX = absolute ? 0 : x - start.x, shiftY = absolute ? 0 : y - start.y;
    // What is too long for one strip goes on with the corner at which the last one ended.
    for (int first = 0; first + 1 < corners; first += VertexBuilder_GetMaxVerts() - 1) {
        const int end = std::min(corners, first + VertexBuilder_GetMaxVerts());
        auto* vertex = static_cast<ColourVertex*>(
            VertexBuilder_Alloc(LINE_STRIP, GR_GetDefaultTexture(), FORMAT_COLOUR, end - first));
        for (int corner = first; corner < end; ++corner) {
            const PathPoint at = GetPosition(static_cast<float>(corner) / static_cast<float>(corners));
            *vertex++ = {at.x + shiftX, at.y + shiftY, GR_Depth, GR_Draw_GetColour()};
        }
    }
}

// --- loading -----------------------------------------------------------------------------------------------

void CPath::LoadFromChunk(ByteReader record, RecordAllowance& allowance) {
    kind = record.ReadInt32();
    closed = record.ReadBool32();
    precision = record.ReadInt32();
    points.resize(allowance.ReadCount(record, sizeof(PathPoint)));
    for (PathPoint& point : points)
        point = {record.ReadFloat(), record.ReadFloat(), record.ReadFloat()};
    Compute();
}
