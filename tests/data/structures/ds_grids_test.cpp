#include "data/structures/ds_grids.h"

#include <cmath>

#include "data/data_library.h"
#include "system/machine/release_mode.h"

namespace {

class Grids : public DataLibrary {
  protected:
    static int NewGrid(const std::vector<std::vector<Value>>& rows) {
        const int grid = int(Call("ds_grid_create", {rows[0].size(), rows.size()}).real);
        for (size_t y = 0; y < rows.size(); ++y)
            for (size_t x = 0; x < rows[y].size(); ++x)
                Call("ds_grid_set", {grid, x, y, rows[y][x]});
        return grid;
    }
};

TEST_F(Grids, EachOperationChangesItsCells) {
    const std::vector<Case> cases = {
        {"ds_grid_clear", {0, "a"}, "[['a' 'a' 'a'] ['a' 'a' 'a'] ['a' 'a' 'a']]"},
        {"ds_grid_resize", {0, 4, 1}, "[[1 2 3 0]]"},
        {"ds_grid_resize", {0, 1, 4}, "[[1] [4] [7] [0]]"},
        {"ds_grid_resize", {0, -2, 2}, "[[] []]"},
        {"ds_grid_copy", {0, 0}, "[[1 2 3] [4 5 6] [7 8 9]]"},
        {"ds_grid_set_region", {0, 9, 1, 1, -9, 0}, "[[1 0 0] [4 0 0] [7 8 9]]"},
        {"ds_grid_add_region", {0, 0, 2, 2, 2, 10}, "[[1 2 3] [4 5 6] [17 18 19]]"},
        {"ds_grid_multiply_region", {0, 0, 0, 0, 1, 2}, "[[2 2 3] [8 5 6] [7 8 9]]"},
        {"ds_grid_set_disk", {0, 0, 0, 1, 0}, "[[0 0 3] [0 5 6] [7 8 9]]"},
        {"ds_grid_add_disk", {0, 1, 1, 0, 10}, "[[1 2 3] [4 15 6] [7 8 9]]"},
        {"ds_grid_multiply_disk", {0, 1.5, 1.5, 0, 0}, "[[1 2 3] [4 5 6] [7 8 9]]"},
        {"ds_grid_set_disk", {0, 0, 0, 1e300, 0}, "[[0 0 0] [0 0 0] [0 0 0]]"},
        {"ds_grid_set_disk", {0, NAN, 0, 5, 0}, "[[1 2 3] [4 5 6] [7 8 9]]"},
        {"ds_grid_set_grid_region", {0, 0, 0, 0, 1, 1, 1, 1}, "[[1 2 3] [4 1 2] [7 4 5]]"},
        {"ds_grid_set_grid_region", {0, 0, 1, 1, 2, 2, 0, 0}, "[[5 6 3] [8 9 6] [7 8 9]]"},
        {"ds_grid_add_grid_region", {0, 0, 0, 0, 2, 2, -1, 2}, "[[1 2 3] [4 5 6] [9 11 9]]"},
        {"ds_grid_multiply_grid_region",
         {0, 0, 0, 0, 2, 2, INT32_MIN, INT32_MAX},
         "[[1 2 3] [4 5 6] [7 8 9]]"},
        {"ds_grid_sort", {0, 1, false}, "[[7 8 9] [4 5 6] [1 2 3]]"},
        {"ds_grid_sort", {0, 5, false}, "[[1 2 3] [4 5 6] [7 8 9]]"},
    };
    for (const Case& one : cases) {
        NewGrid({{1, 2, 3}, {4, 5, 6}, {7, 8, 9}});
        Call(one.function, one.arguments);
        EXPECT_EQ(Rows(0), one.answer) << one.function << Show(ArrayOf(one.arguments));
        Call("ds_grid_destroy", {0});
    }
}

TEST_F(Grids, RowsAreSortedByNameThoughSomeWereNeverFilled) {
    NewGrid({{"mia", 5}, {"ann", 3}, {"bob", 4}, {0, 0}});
    Call("ds_grid_sort", {0, 0, true});
    EXPECT_EQ(Rows(0), "[['ann' 3] ['bob' 4] ['mia' 5] [0 0]]");
}

TEST_F(Grids, TextsAreJoinedButNeverComputedWith) {
    const std::string longText(2000, 'a');
    NewGrid({{"a", "a", "a", RValue::Int32(3), longText.c_str()}});
    Call("ds_grid_add", {0, 0, 0, "b"});
    Call("ds_grid_add", {0, 1, 0, 1});
    Call("ds_grid_multiply", {0, 2, 0, 2});
    Call("ds_grid_add", {0, 3, 0, RValue::Int32(2)});
    Call("ds_grid_add", {0, 4, 0, "b"});
    EXPECT_EQ(Rows(0), "[['ab' 1 'a' 5 '" + longText + "b']]");
}

TEST_F(Grids, AreasAreSummedAndSearchedColumnByColumn) {
    NewGrid({{2, 7, "a"}, {7, RValue::Int32(4), 1}});
    Check({{"ds_grid_get_sum", {0, 0, 0, 1, 1}, "20"},
           {"ds_grid_get_sum",
            {0, 0, 0, 2, 1},
            "error: ds_grid_get_sum argument 1 incorrect type (string) expecting a Number (WZGR)"},
           {"ds_grid_get_mean", {0, 0, 0, 2, 1}, "4.2"},
           {"ds_grid_get_mean", {0, 5, 5, 6, 6}, "0"},
           {"ds_grid_get_disk_sum", {0, 1, 1, 1}, "19"},
           {"ds_grid_get_disk_mean", {0, 1, 1, 1}, "4.75"},
           {"ds_grid_get_max", {0, 0, 0, 1, 1}, "7"},
           {"ds_grid_get_min", {0, 0, 0, 1, 1}, "2"},
           {"ds_grid_get_max", {0, 5, 5, 6, 6}, NOTHING},
           {"ds_grid_get_disk_min", {0, 1, 1, 1}, "1"},
           {"ds_grid_get_disk_max", {0, 0, 0, 0}, "2"},
           {"ds_grid_value_x", {0, 0, 0, 2, 1, 7}, "0"},
           {"ds_grid_value_y", {0, 0, 0, 2, 1, 7}, "1"},
           {"ds_grid_value_exists", {0, 0, 0, 1, 1, "a"}, "0"},
           {"ds_grid_value_disk_exists", {0, 2, 1, 1, "a"}, "1"},
           {"ds_grid_value_disk_x", {0, 2, 1, 1, "a"}, "2"},
           {"ds_grid_value_disk_y", {0, 2, 1, 1, 7}, "-1"}});
    EXPECT_EQ(Said({{"ds_grid_get_max", {0, 1, 0, 2, 0}, "7"}}),
              "Warning:: ds_grid_get_max called on grid with mix of strings and numerical values\n");
}

TEST_F(Grids, NothingOutsideIsTouchedInEitherMode) {
    NewGrid({{1, 2}});
    Check({{"ds_grid_set_post", {0, 1, 0, 7}, "2"},
           {"ds_grid_set_pre", {0, 0, 0, 5}, "5"},
           {"ds_grid_get", {1, 0, 0}, MISSING},
           {"ds_grid_copy", {0, 1}, MISSING},
           {"ds_grid_destroy", {1}, MISSING},
           {"ds_grid_resize",
            {0, 65536, 65536},
            "error: Memory allocation failed: Attempting to allocate 68719476736 bytes\n"}});
    const std::vector<Case> outside = {{"ds_grid_get", {0, 2, 0}, NOTHING},
                                       {"ds_grid_set", {0, 0, -1, 9}, NOTHING}};
    EXPECT_EQ(Said(outside), "Grid 0, index out of bounds writing [2,0] - size is [2,1]\n"
                             "Grid 0, index out of bounds writing [0,-1] - size is [2,1]\n");
    Code_SetReleaseMode(false);
    EXPECT_EQ(Said(outside), "");
    Check({{"ds_grid_get", {1, 0, 0}, NOTHING}});
    EXPECT_EQ(Rows(0), "[[5 7]]");
    Code_SetReleaseMode(true);
}

TEST_F(Grids, AShuffleKeepsEveryValueAndACopyStaysApart) {
    NewGrid({{1, 2, 4, 8}, {16, 32, 64, 128}, {256, 512, 1024, 2048}});
    Call("ds_grid_create", {-3, -3});
    Call("ds_grid_shuffle", {1});
    Call("ds_grid_copy", {1, 0});
    Call("ds_grid_shuffle", {0});
    EXPECT_EQ(Rows(1), "[[1 2 4 8] [16 32 64 128] [256 512 1024 2048]]");
    EXPECT_NE(Rows(0), Rows(1));
    Check({{"ds_grid_get_sum", {0, 0, 0, 9, 9}, "4095"}});
}

} // namespace
