// Shapes against each other, without any instance. The functions of game code are in geometry_builtins.cpp.
#pragma once

#include <cstdint>

// The edge between the second and the third corner is not part of the triangle, the other two are.
bool Geom_PointInTriangle(float x, float y, float x1, float y1, float x2, float y2, float x3, float y3);

// An instance in a list that is put in order by distance.
struct InstanceDistance {
    int32_t id;
    float squaredDistance;
};
// -1 when the left one is nearer, 1 when the right one is, else 0.
inline int Geom_CompareDistance(const InstanceDistance& left, const InstanceDistance& right) {
    return (left.squaredDistance > right.squaredDistance) - (left.squaredDistance < right.squaredDistance);
}
