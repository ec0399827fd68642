// Bodies and joints as plain shapes, for a developer who wants to see what the simulation sees.
#include <algorithm>

#include "graphics/drawing/primitives.h"
#include "physics/joints.h"
#include "physics/physics_object.h"
#include "physics/physics_world.h"

namespace {

// Takes metres, and draws in the current colour.
struct Pen {
    void Line(b2Vec2 from, b2Vec2 to) const {
        GR_Draw_Line(from.x / scale, from.y / scale, to.x / scale, to.y / scale);
    }
    void Outline(const b2Vec2* corners, int count, const b2Transform& place) const {
        for (int i = 0; i < count; ++i)
            Line(b2Mul(place, corners[i]), b2Mul(place, corners[(i + 1) % count]));
    }
    void Triangle(b2Vec2 a, b2Vec2 b, b2Vec2 c) const {
        GR_Draw_Triangle(a.x / scale, a.y / scale, b.x / scale, b.y / scale, c.x / scale, c.y / scale, false);
    }
    void Circle(b2Vec2 centre, float radius, bool outline) const {
        GR_Draw_Ellipse((centre.x - radius) / scale, (centre.y - radius) / scale, (centre.x + radius) / scale,
                        (centre.y + radius) / scale, outline);
    }

    float scale;
};

class CPhysicsDebugRender : public b2Draw {
  public:
    explicit CPhysicsDebugRender(float scale) : pen{scale} {}

    void DrawPolygon(const b2Vec2* corners, int32 count, const b2Color& colour) override {
        Use(colour).Outline(corners, count, {b2Vec2_zero, b2Rot(0)});
    }
    void DrawSolidPolygon(const b2Vec2* corners, int32 count, const b2Color& colour) override {
        Use(colour);
        for (int i = 1; i + 1 < count; ++i)
            pen.Triangle(corners[0], corners[i], corners[i + 1]);
    }
    void DrawCircle(const b2Vec2& centre, float radius, const b2Color& colour) override {
        Use(colour).Circle(centre, radius, true);
    }
    void DrawSolidCircle(const b2Vec2& centre, float radius, const b2Vec2&, const b2Color& colour) override {
        Use(colour).Circle(centre, radius, false);
    }
    void DrawSegment(const b2Vec2& from, const b2Vec2& to, const b2Color& colour) override {
        Use(colour).Line(from, to);
    }
    void DrawTransform(const b2Transform& place) override {
        constexpr float LENGTH = 0.4f;
        DrawSegment(place.p, place.p + LENGTH * place.q.GetXAxis(), {1, 0, 0});
        DrawSegment(place.p, place.p + LENGTH * place.q.GetYAxis(), {0, 0, 1});
    }
    void DrawPoint(const b2Vec2&, float, const b2Color&) override {} // ends of lines, which show anyway

  private:
    const Pen& Use(const b2Color& colour) const {
        const auto byte = [](float share) { return std::min(int(share * 256), 255); };
        GR_Draw_SetColour(GR_MakeColour(byte(colour.r), byte(colour.g), byte(colour.b)));
        return pen;
    }

    const Pen pen;
};

void DrawJoint(const Pen& pen, b2Joint& joint, const b2Body& body) {
    const b2Vec2 anchor = joint.GetAnchorA();
    if (joint.GetType() == e_revoluteJoint) {
        const b2Vec2 falling(2 * pen.scale, 2 * pen.scale), rising(falling.x, -falling.y);
        pen.Line(anchor - falling, anchor + falling);
        pen.Line(anchor - rising, anchor + rising);
    } else if (joint.GetType() == e_prismaticJoint) {
        pen.Line(anchor, body.GetPosition());
    } else if (joint.GetType() == e_distanceJoint && !CPhysicsJoint::Of(joint).rope) {
        pen.Line(anchor, joint.GetAnchorB());
    } else if (joint.GetType() == e_pulleyJoint) {
        const auto& pulley = static_cast<const b2PulleyJoint&>(joint);
        if (joint.GetBodyA() == &body)
            pen.Line(anchor, pulley.GetGroundAnchorA());
        else
            pen.Line(pulley.GetAnchorB(), pulley.GetGroundAnchorB());
        pen.Line(pulley.GetGroundAnchorA(), pulley.GetGroundAnchorB());
    }
}

} // namespace

void CPhysicsWorld::DrawDebug(uint32_t flags) {
    constexpr std::pair<uint32_t, uint32_t> LIBRARY_FLAGS[] = {
        {1, b2Draw::e_shapeBit}, {2, b2Draw::e_jointBit}, {4, b2Draw::e_centerOfMassBit},
        {8, b2Draw::e_aabbBit},  {64, b2Draw::e_pairBit},
    };
    CPhysicsDebugRender render(scale);
    for (const auto& [ours, theirs] : LIBRARY_FLAGS)
        if (flags & ours) render.AppendFlags(theirs);
    library.SetDebugDraw(&render);
    library.DebugDraw();
    library.SetDebugDraw(nullptr);
}

void CPhysicsObject::DrawDebug() const {
    const Pen pen{world.scale};
    for (const b2Fixture* part = body->GetFixtureList(); part; part = part->GetNext()) {
        const b2Shape& shape = *part->GetShape();
        if (shape.GetType() == b2Shape::e_circle) pen.Circle(body->GetPosition(), shape.m_radius, true);
        if (shape.GetType() != b2Shape::e_polygon) continue;
        const auto& polygon = static_cast<const b2PolygonShape&>(shape);
        pen.Outline(polygon.m_vertices, polygon.m_count, body->GetTransform());
    }
    for (b2JointEdge* edge = body->GetJointList(); edge; edge = edge->next)
        DrawJoint(pen, *edge->joint, *body);
}
