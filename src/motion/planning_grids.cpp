#include "motion/planning_grids.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>

#include "collision/bounding_boxes.h"
#include "data/structures/ds_grids.h"
#include "graphics/drawing/primitives.h"
#include "script/errors.h"
#include "value/conversions.h"

CGrid::CGrid(int32_t left, int32_t top, int32_t columns, int32_t rows, int32_t cellWidth, int32_t cellHeight)
    : left(left), top(top), columns(columns), rows(rows), cellWidth(cellWidth), cellHeight(cellHeight) {
    constexpr int64_t MOST_CELLS = std::numeric_limits<int32_t>::max() / sizeof(int32_t);
    const bool hasCells = std::min({columns, rows, cellWidth, cellHeight}) > 0 &&
                          static_cast<int64_t>(columns) * rows <= MOST_CELLS;
    if (!hasCells) {
        this->columns = this->rows = 0;
        this->cellWidth = this->cellHeight = 1;
    }
    cells.resize(static_cast<size_t>(this->columns) * this->rows);
}

// --- cells -------------------------------------------------------------------------------------------------

void CGrid::ClearAll() { std::ranges::fill(cells, CELL_FREE); }
void CGrid::SetCell(GridCell cell, GridCellValue value) {
    if (Contains(cell)) At(cell) = value;
}
int32_t CGrid::GetCell(GridCell cell) const { return Contains(cell) ? At(cell) : CELL_BLOCKED; }

// The last pixels included.
CGrid::Area CGrid::GetArea(GridCell cell) const {
    const auto x = static_cast<float>(left + static_cast<int64_t>(cell.column) * cellWidth);
    const auto y = static_cast<float>(top + static_cast<int64_t>(cell.row) * cellHeight);
    return {x, y, x + static_cast<float>(cellWidth - 1), y + static_cast<float>(cellHeight - 1)};
}
PathPoint CGrid::GetCentre(GridCell cell) const {
    const Area area = GetArea(cell);
    return {area.left + static_cast<float>(cellWidth / 2), area.top + static_cast<float>(cellHeight / 2)};
}

// What lies less than a cell before the grid still counts as its first cell.
CGrid::Block CGrid::CellsBetween(double firstColumn, double firstRow, double lastColumn,
                                 double lastRow) const {
    const auto limit = [](double cell, int32_t most) { return Real_ToInt32(std::min<double>(cell, most)); };
    return {{std::max(limit(firstColumn, columns), 0), std::max(limit(firstRow, rows), 0)},
            {limit(lastColumn, columns - 1), limit(lastRow, rows - 1)}};
}

void CGrid::SetRectangle(int32_t x1, int32_t y1, int32_t x2, int32_t y2, GridCellValue value) {
    const auto column = [this](double x) { return (x - left) / cellWidth; };
    const auto row = [this](double y) { return (y - top) / cellHeight; };
    const auto [first, last] = CellsBetween(column(std::min(x1, x2)), row(std::min(y1, y2)),
                                            column(std::max(x1, x2)), row(std::max(y1, y2)));
    for (int32_t column = first.column; column <= last.column; ++column)
        for (int32_t row = first.row; row <= last.row; ++row)
            At({column, row}) = value;
}

// --- instances ---------------------------------------------------------------------------------------------

// Unless boxes are inclusive, their right and lower edges lie behind the last pixel.
CGrid::Block CGrid::CellsUnder(const CInstance& instance) const {
    const auto first = [](double edge, int32_t size) { return std::floor(edge / size); };
    const auto last = [&](double from, double edge, int32_t size) {
        if (InclusiveBBoxCollision) return first(edge, size);
        return std::max(std::ceil(edge / size) - 1, first(from, size)); // also of one without a size
    };
    const double x1 = instance.bbox_left - double(left), x2 = instance.bbox_right - double(left);
    const double y1 = instance.bbox_top - double(top), y2 = instance.bbox_bottom - double(top);
    return CellsBetween(first(x1, cellWidth), first(y1, cellHeight), last(x1, x2, cellWidth),
                        last(y1, y2, cellHeight));
}

bool CGrid::IsHit(GridCell cell, CInstance& instance) const {
    const auto [x1, y1, x2, y2] = GetArea(cell);
    return Instance_CollideRectangle(instance, x1, y1, x2, y2, true);
}

void CGrid::AddInstance(CInstance& instance, bool precise) {
    if (instance.Has(INSTANCE_BBOX_DIRTY)) Compute_BoundingBox(&instance, true);
    const CSprite* sprite = instance.mask_index < 0 ? Sprite_Get(instance.sprite_index) : nullptr;
    const bool byMask = precise || (sprite && sprite->precise);
    const auto [first, last] = CellsUnder(instance);
    for (int32_t column = first.column; column <= last.column; ++column) {
        for (int32_t row = first.row; row <= last.row; ++row) {
            const GridCell cell = {column, row};
            if (At(cell) != CELL_BLOCKED && (!byMask || IsHit(cell, instance))) At(cell) = CELL_BLOCKED;
        }
    }
}

// --- the search --------------------------------------------------------------------------------------------

namespace {

// In the order of their search, and one search at a time: it allocates only when it reaches more cells than
// any before.
std::vector<GridCell> ReachedCells;

constexpr GridCell LEFT = {-1, 0}, RIGHT = {1, 0}, UP = {0, -1}, DOWN = {0, 1};
constexpr GridCell LEFT_DOWN = {-1, 1}, LEFT_UP = {-1, -1}, RIGHT_DOWN = {1, 1}, RIGHT_UP = {1, -1};

GridCell operator+(GridCell cell, GridCell step) { return {cell.column + step.column, cell.row + step.row}; }

} // namespace

GridCell CGrid::CellUnder(int32_t x, int32_t y) const {
    const int64_t column = static_cast<int64_t>(x) - left, row = static_cast<int64_t>(y) - top;
    if (column < 0 || row < 0) return {-1, -1};
    return {static_cast<int32_t>(std::min<int64_t>(column / cellWidth, columns)),
            static_cast<int32_t>(std::min<int64_t>(row / cellHeight, rows))};
}

void CGrid::Reach(GridCell cell, int32_t value) {
    At(cell) = value;
    ReachedCells.push_back(cell);
}

// In circles around the start. Nobody cuts the corner of a blocked cell.
bool CGrid::Search(GridCell start, GridCell goal, bool diagonals) {
    ReachedCells.clear();
    Reach(start, 1);
    for (size_t next = 0; next < ReachedCells.size(); ++next) {
        const GridCell cell = ReachedCells[next];
        if (cell == goal) return true;
        const int32_t value = At(cell) + 1;
        const auto isOpen = [&](GridCell step) { return Is(cell + step, CELL_FREE); };
        const bool left = isOpen(LEFT), right = isOpen(RIGHT), up = isOpen(UP), down = isOpen(DOWN);
        if (left) Reach(cell + LEFT, value);
        if (right) Reach(cell + RIGHT, value);
        if (up) Reach(cell + UP, value);
        if (down) Reach(cell + DOWN, value);
        if (!diagonals) continue;
        if (left && down && isOpen(LEFT_DOWN)) Reach(cell + LEFT_DOWN, value);
        if (left && up && isOpen(LEFT_UP)) Reach(cell + LEFT_UP, value);
        if (right && down && isOpen(RIGHT_DOWN)) Reach(cell + RIGHT_DOWN, value);
        if (right && up && isOpen(RIGHT_UP)) Reach(cell + RIGHT_UP, value);
    }
    return false;
}

// To a neighbour that is one step nearer to the start, cutting no corner on the way back either.
GridCell CGrid::StepBack(GridCell from) const {
    const int32_t value = At(from) - 1;
    for (GridCell step : {LEFT, RIGHT, UP, DOWN, LEFT_DOWN, RIGHT_DOWN, LEFT_UP, RIGHT_UP})
        if (Is(from + step, value) && At(from + GridCell{step.column, 0}) != CELL_BLOCKED &&
            At(from + GridCell{0, step.row}) != CELL_BLOCKED)
            return from + step;
    return from; // never: the search came from one of them
}

bool CGrid::FindPath(CPath& path, int32_t startX, int32_t startY, int32_t goalX, int32_t goalY,
                     bool diagonals) {
    const GridCell start = CellUnder(startX, startY), goal = CellUnder(goalX, goalY);
    if (!Is(start, CELL_FREE) || !Is(goal, CELL_FREE)) return false;
    const bool found = Search(start, goal, diagonals);
    if (found) {
        path.Clear();
        path.SetKind(PATH_STRAIGHT);
        path.SetClosed(false);
        path.AddPoint({static_cast<float>(goalX), static_cast<float>(goalY)});
        for (GridCell cell = goal; cell != start;) {
            cell = StepBack(cell);
            if (cell != start) path.AddPoint(GetCentre(cell));
        }
        path.AddPoint({static_cast<float>(startX), static_cast<float>(startY)});
        path.Reverse();
    }
    for (GridCell cell : ReachedCells)
        At(cell) = CELL_FREE;
    return found;
}

// --- drawing -----------------------------------------------------------------------------------------------

void CGrid::Draw() const {
    constexpr uint32_t RED = 255, GREEN = 0x8000;
    for (int32_t column = 0; column < columns; ++column) {
        for (int32_t row = 0; row < rows; ++row) {
            const GridCell cell = {column, row};
            const uint32_t colour = At(cell) == CELL_BLOCKED ? RED : GREEN;
            const auto [x1, y1, x2, y2] = GetArea(cell);
            GR_Draw_RectangleColour(x1, y1, x2, y2, colour, colour, colour, colour, false);
        }
    }
}

// --- the table ---------------------------------------------------------------------------------------------

namespace {

std::vector<std::shared_ptr<CGrid>> Grids; // by number; destroyed ones are null

} // namespace

int32_t MPGrid_Add(std::unique_ptr<CGrid> grid) {
    auto slot = std::ranges::find_if(Grids, [](const auto& place) { return !place; });
    if (slot == Grids.end()) slot = Grids.insert(slot, nullptr);
    *slot = std::move(grid);
    return static_cast<int32_t>(slot - Grids.begin());
}
std::shared_ptr<CGrid> MPGrid_Get(int32_t index) {
    return index >= 0 && index < static_cast<int32_t>(Grids.size()) ? Grids[index] : nullptr;
}
void MPGrid_Destroy(int32_t index) {
    if (MPGrid_Get(index)) Grids[index].reset();
}
void MPGrid_ToDsGrid(int32_t index, int32_t dsGridIndex) {
    const auto source = MPGrid_Get(index);
    CDS_Grid* destination = DsGrids.Get(dsGridIndex);
    if (!source || !destination) return Error_Raise("Invalid source or destination grid");
    if (source->Columns() != destination->Width() || source->Rows() != destination->Height())
        return Error_Raise("Error, grid sizes do not match (mp_grid_to_ds_grid) ");
    for (int32_t row = 0; row < source->Rows(); ++row)
        for (int32_t column = 0; column < source->Columns(); ++column)
            destination->Set(column, row, RValue::Real(source->GetCell({column, row})));
}

int32_t MPGrid_CountUsed(int32_t& tableSize) {
    tableSize = static_cast<int32_t>(Grids.size());
    return static_cast<int32_t>(
        std::ranges::count_if(Grids, [](const auto& grid) { return grid != nullptr; }));
}
void MPGrid_FreeAll() { Grids.clear(); }
