// How game code turns each kind of data structure into a text and back.
#include <type_traits>

#include "data/builtin_tables.h"
#include "data/structures/ds_lookup.h"
#include "value/arguments.h"

namespace {

template<class Structure> void Write(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const int index = Arg_GetInt32(args, 0);
    ScopedLock lock(DsMutex);
    if (const auto* structure = DS_Require<Structure>(index))
        result = RValue::String(structure->Write().get());
}

// A third argument says that the text has the legacy layout, which maps never had.
template<class Structure> void Read(RValue&, CInstance*, CInstance*, int argc, RValue* args) {
    const int index = Arg_GetInt32(args, 0);
    const bool legacy = argc > 2 && (std::is_same_v<Structure, CDS_Priority> ? Arg_GetBool(args, 2)
                                                                             : Arg_GetInt32(args, 2) > 0);
    const char* text = Arg_GetString(args, 1);
    ScopedLock lock(DsMutex);
    auto* structure = DS_Require<Structure>(index);
    if (!structure) return;
    if constexpr (std::is_same_v<Structure, CDS_Map>) {
        structure->Read(text);
    } else {
        structure->Read(text, legacy);
    }
}

constexpr BuiltinRow TABLE[] = {
    {"ds_stack_write", Write<CDS_Stack>, 1},       {"ds_stack_read", Read<CDS_Stack>, 2},
    {"ds_queue_write", Write<CDS_Queue>, 1},       {"ds_queue_read", Read<CDS_Queue>, 2},
    {"ds_list_write", Write<CDS_List>, 1},         {"ds_list_read", Read<CDS_List>, 2},
    {"ds_map_write", Write<CDS_Map>, 1},           {"ds_map_read", Read<CDS_Map>, 2},
    {"ds_priority_write", Write<CDS_Priority>, 1}, {"ds_priority_read", Read<CDS_Priority>, 2},
    {"ds_grid_write", Write<CDS_Grid>, 1},         {"ds_grid_read", Read<CDS_Grid>, 2},
};

} // namespace

BuiltinTable DsTextForm_Builtins() { return TABLE; }
