#include <algorithm>
#include <cmath>

#include "builtins/library_calls.h"
#include "builtins/maths.h"
#include "script/variables.h"
#include "value/comparison.h"
#include "value/random.h"

namespace {

constexpr double PI = 3.14159265358979323846;
constexpr double INF = INFINITY;

class Maths : public Library {
  protected:
    ~Maths() override {
        Math_Epsilon = 0.00001;
        Random_SetSeed(0);
    }
};

} // namespace

TEST_F(Maths, Numbers) {
    Check({
        {"abs", {-0.0}, "0"},
        {"round", {2.5}, "2"},
        {"round", {3.5}, "4"},
        {"round", {-2.5}, "-2"},
        {"round", {-0.5}, "0"},
        {"round", {1e19}, "1e+19"},
        {"round", {-1e19}, "-1e+19"},
        {"round", {INT64_MAX}, "9.223372037e+18"},
        {"round", {INF}, "0"},
        {"round", {-INF}, "0"},
        {"round", {NAN}, "0"},
        {"floor", {-1.5}, "-2"},
        {"ceil", {1.2}, "2"},
        {"sign", {-0.1}, "-1"},
        {"sign", {-0.0}, "0"},
        {"sign", {NAN}, "-1"},
        {"frac", {-1.25}, "-0.25"},
        {"sqrt", {-0.0}, "-0"},
        {"sqrt", {-1}, "error: Cannot apply sqrt to negative number."},
        {"sqrt", {NAN}, "error: Cannot apply sqrt to NaN"},
        {"sqr", {"3"}, "9"},
        {"power", {2, 10}, "1024"},
        {"log2", {8}, "3"},
        {"logn", {3, 81}, "4"},
        {"clamp", {5, 1, 3}, "3"},
        {"clamp", {5, 3, 1}, "1"},
        {"lerp", {10, 20, 0.25}, "12.5"},
        {"sqr", {UNDEFINED}, "error: sqr argument 1 incorrect type (undefined) expecting a Number (WZGR)"},
    });
}

TEST_F(Maths, AnglesAreFlushedAndClampedWithinTheTolerance) {
    Check({
        {"sin", {PI}, "0"},
        {"cos", {PI / 2}, "0"},
        {"dsin", {30}, "0.5"},
        {"dtan", {180}, "0"},
        {"arctan2", {1, 0}, "1.570796327"},
        {"darctan2", {-1, -1}, "-135"},
        {"radtodeg", {PI}, "180"},
        {"arccos", {1.000001}, "0"},
        {"darcsin", {-1.000001}, "-90"},
        {"arccos", {1.1}, "error: Error in function arccos()."},
        {"darccos", {NAN}, "error: Error in function arccos()."},
        {"arcsin", {-1.1}, "error: Error in function arcsin()."},

        {"sin", {0.00001}, "0"},
        {"math_set_epsilon", {1}, "undefined"},
        {"math_set_epsilon", {-0.1}, "undefined"},
        {"math_get_epsilon", {}, "1e-05"},
        {"math_set_epsilon", {0}, "undefined"},
        {"math_get_epsilon", {}, "1e-11"},
        {"sin", {0.00001}, "1e-05"},
    });
}

TEST_F(Maths, PointsAndDirections) {
    Check({
        {"point_distance", {0, 0, 3, 4}, "5"},
        {"point_distance_3d", {1, 1, 1, 3, 4, 7}, "7"},
        {"point_direction", {0, 0, 0, -1}, "90"},
        {"point_direction", {0, 0, 0, 1}, "270"},
        {"point_direction", {0, 0, 1, 1}, "315"},
        {"point_direction", {0, 0, -1, 0}, "180"},
        {"point_direction", {1, 1, 1, 1}, "0"},
        {"lengthdir_x", {10, 90}, "-0"},
        {"lengthdir_y", {10, 90}, "-10"},
        {"lengthdir_x", {10, 60}, "4.999999523"},
        {"dot_product", {1, 2, 3, 4}, "11"},
        {"dot_product_normalised", {3, 0, 5, 5}, "0.7071067691"},
        {"dot_product_3d", {1, 2, 3, 4, 5, 6}, "32"},
        {"dot_product_3d_normalized", {0, 0, 2, 0, 0, -5}, "-1"},
        {"angle_difference", {10, 350}, "20"},
        {"angle_difference", {180, 0}, "-180"},
    });
}

TEST_F(Maths, ChoicesAmongTheArgumentsKeepTheirKind) {
    Check({
        {"max", {3, "5"}, "'5'"},
        {"max", {int64_t(1), 1}, "1L"},
        {"min", {3, true, 2}, "true"},
        {"min", {}, "0"},
        {"mean", {1, 2, 6}, "3"},
        {"mean", {}, "0"},
        {"median", {4, 1, 3, 2}, "3"},
        {"median", {NAN, 1, 2}, "2"},
        {"choose", {"only"}, "'only'"},
        {"choose", {}, "0"},
        {"max", {1, "no number"}, "error: max argument 2 incorrect type (string) expecting a Number (WZGR)"},
    });
    Value small = "2", large = 10;
    RValue* both[] = {&small, &large};
    ScopedValue result("something before");
    Math_Max(result, 2, both);
    EXPECT_EQ(Show(result), "10");
    Math_Min(result, 2, both);
    EXPECT_EQ(Show(result), "'2'");
    Math_Min(result, 0, both);
    EXPECT_EQ(Show(result), "0");
}

TEST_F(Maths, KindsOfValues) {
    const Value list = ArrayOf({1, 2});
    const Value matrix = ArrayOf(std::vector<Value>(16, 0)), almost = ArrayOf(std::vector<Value>(16, true));
    const Value method = Call("method", {UNDEFINED, 0});
    const Value structure = Call("@@NewObject@@"), weak = Call("weak_ref_create", {structure});
    Check({
        {"is_real", {1}, "1"},
        {"is_real", {int64_t(1)}, "0"},
        {"is_numeric", {true}, "1"},
        {"is_numeric", {"1"}, "0"},
        {"is_string", {"1"}, "1"},
        {"is_array", {list}, "1"},
        {"is_undefined", {UNDEFINED}, "1"},
        {"is_bool", {false}, "1"},
        {"is_matrix", {matrix}, "1"},
        {"is_matrix", {almost}, "0"},
        {"is_method", {method}, "1"},
        {"is_struct", {method}, "1"},
        {"is_struct", {structure}, "1"},
        {"is_method", {structure}, "0"},
        {"is_nan", {NAN}, "1"},
        {"is_nan", {"word"}, "0"},
        {"is_nan", {list}, "0"},
        {"is_infinity", {-INF}, "1"},

        {"typeof", {1}, "'number'"},
        {"typeof", {method}, "'method'"},
        {"typeof", {RValue::Unset()}, "error: typeof : argument is unset"},
        {"instanceof", {structure}, "'Object'"},
        {"instanceof", {method}, "'function'"},
        {"instanceof", {weak}, "'weakref'"},
        {"instanceof", {RValue::Object(GlobalObject)}, "'global'"},
        {"instanceof", {5}, "undefined"},
        {"instanceof", {}, "error: too many arguments to instanceof"},

        {"real", {"12"}, "12"},
        {"real", {int64_t(7)}, "7"},
        {"real", {"word"}, "error: unable to convert string \"word\" to number"},
        {"bool", {0.4}, "false"},
        {"int64", {"9007199254740993"}, "9007199254740993L"},
        {"ptr", {5}, "ptr"},
    });
    structure.object->className = "zvl_Script_Enemy";
    Check({{"instanceof", {structure}, "'Enemy'"}});
    structure.object->className = "zvl_Script____struct___12";
    Check({{"instanceof", {structure}, "'struct'"}});
}

// Saved replays and the machines of other players count on these very numbers.
TEST_F(Maths, OneSeedGivesOneSequence) {
    using Numbers = std::vector<uint32_t>;
    const auto draw = [](int count) {
        Numbers numbers;
        std::generate_n(std::back_inserter(numbers), count, Random_Next);
        return numbers;
    };
    const Numbers ofZero = {3473694700, 3873705934, 1301109006, 3997463045};
    RandomState start;
    Random_SaveState(start);
    Check({{"random_get_seed", {}, "0"}});
    EXPECT_EQ(draw(4), ofZero); // as the program starts
    Check({{"random_set_seed", {0}, "0"}});
    EXPECT_EQ(draw(4), ofZero);
    Check({{"random_set_seed", {1234}, "0"}});
    draw(20); // once round the generator's words
    EXPECT_EQ(draw(4), Numbers({2714216720, 3550681738, 1090899765, 2468475551}));
    start.index += 16; // as a damaged file might have it
    Random_RestoreState(start);
    EXPECT_EQ(draw(4), ofZero);

    Random_SetSeed(0);
    Check({{"irandom", {99}, "56"},
           {"irandom_range", {20, 119}, "38"},
           {"irandom", {-99}, "-12"},
           {"choose", {"a", "b", "c"}, "'c'"}});
    Check({{"random_set_seed", {-1}, "0"}, {"random_get_seed", {}, "4294967295"}});
    const double seed = Call("randomize").real;
    EXPECT_EQ(Call("random_get_seed").real, seed);
}

TEST_F(Maths, RandomNumbersStayWithinTheirLimits) {
    const auto expectRange = [](const char* function, const std::vector<Value>& arguments, double low,
                                double high) {
        double lowest = INF, highest = -INF;
        for (int i = 0; i < 500; ++i) {
            const double number = Call(function, arguments).real;
            lowest = std::min(lowest, number);
            highest = std::max(highest, number);
        }
        EXPECT_GE(lowest, low) << function;
        EXPECT_LE(highest, high) << function;
        EXPECT_NEAR(highest - lowest, high - low, (high - low) / 20) << function;
    };
    expectRange("random", {10}, 0, 10);
    expectRange("random_range", {5, -5}, -5, 5);
    expectRange("irandom", {3}, 0, 3);
    expectRange("irandom", {-3}, -3, 0);
    expectRange("irandom_range", {5, 2}, 2, 5);
    expectRange("irandom", {INT64_MAX}, 0, 0x1p63);
    expectRange("irandom_range", {INT64_MIN, INT64_MAX}, -0x1p63, 0);
    expectRange("choose", {1, 2, 3}, 1, 3);
    EXPECT_EQ(Random_Int(0), 0u);
    EXPECT_EQ(Random_Int64(0), 0);
    EXPECT_LT(Random_Int(-5), 5u);
    EXPECT_LE(Random_IRandom(1), 1);
}
