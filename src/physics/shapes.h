// Geometry of the library's shapes, in metres. The library has routines of its own for the first two, but
// they end the program on shapes without an area, which games do make.
#pragma once

#include <box2d/box2d.h>

#include <span>
#include <vector>

// The hull of up to eight points; a box of two by two metres around the origin when they enclose nothing.
b2PolygonShape Shape_MakePolygon(std::span<const b2Vec2> points);
b2PolygonShape Shape_MakeBox(float halfWidth, float halfHeight, b2Vec2 centre);
b2CircleShape Shape_MakeCircle(float radius, b2Vec2 centre);
b2EdgeShape Shape_MakeEdge(b2Vec2 from, b2Vec2 to); // solid on both sides

// A line that is solid on both sides, and on which nothing stumbles over the joints. Each link is two edges
// back to back, as only one-sided ones know their neighbours.
std::vector<b2EdgeShape> Shape_MakeChain(std::span<const b2Vec2> points, bool isLoop);
// Of each two back to back one is, for whoever needs the line only once.
bool Shape_IsBackOfLink(const b2Shape& shape);

// Sums over shapes.
struct ShapeMass {
    void Add(const b2Shape& shape, double density);

    double mass = 0;
    double momentX = 0, momentY = 0; // the mass times its centre
    double inertia = 0;              // about the origin
};

// From the shape's surface to a point.
struct ShapeGap {
    float distance; // below 0 inside
    b2Vec2 normal;  // away from the shape
};
ShapeGap Shape_GapTo(const b2Shape& shape, b2Vec2 point);
