#include "value/object_world.h"

#include <limits>

#include "support/runtime_error.h"
#include "value/comparison.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"

namespace {

class Comparison : public ObjectWorld {};
ScopedValue ArrayOf(std::initializer_list<RValue> items) {
    ScopedValue value = ScopedValue::Owning(RValue::Array(RefDynamicArrayOfRValue_Create()));
    for (const RValue& item : items)
        value.array->Push(item);
    return value;
}

int Compare(const RValue& left, const RValue& right) { return RValue_Compare(left, right, 0.00001, false); }

TEST_F(Comparison, EveryPairOfKindsHasItsRule) {
    constexpr double INFINITE = std::numeric_limits<double>::infinity();
    constexpr double NOT_A_NUMBER = std::numeric_limits<double>::quiet_NaN();
    using V = RValue;
    ScopedValue one("1");
    ScopedValue half("1.5");
    ScopedValue nearOne("1.000001");
    ScopedValue abc("abc");
    ScopedValue abd("abd");
    ScopedValue empty("");
    ScopedValue none(static_cast<const char*>(nullptr));
    ScopedValue array = ArrayOf({});
    ScopedValue otherArray = ArrayOf({});
    char bytes[2];

    struct Case {
        const char* about;
        RValue left;
        RValue right;
        int order;
    };
    const Case cases[] = {
        {"reals have a tolerance", V::Real(1), V::Real(1.000001), 0},
        {"reals", V::Real(1), V::Real(1.001), -1},
        {"infinities", V::Real(INFINITE), V::Real(INFINITE), 0},
        {"opposite infinities", V::Real(INFINITE), V::Real(-INFINITE), 1},
        {"NaN is not even itself", V::Real(NOT_A_NUMBER), V::Real(NOT_A_NUMBER), 1},
        {"a fraction against an int32 in single precision", V::Int32(16777217), V::Real(16777216.5), 0},
        {"but not whole numbers", V::Int32(1700000050), V::Real(1700000000), 1},
        {"int64 in double precision", V::Int64(16777217), V::Real(16777216), 1},
        {"integers far apart", V::Int32(INT32_MIN), V::Int32(1), -1},
        {"integers of both widths", V::Int64(INT64_MAX), V::Int32(-1), 1},
        {"integer and bool", V::Int32(1), V::Bool(true), 0},
        {"a text is read as an integer", V::Int32(1), half, 0},
        {"text against a real without tolerance", V::Real(1), nearOne, -1},
        {"the same, text first", nearOne, V::Real(1), 1},
        {"NaN, text first", one, V::Real(NOT_A_NUMBER), 1},
        {"unreadable text, whichever side", abc, V::Real(1), 1},
        {"bool and text", V::Bool(true), one, 0},
        {"texts", abc, abd, -1},
        {"no text is the empty text", none, empty, 0},
        {"no text against another", none, abc, 1},
        {"the same, other side", abc, none, 1},
        {"the lower address is the greater", V::Ptr(bytes), V::Ptr(bytes + 1), 1},
        {"an array is itself", array, array, 0},
        {"and no other", array, otherArray, 1},
        {"array and undefined", array, V::Undefined(), 1},
        {"null array and undefined", V::Array(nullptr), V::Undefined(), 0},
        {"array and number", V::Real(1), array, 1},
        {"undefined and number", V::Undefined(), V::Real(0), NOT_COMPARABLE},
        {"undefined", V::Undefined(), V::Undefined(), 0},
        {"text and undefined", abc, V::Undefined(), 1},
        {"real and pointer", V::Real(0), V::Ptr(nullptr), -1},
        {"pointer and real", V::Ptr(nullptr), V::Real(0), 1},
        {"unset and text", V::Unset(), abc, 1},
    };
    for (const Case& test : cases)
        EXPECT_EQ(Compare(test.left, test.right), test.order) << test.about;

    EXPECT_EQ(ErrorOf([&] { Compare(V::Unset(), V::Real(0)); }), "Cannot compare unset variables");
    EXPECT_EQ(ErrorOf([&] { RValue_Compare(array, V::Real(0), 0, true); }), "Illegal array use");
    EXPECT_EQ(ErrorOf([&] { RValue_Compare(abc, V::Real(0), 0, true); }),
              "unable to convert string \"abc\" to float");
}

TEST_F(Comparison, ArraysByTheirElements) {
    ScopedValue inner = ArrayOf({RValue::Real(2), RValue::Real(3)});
    ScopedValue sameInner = ArrayOf({RValue::Real(2), RValue::Real(3)});
    ScopedValue left = ArrayOf({RValue::Real(1), inner});
    ScopedValue right = ArrayOf({RValue::Real(1), sameInner});
    EXPECT_EQ(Array_CompareValues(left, right), 0);
    sameInner.array->items[1].real = 4;
    EXPECT_NE(Array_CompareValues(left, right), 0);
    EXPECT_NE(Array_CompareValues(inner, ArrayOf({RValue::Real(2)})), 0);

    ScopedValue first = ArrayOf({RValue::Real(1)});
    ScopedValue second = ArrayOf({RValue::Real(1)});
    first.array->Push(first); // arrays can hold themselves
    second.array->Push(second);
    EXPECT_EQ(Array_CompareValues(first, second), 0);
    first.array->Push(RValue::Real(1));
    second.array->Push(RValue::Real(2));
    EXPECT_NE(Array_CompareValues(first, second), 0);
}

} // namespace
