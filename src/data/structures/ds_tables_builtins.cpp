#include "data/builtin_tables.h"
#include "data/structures/ds_tables.h"
#include "value/arguments.h"

namespace {

void SetPrecision(RValue&, CInstance*, CInstance*, int, RValue* args) {
    DS_SetPrecision(Arg_GetReal(args, 0));
}

void Exists(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(DS_Exists(Arg_GetInt32(args, 0), Arg_GetInt32(args, 1)));
}

constexpr BuiltinRow TABLE[] = {
    {"ds_set_precision", SetPrecision, 1},
    {"ds_exists", Exists, 2},
};

} // namespace

BuiltinTable DsTable_Builtins() { return TABLE; }
