// Grids of free and blocked cells over a room, through which instances find the shortest way. Cells count
// from 0, by column and row; what concerns one that does not exist does nothing. Game code knows each grid by
// its number, and the numbers of destroyed ones are used again.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "motion/paths.h"

class CInstance;

struct GridCell {
    int32_t column, row;
    bool operator==(const GridCell&) const = default;
};
enum GridCellValue : int32_t { CELL_FREE = 0, CELL_BLOCKED = -1 };

class CGrid {
  public:
    // Has no cells when a size is below 1, or when there would be more than memory can hold.
    CGrid(int32_t left, int32_t top, int32_t columns, int32_t rows, int32_t cellWidth, int32_t cellHeight);

    int32_t Columns() const { return columns; }
    int32_t Rows() const { return rows; }

    void ClearAll();
    void SetCell(GridCell cell, GridCellValue value);
    int32_t GetCell(GridCell cell) const; // CELL_BLOCKED when there is none
    // All cells that the rectangle touches, whichever corners are given.
    void SetRectangle(int32_t x1, int32_t y1, int32_t x2, int32_t y2, GridCellValue value);
    void AddInstance(CInstance& instance, bool precise);
    // Makes the path lead from the start to the goal. False, with the path as it was, when there is no way.
    bool FindPath(CPath& path, int32_t startX, int32_t startY, int32_t goalX, int32_t goalY, bool diagonals);
    void Draw() const; // red where it is blocked, green elsewhere

  private:
    struct Block { // of cells, both ends included; may be empty
        GridCell first, last;
    };
    struct Area { // in the room
        float left, top, right, bottom;
    };

    bool Contains(GridCell cell) const {
        return cell.column >= 0 && cell.column < columns && cell.row >= 0 && cell.row < rows;
    }
    int32_t& At(GridCell cell) { return cells[static_cast<size_t>(cell.column) * rows + cell.row]; }
    int32_t At(GridCell cell) const { return cells[static_cast<size_t>(cell.column) * rows + cell.row]; }
    bool Is(GridCell cell, int32_t value) const { return Contains(cell) && At(cell) == value; }

    GridCell CellUnder(int32_t x, int32_t y) const; // maybe none of the grid's
    Block CellsBetween(double firstColumn, double firstRow, double lastColumn, double lastRow) const;
    Block CellsUnder(const CInstance& instance) const;
    Area GetArea(GridCell cell) const;
    PathPoint GetCentre(GridCell cell) const;
    bool IsHit(GridCell cell, CInstance& instance) const;
    bool Search(GridCell start, GridCell goal, bool diagonals);
    void Reach(GridCell cell, int32_t value);
    GridCell StepBack(GridCell from) const;

    int32_t left, top;
    int32_t columns, rows;
    int32_t cellWidth, cellHeight;
    // Column by column. While a search is on, the cells that it has reached hold their distance from the
    // start plus 1.
    std::vector<int32_t> cells;
};

int32_t MPGrid_Add(std::unique_ptr<CGrid> grid); // answers its number
void MPGrid_Destroy(int32_t index);
// Null when there is none. Game code may destroy it while it is in use: skeletons that are tested run events.
std::shared_ptr<CGrid> MPGrid_Get(int32_t index);
// Copies the cells into a ds_grid of the same size; anything else is a runtime error.
void MPGrid_ToDsGrid(int32_t index, int32_t dsGridIndex);
int32_t MPGrid_CountUsed(int32_t& tableSize);
void MPGrid_FreeAll();
