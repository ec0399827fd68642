#include <gtest/gtest.h>

#include <vector>

#include "graphics/builtin_tables.h"
#include "support/call_builtin.h"

namespace {

TEST(ColourBuiltins, TakeColoursApartAndMakeThem) {
    struct Case {
        const char* function;
        std::vector<double> arguments;
        double answer;
    };
    for (const Case& test : {Case{"make_colour_rgb", {1, 2, 3}, 0x030201},
                             {"make_color_rgb", {300, 0, 0}, 300},
                             {"colour_get_red", {300}, 44},
                             {"colour_get_green", {300}, 1},
                             {"colour_get_blue", {0x030201}, 3},
                             {"make_colour_hsv", {0, 255, 255}, 0x0000FF},
                             {"make_colour_hsv", {255, 255, 999}, 0x0000FF},
                             {"colour_get_hue", {0x00FF00}, 85},
                             {"colour_get_saturation", {0x8080FF}, 127},
                             {"colour_get_value", {0x000080}, 128},
                             {"merge_colour", {0, 0xFFFFFF, 0.5}, 0x808080}}) {
        std::vector<ScopedValue> values;
        for (double argument : test.arguments)
            values.push_back(Real(argument));
        values.resize(3);
        const ScopedValue answer =
            CallBuiltin(Colour_Builtins(), test.function, values[0], values[1], values[2]);
        EXPECT_NEAR(answer.real, test.answer, 0.01) << test.function;
    }
}

} // namespace
