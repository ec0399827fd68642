// The ds_list functions. The first argument is always the list's number.
#include "core/consoles.h"
#include "data/builtin_tables.h"
#include "data/structures/ds_lookup.h"
#include "script/errors.h"
#include "value/arguments.h"

namespace {

CDS_List* ListOf(const RValue* args) { return DS_Require<CDS_List>(Arg_GetInt32(args, 0)); }

// The first two arguments of many functions. A struct that stands for a number runs game code when it is
// read, so both are read before the list is looked up.
struct ListPlace {
    explicit ListPlace(const RValue* args)
        : index(Arg_GetInt32(args, 0)), position(Arg_GetInt32(args, 1)), list(DS_Require<CDS_List>(index)) {}
    RValue* Value() const { return list ? list->Get(position) : nullptr; }

    const int index, position;
    CDS_List* const list; // null after a runtime error
};

void Create(RValue& result, CInstance*, CInstance*, int, RValue*) { result = RValue::Real(DsList_Create()); }

void Destroy(RValue&, CInstance*, CInstance*, int, RValue* args) {
    int index = Arg_GetInt32(args, 0);
    ScopedLock lock(DsMutex);
    if (!DsLists.HasSlot(index)) Error_Raise(DS_MISSING);
    DsLists.Take(index);
}

void Clear(RValue&, CInstance*, CInstance*, int, RValue* args) { DsList_Clear(Arg_GetInt32(args, 0)); }

void Copy(RValue&, CInstance*, CInstance*, int, RValue* args) {
    ListPlace lists(args);
    CDS_List* source = lists.list ? DS_Require<CDS_List>(lists.position) : nullptr;
    if (source) lists.list->Copy(*source);
}

void Size(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    result = RValue::Real(0);
    if (CDS_List* list = ListOf(args)) result.real = list->Size();
}

void Empty(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    if (CDS_List* list = ListOf(args)) result = RValue::Real(list->IsEmpty());
}

void Add(RValue&, CInstance*, CInstance*, int argc, RValue* args) {
    if (argc < 2) {
        Error_Raise(DS_MISSING);
        return;
    }
    CDS_List* list = ListOf(args);
    for (int i = 1; list && i < argc; ++i)
        list->Add(args[i]);
}

void Insert(RValue&, CInstance*, CInstance*, int, RValue* args) {
    ListPlace place(args);
    if (place.list) place.list->Insert(place.position, args[2]);
}

void Replace(RValue&, CInstance*, CInstance*, int, RValue* args) {
    ListPlace place(args);
    if (place.list) place.list->Replace(place.position, args[2]);
}

void Delete(RValue&, CInstance*, CInstance*, int, RValue* args) {
    ListPlace place(args);
    if (place.list) place.list->Delete(place.position);
}

void FindIndex(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    if (CDS_List* list = ListOf(args)) result = RValue::Real(list->FindIndex(args[1]));
}

void FindValue(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    DS_AnswerValue(result, ListPlace(args).Value());
}

// --- lists and maps that the list owns ---

void AnswerMark(RValue& result, const RValue* args, DsMark mark) {
    const RValue* value = ListPlace(args).Value();
    if (value) result = RValue::Bool(value->kind & mark);
}
void IsList(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    AnswerMark(result, args, DS_OWNS_LIST);
}
void IsMap(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    AnswerMark(result, args, DS_OWNS_MAP);
}

void SetMark(RValue& result, const RValue* args, DsMark mark) {
    result = RValue::Real(-1);
    RValue* value = ListPlace(args).Value();
    if (!value) return;
    value->kind |= mark;
    DS_AnswerValue(result, value);
}
void MarkAsList(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    SetMark(result, args, DS_OWNS_LIST);
}
void MarkAsMap(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    SetMark(result, args, DS_OWNS_MAP);
}

// --- order ---

void Sort(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (CDS_List* list = ListOf(args)) list->Sort(Arg_GetBool(args, 1));
}

void Shuffle(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (CDS_List* list = ListOf(args)) list->Shuffle();
}

// --- list[| position] = value, and its compound forms ---

void Set(RValue&, CInstance*, CInstance*, int, RValue* args) {
    ListPlace place(args);
    if (!place.list) return;
    if (place.Value()) {
        place.list->Replace(place.position, args[2]);
    } else if (place.position >= 0) {
        place.list->Set(place.position, args[2]);
    } else {
        OutputConsole.Output("LIST %d index is negative (%d)\n", place.index, place.position);
    }
}

void SetPost(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    ListPlace place(args);
    if (!place.list) return;
    place.list->Set(place.position, args[2], &result);
    result.kind &= VALUE_KIND_MASK;
}

void SetPre(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    ListPlace place(args);
    if (!place.list) return;
    place.list->Set(place.position, args[2]);
    RValue_Assign(result, args[2]);
}

constexpr BuiltinRow TABLE[] = {
    {"ds_list_create", Create, 0},
    {"ds_list_destroy", Destroy, 1},
    {"ds_list_clear", Clear, 1},
    {"ds_list_copy", Copy, 2},
    {"ds_list_size", Size, 1},
    {"ds_list_empty", Empty, 1},
    {"ds_list_add", Add, -1},
    {"ds_list_insert", Insert, 3},
    {"ds_list_replace", Replace, 3},
    {"ds_list_delete", Delete, 2},
    {"ds_list_find_index", FindIndex, 2},
    {"ds_list_find_value", FindValue, 2},
    {"ds_list_is_map", IsMap, 2},
    {"ds_list_is_list", IsList, 2},
    {"ds_list_mark_as_list", MarkAsList, 2},
    {"ds_list_mark_as_map", MarkAsMap, 2},
    {"ds_list_sort", Sort, 2},
    {"ds_list_shuffle", Shuffle, 1},
    {"ds_list_set", Set, 3},
    {"ds_list_set_post", SetPost, 3},
    {"ds_list_set_pre", SetPre, 3},
};

bool NamesPlace(const RValue* args) { return DS_IsNamed<CDS_List>(args) && ListPlace(args).Value(); }
bool NamesPlaceOrEnd(const RValue* args) {
    return NamesPlace(args) || (DS_HasRoom<CDS_List>(args) && Arg_GetInt32(args, 1) == ListOf(args)->Size());
}

constexpr QuickForm QUICK_FORMS[] = {
    QUICK<TABLE, "ds_list_size", "n", DS_IsNamed<CDS_List>, QuickStep::LIST_SIZE>,
    QUICK<TABLE, "ds_list_empty", "n", DS_IsNamed<CDS_List>>,
    QUICK<TABLE, "ds_list_add", "nv", DS_HasRoom<CDS_List>>,
    QUICK<TABLE, "ds_list_add", "nvv", DS_HasRoom<CDS_List>>,
    QUICK<TABLE, "ds_list_insert", "nnv", DS_HasRoom<CDS_List>>,
    QUICK<TABLE, "ds_list_find_value", "nn", DS_IsNamed<CDS_List>, QuickStep::LIST_GET>,
    QUICK<TABLE, "ds_list_delete", "nn", DS_IsNamed<CDS_List>>,
    QUICK<TABLE, "ds_list_set", "nnv", NamesPlaceOrEnd, QuickStep::LIST_SET>,
    QUICK<TABLE, "ds_list_replace", "nnv", NamesPlace, QuickStep::LIST_SET>,
    QUICK<TABLE, "ds_list_set_pre", "nnv", NamesPlace>,
    QUICK<TABLE, "ds_list_set_post", "nnv", NamesPlace>,
    QUICK<TABLE, "ds_list_add", "nvvv", DS_HasRoom<CDS_List>>,
};

} // namespace

BuiltinTable DsList_Builtins() { return TABLE; }
QuickFormTable DsList_QuickForms() { return QUICK_FORMS; }
