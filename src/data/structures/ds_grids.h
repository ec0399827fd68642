// Grids: values by column and row, for game code and for tables that are read from files. Areas are walked
// column by column, which decides the cell that a search finds and how sums are rounded. Grids belong to the
// main thread.
#pragma once

#include <optional>

#include "data/handle_table.h"
#include "data/structures/ds_slots.h"
#include "data/structures/ds_tables.h"

enum class DsGridOp { set = 1, add = 2, multiply = 3 };

// A rectangle or a disk of cells. What lies outside the grid is left out.
struct DsGridArea {
    static DsGridArea Region(int x1, int y1, int x2, int y2); // any two opposite corners
    static DsGridArea Disk(double x, double y, double radius);

    int left, top, right, bottom; // all included
    bool isDisk = false;
    double centreX = 0, centreY = 0, radius = 0;
};

class CDS_Grid final : public DsStructure {
  public:
    struct Position {
        int x, y;
    };

    // A width or height below 1 is kept, and leaves no cells. False, with nothing changed, after a runtime
    // error.
    bool SetSize(int newWidth, int newHeight); // all cells become 0
    bool Resize(int newWidth, int newHeight);  // keeps the cells that both sizes have
    void Copy(const CDS_Grid& source);
    // A struct that is read as a number runs game code, which must not take the cells away meanwhile. False
    // after a runtime error.
    bool MayLoseCells() const;

    int Width() const { return width; }
    int Height() const { return height; }
    RValue* Get(int x, int y) const { return Contains(x, y) ? &At(x, y) : nullptr; }
    bool Set(int x, int y, const RValue& value) { // false outside the grid
        if (!Contains(x, y)) return false;
        Overwrite(At(x, y), value);
        return true;
    }
    void ReportOutside(int index, int x, int y) const; // `index` is the grid's number

    using DsStructure::Clear;
    void Clear(const RValue& value); // into every cell
    void ApplyAt(DsGridOp op, int index, int x, int y, const RValue& value);
    void Apply(DsGridOp op, const DsGridArea& area, const RValue& value);
    // The source may be this grid, and the two rectangles may overlap.
    void ApplyGridRegion(DsGridOp op, const CDS_Grid& source, const DsGridArea& region, int x, int y);

    const RValue* Max(const DsGridArea& area) const; // null for an area without cells
    const RValue* Min(const DsGridArea& area) const;
    // A rectangle's sum takes every cell as a number. That of a disk, and all means, count only reals.
    double Sum(const DsGridArea& area) const;
    double Mean(const DsGridArea& area) const;
    std::optional<Position> Find(const DsGridArea& area, const RValue& value) const;

    void Sort(int column, int direction); // whole rows; 1 ascending, -1 descending
    void Shuffle();

    // See ds_text_form.cpp.
    OwnedText Write() const;
    bool Read(const char* text, bool legacy);

    void QueueMarks() const override { cells.QueueMarks(); }

  private:
    class InUse;
    struct Numbers {
        double sum = 0;
        int count = 0;
    };

    void Empty(Owned&) override;
    bool Contains(int x, int y) const { return x >= 0 && x < width && y >= 0 && y < height; }
    RValue& At(int x, int y) const { return cells[x + int64_t(y) * width]; }
    DsGridArea Clip(DsGridArea area) const;
    template<class Visit> void Walk(const DsGridArea& area, Visit visit) const;
    void ApplyOp(DsGridOp op, RValue& cell, const RValue& value);
    const RValue* Extreme(const DsGridArea& area, int direction) const;
    Numbers CountNumbers(const DsGridArea& area) const;

    DsSlots cells; // row by row
    int width = 0;
    int height = 0;
    mutable int inUseCount = 0;
};

// Never destroyed: the process may end in the middle of anything.
extern HandleTable<CDS_Grid>& DsGrids;

int DsGrid_Create(int width, int height); // -1 after a runtime error
