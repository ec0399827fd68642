// The start of a test that calls the functions of data structures and buffers by name. It finds none of them,
// so the first of each kind has the number 0.
#pragma once

#include <gmock/gmock.h>

#include "builtins/library_calls.h"
#include "data/buffers/buffer_table.h"
#include "data/structures/ds_tables.h"

class DataLibrary : public Library {
  protected:
    ~DataLibrary() override {
        DS_FreeAll();
        Buffer_FreeAll();
        DS_SetPrecision(1e-8);
    }

    static std::string Text(const char* function, const std::vector<Value>& arguments) {
        return RValue_GetText(Call(function, arguments));
    }
    // What the calls write to the console.
    static std::string Said(const std::vector<Case>& cases) {
        testing::internal::CaptureStdout();
        Check(cases);
        return testing::internal::GetCapturedStdout();
    }
    // "[[1 2] [3 4]]", row by row.
    static std::string Rows(int grid) {
        std::vector<Value> rows;
        for (int y = 0; y < Call("ds_grid_height", {grid}).real; ++y) {
            std::vector<Value> row;
            for (int x = 0; x < Call("ds_grid_width", {grid}).real; ++x)
                row.push_back(Call("ds_grid_get", {grid, x, y}));
            rows.push_back(ArrayOf(row));
        }
        return Show(ArrayOf(rows));
    }

    const std::string NOTHING = "undefined", MISSING = std::string("error: ") + DS_MISSING;
};
