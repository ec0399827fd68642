// Points, directions, and vectors in two and three dimensions.
#include <cmath>

#include "builtins/builtin_tables.h"
#include "builtins/maths.h"
#include "core/directions.h"
#include "script/builtin_parameters.h"

namespace {

double Dot(double x1, double y1, double x2, double y2) { return x1 * x2 + y1 * y2; }
double Dot3D(double x1, double y1, double z1, double x2, double y2, double z2) {
    return x1 * x2 + y1 * y2 + z1 * z2;
}

float Length(float x, float y, float z = 0) { return std::sqrt(x * x + y * y + z * z); }

float PointDistance(float x1, float y1, float x2, float y2) { return Length(x2 - x1, y2 - y1); }
float PointDistance3D(float x1, float y1, float z1, float x2, float y2, float z2) {
    return Length(x2 - x1, y2 - y1, z2 - z1);
}

// For the zero vector, which has no direction, the answer is not a finite number.
float DotNormalised(float x1, float y1, float x2, float y2) {
    return (x1 * x2 + y1 * y2) / (Length(x1, y1) * Length(x2, y2));
}
float Dot3DNormalised(float x1, float y1, float z1, float x2, float y2, float z2) {
    return (x1 * x2 + y1 * y2 + z1 * z2) / (Length(x1, y1, z1) * Length(x2, y2, z2));
}

// Steps along an axis should end on whole pixels, although no number is exactly pi.
float SnappedToWhole(float distance) {
    float whole;
    return std::abs(std::modf(distance, &whole)) < 0.0001f ? whole : distance;
}
float LengthX(float length, float direction) {
    return SnappedToWhole(length * std::cos(Degrees_ToRadians(direction)));
}
float LengthY(float length, float direction) {
    return SnappedToWhole(-(length * std::sin(Degrees_ToRadians(direction))));
}

// From -180 up to 180, which is not reached.
float AngleDifference(float to, float from) {
    return std::fmod(std::fmod(to - from, 360.0f) + 540, 360.0f) - 180;
}

constexpr BuiltinRow TABLE[] = {
    {"point_distance", PlainRoutine<PointDistance>, 4},
    {"point_direction", PlainRoutine<Math_PointDirection>, 4},
    {"lengthdir_x", PlainRoutine<LengthX>, 2},
    {"lengthdir_y", PlainRoutine<LengthY>, 2},
    {"point_distance_3d", PlainRoutine<PointDistance3D>, 6},
    {"dot_product", PlainRoutine<Dot>, 4},
    {"dot_product_normalised", PlainRoutine<DotNormalised>, 4},
    {"dot_product_normalized", PlainRoutine<DotNormalised>, 4},
    {"dot_product_3d", PlainRoutine<Dot3D>, 6},
    {"dot_product_3d_normalised", PlainRoutine<Dot3DNormalised>, 6},
    {"dot_product_3d_normalized", PlainRoutine<Dot3DNormalised>, 6},
    {"angle_difference", PlainRoutine<AngleDifference>, 2},
};

constexpr QuickForm QUICK_FORMS[] = {
    QUICK<TABLE, "point_distance", "nnnn">,      QUICK<TABLE, "point_direction", "nnnn">,
    QUICK<TABLE, "dot_product", "nnnn">,         QUICK<TABLE, "lengthdir_x", "nn">,
    QUICK<TABLE, "lengthdir_y", "nn">,           QUICK<TABLE, "angle_difference", "nn">,
    QUICK<TABLE, "point_distance_3d", "nnnnnn">, QUICK<TABLE, "dot_product_3d", "nnnnnn">,
};

} // namespace

BuiltinTable Vector_Builtins() { return TABLE; }
QuickFormTable Vector_QuickForms() { return QUICK_FORMS; }
