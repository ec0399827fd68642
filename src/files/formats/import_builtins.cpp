// How game code takes in what other programs have made: tables and archives.
#include "data/structures/ds_grids.h"
#include "files/builtin_tables.h"
#include "files/formats/csv.h"
#include "files/formats/zip_archives.h"
#include "files/load_save.h"
#include "files/sandbox.h"
#include "script/errors.h"
#include "value/arguments.h"
#include "value/scoped_value.h"

namespace {

int GridOfTable(const CsvTable& table) {
    if (table.columns * table.rows.size() > DsSlots::MAX_COUNT) return -1;
    const int index = DsGrid_Create(static_cast<int>(table.columns), static_cast<int>(table.rows.size()));
    CDS_Grid* grid = DsGrids.Get(index);
    for (int y = 0; grid && y < grid->Height(); ++y)
        for (int x = 0; x < std::ssize(table.rows[y]); ++x)
            grid->Set(x, y, ScopedValue(table.rows[y][x].c_str()));
    return index;
}

void LoadCsv(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(-1);
    if (RValue_GetKind(args[0]) != VALUE_STRING)
        return Error_Raise("load_csv - parameter should be a filename");
    if (const auto table = Csv_Load(RValue_GetText(args[0]))) result.real = GridOfTable(*table);
}

void Unzip(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const char* name = Arg_GetString(args, 0);
    std::string archive = LoadSave_FindFile(name);
    if (archive.empty()) archive = LoadSave_ResolveSavePath(name); // for the message
    const char* folder = Arg_GetString(args, 1);
    result = RValue::Real(Unzip_Extract(archive, LoadSave_ResolveSavePath(*folder ? folder : ".")));
}

constexpr BuiltinRow TABLE[] = {
    {"zip_unzip", Unzip, 2},
    {"load_csv", LoadCsv, 1},
};

} // namespace

BuiltinTable Import_Builtins() { return TABLE; }
