// The ds_grid functions. The first argument is always the grid's number.
#include "data/builtin_tables.h"
#include "data/structures/ds_lookup.h"
#include "script/builtin_functions.h"
#include "value/arguments.h"

namespace {

using enum DsGridOp;

CDS_Grid* GridOf(const RValue* args) { return DS_Require<CDS_Grid>(Arg_GetInt32(args, 0)); }

// --- the whole grid ---

void Create(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const int width = Arg_GetInt32(args, 0), height = Arg_GetInt32(args, 1);
    result = RValue::Real(DsGrid_Create(width, height));
}

void Destroy(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const int index = Arg_GetInt32(args, 0);
    const CDS_Grid* grid = DS_Require<CDS_Grid>(index);
    if (grid && grid->MayLoseCells()) DsGrids.Take(index);
}

void Copy(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const int sourceIndex = Arg_GetInt32(args, 1);
    CDS_Grid* grid = GridOf(args);
    if (const CDS_Grid* source = grid ? DS_Require<CDS_Grid>(sourceIndex) : nullptr) grid->Copy(*source);
}

void Resize(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const int width = Arg_GetInt32(args, 1), height = Arg_GetInt32(args, 2);
    if (CDS_Grid* grid = GridOf(args)) grid->Resize(width, height);
}

template<auto Side> void GetSide(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const CDS_Grid* grid = GridOf(args);
    result = RValue::Real(grid ? (grid->*Side)() : 0);
}

void Clear(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (CDS_Grid* grid = GridOf(args)) grid->Clear(args[1]);
}

void Shuffle(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (CDS_Grid* grid = GridOf(args)) grid->Shuffle();
}

void Sort(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const int column = Arg_GetInt32(args, 1);
    if (CDS_Grid* grid = GridOf(args)) grid->Sort(column, Arg_GetBool(args, 2) ? 1 : -1);
}

// --- single cells ---

// The first three arguments. In release mode nothing is reported, and still nothing outside is touched.
template<bool Validating = true> struct GridPlace {
    explicit GridPlace(const RValue* args)
        : index(Arg_GetInt32(args, 0)), x(Arg_GetInt32(args, 1)), y(Arg_GetInt32(args, 2)),
          grid(Validating ? DS_Require<CDS_Grid>(index) : DsGrids.Get(index)) {}
    const RValue* Cell() const {
        const RValue* cell = grid ? grid->Get(x, y) : nullptr;
        if (Validating && grid && !cell) grid->ReportOutside(index, x, y);
        return cell;
    }

    const int index, x, y;
    CDS_Grid* const grid;
};

template<bool Validating> void Get(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    if (const RValue* cell = GridPlace<Validating>(args).Cell()) DS_AnswerValue(result, cell);
}

template<bool Validating> void Set(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const GridPlace<Validating> place(args);
    if (place.Cell()) place.grid->Set(place.x, place.y, args[3]);
}

template<bool AnswersOld> void SetAndAnswer(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const GridPlace place(args);
    const RValue* cell = place.Cell();
    if (!cell) return;
    RValue_CopyConstruct(result, AnswersOld ? *cell : args[3]);
    place.grid->Set(place.x, place.y, args[3]);
}

template<DsGridOp Op> void ApplyAt(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const GridPlace place(args);
    if (place.grid) place.grid->ApplyAt(Op, place.index, place.x, place.y, args[3]);
}

// --- areas ---

DsGridArea RegionFrom(const RValue* args, int first) {
    const int x1 = Arg_GetInt32(args, first), y1 = Arg_GetInt32(args, first + 1);
    const int x2 = Arg_GetInt32(args, first + 2), y2 = Arg_GetInt32(args, first + 3);
    return DsGridArea::Region(x1, y1, x2, y2);
}

// The two shapes as arguments: an area behind the grid's number, and for some functions a value behind that.
struct Region {
    static constexpr int VALUE = 5;
    static DsGridArea From(const RValue* args) { return RegionFrom(args, 1); }
};
struct Disk {
    static constexpr int VALUE = 4;
    static DsGridArea From(const RValue* args) {
        const double x = Arg_GetReal(args, 1), y = Arg_GetReal(args, 2);
        return DsGridArea::Disk(x, y, Arg_GetReal(args, 3));
    }
};

template<class Shape, DsGridOp Op> void Apply(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const DsGridArea area = Shape::From(args);
    if (CDS_Grid* grid = GridOf(args)) grid->Apply(Op, area, args[Shape::VALUE]);
}

template<DsGridOp Op> void ApplyGridRegion(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const int sourceIndex = Arg_GetInt32(args, 1);
    const DsGridArea region = RegionFrom(args, 2);
    const int x = Arg_GetInt32(args, 6), y = Arg_GetInt32(args, 7);
    CDS_Grid* grid = GridOf(args);
    if (const CDS_Grid* source = grid ? DS_Require<CDS_Grid>(sourceIndex) : nullptr)
        grid->ApplyGridRegion(Op, *source, region, x, y);
}

template<class Shape, auto Figure> void GetFigure(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const DsGridArea area = Shape::From(args);
    if (const CDS_Grid* grid = GridOf(args)) result = RValue::Real((grid->*Figure)(area));
}

template<class Shape, auto Extreme> void GetCell(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const DsGridArea area = Shape::From(args);
    if (const CDS_Grid* grid = GridOf(args)) DS_AnswerValue(result, (grid->*Extreme)(area));
}

using Found = std::optional<CDS_Grid::Position>;
int Exists(Found found) { return found.has_value(); }
int Column(Found found) { return found ? found->x : -1; }
int Row(Found found) { return found ? found->y : -1; }

template<class Shape, auto Answer> void Find(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const DsGridArea area = Shape::From(args);
    if (const CDS_Grid* grid = GridOf(args))
        result = RValue::Real(Answer(grid->Find(area, args[Shape::VALUE])));
}

constexpr BuiltinRow TABLE[] = {
    {"ds_grid_create", Create, 2},
    {"ds_grid_destroy", Destroy, 1},
    {"ds_grid_copy", Copy, 2},
    {"ds_grid_resize", Resize, 3},
    {"ds_grid_width", GetSide<&CDS_Grid::Width>, 1},
    {"ds_grid_height", GetSide<&CDS_Grid::Height>, 1},
    {"ds_grid_clear", Clear, 2},
    {"ds_grid_set", Set<true>, 4},
    {"ds_grid_set_pre", SetAndAnswer<false>, 4},
    {"ds_grid_set_post", SetAndAnswer<true>, 4},
    {"ds_grid_add", ApplyAt<add>, 4},
    {"ds_grid_multiply", ApplyAt<multiply>, 4},
    {"ds_grid_set_region", Apply<Region, set>, 6},
    {"ds_grid_add_region", Apply<Region, add>, 6},
    {"ds_grid_multiply_region", Apply<Region, multiply>, 6},
    {"ds_grid_set_disk", Apply<Disk, set>, 5},
    {"ds_grid_add_disk", Apply<Disk, add>, 5},
    {"ds_grid_multiply_disk", Apply<Disk, multiply>, 5},
    {"ds_grid_set_grid_region", ApplyGridRegion<set>, 8},
    {"ds_grid_add_grid_region", ApplyGridRegion<add>, 8},
    {"ds_grid_multiply_grid_region", ApplyGridRegion<multiply>, 8},
    {"ds_grid_get", Get<true>, 3},
    {"ds_grid_get_sum", GetFigure<Region, &CDS_Grid::Sum>, 5},
    {"ds_grid_get_max", GetCell<Region, &CDS_Grid::Max>, 5},
    {"ds_grid_get_min", GetCell<Region, &CDS_Grid::Min>, 5},
    {"ds_grid_get_mean", GetFigure<Region, &CDS_Grid::Mean>, 5},
    {"ds_grid_get_disk_sum", GetFigure<Disk, &CDS_Grid::Sum>, 4},
    {"ds_grid_get_disk_max", GetCell<Disk, &CDS_Grid::Max>, 4},
    {"ds_grid_get_disk_min", GetCell<Disk, &CDS_Grid::Min>, 4},
    {"ds_grid_get_disk_mean", GetFigure<Disk, &CDS_Grid::Mean>, 4},
    {"ds_grid_value_exists", Find<Region, Exists>, 6},
    {"ds_grid_value_x", Find<Region, Column>, 6},
    {"ds_grid_value_y", Find<Region, Row>, 6},
    {"ds_grid_value_disk_exists", Find<Disk, Exists>, 5},
    {"ds_grid_value_disk_x", Find<Disk, Column>, 5},
    {"ds_grid_value_disk_y", Find<Disk, Row>, 5},
    {"ds_grid_shuffle", Shuffle, 1},
    {"ds_grid_sort", Sort, 3},
};

bool NamesCell(const RValue* args) { return GridPlace<false>(args).Cell(); }

bool NamesReal(const RValue* args) {
    return NamesCell(args) && GridPlace<false>(args).Cell()->kind == VALUE_REAL;
}

constexpr QuickForm QUICK_FORMS[] = {
    QUICK<TABLE, "ds_grid_width", "n", DS_IsNamed<CDS_Grid>>,
    QUICK<TABLE, "ds_grid_height", "n", DS_IsNamed<CDS_Grid>>,
    QUICK_ROUTINE<Get<true>, "nnn", NamesCell, QuickStep::GRID_GET>,
    QUICK_ROUTINE<Get<false>, "nnn", NamesCell, QuickStep::GRID_GET>,
    QUICK_ROUTINE<Set<true>, "nnnv", NamesCell, QuickStep::GRID_SET>,
    QUICK_ROUTINE<Set<false>, "nnnv", NamesCell, QuickStep::GRID_SET>,
    QUICK<TABLE, "ds_grid_set_pre", "nnnv", NamesCell>,
    QUICK<TABLE, "ds_grid_set_post", "nnnv", NamesCell>,
    QUICK<TABLE, "ds_grid_add", "nnnr", NamesReal>,
    QUICK<TABLE, "ds_grid_multiply", "nnnr", NamesReal>,
};

} // namespace

BuiltinTable DsGrid_Builtins() { return TABLE; }

void DS_RegisterGridAccessors(bool validating) {
    Function_Replace("ds_grid_set", validating ? Set<true> : Set<false>);
    Function_Replace("ds_grid_get", validating ? Get<true> : Get<false>);
}
QuickFormTable DsGrid_QuickForms() { return QUICK_FORMS; }
