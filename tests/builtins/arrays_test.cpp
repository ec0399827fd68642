#include <algorithm>
#include <cmath>

#include "builtins/library_calls.h"
#include "script/errors.h"
#include "value/comparison.h"

namespace {

struct ArrayCase {
    const char* function;
    std::vector<Value> elements;
    std::vector<Value> arguments; // behind the array
    std::string answer;
    std::string after; // the array's elements
};

void CheckArrays(const std::vector<ArrayCase>& cases) {
    for (const ArrayCase& one : cases) {
        const Value array = ArrayOf(one.elements);
        std::vector<Value> arguments{array};
        arguments.insert(arguments.end(), one.arguments.begin(), one.arguments.end());
        std::string error, trace = one.function;
        const Value result = CallFunction(one.function, arguments, error);
        for (const Value& argument : arguments)
            trace += " " + Show(argument);
        EXPECT_EQ(error.empty() ? Show(result) : "error: " + error, one.answer) << trace;
        EXPECT_EQ(Show(array), one.after) << trace;
    }
}

class Arrays : public Library {};

} // namespace

TEST_F(Arrays, SizesAndElements) {
    const Value rows = ArrayOf({ArrayOf({1, 2, 3}), 5});
    Check({
        {"array_length", {rows}, "2"},
        {"array_length", {5}, "undefined"},
        {"array_height_2d", {5}, "0"},
        {"array_length_2d", {rows, 0}, "3"},
        {"array_length_2d", {rows, 1}, "0"},
        {"array_length_2d", {rows, 2}, "0"},
        {"array_get", {5, 0}, "error: array_get :: argument 0 is not an array 0(00000000)"},
        {"array_set", {5, 0, 1}, "error: array_set :: argument 0 is not an array"},
        {"array_set_pre", {rows}, "error: array_set_pre :: takes 3 arguments"},
        {"array_get_2D", {rows, 0, 2}, "3"},
        {"array_get_2D", {rows, 1, 0}, "error: array_get_2D :: first referenced entry is not an array"},
        {"array_get_2D", {rows, 0, 7}, "error: array_get_2d :: variable Index [7] out of range [3]"},
        {"array_get_2D", {rows, 7, 0}, "error: array_get_2d :: variable Index [7] out of range [2]"},
        {"array_get_2D", {rows}, "error: array_get_2D :: takes 3 arguments"},
        {"array_set_2D", {rows}, "error: array_set_2d :: takes 4 arguments"},
        {"array_create", {3}, "[0 0 0]"},
        {"array_create", {-1, "a"}, "[]"},
        {"array_create", {2, rows}, "[[[1 2 3] 5] [[1 2 3] 5]]"},
    });
    CheckArrays({
        {"array_get", {"a", "b"}, {1}, "'b'", "['a' 'b']"},
        {"array_get", {"a", "b"}, {2}, "error: array_get :: Index [2] out of range [2]", "['a' 'b']"},
        {"array_get", {1, 2}, {0, true}, "ptr", "[[] 2]"},
        {"array_set", {1}, {2, "c"}, "undefined", "[1 0 'c']"},
        {"array_set", {1}, {-1, 5}, "error: array_set :: variable Index [-1] out of range [1]", "[1]"},
        {"array_set_pre", {1}, {0, 9}, "9", "[9]"},
        {"array_set_post", {1}, {0, 9}, "1", "[9]"},
        {"array_set_post",
         {1},
         {1, 9},
         "error: array_set_post :: variable Index [1] out of range [1]",
         "[1]"},
        {"array_set_2D", {1, 2}, {3, 1, "v"}, "undefined", "[1 2 0 [0 'v']]"},
        {"array_set_2D_pre", {}, {0, 0, 7}, "7", "[[7]]"},
        {"array_set_2D_post", {ArrayOf({4})}, {0, 0, 7}, "4", "[[7]]"},
        {"array_set_2D_post",
         {ArrayOf({4})},
         {0, 5, 7},
         "error: array_set_2d_post :: variable Index [5] out of range [1]",
         "[[4]]"},
    });
}

TEST_F(Arrays, GrowingAndShrinking) {
    CheckArrays({
        {"array_push", {1}, {2, "c"}, "undefined", "[1 2 'c']"},
        {"array_push", {1}, {}, "undefined", "[1]"},
        {"array_pop", {1, "b"}, {}, "'b'", "[1]"},
        {"array_pop", {}, {}, "undefined", "[]"},
        {"array_resize", {1, 2, 3}, {1}, "undefined", "[1]"},
        {"array_resize", {1}, {3}, "undefined", "[1 0 0]"},
        {"array_resize", {1}, {-5}, "undefined", "[]"},
        {"array_insert", {1, 2}, {1, "x", "y"}, "undefined", "[1 'x' 'y' 2]"},
        {"array_insert", {1, 2}, {2, "x"}, "undefined", "[1 2 'x']"},
        {"array_insert", {1, 2}, {4, "x", "y"}, "undefined", "[1 2 0 0 'x' 'y']"},
        {"array_insert", {1}, {-1, 5}, "error: array_insert :: base index cannot be negative", "[1]"},
        {"array_delete", {1, "b", "c", 4}, {1, 2}, "undefined", "[1 4]"},
        {"array_delete", {1, 2, 3}, {1, 100}, "undefined", "[1]"},
        {"array_delete", {1}, {1, 5}, "undefined", "[1]"},
        {"array_delete", {1}, {2, 1}, "error: array_delete :: index is not within the array bounds", "[1]"},
        {"array_delete", {1}, {0, -1}, "error: array_delete :: count delete cannot be negative", "[1]"},
    });
    const Value fixed = ArrayOf({2, 1});
    fixed.array->arrayFlags = ARRAY_IMMUTABLE;
    for (const char* function : {"array_resize", "array_sort"})
        Check({{function, {fixed, 1}, "error: Unable to resize an immutable array"}});
    Check({{"array_delete", {fixed, 0, 1}, "error: Unable to resize an immutable array"},
           {"array_insert", {fixed, 0, 1}, "error: Unable to resize an immutable array"},
           {"array_push", {fixed, 1}, "error: Unable to write to immutable array"},
           {"array_sort", {5, true}, "error: array_sort :: argument 0 is not an array"}});
    EXPECT_EQ(Show(fixed), "[2 1]");
}

TEST_F(Arrays, CopiesMayOverlap) {
    const auto copied = [](int to, int from, int count) {
        const Value array = ArrayOf({"a", "b", "c", "d"});
        Call("array_copy", {array, to, array, from, count});
        return Show(array);
    };
    EXPECT_EQ(copied(1, 0, 3), "['a' 'a' 'b' 'c']");
    EXPECT_EQ(copied(0, 1, 3), "['b' 'c' 'd' 'd']");
    EXPECT_EQ(copied(3, 1, 3), "['a' 'b' 'c' 'b' 'c' 'd']");
    EXPECT_EQ(copied(-1, 0, 2), "['b' 'b' 'c' 'd']"); // what falls outside on either side is left out
    EXPECT_EQ(copied(0, 3, 2000000000), "['d' 'b' 'c' 'd']");
    const Value array = ArrayOf({});
    Check({{"array_copy", {array, 0, 1, 2, 3}, "error: array_copy :: argument 2 is not an array"},
           {"array_copy", {1, 0, array, 2, 3}, "error: array_copy :: argument 0 is not an array"},
           {"array_copy", {array}, "error: array_copy :: takes 5 arguments"}});
}

TEST_F(Arrays, EqualWhenAllElementsAre) {
    const Value array = ArrayOf({0.1 + 0.2, ArrayOf({"a"})});
    Check({{"array_equals", {array, ArrayOf({0.3, ArrayOf({"a"})})}, "true"},
           {"array_equals", {array, ArrayOf({0.3, ArrayOf({"b"})})}, "false"},
           {"array_equals", {array, ArrayOf({0.3})}, "false"},
           {"array_equals", {array, 1}, "error: array_equals :: argument 1 is not an array"},
           {"array_equals", {array}, "error: array_equals :: takes 2 arguments"}});
}

TEST_F(Arrays, AreComparedAtEveryDepthAndMayHoldThemselves) {
    const auto nested = [](Value innermost) {
        for (int depth = 0; depth < 50'000; ++depth)
            innermost = ArrayOf({innermost});
        return innermost;
    };
    EXPECT_TRUE(Call("array_equals", {nested(1), nested(1)}).real);
    EXPECT_FALSE(Call("array_equals", {nested(1), nested(2)}).real);
    const auto ring = [](int last) {
        const Value array = ArrayOf({});
        Call("array_push", {array, array, array, last});
        return array;
    };
    EXPECT_TRUE(Call("array_equals", {ring(1), ring(1)}).real);
    EXPECT_FALSE(Call("array_equals", {ring(1), ring(2)}).real);
}

TEST_F(Arrays, ReferencesLeadOnlyToElementsThatExist) {
    const std::string refused = "error: array_set :: argument 0 is not an array";
    const Value invented = Call("ptr", {4096});
    Check({{"array_get", {invented, 0}, "error: array_get :: argument 0 is not an array 3(00000003)"},
           {"array_set", {invented, 0, 1}, refused},
           {"array_set_post", {invented, 0, 1}, "error: array_set_post :: argument 0 is not an array"},
           {"array_get_2D", {invented, 0, 0}, "error: array_get_2D :: argument 0 is not an array"},
           {"array_set_2D", {invented, 0, 0, 1}, "error: array_set_2d :: argument 0 is not an array"}});

    const Value array = ArrayOf({1}), reference = Call("array_get", {array, 0, true});
    Call("array_resize", {array, 1000}); // which moves the elements
    Call("array_set", {reference, 0, "a"});
    Check({{"array_get_2D", {array, 0, 0}, "'a'"}});
    Call("array_resize", {array, 0});
    Check({{"array_set", {reference, 0, 1}, refused}});

    const Value intoGarbage = Call("array_get", {ArrayOf({1}), 0, true});
    GlobalObject->Add("kept", array, 0);
    GC_Collect();
    Check({{"array_set", {intoGarbage, 0, 1}, refused}});
}

TEST_F(Arrays, TheLowestIndexIsOutOfRangeLikeAnyNegativeOne) {
    const std::string range = "Index [-2147483648] out of range [1]";
    const Value row = ArrayOf({1});
    CheckArrays({
        {"array_get", {1}, {INT32_MIN}, "error: array_get :: " + range, "[1]"},
        {"array_set_post", {1}, {INT32_MIN, 5}, "error: array_set_post :: variable " + range, "[1]"},
        {"array_set_2D", {row}, {INT32_MIN, 0, 5}, "error: array_set_2d :: variable " + range, "[[1]]"},
        {"array_set_2D", {row}, {0, INT32_MIN, 5}, "error: array_set_2d :: variable " + range, "[[1]]"},
    });
}

// An array that is shared by two variables is written in place, so that both see what a function does to it.
TEST_F(Arrays, FunctionsChangeTheArrayItself) {
    const Value array = ArrayOf({1, ArrayOf({2})});
    array.array->owner = 111;
    const Value same = array;
    Call("array_push", {array, 3});
    Call("array_set", {array, 0, "a"});
    Call("array_set_post", {array, 0, "b"});
    Call("array_set_2D", {array, 1, 0, "c"});
    EXPECT_EQ(Show(same), "['b' ['c'] 3]");
}

// --- sorting -----------------------------------------------------------------------------------------------

namespace {

RValue Numbers = RValue::Undefined(); // the array that is being sorted

int Id(const char* function) {
    int id = -1;
    Code_Function_Find(function, id);
    return id;
}

void Difference(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(args[0].real - args[1].real);
}
void Contradict(RValue& result, CInstance*, CInstance*, int, RValue*) { result = RValue::Real(1); }
void EmptyMeanwhile(RValue& result, CInstance* self, CInstance* other, int argc, RValue* args) {
    Numbers.array->SetLength(0);
    Difference(result, self, other, argc, args);
}
void AppendMeanwhile(RValue& result, CInstance* self, CInstance* other, int argc, RValue* args) {
    if (Numbers.array->length == 4) Numbers.array->Push(RValue::Real(0));
    Difference(result, self, other, argc, args);
}
void SortAnotherMeanwhile(RValue& result, CInstance* self, CInstance* other, int argc, RValue* args) {
    const Value another = ArrayOf({1, 3, 2});
    Call("array_sort", {another, Id("opposite")});
    EXPECT_EQ(Show(another), "[3 2 1]");
    Difference(result, self, other, argc, args);
}
void Opposite(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(args[1].real - args[0].real);
}
void FailInTheMiddle(RValue& result, CInstance* self, CInstance* other, int argc, RValue* args) {
    if (args[0].real == 1) Error_Raise("enough");
    Difference(result, self, other, argc, args);
}

} // namespace

TEST_F(Arrays, SortedByValue) {
    CheckArrays({
        {"array_sort", {3, 1, -2.5, 1}, {true}, "undefined", "[-2.5 1 1 3]"},
        {"array_sort", {3, 1, 2}, {false}, "undefined", "[3 2 1]"},
        {"array_sort", {2, NAN, 1, NAN, 0}, {true}, "undefined", "[0 1 2 nan nan]"},
        {"array_sort", {2, "b", 1, UNDEFINED, 3, "a"}, {true}, "undefined", "[1 2 3 'a' 'b' undefined]"},
        {"array_sort", {15, "DNF", "17", 9, "abc"}, {false}, "undefined", "['17' 15 9 'abc' 'DNF']"},
        {"array_sort",
         {"12:45", 12, "12:10", 0, "9:30"},
         {true},
         "undefined",
         "[0 '9:30' 12 '12:10' '12:45']"},
        {"array_sort",
         {"12:10", 12, "12:45", 0, "9:30"},
         {false},
         "undefined",
         "['12:45' '12:10' 12 '9:30' 0]"},
        // Places that were never filled are no reason to take a name for a number.
        {"array_sort",
         {"mia", UNDEFINED, "007", "ann", 0, 0},
         {false},
         "undefined",
         "['mia' 'ann' '007' 0 0 undefined]"},
        {"array_sort", {0, "mia", "10", 0, "ann"}, {true}, "undefined", "[0 0 '10' 'ann' 'mia']"},
        {"array_sort",
         {"zoe", UNDEFINED, "ann", UNDEFINED, "bob"},
         {true},
         "undefined",
         "['ann' 'bob' 'zoe' undefined undefined]"},
        // As texts, "10" comes before "9".
        {"array_sort", {"9", 9.5, "10", 2}, {true}, "undefined", "[2 '9' 9.5 '10']"},
        {"array_sort", {"Nancy", 3, "Bob", 12}, {false}, "undefined", "[12 3 'Nancy' 'Bob']"},
        {"array_sort", {1, int64_t(1), "1", 0}, {false}, "undefined", "[1 1L '1' 0]"},
        {"array_sort", {2, NAN, 1, UNDEFINED, "3"}, {false}, "undefined", "['3' 2 1 nan undefined]"},
        {"array_sort", {"10", "b", "9"}, {false}, "undefined", "['b' '9' '10']"},
        {"array_sort", {"pear", "Fig", "apple", ""}, {true}, "undefined", "['' 'Fig' 'apple' 'pear']"},
        {"array_sort", {"10", 9, int64_t(8), 7.5}, {true}, "undefined", "[7.5 8L 9 '10']"},
        {"array_sort",
         {"b", 1, UNDEFINED, "a", 3},
         {"no"},
         "error: unable to convert string \"no\" to bool",
         "['b' 1 undefined 'a' 3]"},
        {"array_sort", {}, {true}, "undefined", "[]"},
    });
}

TEST(ArraySorting, GameCodeMayDoAnythingMeanwhile) {
    Program program({{"by_difference", "arguments 2\npush.v slot.0\npush.v slot.1\nsub.v.v\nret.v"},
                     {"thrower", R"(
            arguments 2
                push.s "thrown"
                conv.s.v
                call.i @@throw@@ 1
                ret.v)"},
                     {"catcher", R"(
            arguments 2
                push.i.e -1
                conv.i.v
                push.i position caught
                conv.i.v
                call.i @@try_hook@@ 2
                popz.v
                push.v slot.1
                push.v slot.0
                call.i array_sort 2
                popz.v
                push.s "not thrown"
                conv.s.v
                ret.v
            caught:
                ret.v)"}},
                    {{"difference", Difference},
                     {"contradict", Contradict},
                     {"opposite", Opposite},
                     {"emptying", EmptyMeanwhile},
                     {"appending", AppendMeanwhile},
                     {"sorting", SortAnotherMeanwhile},
                     {"fail", FailInTheMiddle}});
    const auto sorted = [&](const Value& function) {
        const Value array = ArrayOf({3, 1, 4, 2});
        Numbers = array;
        std::string error;
        CallFunction("array_sort", {array, function}, error);
        return Show(array) + error;
    };
    EXPECT_EQ(sorted(Script_FindByName("by_difference")), "[1 2 3 4]");
    EXPECT_EQ(sorted(Call("method", {UNDEFINED, Script_FindByName("by_difference")})), "[1 2 3 4]");
    EXPECT_EQ(sorted(Id("emptying")), "[1 2 3 4]");
    EXPECT_EQ(sorted(Id("appending")), "[1 2 3 4 0]");
    EXPECT_EQ(sorted(Id("sorting")), "[1 2 3 4]");
    EXPECT_EQ(sorted(Id("fail")), "[3 1 4 2]enough");
    EXPECT_EQ(sorted(99999), "[3 1 4 2]attempting to call invalid function with script index 99999");
    EXPECT_EQ(sorted(Id("contradict")).size(), std::string("[3 1 4 2]").size());

    const Value array = ArrayOf({3, 1, 4, 2});
    array.array->AddRef(); // whoever is called lets go of what it is given
    EXPECT_EQ(program.Answer("catcher", {array, Value(Script_FindByName("thrower"))}), "thrown");
    EXPECT_EQ(Show(array), "[3 1 4 2]");
}

// More elements than the sort looks at one by one, with many that are equal.
TEST_F(Arrays, LongArraysAreSortedToo) {
    const Value numbers = ArrayOf({}), texts = ArrayOf({}), mixed = ArrayOf({});
    for (int i = 0; i < 5000; ++i) {
        const int number = i * 7919 % 1000;
        numbers.array->Push(Value(number));
        texts.array->Push(Value(std::to_string(number).c_str()));
        mixed.array->Push(i % 2 ? Value(number) : Value(int64_t(number)));
    }
    for (const Value& array : {numbers, texts, mixed}) {
        Call("array_sort", {array, true});
        const RValue* items = array.array->items;
        ASSERT_EQ(array.array->length, 5000);
        EXPECT_TRUE(std::is_sorted(items, items + 5000, [](const RValue& a, const RValue& b) {
            return RValue_Compare(a, b, 0, false) < 0;
        }));
    }
}
