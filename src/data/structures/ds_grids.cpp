#include "data/structures/ds_grids.h"

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "core/consoles.h"
#include "script/builtin_functions.h"
#include "script/errors.h"
#include "value/arguments.h"
#include "value/comparison.h"
#include "value/conversions.h"
#include "value/random.h"
#include "value/scoped_value.h"
#include "value/sorting.h"

namespace {

int64_t CellCount(int width, int height) { return width < 1 || height < 1 ? 0 : int64_t(width) * height; }

bool IsString(const RValue& value) { return RValue_GetKind(value) == VALUE_STRING; }
bool IsObject(const RValue& value) { return RValue_GetKind(value) == VALUE_OBJECT; }

// Whatever lies beyond every grid stays there; so does NaN.
int Coordinate(double number) {
    return number >= 0 ? static_cast<int>(std::min<double>(number, INT32_MAX)) : -1;
}

} // namespace

// --- areas ---

DsGridArea DsGridArea::Region(int x1, int y1, int x2, int y2) {
    return {std::min(x1, x2), std::min(y1, y2), std::max(x1, x2), std::max(y1, y2)};
}

DsGridArea DsGridArea::Disk(double x, double y, double radius) {
    const int left = Coordinate(std::floor(x - radius)), right = Coordinate(std::ceil(x + radius));
    const int top = Coordinate(std::floor(y - radius)), bottom = Coordinate(std::ceil(y + radius));
    return {left, top, right, bottom, true, x, y, radius};
}

DsGridArea CDS_Grid::Clip(DsGridArea area) const {
    if (cells.Count() == 0) return {0, 0, -1, -1};
    area.left = std::max(area.left, 0);
    area.top = std::max(area.top, 0);
    area.right = std::min(area.right, width - 1);
    area.bottom = std::min(area.bottom, height - 1);
    return area;
}

class CDS_Grid::InUse {
  public:
    explicit InUse(const CDS_Grid& grid) : grid(grid) { ++grid.inUseCount; }
    ~InUse() { --grid.inUseCount; }

  private:
    const CDS_Grid& grid;
};

// Calls visit(cell) until it answers false.
template<class Visit> void CDS_Grid::Walk(const DsGridArea& wanted, Visit visit) const {
    const InUse inUse(*this);
    const DsGridArea area = Clip(wanted);
    for (int x = area.left; x <= area.right; ++x)
        for (int y = area.top; y <= area.bottom; ++y) {
            const double across = x - area.centreX, down = y - area.centreY;
            const bool belongs = !area.isDisk || across * across + down * down <= area.radius * area.radius;
            if (belongs && !visit(At(x, y))) return;
        }
}

// --- the size ---

bool CDS_Grid::MayLoseCells() const {
    if (inUseCount > 0) Error_Raise("A grid cannot be resized or destroyed while its cells are being read");
    return inUseCount == 0;
}

bool CDS_Grid::SetSize(int newWidth, int newHeight) {
    DsSlots newCells;
    if (!MayLoseCells() || !newCells.Grow(CellCount(newWidth, newHeight))) return false;
    cells.Swap(newCells);
    width = newWidth;
    height = newHeight;
    return true;
}

bool CDS_Grid::Resize(int newWidth, int newHeight) {
    DsSlots newCells;
    if (!MayLoseCells() || !newCells.Grow(CellCount(newWidth, newHeight))) return false;
    const int columns = std::min(width, newWidth), rows = std::min(height, newHeight);
    for (int y = 0; columns > 0 && y < rows; ++y)
        std::swap_ranges(&At(0, y), &At(0, y) + columns, &newCells[int64_t(y) * newWidth]);
    cells.Swap(newCells);
    width = newWidth;
    height = newHeight;
    return true;
}

void CDS_Grid::Copy(const CDS_Grid& source) {
    if (&source == this || !SetSize(source.width, source.height)) return;
    for (int place = 0; place < cells.Count(); ++place)
        Store(cells[place], source.cells[place]);
}

void CDS_Grid::Empty(Owned&) {
    cells.Clear();
    width = height = 0;
}

// --- changing cells ---

void CDS_Grid::ReportOutside(int index, int x, int y) const {
    OutputConsole.Output("Grid %d, index out of bounds writing [%d,%d] - size is [%d,%d]\n", index, x, y,
                         width, height);
}

void CDS_Grid::ApplyOp(DsGridOp op, RValue& cell, const RValue& value) {
    const bool anyString = IsString(cell) || IsString(value);
    if (op == DsGridOp::multiply) {
        if (anyString) return;
        const RValue left = cell, right = value; // game code may overwrite either
        const double factor = RValue_GetReal(left);
        Overwrite(cell, RValue::Real(factor * RValue_GetReal(right)));
    } else if (op == DsGridOp::add && IsString(cell) && IsString(value)) {
        Overwrite(cell, ScopedValue::Owning(RValue::String(RefString_Concat(cell.string, value.string))));
    } else if (op == DsGridOp::add && !anyString && !IsObject(cell) && !IsObject(value)) {
        Overwrite(cell, RValue::Real(RValue_GetReal(cell) + RValue_GetReal(value)));
    } else {
        Overwrite(cell, value);
    }
}

void CDS_Grid::Clear(const RValue& value) {
    for (RValue& cell : cells)
        Overwrite(cell, value);
}

void CDS_Grid::ApplyAt(DsGridOp op, int index, int x, int y, const RValue& value) {
    const InUse inUse(*this);
    if (Contains(x, y)) {
        ApplyOp(op, At(x, y), value);
    } else {
        ReportOutside(index, x, y);
    }
}

void CDS_Grid::Apply(DsGridOp op, const DsGridArea& area, const RValue& value) {
    Walk(area, [&](RValue& cell) {
        ApplyOp(op, cell, value);
        return true;
    });
}

namespace {

// The columns or rows of a region that have a place in the destination, in an order that reads each of them
// before it is overwritten.
struct Run {
    Run(int64_t first, int64_t last, int64_t corner, int64_t destinationSize) : shift(corner - first) {
        first = std::max(first, -shift);
        last = std::min(last, destinationSize - 1 - shift);
        count = last - first + 1;
        start = shift > 0 ? last : first;
    }
    int Source(int64_t step) const { return static_cast<int>(shift > 0 ? start - step : start + step); }
    int Destination(int64_t step) const { return static_cast<int>(Source(step) + shift); }

    int64_t shift, count, start;
};

} // namespace

void CDS_Grid::ApplyGridRegion(DsGridOp op, const CDS_Grid& source, const DsGridArea& region, int x, int y) {
    const InUse destinationInUse(*this), sourceInUse(source);
    const DsGridArea area = source.Clip(region);
    const Run columns(area.left, area.right, x, width), rows(area.top, area.bottom, y, height);
    for (int64_t column = 0; column < columns.count; ++column)
        for (int64_t row = 0; row < rows.count; ++row)
            ApplyOp(op, At(columns.Destination(column), rows.Destination(row)),
                    source.At(columns.Source(column), rows.Source(row)));
}

// --- what an area holds ---

const RValue* CDS_Grid::Extreme(const DsGridArea& area, int direction) const {
    const RValue* candidate = nullptr;
    bool mixed = false;
    Walk(area, [&](const RValue& cell) {
        mixed = mixed || (candidate && IsString(*candidate) != IsString(cell));
        if (!candidate || DS_Compare(*candidate, cell) * direction < 0) candidate = &cell;
        return true;
    });
    if (mixed && ValidatingMode)
        OutputConsole.Output(
            "Warning:: ds_grid_get_%s%s called on grid with mix of strings and numerical values\n",
            area.isDisk ? "disk_" : "", direction > 0 ? "max" : "min");
    return candidate;
}

const RValue* CDS_Grid::Max(const DsGridArea& area) const { return Extreme(area, 1); }
const RValue* CDS_Grid::Min(const DsGridArea& area) const { return Extreme(area, -1); }

CDS_Grid::Numbers CDS_Grid::CountNumbers(const DsGridArea& area) const {
    Numbers numbers;
    Walk(area, [&](const RValue& cell) {
        if (RValue_IsNumeric(cell)) numbers = {numbers.sum + RValue_ToReal(cell), numbers.count + 1};
        return true;
    });
    return numbers;
}

double CDS_Grid::Sum(const DsGridArea& area) const {
    if (area.isDisk) return CountNumbers(area).sum;
    double sum = 0;
    const auto convert = [](RValue cell) {
        return Arg_GetReal(&cell, 0);
    }; // a copy, as game code may overwrite it
    Walk(area, [&](const RValue& cell) {
        sum += cell.kind == VALUE_REAL ? cell.real : convert(cell);
        return true;
    });
    return sum;
}

double CDS_Grid::Mean(const DsGridArea& area) const {
    const Numbers numbers = CountNumbers(area);
    return numbers.count > 0 ? numbers.sum / numbers.count : 0;
}

std::optional<CDS_Grid::Position> CDS_Grid::Find(const DsGridArea& area, const RValue& value) const {
    std::optional<Position> found;
    Walk(area, [&](const RValue& cell) {
        if (!DS_AreEqual(cell, value)) return true;
        const auto place = static_cast<int>(&cell - cells.begin());
        found = {place % width, place / width};
        return false;
    });
    return found;
}

// --- order ---

void CDS_Grid::Sort(int column, int direction) {
    if (!Contains(column, 0)) return;
    std::vector<RValue> keys;
    keys.reserve(height);
    for (int y = 0; y < height; ++y)
        keys.push_back(At(column, y));
    const std::vector<int> order = Sort_GetOrder(keys, direction > 0, DsPrecision);
    const std::vector<RValue> unsorted(cells.begin(), cells.end());
    for (int y = 0; y < height; ++y)
        std::copy_n(&unsorted[size_t(order[y]) * width], width, &At(0, y));
}

void CDS_Grid::Shuffle() {
    for (int64_t swaps = int64_t(cells.Count()) * 8; swaps > 0; --swaps) {
        const int x1 = Random_Int(width), x2 = Random_Int(width);
        const int y1 = Random_Int(height), y2 = Random_Int(height);
        std::swap(At(x1, y1), At(x2, y2));
    }
}

// --- grids by number ---

HandleTable<CDS_Grid>& DsGrids = *new HandleTable<CDS_Grid>;

int DsGrid_Create(int width, int height) {
    auto grid = std::make_unique<CDS_Grid>();
    return grid->SetSize(width, height) ? DsGrids.Add(std::move(grid)) : -1;
}
