#include "motion/planning_grids.h"

#include "data/structures/ds_grids.h"
#include "motion/motion_world.h"
#include "motion/step_planning.h"

namespace {

std::string TextOf(const CPath& path) {
    std::string text;
    for (int32_t i = 0; i < path.GetNumber(); ++i)
        text += (i ? " " : "") + std::to_string(int(path.GetPoint(i).x)) + "," +
                std::to_string(int(path.GetPoint(i).y));
    return text;
}

// --- grids -------------------------------------------------------------------------------------------------

class Grids : public MotionWorld {
  protected:
    ~Grids() override { MPGrid_FreeAll(); }

    double Do(const char* function, std::initializer_list<double> numbers) {
        return Call(Planning_Builtins(), function, mover, numbers);
    }
    // '#' blocks a cell of 10 by 10 pixels.
    int Draw(const std::vector<std::string>& rows, Place origin = {}) {
        const int grid = Do("mp_grid_create", {origin.first, origin.second, double(rows[0].size()),
                                               double(rows.size()), 10, 10});
        for (size_t row = 0; row < rows.size(); ++row)
            for (size_t column = 0; column < rows[row].size(); ++column)
                if (rows[row][column] == '#')
                    Do("mp_grid_add_cell", {double(grid), double(column), double(row)});
        return grid;
    }
    std::vector<std::string> Read(int grid, int columns, int rows) {
        std::vector<std::string> lines(rows);
        for (int row = 0; row < rows; ++row)
            for (int column = 0; column < columns; ++column) {
                const double value = Do("mp_grid_get_cell", {double(grid), double(column), double(row)});
                lines[row] += value == -1 ? '#' : value == 0 ? '.' : '?';
            }
        return lines;
    }
    const int path = Path_Add();
};

TEST_F(Grids, FindTheShortestWayAndCutNoCorners) {
    using Rows = std::vector<std::string>;
    const struct {
        Rows rows;
        bool diagonals;
        Place start, goal;
        const char* way; // empty: none
    } cases[] = {
        {{"...", "...", "..."}, true, {1, 2}, {23, 24}, "1,2 15,15 23,24"},
        {{"...", "...", "..."}, false, {5, 5}, {25, 5}, "5,5 15,5 25,5"},
        {{"..", ".."}, true, {1, 1}, {8, 9}, "1,1 8,9"},
        {{".#.", "..."}, true, {5, 5}, {25, 5}, "5,5 5,15 15,15 25,15 25,5"},
        // Steps back from the goal must not cut a corner either.
        {{"....", ".#..", "...."}, true, {5, 5}, {25, 25}, "5,5 5,15 5,25 15,25 25,25"},
        {{".#", "#."}, true, {5, 5}, {15, 15}, ""},
        {{"..#"}, true, {5, 5}, {25, 5}, ""},
        {{"..."}, true, {5, 5}, {30, 5}, ""},
        {{"..."}, true, {-1, 5}, {25, 5}, ""},
    };
    for (const auto& [rows, diagonals, start, goal, way] : cases) {
        for (const auto& [left, top] : {Place{0, 0}, Place{-25, 40}}) {
            const int grid = Draw(rows, {left, top});
            Path_Get(path)->Clear();
            const bool found =
                Do("mp_grid_path", {double(grid), double(path), left + start.first, top + start.second,
                                    left + goal.first, top + goal.second, double(diagonals)});
            EXPECT_EQ(found, *way != 0);
            Path_Get(path)->Shift(-left, -top);
            EXPECT_EQ(TextOf(*Path_Get(path)), way);
            EXPECT_EQ(Read(grid, rows[0].size(), rows.size()), rows);
        }
    }
}

TEST_F(Grids, RectanglesBlockAllCellsThatTheyTouch) {
    const int grid = Draw({"....", "....", "...."});
    Do("mp_grid_add_rectangle", {double(grid), 25, 15, 12, -5});
    EXPECT_EQ(Read(grid, 4, 3), (std::vector<std::string>{".##.", ".##.", "...."}));
    Do("mp_grid_clear_rectangle", {double(grid), 29, 5, 1000, 1000});
    EXPECT_EQ(Read(grid, 4, 3), (std::vector<std::string>{".#..", ".#..", "...."}));
    Do("mp_grid_add_rectangle", {double(grid), -30, 0, -11, 0}); // beyond the edge
    EXPECT_EQ(Read(grid, 4, 3), (std::vector<std::string>{".#..", ".#..", "...."}));
    const int elsewhere = Draw({"....", "....", "...."}, {10, -10});
    Do("mp_grid_add_rectangle", {double(elsewhere), 25, 15, 22, -5});
    EXPECT_EQ(Read(elsewhere, 4, 3), (std::vector<std::string>{".#..", ".#..", ".#.."}));
}

TEST_F(Grids, AreCopiedIntoDataGridsOfTheirSize) {
    const double grid = Draw({"..#", "..."});
    const int fitting = DsGrid_Create(3, 2), turned = DsGrid_Create(2, 3);
    DsGrids.Get(fitting)->Clear(ScopedValue("old"));
    Do("mp_grid_to_ds_grid", {grid, double(fitting)});
    EXPECT_EQ(DsGrids.Get(fitting)->Get(2, 0)->real, -1);
    EXPECT_EQ(DsGrids.Get(fitting)->Sum(DsGridArea::Region(0, 0, 2, 1)), -1);
    EXPECT_THROW(MPGrid_ToDsGrid(int(grid), turned), WZZVLException);
    EXPECT_THROW(MPGrid_ToDsGrid(int(grid), -1), WZZVLException);
    DS_FreeAll();
}

TEST_F(Grids, InstancesBlockTheCellsUnderThem) {
    const int grid = Draw({"....", "....", "...."});
    Put(wall, 14, 4); // to (30, 20), where the next cells begin
    Put(square, 1e12f, 5);
    Put(square, NAN, 5);
    Do("mp_grid_add_instances", {double(grid), double(square), 0});
    EXPECT_EQ(Read(grid, 4, 3), (std::vector<std::string>{"##..", "##..", "...."}))
        << "only the mover is here";
    for (double precise : {0, 1}) {
        Do("mp_grid_clear_all", {double(grid)});
        Do("mp_grid_add_instances", {double(grid), double(wall), precise});
        EXPECT_EQ(Read(grid, 4, 3), (std::vector<std::string>{".##.", ".##.", "...."})) << precise;
        const int elsewhere = Draw({"....", "....", "...."}, {10, -10});
        Do("mp_grid_add_instances", {double(elsewhere), double(wall), precise});
        EXPECT_EQ(Read(elsewhere, 4, 3), (std::vector<std::string>{"....", "##..", "##.."})) << precise;
    }
}

TEST_F(Grids, ThatCannotBeHaveNoCells) {
    for (const auto& sizes :
         {std::array{0, 5, 10, 10}, {5, -1, 10, 10}, {5, 5, 0, 10}, {1 << 16, 1 << 16, 1, 1}}) {
        const double grid = Do(
            "mp_grid_create", {0, 0, double(sizes[0]), double(sizes[1]), double(sizes[2]), double(sizes[3])});
        Do("mp_grid_add_rectangle", {grid, 0, 0, 100, 100});
        Do("mp_grid_add_instances", {grid, double(square), 0});
        EXPECT_EQ(Do("mp_grid_get_cell", {grid, 0, 0}), -1);
        EXPECT_EQ(Do("mp_grid_path", {grid, double(path), 0, 0, 0, 0, 1}), 0);
    }
    Do("mp_grid_destroy", {1});
    int32_t places;
    EXPECT_EQ(MPGrid_CountUsed(places), 3);
    EXPECT_EQ(Draw({"."}), 1);
    Do("mp_grid_destroy", {77});
    EXPECT_THAT(ErrorOf([&] {
                    Do("mp_grid_path", {1, 99, 0, 0, 0, 0, 1});
                }),
                testing::HasSubstr("Trying to assign to a non-existing path."));
}

// --- steps -------------------------------------------------------------------------------------------------

class Steps : public MotionWorld {
  protected:
    ~Steps() override { MP_PotentialSettings({}); }
    double Do(const char* function, std::initializer_list<double> numbers) {
        return Call(Planning_Builtins(), function, mover, numbers);
    }
    const double path = Path_Add();
    static constexpr double ALL = 1, SOLID = 0;
};

TEST_F(Steps, LeadStraightToTheGoal) {
    EXPECT_EQ(Do("mp_linear_step", {30, 40, 5, ALL}), 0);
    EXPECT_EQ(Where(), Place(3, 4));
    EXPECT_NEAR(mover->direction, 306.87, 0.01);
    mover->SetPosition(30, 37.5f);
    EXPECT_EQ(Do("mp_linear_step", {30, 40, 3, ALL}), 1);
    EXPECT_EQ(Where(), Place(30, 40));

    // What stands in the way holds it up, and the answer stays the same.
    Put(square, 50, 40);
    for (const auto& [function, obstacle, x] : {std::tuple("mp_linear_step", ALL, 30.0f),
                                                {"mp_linear_step_object", double(square), 30.0f},
                                                {"mp_linear_step_object", double(wall), 40.0f},
                                                {"mp_linear_step", SOLID, 50.0f}}) {
        EXPECT_EQ(Do(function, {double(mover->x) + 10, 40, 10, obstacle}), 1) << function;
        EXPECT_EQ(mover->x, x) << function << " " << obstacle;
    }
}

TEST_F(Steps, RecordPathsAndComeBack) {
    mover->SetDirection(77);
    EXPECT_EQ(Do("mp_linear_path", {path, 25, 0, 10, ALL}), 1);
    EXPECT_EQ(TextOf(*Path_Get(path)), "0,0 10,0 20,0 25,0");
    EXPECT_EQ(Where(), Place(0, 0));
    EXPECT_EQ(mover->direction, 77);

    Put(wall, 40, 0);
    EXPECT_EQ(Do("mp_linear_path", {path, 45, 0, 10, ALL}), 0);
    EXPECT_EQ(TextOf(*Path_Get(path)), "0,0 10,0 20,0") << "as far as it got";
    for (const char* function : {"mp_linear_path", "mp_potential_path"}) {
        EXPECT_EQ(Do(function, {path, NAN, 0, 10, 2, ALL}), 0);
        EXPECT_EQ(Do(function, {path, INFINITY, 0, 10, 2, ALL}), 0);
        EXPECT_EQ(Do(function, {path, 100, 0, 0, 2, ALL}), 0);
        EXPECT_THAT(ErrorOf([&] {
                        Do(function, {99, 0, 0, 1, 2, ALL});
                    }),
                    testing::HasSubstr("Trying to assign to a non-existing path."));
    }
    EXPECT_EQ(Where(), Place(0, 0));

    for (const char* function : {"mp_linear_path", "mp_potential_path"}) {
        EXPECT_EQ(Do(function, {path, -2147483647, 0, 1, 2, ALL}), 0);
        EXPECT_EQ(Path_Get(path)->GetLength(), 500'000) << function << " gives up, and keeps what it has";
    }

    // An instance that is nowhere finds no way either.
    for (const char* function : {"mp_linear_path", "mp_potential_path"}) {
        for (float nowhere : {NAN, INFINITY}) {
            mover->SetPosition(nowhere, 0);
            EXPECT_EQ(Do(function, {path, 100, 0, 10, 2, ALL}), 0) << function << " from " << nowhere;
        }
    }
}

TEST_F(Steps, TurnAwayFromObstacles) {
    mover->SetPosition(0, 100);
    Put(wall, 60, 100);
    mover->SetDirection(0);
    EXPECT_EQ(Do("mp_potential_path", {path, 200, 100, 4, 3, ALL}), 1);
    const CPath& way = *Path_Get(path);
    EXPECT_GT(way.GetLength(), 200);
    EXPECT_LT(way.GetLength(), 300);
    EXPECT_EQ(Where(), Place(0, 100));
    for (int32_t i = 0; i < way.GetNumber(); ++i)
        EXPECT_TRUE(std::fabs(way.GetPoint(i).x - 60) >= 16 || std::fabs(way.GetPoint(i).y - 100) >= 16) << i;
    EXPECT_EQ(Do("mp_potential_path", {path, 200, 100, 4, 1, ALL}), 0) << "longer than the straight way";

    // It turns by 30 degrees at most, even when it has to go backwards first.
    mover->SetDirection(180);
    EXPECT_EQ(Do("mp_potential_step", {200, 100, 4, ALL}), 0);
    EXPECT_EQ(mover->direction, 210);
    EXPECT_LT(mover->x, 0);

    // With no way out it turns on the spot, if it may.
    mover->SetPosition(0, 100);
    for (const auto& [x, y] : {Place(16, 100), {0, 84}, {0, 116}, {-16, 100}})
        Put(wall, x, y);
    Do("mp_potential_step", {200, 100, 4, ALL});
    EXPECT_EQ(mover->direction, 240);
    EXPECT_EQ(Do("mp_potential_path", {path, 200, 100, 4, 3, ALL}), 0);
    Do("mp_potential_settings", {30, 0, 3, 0}); // 0 counts as 1
    Do("mp_potential_step", {200, 100, 4, ALL});
    EXPECT_EQ(mover->direction, 240);
    EXPECT_EQ(Where(), Place(0, 100));
}

} // namespace
