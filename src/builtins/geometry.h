// Tests of points, rectangles, circles and triangles against each other, without any instance.
#pragma once

#include <cstdint>

bool Geom_PointInTriangle(float x, float y, float x1, float y1, float x2, float y2, float x3, float y3);

// An instance in a list that is put in order by distance.
struct InstanceDistance {
    int32_t id;
    float squaredDistance;
};
int Geom_CompareDistance(const InstanceDistance& left, const InstanceDistance& right); // -1, 0 or 1
