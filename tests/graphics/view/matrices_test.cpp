#include "graphics/view/matrices.h"

#include <gmock/gmock.h>

#include "graphics/builtin_tables.h"
#include "support/call_builtin.h"
#include "support/drawing_test.h"

namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::FloatNear;
using testing::Pointwise;

template<typename... Arguments> std::vector<double> Call(const char* name, const Arguments&... given) {
    return RealsOf(CallBuiltin(Matrix_Builtins(), name, given...));
}
template<typename... Arguments> std::string Error(const char* name, const Arguments&... given) {
    return ErrorOf(Matrix_Builtins(), name, given...);
}

const std::vector<double> IDENTITY = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
const std::vector<double> MOVED = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 10, 20, 30, 1};
const std::vector<double> DOUBLED = {2, 0, 0, 0, 0, 2, 0, 0, 0, 0, 2, 0, 0, 0, 0, 1};

class Matrices : public RecordedDrawing {};

TEST_F(Matrices, BuildTransformsAndProjections) {
    auto near = [](const std::vector<double>& expected) {
        return Pointwise(testing::DoubleNear(1e-6), expected);
    };
    EXPECT_THAT(Call("matrix_build", Real(10), Real(20), Real(30), Real(0), Real(0), Real(0), Real(1),
                     Real(1), Real(1)),
                near(MOVED));
    EXPECT_THAT(Call("matrix_build", Real(0), Real(0), Real(0), Real(0), Real(0), Real(90), Real(1), Real(1),
                     Real(1)),
                near({0, -1, 0, 0, 1, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1}));
    EXPECT_THAT(Call("matrix_build", Real(0), Real(0), Real(0), Real(90), Real(0), Real(0), Real(1), Real(2),
                     Real(3)),
                near({1, 0, 0, 0, 0, 0, -3, 0, 0, 2, 0, 0, 0, 0, 0, 1}));
    EXPECT_THAT(Call("matrix_build_projection_ortho", Real(4), Real(8), Real(5), Real(5)), near(IDENTITY));
    EXPECT_THAT(Call("matrix_build_projection_perspective_fov", Real(90), Real(2), Real(1), Real(3)),
                near({0.5, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1.5, 1, 0, 0, -1.5, 0}));
    // Looking from x = 5 back at the origin, with y up: z runs towards the target, x to the right.
    EXPECT_THAT(Call("matrix_build_lookat", Real(5), Real(0), Real(0), Real(0), Real(0), Real(0), Real(0),
                     Real(1), Real(0)),
                near({0, 0, -1, 0, 0, 1, 0, 0, 1, 0, 0, 0, 0, 0, 5, 1}));
    EXPECT_THAT(Call("matrix_multiply", ArrayOf(MOVED), ArrayOf(DOUBLED)),
                near({2, 0, 0, 0, 0, 2, 0, 0, 0, 0, 2, 0, 20, 40, 60, 1}));
    EXPECT_THAT(Call("matrix_transform_vertex", ArrayOf(MOVED), Real(1), Real(2), Real(3)),
                near({11, 22, 33}));
}

// Else sprites vanish from mirrors and maps, or big rooms are drawn as a whole.
TEST_F(Matrices, WhatIsSeenFollowsThoseThatGameCodeSets) {
    const auto set = [](int kind, const std::vector<double>& matrix) {
        Call("matrix_set", Real(kind), ArrayOf(matrix));
    };
    const auto lookAt = [](double x, double y, double fromY, double fromZ) {
        return Call("matrix_build_lookat", Real(x), Real(fromY), Real(fromZ), Real(x), Real(y), Real(0),
                    Real(0), Real(1), Real(0));
    };
    const auto shows = [](float left, float top, float right, float bottom) {
        const CullRectangle area = GR_FindVisibleArea();
        EXPECT_THAT((std::vector{area.left, area.top, area.right, area.bottom}),
                    Pointwise(FloatNear(2), {left, top, right, bottom}));
    };
    const std::vector<double> view = Call("matrix_get", Real(MATRIX_VIEW)),
                              projection = Call("matrix_get", Real(MATRIX_PROJECTION));
    set(MATRIX_VIEW, lookAt(1320, 1240, 1240, -16000));
    shows(1000, 1000, 1640, 1480);
    set(MATRIX_PROJECTION,
        Call("matrix_build_projection_ortho", Real(1280), Real(960), Real(1), Real(32000)));
    shows(680, 760, 1960, 1720);
    set(MATRIX_VIEW, view);
    set(MATRIX_PROJECTION, projection);
    shows(0, 0, 640, 480);

    for (const auto& [kind, matrix] :
         {std::pair(MATRIX_VIEW, lookAt(320, 240, 900, -300)),
          {MATRIX_PROJECTION,
           Call("matrix_build_projection_perspective_fov", Real(60), Real(1.3), Real(1), Real(32000))}}) {
        set(kind, matrix);
        EXPECT_EQ(GR_FindVisibleArea().right, INFINITY) << "who looks from an angle may see anything";
        EXPECT_LT(GR_FindAreaToTile().right, 750);
        GR_Set2DView(100, 50, 640, 480, 0);
        shows(100, 50, 740, 530);
    }
}

TEST_F(Matrices, InverseUndoesAndRefusesTheFlat) {
    Matrix turned, moved = IDENTITY_MATRIX, inverse;
    Matrix_BuildRotationZ(turned, 30);
    moved[12] = 7;
    moved[14] = -3;
    Matrix_BuildPerspectiveFov(inverse, 1, 1.5f, 1, 100);
    Matrix_Multiply(moved, moved, turned);
    Matrix_Multiply(moved, moved, inverse);
    ASSERT_TRUE(Matrix_Inverse(inverse, moved));
    Matrix_Multiply(inverse, inverse, moved);
    EXPECT_THAT(inverse, Pointwise(FloatNear(1e-5f), IDENTITY_MATRIX));
    Matrix flat{};
    EXPECT_FALSE(Matrix_Inverse(inverse, flat));
    EXPECT_THAT(inverse, Pointwise(FloatNear(1e-5f), IDENTITY_MATRIX));
}

TEST_F(Matrices, ReachTheShadersWithTheNextDraw) {
    GR_Draw_Point(1, 1);
    CallBuiltin(Matrix_Builtins(), "matrix_set", Real(2), ArrayOf(MOVED));
    EXPECT_THAT(Call("matrix_get", Real(2)), ElementsAreArray(MOVED));
    GR_Draw_Point(1, 1);
    EXPECT_EQ(TakeDraws().size(), 2u) << "what was drawn before keeps its place";

    struct Sent {
        Matrix world, worldView, worldViewProjection;
    };
    auto sent = recorder->ConstantsAt<Sent>(GpuStage::vertex, 0);
    EXPECT_EQ(sent.world[13], 20);
    // The view is the plain one of a 640 x 480 window: the moved origin lands at (10, 20) from its corner.
    EXPECT_FLOAT_EQ(sent.worldViewProjection[12], 10 / 320.0f - 1);
    EXPECT_FLOAT_EQ(sent.worldViewProjection[13], 1 - 20 / 240.0f);
}

TEST_F(Matrices, StackHoldsFiftyAndStaysAsItWasAfterARefusal) {
    MatrixStack_Clear();
    CallBuiltin(Matrix_Builtins(), "matrix_stack_push", ArrayOf(MOVED));
    CallBuiltin(Matrix_Builtins(), "matrix_stack_push", ArrayOf(DOUBLED));
    EXPECT_THAT(Call("matrix_stack_top"), ElementsAre(2, 0, 0, 0, 0, 2, 0, 0, 0, 0, 2, 0, 10, 20, 30, 1));
    EXPECT_EQ(Error("matrix_stack_push", Real(1)), "matrix_stack_push() - argument must be matrix");
    EXPECT_EQ(Error("matrix_stack_push", ArrayOf({1, 2})), "matrix_stack_push() - matrix not valid");
    CallBuiltin(Matrix_Builtins(), "matrix_stack_pop");
    EXPECT_THAT(Call("matrix_stack_top"), ElementsAreArray(MOVED));

    for (int i = 1; i < 50; ++i)
        CallBuiltin(Matrix_Builtins(), "matrix_stack_push");
    EXPECT_EQ(Error("matrix_stack_push"), "matrix_stack_push() - stack is full");
    for (int i = 0; i < 52; ++i)
        CallBuiltin(Matrix_Builtins(), "matrix_stack_pop");
    EXPECT_THAT(Call("matrix_stack_top"), ElementsAreArray(IDENTITY));
    EXPECT_EQ(CallBuiltin(Matrix_Builtins(), "matrix_stack_is_empty").real, 1);
}

TEST_F(Matrices, RefuseWhatIsNoMatrix) {
    EXPECT_EQ(Error("matrix_get", Real(3)), "Illegal matrix type");
    EXPECT_EQ(Error("matrix_set", Real(-1), ArrayOf(MOVED)), "Illegal matrix type");
    EXPECT_EQ(Error("matrix_set", Real(0), Real(4)), "Illegal argument type, expecting matrix");
    EXPECT_EQ(Error("matrix_set", Real(0), ArrayOf({4})), "Illegal matrix");
    EXPECT_EQ(Error("matrix_multiply", ArrayOf(MOVED)), "Illegal argument count expected 2 got 1");
    EXPECT_EQ(Error("matrix_transform_vertex", ArrayOf({1}), Real(0), Real(0), Real(0)), "Illegal matrix");
    EXPECT_EQ(Error("matrix_build_projection_perspective", Real(0), Real(1), Real(1), Real(2)),
              "matrix_build_projection_perspective() - can't have width or height of zero");
}

} // namespace
