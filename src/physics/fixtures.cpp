#include "physics/fixtures.h"

#include <algorithm>
#include <unordered_map>

#include "physics/checked_values.h"
#include "physics/shapes.h"
#include "script/errors.h"

void CPhysicsFixture::SetShape(Shape kind, std::vector<b2Vec2> newPoints) {
    for (b2Vec2 point : newPoints)
        if (!Physics_AcceptLengths({point.x, point.y})) return;
    shape = kind;
    points = std::move(newPoints);
}

void CPhysicsFixture::SetCircleShape(float radius) { SetShape(CIRCLE, {{radius, radius}}); }
void CPhysicsFixture::SetBoxShape(float halfWidth, float halfHeight) {
    SetShape(BOX, {{halfWidth, halfHeight}});
}
void CPhysicsFixture::SetEdgeShape(b2Vec2 from, b2Vec2 to) { SetShape(EDGE, {from, to}); }
void CPhysicsFixture::SetPolygonShape() { SetShape(POLYGON, {}); }
void CPhysicsFixture::SetChainShape(bool loop) { SetShape(loop ? LOOP : CHAIN, {}); }

void CPhysicsFixture::SetDensity(float value) {
    if (Physics_AcceptAmounts({value})) density = value;
}
void CPhysicsFixture::SetRestitution(float value) {
    if (Physics_AcceptLengths({value})) restitution = value;
}
void CPhysicsFixture::SetFriction(float value) {
    if (Physics_AcceptLengths({value})) friction = std::max(value, 0.0f);
}
void CPhysicsFixture::SetLinearDamping(float value) {
    if (Physics_AcceptNotNegative({value})) linearDamping = value;
}
void CPhysicsFixture::SetAngularDamping(float value) {
    if (Physics_AcceptNotNegative({value})) angularDamping = value;
}

bool CPhysicsFixture::IsConvexAndClockwise() const {
    for (size_t i = 0; i < points.size(); ++i) {
        const b2Vec2 from = points[i], to = points[(i + 1) % points.size()];
        for (b2Vec2 other : points)
            if (b2Cross(to - from, other - from) <= -0.00001f) return false;
    }
    return true;
}

bool CPhysicsFixture::AddPoint(b2Vec2 point) {
    if (shape == NONE) Error_Raise("physics_fixture_add_point called without shape having been set");
    const bool hasRoom =
        shape == CHAIN || shape == LOOP || (shape == POLYGON && points.size() < b2_maxPolygonVertices);
    if (!hasRoom) return false;
    if (!Physics_AcceptLengths({point.x, point.y})) return true; // refused, but not for the shape's sake
    points.push_back(point);
    if (shape != POLYGON || IsConvexAndClockwise()) return true;
    Error_Raise("ERROR: The polygon shape for fixture %d is concave or ordered anti-clockwise", id);
    return false;
}

std::vector<std::unique_ptr<b2Shape>> CPhysicsFixture::MakeShapes(b2Vec2 offset,
                                                                  const char* objectName) const {
    std::vector<std::unique_ptr<b2Shape>> shapes;
    const auto add = [&]<class Kind>(const Kind& made) { shapes.push_back(std::make_unique<Kind>(made)); };
    std::vector<b2Vec2> moved = points;
    for (b2Vec2& point : moved)
        point += offset;
    switch (shape) {
    case NONE:
        Error_Raise("No fixture shape data present for %s\n", objectName);
        break;
    case CIRCLE:
        add(Shape_MakeCircle(points[0].x, offset));
        break;
    case BOX:
        add(Shape_MakeBox(points[0].x, points[0].y, offset));
        break;
    case POLYGON:
        if (points.size() < 3)
            Error_Raise("Too few vertices in polygon shape fixture for %s", objectName);
        else
            add(Shape_MakePolygon(moved));
        break;
    case EDGE:
        add(Shape_MakeEdge(moved[0], moved[1]));
        break;
    case CHAIN:
    case LOOP:
        if (!Physics_Require(moved.size() >= (shape == LOOP ? 3 : 2),
                             shape == LOOP ? "count >= 3" : "count >= 2"))
            break;
        for (const b2EdgeShape& edge : Shape_MakeChain(moved, shape == LOOP))
            add(edge);
        break;
    }
    return shapes;
}

// --- the table ---------------------------------------------------------------------------------------------

namespace {

std::unordered_map<int32_t, CPhysicsFixture> FixtureTable;
int32_t LastFixtureId = 0;

} // namespace

CPhysicsFixture& PhysicsFixture_Create() {
    ++LastFixtureId;
    return FixtureTable.try_emplace(LastFixtureId, LastFixtureId).first->second;
}

CPhysicsFixture* PhysicsFixture_Find(int32_t id) {
    const auto found = FixtureTable.find(id);
    return found != FixtureTable.end() ? &found->second : nullptr;
}

bool PhysicsFixture_Delete(int32_t id) { return FixtureTable.erase(id) > 0; }
CPhysicsFixture PhysicsFixture_MakeTemporary() { return CPhysicsFixture(++LastFixtureId); }

void FixtureTable_Clear() {
    FixtureTable.clear();
    LastFixtureId = 0;
}
