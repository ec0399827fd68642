#include "builtins/library_calls.h"

namespace {

class Geometry : public Library {};

} // namespace

TEST_F(Geometry, PointsAndRectanglesInShapes) {
    Check({
        {"point_in_circle", {3, 4, 0, 0, 5}, "1"},
        {"point_in_circle", {3, 4.01, 0, 0, 5}, "0"},
        {"point_in_rectangle", {10, 0, 0, 0, 10, 10}, "1"},
        {"point_in_rectangle", {5, 5, 10, 10, 0, 0}, "0"},
        {"point_in_triangle", {0, 0, 0, 0, 10, 0, 0, 10}, "1"},
        {"point_in_triangle", {10, 0, 0, 0, 10, 0, 0, 10}, "0"},
        {"point_in_triangle", {2, 2, 0, 0, 10, 0, 0, 10}, "1"},
        {"point_in_triangle", {1, 1, 0, 0, 2, 2, 4, 4}, "0"},

        {"rectangle_in_circle", {-3, -4, 3, 4, 0, 0, 5}, "1"},
        {"rectangle_in_circle", {0, 0, 10, 10, -3, 5, 4}, "2"},
        {"rectangle_in_circle", {0, 0, 10, 10, 13, 14, 4.9}, "0"},
        {"rectangle_in_circle", {0, 0, 10, 10, 5, 5, 1}, "2"},

        {"rectangle_in_rectangle", {1, 1, 2, 2, 1, 1, 2, 2}, "1"},
        {"rectangle_in_rectangle", {2, 2, 1, 1, 3, 0, 0, 3}, "1"},
        {"rectangle_in_rectangle", {0, 0, 1, 1, 1, 0, 2, 1}, "2"},
        {"rectangle_in_rectangle", {0, 4, 10, 6, 4, 0, 6, 10}, "2"},
        {"rectangle_in_rectangle", {0, 0, 1, 1, 2, 0, 3, 1}, "0"},

        {"rectangle_in_triangle", {1, 1, 2, 2, 0, 0, 10, 0, 0, 10}, "1"},
        {"rectangle_in_triangle", {0, 0, 2, 20, 0, 0, 10, 0, 0, 10}, "2"},
        {"rectangle_in_triangle", {0, 0, 100, 100, 5, 5, 6, 5, 5, 6}, "2"},
        {"rectangle_in_triangle", {5, 5, 9, 9, 0, 0, 10, 0, 0, 10}, "0"},
        {"rectangle_in_triangle", {-5, -5, 0, 0, 0, 0, 10, 0, 0, 10}, "2"},
        {"rectangle_in_triangle", {-20, 4, 20, 5, 0, 0, 10, 0, 0, 10}, "2"},
    });
}
