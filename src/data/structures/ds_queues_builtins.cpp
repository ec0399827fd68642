// The ds_stack, ds_queue and ds_priority functions. The first argument is always the structure's number.
#include "data/builtin_tables.h"
#include "data/structures/ds_lookup.h"
#include "value/arguments.h"

namespace {

template<class Structure> Structure* StructureOf(const RValue* args) {
    return DS_Require<Structure>(Arg_GetInt32(args, 0));
}

// --- all three kinds ---

template<class Structure> void Create(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Real(DS_TableOf<Structure>().Add(std::make_unique<Structure>()));
}

template<class Structure> void Destroy(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (!DS_TableOf<Structure>().Take(Arg_GetInt32(args, 0))) Error_Raise(DS_MISSING);
}

template<class Structure> void Clear(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (auto* structure = StructureOf<Structure>(args)) structure->Clear();
}

template<class Structure> void Copy(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const int sourceIndex = Arg_GetInt32(args, 1);
    auto* structure = StructureOf<Structure>(args);
    if (auto* source = structure ? DS_Require<Structure>(sourceIndex) : nullptr) structure->Copy(*source);
}

template<class Structure> void Size(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    if (auto* structure = StructureOf<Structure>(args)) result = RValue::Real(structure->Size());
}

template<class Structure> void Empty(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    if (auto* structure = StructureOf<Structure>(args)) result = RValue::Real(structure->IsEmpty());
}

// The value that comes next, which stays ...
template<class Structure, auto Find> void Show(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    if (auto* structure = StructureOf<Structure>(args)) DS_AnswerValue(result, (structure->*Find)());
}
// ... or is taken out.
template<class Structure, auto Remove> void Take(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    if (auto* structure = StructureOf<Structure>(args)) result = (structure->*Remove)();
}

// --- how values come in ---

void Push(RValue&, CInstance*, CInstance*, int argc, RValue* args) {
    if (argc < 2) return Error_Raise(DS_MISSING);
    auto* stack = StructureOf<CDS_Stack>(args);
    for (int i = 1; stack && i < argc; ++i)
        stack->Push(args[i]);
}

void Enqueue(RValue&, CInstance*, CInstance*, int argc, RValue* args) {
    auto* queue = StructureOf<CDS_Queue>(args);
    for (int i = 1; queue && i < argc; ++i)
        queue->Enqueue(args[i]);
}

void Add(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (auto* queue = StructureOf<CDS_Priority>(args)) queue->Add(args[1], args[2]);
}

// --- entries of priority queues by their values ---

void ChangePriority(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (auto* queue = StructureOf<CDS_Priority>(args)) queue->ChangePriority(args[1], args[2]);
}

void FindPriority(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    if (auto* queue = StructureOf<CDS_Priority>(args)) DS_AnswerValue(result, queue->FindPriority(args[1]));
}

void DeleteValue(RValue&, CInstance*, CInstance*, int, RValue* args) {
    if (auto* queue = StructureOf<CDS_Priority>(args)) queue->DeleteValue(args[1]);
}

constexpr BuiltinRow TABLE[] = {
    {"ds_stack_create", Create<CDS_Stack>, 0},
    {"ds_stack_destroy", Destroy<CDS_Stack>, 1},
    {"ds_stack_clear", Clear<CDS_Stack>, 1},
    {"ds_stack_copy", Copy<CDS_Stack>, 2},
    {"ds_stack_size", Size<CDS_Stack>, 1},
    {"ds_stack_empty", Empty<CDS_Stack>, 1},
    {"ds_stack_push", Push, -1},
    {"ds_stack_pop", Take<CDS_Stack, &CDS_Stack::Pop>, 1},
    {"ds_stack_top", Show<CDS_Stack, &CDS_Stack::Top>, 1},

    {"ds_queue_create", Create<CDS_Queue>, 0},
    {"ds_queue_destroy", Destroy<CDS_Queue>, 1},
    {"ds_queue_clear", Clear<CDS_Queue>, 1},
    {"ds_queue_copy", Copy<CDS_Queue>, 2},
    {"ds_queue_size", Size<CDS_Queue>, 1},
    {"ds_queue_empty", Empty<CDS_Queue>, 1},
    {"ds_queue_enqueue", Enqueue, -1},
    {"ds_queue_dequeue", Take<CDS_Queue, &CDS_Queue::Dequeue>, 1},
    {"ds_queue_head", Show<CDS_Queue, &CDS_Queue::Head>, 1},
    {"ds_queue_tail", Show<CDS_Queue, &CDS_Queue::Tail>, 1},

    {"ds_priority_create", Create<CDS_Priority>, 0},
    {"ds_priority_destroy", Destroy<CDS_Priority>, 1},
    {"ds_priority_clear", Clear<CDS_Priority>, 1},
    {"ds_priority_copy", Copy<CDS_Priority>, 2},
    {"ds_priority_size", Size<CDS_Priority>, 1},
    {"ds_priority_empty", Empty<CDS_Priority>, 1},
    {"ds_priority_add", Add, 3},
    {"ds_priority_change_priority", ChangePriority, 3},
    {"ds_priority_find_priority", FindPriority, 2},
    {"ds_priority_delete_value", DeleteValue, 2},
    {"ds_priority_delete_min", Take<CDS_Priority, &CDS_Priority::DeleteMin>, 1},
    {"ds_priority_find_min", Show<CDS_Priority, &CDS_Priority::FindMin>, 1},
    {"ds_priority_delete_max", Take<CDS_Priority, &CDS_Priority::DeleteMax>, 1},
    {"ds_priority_find_max", Show<CDS_Priority, &CDS_Priority::FindMax>, 1},
};

constexpr QuickForm QUICK_FORMS[] = {
    QUICK<TABLE, "ds_stack_size", "n", DS_IsNamed<CDS_Stack>>,
    QUICK<TABLE, "ds_stack_empty", "n", DS_IsNamed<CDS_Stack>>,
    QUICK<TABLE, "ds_stack_pop", "n", DS_IsNamed<CDS_Stack>>,
    QUICK<TABLE, "ds_stack_top", "n", DS_IsNamed<CDS_Stack>>,
    QUICK<TABLE, "ds_stack_push", "nv", DS_HasRoom<CDS_Stack>>,
    QUICK<TABLE, "ds_stack_push", "nvv", DS_HasRoom<CDS_Stack>>,
    QUICK<TABLE, "ds_queue_size", "n", DS_IsNamed<CDS_Queue>>,
    QUICK<TABLE, "ds_queue_empty", "n", DS_IsNamed<CDS_Queue>>,
    QUICK<TABLE, "ds_queue_dequeue", "n", DS_IsNamed<CDS_Queue>>,
    QUICK<TABLE, "ds_queue_head", "n", DS_IsNamed<CDS_Queue>>,
    QUICK<TABLE, "ds_queue_tail", "n", DS_IsNamed<CDS_Queue>>,
    QUICK<TABLE, "ds_queue_enqueue", "nv", DS_HasRoom<CDS_Queue>>,
    QUICK<TABLE, "ds_queue_enqueue", "nvv", DS_HasRoom<CDS_Queue>>,
    QUICK<TABLE, "ds_priority_size", "n", DS_IsNamed<CDS_Priority>>,
    QUICK<TABLE, "ds_priority_empty", "n", DS_IsNamed<CDS_Priority>>,
    QUICK<TABLE, "ds_priority_add", "nvv", DS_HasRoom<CDS_Priority>>,
};

} // namespace

BuiltinTable DsQueue_Builtins() { return TABLE; }
QuickFormTable DsQueue_QuickForms() { return QUICK_FORMS; }
