// The ds_map functions. The first argument is always the map's number.
#include "data/builtin_tables.h"
#include "data/structures/ds_lists.h"
#include "data/structures/ds_maps.h"
#include "script/errors.h"
#include "value/arguments.h"
#include "value/ref_array.h"

namespace {

// The map that a function works on, which no other thread can touch meanwhile. Reading a number may run game
// code, so the numbers in further arguments are read first.
class MapArgument {
  public:
    explicit MapArgument(const RValue* args) : index(Arg_GetInt32(args, 0)), lock(DsMutex) {
        map = DsMaps.Get(index);
        if (!map) Error_Raise(DS_MISSING);
    }
    explicit operator bool() const { return map != nullptr; } // false after a runtime error
    CDS_Map* operator->() const { return map; }
    CDS_Map& operator*() const { return *map; }

    const int index;

  private:
    ScopedLock<FavouringMutex> lock;
    CDS_Map* map;
};

void Create(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    result = RValue::Real(DsMap_Create(argc > 0 ? Arg_GetInt32(args, 0) : CDS_Map::BUCKETS));
}

void Destroy(RValue&, CInstance*, CInstance*, int, RValue* args) { DsMap_Destroy(Arg_GetInt32(args, 0)); }
void Clear(RValue&, CInstance*, CInstance*, int, RValue* args) { DsMap_Clear(Arg_GetInt32(args, 0)); }

void Copy(RValue&, CInstance*, CInstance*, int, RValue* args) {
    int sourceIndex = Arg_GetInt32(args, 1);
    MapArgument map(args);
    if (!map) return;
    if (CDS_Map* source = DsMaps.Get(sourceIndex)) {
        map->Copy(*source);
    } else {
        Error_Raise(DS_MISSING);
    }
}

void Size(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    if (MapArgument map(args); map) result = RValue::Real(map->Size());
}

void Empty(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    if (MapArgument map(args); map) result = RValue::Real(map->IsEmpty());
}

// --- entries ---

void Add(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(0);
    if (MapArgument map(args); map) result.real = map->Add(args[1], args[2]);
}

void Replace(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(0);
    if (MapArgument map(args); map) result.real = map->Replace(args[1], args[2]);
}

void Set(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (MapArgument map(args); map) map->Set(args[1], args[2]);
}

void SetPre(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    RValue_Assign(result, args[2]);
    if (MapArgument map(args); map) map->Set(args[1], args[2]);
}

void SetPost(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    if (MapArgument map(args); map) map->Set(args[1], args[2], &result);
    result.kind &= VALUE_KIND_MASK;
}

void Delete(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (MapArgument map(args); map) map->Delete(args[1]);
}

void Exists(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    if (MapArgument map(args); map) result = RValue::Real(map->Exists(args[1]));
}

void FindValue(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    MapArgument map(args);
    CDS_MapEntry* entry = map ? map->Find(args[1]) : nullptr;
    if (entry) DS_AnswerValue(result, &entry->value);
}

// --- lists and maps that the map owns ---

void AnswerMark(RValue& result, const RValue* args, DsMark mark) {
    MapArgument map(args);
    CDS_MapEntry* entry = map ? map->Find(args[1]) : nullptr;
    if (entry) result = RValue::Bool(entry->value.kind & mark);
}
void IsList(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    AnswerMark(result, args, DS_OWNS_LIST);
}
void IsMap(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    AnswerMark(result, args, DS_OWNS_MAP);
}

bool NamesStructure(int index, DsMark mark) {
    bool isList = mark == DS_OWNS_LIST;
    if (DS_Exists(index, isList ? DS_LIST : DS_MAP)) return true;
    Error_Raise(isList ? "Invalid list index for value" : "Invalid map index for value");
    return false;
}

void AddOwned(RValue& result, const RValue* args, DsMark mark) {
    result = RValue::Real(0);
    const RValue& value = args[2];
    MapArgument map(args);
    if (!map) return;
    int index = value.kind == VALUE_REAL ? Real_ToInt32(value.real) : -1; // no other numbers are taken
    if (NamesStructure(index, mark)) result.real = map->Add(args[1], DS_Marked(value, mark));
}
void AddList(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    AddOwned(result, args, DS_OWNS_LIST);
}
void AddMap(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    AddOwned(result, args, DS_OWNS_MAP);
}

void ReplaceOwned(RValue& result, const RValue* args, DsMark mark) {
    result = RValue::Real(0);
    int index = Arg_GetInt32(args, 2);
    MapArgument map(args);
    if (!map) return;
    if (mark == DS_OWNS_MAP && index == map.index) {
        Error_Raise("Unable to use same map for replace");
    } else if (NamesStructure(index, mark)) {
        result.real = map->Replace(args[1], DS_Marked(args[2], mark));
    }
}
void ReplaceList(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    ReplaceOwned(result, args, DS_OWNS_LIST);
}
void ReplaceMap(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    ReplaceOwned(result, args, DS_OWNS_MAP);
}

// --- order ---

void FindFirst(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    if (MapArgument map(args); map) DS_AnswerValue(result, map->FirstKey());
}
void FindLast(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    if (MapArgument map(args); map) DS_AnswerValue(result, map->LastKey());
}
void FindNext(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    if (MapArgument map(args); map) DS_AnswerValue(result, map->NextKey(args[1]));
}
void FindPrevious(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    if (MapArgument map(args); map) DS_AnswerValue(result, map->PrevKey(args[1]));
}

// Into a new array, or behind what the given one holds.
void ToArray(RValue& result, int argc, const RValue* args, RValue CDS_MapEntry::*part) {
    MapArgument map(args);
    if (!map) return;
    int index = 0;
    if (argc > 1) {
        if (RValue_GetKind(args[1]) != VALUE_ARRAY) {
            Error_Raise("expected array got %s\n", RValue_KindName(args[1]));
            return;
        }
        RValue_CopyConstruct(result, args[1]);
        if (result.array) index = result.array->length;
    }
    for (const CDS_MapEntry& entry : *map) {
        RValue item = entry.*part;
        item.kind &= VALUE_KIND_MASK;
        // Not Array_SetIndexed for an array that is there: it is to change, however many hold it.
        if (RValue_GetKind(result) == VALUE_ARRAY && result.array) {
            Array_SetElement(result, item, nullptr, index++);
        } else {
            Array_SetIndexed(result, item, nullptr, index++);
        }
    }
}
void KeysToArray(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    ToArray(result, argc, args, &CDS_MapEntry::key);
}
void ValuesToArray(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    ToArray(result, argc, args, &CDS_MapEntry::value);
}

constexpr BuiltinRow TABLE[] = {
    {"ds_map_create", Create, 0},
    {"ds_map_destroy", Destroy, 1},
    {"ds_map_clear", Clear, 1},
    {"ds_map_copy", Copy, 2},
    {"ds_map_size", Size, 1},
    {"ds_map_empty", Empty, 1},
    {"ds_map_add", Add, 3},
    {"ds_map_set", Set, 3},
    {"ds_map_set_pre", SetPre, 3},
    {"ds_map_set_post", SetPost, 3},
    {"ds_map_add_list", AddList, 3},
    {"ds_map_add_map", AddMap, 3},
    {"ds_map_replace", Replace, 3},
    {"ds_map_replace_list", ReplaceList, 3},
    {"ds_map_replace_map", ReplaceMap, 3},
    {"ds_map_delete", Delete, 2},
    {"ds_map_exists", Exists, 2},
    {"ds_map_keys_to_array", KeysToArray, -1},
    {"ds_map_values_to_array", ValuesToArray, -1},
    {"ds_map_find_value", FindValue, 2},
    {"ds_map_is_map", IsMap, 2},
    {"ds_map_is_list", IsList, 2},
    {"ds_map_find_previous", FindPrevious, 2},
    {"ds_map_find_next", FindNext, 2},
    {"ds_map_find_first", FindFirst, 1},
    {"ds_map_find_last", FindLast, 1},
};

// --- quick forms. Whether the map exists can only be asked under the lock, so they are written by hand ---

// No comparison with a key of these kinds raises an error.
bool IsPlainKey(const RValue& key) {
    return key.kind == VALUE_STRING || key.kind == VALUE_REAL || key.kind == VALUE_INT32 ||
           key.kind == VALUE_INT64;
}

template<RValue (*Use)(CDS_Map& map, const RValue& key, const RValue& value), bool HasKey = true>
[[gnu::flatten]] RValue OnMap(const RValue& number, const RValue& key, const RValue& value, const RValue&) {
    if (number.kind != VALUE_REAL || (HasKey && !IsPlainKey(key))) return RValue::Unset();
    ScopedLock lock(DsMutex);
    CDS_Map* map = DsMaps.Get(Arg_GetInt32(&number, 0));
    return map ? Use(*map, key, value) : RValue::Unset();
}

RValue QuickSize(CDS_Map& map, const RValue&, const RValue&) { return RValue::Real(map.Size()); }
RValue QuickExists(CDS_Map& map, const RValue& key, const RValue&) { return RValue::Real(map.Exists(key)); }
RValue QuickFindValue(CDS_Map& map, const RValue& key, const RValue&) {
    const CDS_MapEntry* entry = map.Find(key);
    return entry ? DS_CopyOf(&entry->value) : RValue::Undefined();
}
RValue QuickFindNext(CDS_Map& map, const RValue& key, const RValue&) { return DS_CopyOf(map.NextKey(key)); }
RValue QuickAdd(CDS_Map& map, const RValue& key, const RValue& value) {
    return RValue::Real(map.Add(key, value));
}
RValue QuickReplace(CDS_Map& map, const RValue& key, const RValue& value) {
    return RValue::Real(map.Replace(key, value));
}
RValue QuickSet(CDS_Map& map, const RValue& key, const RValue& value) {
    map.Set(key, value);
    return RValue::Undefined();
}
RValue QuickSetPost(CDS_Map& map, const RValue& key, const RValue& value) {
    const CDS_MapEntry* entry = map.Find(key);
    if (!entry || entry->value.kind != VALUE_REAL) return RValue::Unset();
    const double before = entry->value.real;
    map.Set(key, value);
    return RValue::Real(before);
}
RValue QuickDelete(CDS_Map& map, const RValue& key, const RValue&) {
    map.Delete(key);
    return RValue::Undefined();
}

constexpr QuickForm QUICK_FORMS[] = {
    {Size, "r", OnMap<QuickSize, false>},
    {Exists, "rv", OnMap<QuickExists>, QuickStep::MAP_HAS},
    {FindValue, "rv", OnMap<QuickFindValue>, QuickStep::MAP_GET},
    {FindNext, "rv", OnMap<QuickFindNext>},
    {Add, "rvv", OnMap<QuickAdd>},
    {Replace, "rvv", OnMap<QuickReplace>},
    {Set, "rvv", OnMap<QuickSet>, QuickStep::MAP_SET},
    {Delete, "rv", OnMap<QuickDelete>},
    {SetPost, "rvv", OnMap<QuickSetPost>},
};

} // namespace

BuiltinTable DsMap_Builtins() { return TABLE; }
QuickFormTable DsMap_QuickForms() { return QUICK_FORMS; }
