#include "motion/paths.h"

#include <gmock/gmock.h>

#include "motion/builtin_tables.h"
#include "support/call_builtin.h"
#include "support/drawing_test.h"
#include "support/packed_game.h"

using testing::ElementsAre;
using testing::FloatEq;

namespace {

class Paths : public testing::Test {
  protected:
    ~Paths() override { Path_FreeAll(); }

    static CPath& New(const std::vector<PathPoint>& points, int32_t kind, bool closed,
                      int32_t precision = 4) {
        CPath& path = *Path_Get(Path_Add());
        path.SetKind(kind);
        path.SetClosed(closed);
        path.SetPrecision(precision);
        for (const PathPoint& point : points)
            path.AddPoint(point);
        return path;
    }
    static std::vector<float> At(const CPath& path, float fraction) {
        const PathPoint point = path.GetPosition(fraction);
        return {point.x, point.y, point.speed};
    }
    static std::vector<float> Given(const CPath& path) {
        std::vector<float> values;
        for (int32_t i = 0; i < path.GetNumber(); ++i)
            for (float value : {path.GetPoint(i).x, path.GetPoint(i).y})
                values.push_back(value);
        return values;
    }
    template<class... Arguments> static double Call(const char* function, Arguments... arguments) {
        return CallBuiltin(Path_Builtins(), function, Real(arguments)...).real;
    }
};

TEST_F(Paths, StraightLinesLeadThroughTheirPoints) {
    CPath& corner = New({{0, 0, 100}, {100, 0, 50}, {100, 300, 100}}, PATH_STRAIGHT, false);
    EXPECT_EQ(corner.GetLength(), 400);
    EXPECT_THAT(At(corner, -1), ElementsAre(0, 0, 100));
    EXPECT_THAT(At(corner, 0.125f), ElementsAre(50, 0, 75));
    EXPECT_THAT(At(corner, 0.25f), ElementsAre(100, 0, 50));
    EXPECT_THAT(At(corner, 0.625f), ElementsAre(100, 150, 75));
    EXPECT_THAT(At(corner, 2), ElementsAre(100, 300, 100));
    CPath& round = New({{0, 0}, {30, 0}, {30, 40}}, PATH_STRAIGHT, true);
    EXPECT_EQ(round.GetLength(), 30 + 40 + 50);
    EXPECT_THAT(At(round, 1), ElementsAre(0, 0, 100));

    EXPECT_THAT(At(New({}, PATH_STRAIGHT, true), 0.5f), ElementsAre(0, 0, 100));
    EXPECT_THAT(At(New({{3, 4, 5}}, PATH_STRAIGHT, false), 0.5f), ElementsAre(3, 4, 5));
    EXPECT_THAT(At(New({{3, 4, 5}, {3, 4, 6}}, PATH_STRAIGHT, false), 0.5f), ElementsAre(3, 4, 5));
}

TEST_F(Paths, SmoothLinesPassTheirInnerPoints) {
    const std::vector<PathPoint> corner = {{0, 0}, {100, 0}, {100, 100}};
    CPath& open = New(corner, PATH_SMOOTH, false);
    EXPECT_THAT(At(open, 0), ElementsAre(0, 0, 100));
    EXPECT_THAT(At(open, 1), ElementsAre(100, 100, 100));
    EXPECT_THAT(At(open, 0.5f), ElementsAre(FloatEq(87.5f), FloatEq(12.5f), 100))
        << "halfway round the corner";
    EXPECT_EQ(New(corner, PATH_SMOOTH, false, 0).GetLength(), std::sqrt(20000.0f));

    // Legs of up to 4 pixels are left alone: one point for the bend, whatever the precision.
    const std::vector<PathPoint> tiny = {{0, 0}, {8, 0}, {8, 8}};
    EXPECT_EQ(New(tiny, PATH_SMOOTH, false, 8).GetLength(), New(tiny, PATH_SMOOTH, false, 1).GetLength());

    CPath& closed = New(corner, PATH_SMOOTH, true);
    EXPECT_EQ(At(closed, 0), At(closed, 1));
    EXPECT_EQ(New(corner, PATH_SMOOTH, true, 0).GetLength(), 0) << "nothing to close";
    EXPECT_EQ(New({{5, 5}}, PATH_SMOOTH, false).GetLength(), 0);
}

TEST_F(Paths, TurnAndStretchAroundTheirMiddle) {
    CPath& path = New({{0, 0}, {20, 0}, {20, 10}}, PATH_STRAIGHT, false);
    path.Mirror();
    EXPECT_THAT(Given(path), ElementsAre(20, 0, 0, 0, 0, 10));
    path.Flip();
    EXPECT_THAT(Given(path), ElementsAre(20, 10, 0, 10, 0, 0));
    path.Rescale(2, 3);
    EXPECT_THAT(Given(path), ElementsAre(30, 20, -10, 20, -10, -10));
    path.Reverse();
    path.Shift(-10, -5);
    EXPECT_THAT(Given(path), ElementsAre(-20, -15, -20, 15, 20, 15));
    path.Rotate(90); // counter-clockwise as it is seen
    EXPECT_THAT(Given(path),
                ElementsAre(FloatEq(-15), FloatEq(20), FloatEq(15), FloatEq(20), FloatEq(15), FloatEq(-20)));
    path.Append(path);
    EXPECT_EQ(path.GetNumber(), 6);
}

TEST_F(Paths, KeepTheirIndex) {
    for (int i = 0; i < 3; ++i)
        Path_Add();
    EXPECT_EQ(Call("path_delete", 1), 1);
    EXPECT_EQ(Call("path_exists", 1), 0);
    EXPECT_STREQ(Path_GetName(1), "<undefined>");
    EXPECT_STREQ(Path_GetName(2), "__newpath2");
    EXPECT_EQ(Call("path_add"), 3);
    EXPECT_EQ(Path_Find("__newpath3"), 3);

    Call("path_add_point", 3, 7, 8, 9);
    Call("path_assign", 1, 3); // comes to life again
    EXPECT_EQ(Call("path_get_point_speed", 1, 0), 9);
    EXPECT_EQ(Call("path_duplicate", 1), 4);
    EXPECT_EQ(Call("path_get_number", 4), 1);
    EXPECT_EQ(Path_CountUsed(), 5);
}

TEST_F(Paths, AnswerForWhatIsMissing) {
    Path_Add();
    const struct {
        const char* function;
        double path, argument, answer;
    } cases[] = {
        {"path_get_length", 9, 0, -1},   {"path_get_closed", 9, 0, 0},     {"path_get_closed", 0, 0, 1},
        {"path_get_point_x", 9, 0, -1},  {"path_get_point_x", 0, 5, 0},    {"path_get_point_speed", 0, -1, 1},
        {"path_get_speed", 9, 0, -1},    {"path_get_speed", 0, 0, 100},    {"path_set_precision", 0, 12, 0},
        {"path_get_precision", 0, 0, 8}, {"path_set_precision", 0, -1, 0}, {"path_get_precision", 0, 0, 0},
        {"path_set_kind", 0, 2, 0},      {"path_get_kind", 0, 0, 0},       {"path_delete_point", 0, 0, 0},
        {"path_clear_points", 9, 0, 0}};
    for (const auto& [function, path, argument, answer] : cases)
        EXPECT_EQ(Call(function, path, argument), answer) << function << " " << path << " " << argument;

    const struct {
        const char* function;
        double first, second;
        const char* message;
    } errors[] = {{"path_assign", 0, 0, "ERROR: Can not assign a path to itself!"},
                  {"path_assign", 0, 9, "Error assigning a path."},
                  {"path_append", 9, 0, "Appending to non-existing path."},
                  {"path_append", 0, 9, "Appending a non-existing path."},
                  {"path_duplicate", 9, 0, "Trying to duplicate non-existing path."},
                  {"path_delete", 9, 0, "Trying to delete non-existing path."},
                  {"draw_path", 9, 0, "Trying to drawn non-existing path."}};
    for (const auto& [function, first, second, message] : errors)
        EXPECT_THAT(ErrorOf(Path_Builtins(), function, Real(first), Real(second), Real(0), Real(0)),
                    testing::HasSubstr(message));
}

TEST_F(Paths, AreReadFromTheGame) {
    packer::GameBuilder game;
    game.paths = {{.name = "path_round", .points = {{0, 0}, {30, 0, 50}, {30, 40}}},
                  {.name = "path_fine",
                   .points = {{0, 0}, {100, 0}, {100, 100}},
                   .smooth = true,
                   .precision = 1 << 30}};
    PackedGame packed(game);
    ASSERT_TRUE(Path_Load(packed.Chunk("PATH"), packed.File()));
    EXPECT_EQ(Path_Find("path_round"), 0);
    EXPECT_EQ(Path_Get(0)->GetLength(), 120);
    EXPECT_EQ(Path_Get(0)->GetPoint(1).speed, 50);
    EXPECT_EQ(Path_Get(1)->GetPrecision(), 1 << 30) << "as stored";
    EXPECT_GT(Path_Get(1)->GetLength(), 100);

    // A count that leads beyond the file.
    const size_t record = packed.Chunk("PATH").At(packed.Chunk("PATH").Begin() + 4).ReadUInt32();
    packed.bytes[record + 17] = 1;
    Path_Init();
    EXPECT_THROW(Path_Load(packed.Chunk("PATH"), packed.File()), DamagedData);
}

class DrawnPaths : public RecordedDrawing {};

TEST_F(DrawnPaths, HaveACornerForEveryFourPixels) {
    Path_Add();
    CPath& path = *Path_Get(0);
    path.AddPoint({10, 10});
    path.AddPoint({30, 10}); // and back: 40 pixels
    path.Draw(100, 200, false);
    std::vector<GpuRecordedDraw> draws = TakeDraws();
    ASSERT_EQ(draws.size(), 1u);
    const auto corners = draws[0].As<ColourVertex>();
    ASSERT_EQ(corners.size(), 11u);
    EXPECT_EQ(std::pair(corners[0].x, corners[0].y), std::pair(100.0f, 200.0f));

    path.Rescale(0.05f, 1); // 2 pixels
    path.Draw(0, 0, true);
    EXPECT_EQ(TakeDraws().size(), 0u);
    path.Rescale(1e9f, 1);
    path.Draw(0, 0, true); // more than fits into one strip
    EXPECT_GT(TakeDraws().size(), 50u);
    Path_FreeAll();
}

} // namespace
