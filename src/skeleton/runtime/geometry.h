// The plane geometry that skeletons need: transformations of bones, tests against polygons, and cutting
// textured triangles to the inside of one.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace rig {

struct Point {
    float x = 0, y = 0;
};
using Polygon = std::span<const Point>; // the last point joins the first

// x' = a x + b y + x0, y' = c x + d y + y0
struct Affine {
    float a = 1, b = 0, c = 0, d = 1;
    Point origin;

    Point Apply(Point point) const {
        return {a * point.x + b * point.y + origin.x, c * point.x + d * point.y + origin.y};
    }
    Point Undo(Point point) const; // the origin of its space when everything lands on one line
    Affine operator*(const Affine& inner) const;
};

// Where something lies in the space of its parent, with y upwards. Angles are degrees, counter-clockwise.
struct Placement {
    float x = 0, y = 0;
    float rotation = 0;
    float scaleX = 1, scaleY = 1;
    float shearX = 0, shearY = 0;

    Affine ToAffine() const;
};

float Degrees(float x, float y); // of a direction

// Above 0 when the way from `from` over `to` to the point turns clockwise on the screen.
inline float Turn(Point from, Point to, Point point) {
    return (to.x - from.x) * (point.y - from.y) - (to.y - from.y) * (point.x - from.x);
}

template<class Test> bool AnyEdge(Polygon polygon, Test test) {
    for (size_t i = 0; i < polygon.size(); ++i)
        if (test(polygon[i], polygon[i + 1 < polygon.size() ? i + 1 : 0])) return true;
    return false;
}
bool Contains(Polygon polygon, Point point);
bool CrossesEdge(Polygon polygon, Point from, Point to);

struct TexturedPoint {
    Point position, uv;
};

class Clipper {
  public:
    void Start(Polygon polygon); // of any shape that does not cross itself
    // Appends what lies inside, three points for each triangle.
    void Clip(std::span<const TexturedPoint, 3> triangle, std::vector<TexturedPoint>& out);

  private:
    void CutEars();
    void KeepInside(Point from, Point to);

    std::vector<Point> outline;
    std::vector<Point> pieces; // convex and clockwise: the whole polygon, or triangles
    size_t pieceSize = 0;
    std::vector<TexturedPoint> kept, next;
};

} // namespace rig
