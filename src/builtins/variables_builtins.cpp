// Variables by name, for game code: of the global object, of instances and of structs. The functions for
// instances and for structs are the same: both take either, or a number that names instances.
#include <algorithm>
#include <vector>

#include "builtins/builtin_tables.h"
#include "builtins/upcalls.h"
#include "script/errors.h"
#include "script/variable_names.h"
#include "script/variables.h"
#include "value/arguments.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"

namespace {

bool IsSet(const RValue& value) { return RValue_GetKind(value) != VALUE_UNSET; }

// The object that the first argument means; null when there is none.
WZObjectBase* ObjectOf(const RValue* args, CInstance* self, CInstance* other) {
    if (RValue_GetKind(args[0]) == VALUE_OBJECT) return args[0].object;
    return Instance_FirstOfTarget(Caller_Object(self), Caller_Object(other), Arg_GetInt32(args, 0));
}

// --- one variable ------------------------------------------------------------------------------------------

// From the object itself or its prototype. Variable_GetValue would go on to the static variables of the
// function that is running, which nobody means who asks an object for a name.
bool ReadCell(WZObjectBase& object, int id, RValue& out) {
    if (id < 0) return false;
    RValue* cell = object.FindSlot(id);
    if ((!cell || !IsSet(*cell)) && object.prototype) cell = object.prototype->FindSlot(id);
    return cell && IsSet(*cell) && Array_GetIndexed(out, *cell, &object, WHOLE_VALUE) && IsSet(out);
}

// `out` holds nothing, and stays undefined when there is no such variable.
bool Read(WZObjectBase& object, const char* name, RValue& out) {
    const auto [builtIn, named] = Code_Variable_FindIds(name);
    if (builtIn < 0 || object.objectKind != OBJECT_INSTANCE)
        return ReadCell(object, builtIn, out) || ReadCell(object, named, out);
    if (Variable_GetValue(&object, builtIn, WHOLE_VALUE, out) && IsSet(out)) return true;
    out = RValue::Undefined();
    return false;
}

bool Has(WZObjectBase& object, const char* name) {
    if (object.objectKind != OBJECT_INSTANCE) return object.VarExists(name);
    ScopedValue value;
    return Read(object, name, value);
}

void Write(WZObjectBase& object, const char* name, const RValue& value) {
    const auto [builtIn, named] = Code_Variable_FindIds(name);
    const int id = builtIn >= 0 ? builtIn : named >= 0 ? named : Code_Variable_FindAlloc(name);
    Variable_SetValue(&object, id, WHOLE_VALUE, value);
}

// --- global variables --------------------------------------------------------------------------------------

void GlobalExists(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    ScopedValue value;
    result = RValue::Bool(GlobalObject && Read(*GlobalObject, Arg_GetString(args, 0), value));
}

// The variables of the engine are no global variables of the game.
void GlobalGet(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const char* name = Arg_GetString(args, 0);
    if (GlobalObject && Variable_BuiltIn_Find(name) < 0) Read(*GlobalObject, name, result);
}

void GlobalSet(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const char* name = Arg_GetString(args, 0);
    if (Variable_BuiltIn_Find(name) < 0)
        Variable_SetGlobal(Code_Variable_FindAlloc(name), WHOLE_VALUE, args[1]);
}

// --- variables of instances and structs --------------------------------------------------------------------

// Of several instances that a number names, one that has the variable will do.
void Exists(RValue& result, CInstance* self, CInstance* other, int, RValue* args) {
    if (RValue_GetKind(args[0]) == VALUE_OBJECT) {
        const char* name = Arg_GetString(args, 1);
        result = RValue::Bool(args[0].object && Has(*args[0].object, name));
        return;
    }
    std::vector<WZObjectBase*> objects;
    Instance_CollectOfTarget(Caller_Object(self), Caller_Object(other), Arg_GetInt32(args, 0), objects);
    const char* name = Arg_GetString(args, 1);
    result = RValue::Bool(std::any_of(objects.begin(), objects.end(),
                                      [name](WZObjectBase* object) { return Has(*object, name); }));
}

void Get(RValue& result, CInstance* self, CInstance* other, int, RValue* args) {
    if (WZObjectBase* object = ObjectOf(args, self, other)) Read(*object, Arg_GetString(args, 1), result);
}

enum class Answer { NOTHING, NEW_VALUE, OLD_VALUE };
template<Answer Wanted> void Set(RValue& result, CInstance* self, CInstance* other, int, RValue* args) {
    WZObjectBase* object = ObjectOf(args, self, other);
    const char* name = Arg_GetString(args, 1);
    if (name[0] == '@' && name[1] == '@')
        Error_Raise("illegal to use internal names (names that start with @@)");
    if (!object) return;
    if (Wanted == Answer::OLD_VALUE) Read(*object, name, result);
    Write(*object, name, args[2]);
    if (Wanted == Answer::NEW_VALUE) RValue_CopyConstruct(result, args[2]);
}

void GetNames(RValue& result, CInstance* self, CInstance* other, int, RValue* args) {
    const WZObjectBase* object = ObjectOf(args, self, other);
    const VariableMap* variables = object ? object->Variables() : nullptr;
    RefDynamicArrayOfRValue* names = RefDynamicArrayOfRValue_Create();
    result = RValue::Array(names);
    names->SetOwnerIfNone();
    if (!variables || !names->SetLength(variables->Count())) return;
    RValue* name = names->items;
    for (const VariableMap::Entry& variable : *variables)
        *name++ = RValue::String(Code_Variable_GetName(variable.key));
}

void CountNames(RValue& result, CInstance* self, CInstance* other, int, RValue* args) {
    const WZObjectBase* object = ObjectOf(args, self, other);
    const VariableMap* variables = object ? object->Variables() : nullptr;
    result = RValue::Real(!object ? -1 : variables ? variables->Count() : 0);
}

void Remove(RValue&, CInstance* self, CInstance* other, int, RValue* args) {
    WZObjectBase* object = ObjectOf(args, self, other);
    if (!object) return;
    const char* name = Arg_GetString(args, 1);
    const int builtIn = Variable_BuiltIn_Find(name);
    object->RemoveVar(builtIn >= 0 && object->FindVar(builtIn) ? builtIn : Code_Variable_Lookup(name));
}

constexpr BuiltinRow TABLE[] = {
    {"variable_global_exists", GlobalExists, 1},
    {"variable_global_get", GlobalGet, 1},
    {"variable_global_set", GlobalSet, 2},

    {"variable_instance_exists", Exists, 2},
    {"variable_instance_get", Get, 2},
    {"variable_instance_set", Set<Answer::NOTHING>, 3},
    {"variable_instance_get_names", GetNames, 1},
    {"variable_instance_names_count", CountNames, 1},

    {"variable_struct_exists", Exists, 2},
    {"variable_struct_get", Get, 2},
    {"variable_struct_set", Set<Answer::NOTHING>, 3},
    {"variable_struct_set_pre", Set<Answer::NEW_VALUE>, 3},
    {"variable_struct_set_post", Set<Answer::OLD_VALUE>, 3},
    {"variable_struct_get_names", GetNames, 1},
    {"variable_struct_names_count", CountNames, 1},
    {"variable_struct_remove", Remove, 2},
};

// --- quick forms, for structs that serve as dictionaries ---

// A member that the struct has itself, and that is no property. Null for everything else.
RValue* PlainMember(const RValue& holder, const RValue& name) {
    const bool isStruct =
        holder.kind == VALUE_OBJECT && holder.object && holder.object->objectKind == OBJECT_STRUCT;
    if (!isStruct || holder.object->slots || name.kind != VALUE_STRING) return nullptr;
    const char* text = RValue_GetText(name);
    const auto [builtIn, named] = Code_Variable_FindIds(text);
    RValue* cell = text[0] == '@' ? nullptr : holder.object->FindVar(builtIn >= 0 ? builtIn : named);
    return cell && IsSet(*cell) && !RValue_GetAccessor(*cell) ? cell : nullptr;
}

RValue QuickExists(const RValue& holder, const RValue& name, const RValue&, const RValue&) {
    return PlainMember(holder, name) ? RValue::Bool(true) : RValue::Unset();
}

RValue QuickGet(const RValue& holder, const RValue& name, const RValue&, const RValue&) {
    const RValue* cell = PlainMember(holder, name);
    if (!cell) return RValue::Unset();
    return cell->kind == VALUE_REAL ? RValue::Real(cell->real) : ScopedValue::CopyOf(*cell).Take();
}

RValue QuickSet(const RValue& holder, const RValue& name, const RValue& value, const RValue&) {
    RValue* cell = value.kind == VALUE_REAL ? PlainMember(holder, name) : nullptr;
    if (!cell || cell->kind != VALUE_REAL) return RValue::Unset();
    cell->real = value.real;
    return RValue::Undefined();
}

constexpr QuickForm QUICK_FORMS[] = {
    {Exists, 2, QuickExists}, {Get, 2, QuickGet}, {Set<Answer::NOTHING>, 3, QuickSet}};

} // namespace

BuiltinTable Variable_Builtins() { return TABLE; }
QuickFormTable Variable_QuickForms() { return QUICK_FORMS; }
