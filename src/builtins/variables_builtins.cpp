// Variables by name, for game code: of the global object, of instances and of structs. The functions for
// instances and for structs are the same: both take either, or a number that names instances.
#include <algorithm>
#include <string>
#include <vector>

#include "builtins/builtin_tables.h"
#include "builtins/upcalls.h"
#include "script/builtin_variables.h"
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

// An argument that names a variable.
struct Name {
    Name(const RValue* args, int index)
        : text(Arg_GetString(args, index)),
          record(args[index].kind == VALUE_STRING ? args[index].string : nullptr) {}
    VariableIds Ids() const {
        if (!record) return Code_Variable_FindIds(text);
        const AskedName* asked = Code_Variable_Ask(*record);
        return asked ? asked->ids : VariableIds{-1, -1};
    }

    const char* const text;
    const RefString* const record; // null for the text form of another value
};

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
bool Read(WZObjectBase& object, VariableIds ids, RValue& out) {
    const auto [builtIn, named] = ids;
    if (builtIn < 0 || object.objectKind != OBJECT_INSTANCE)
        return ReadCell(object, builtIn, out) || ReadCell(object, named, out);
    if (Variable_GetValue(&object, builtIn, WHOLE_VALUE, out) && IsSet(out)) return true;
    out = RValue::Undefined();
    return false;
}

bool Has(WZObjectBase& object, const Name& name) {
    if (object.objectKind != OBJECT_INSTANCE) return object.VarExists(name.text);
    ScopedValue value;
    return Read(object, name.Ids(), value);
}

void Write(WZObjectBase& object, const Name& name, const RValue& value) {
    const auto [builtIn, named] = name.Ids();
    const int id = builtIn >= 0 ? builtIn : named >= 0 ? named : Code_Variable_FindAlloc(name.text);
    Variable_SetValue(&object, id, WHOLE_VALUE, value);
}

// --- global variables --------------------------------------------------------------------------------------

void GlobalExists(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    ScopedValue value;
    result = RValue::Bool(GlobalObject && Read(*GlobalObject, Name(args, 0).Ids(), value));
}

// The variables of the engine are no global variables of the game.
void GlobalGet(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const VariableIds ids = Name(args, 0).Ids();
    if (GlobalObject && ids.builtIn < 0) Read(*GlobalObject, ids, result);
}

void GlobalSet(RValue&, CInstance*, CInstance*, int, RValue* args) {
    const Name name(args, 0);
    const auto [builtIn, named] = name.Ids();
    if (builtIn < 0)
        Variable_SetGlobal(named >= 0 ? named : Code_Variable_FindAlloc(name.text), WHOLE_VALUE, args[1]);
}

// --- variables of instances and structs --------------------------------------------------------------------

// Of several instances that a number names, one that has the variable will do.
void Exists(RValue& result, CInstance* self, CInstance* other, int, RValue* args) {
    const bool isObject = RValue_GetKind(args[0]) == VALUE_OBJECT;
    const int target = isObject ? 0 : Arg_GetInt32(args, 0);
    if (WZObjectBase* single = isObject ? args[0].object : Instance_ActiveById(target); single || isObject) {
        const Name name(args, 1);
        result = RValue::Bool(single && Has(*single, name));
        return;
    }
    std::vector<WZObjectBase*> objects;
    Instance_CollectOfTarget(Caller_Object(self), Caller_Object(other), target, objects);
    const Name name(args, 1);
    result = RValue::Bool(std::any_of(objects.begin(), objects.end(),
                                      [&](WZObjectBase* object) { return Has(*object, name); }));
}

void Get(RValue& result, CInstance* self, CInstance* other, int, RValue* args) {
    if (WZObjectBase* object = ObjectOf(args, self, other)) Read(*object, Name(args, 1).Ids(), result);
}

enum class Answer { nothing, newValue, oldValue };
template<Answer Wanted> void Set(RValue& result, CInstance* self, CInstance* other, int, RValue* args) {
    WZObjectBase* object = ObjectOf(args, self, other);
    const Name name(args, 1);
    if (name.text[0] == '@' && name.text[1] == '@')
        Error_Raise("illegal to use internal names (names that start with @@)");
    if (!object) return;
    if (Wanted == Answer::oldValue) Read(*object, name.Ids(), result);
    Write(*object, name, args[2]);
    if (Wanted == Answer::newValue) RValue_CopyConstruct(result, args[2]);
}

// The same once more, since structs have steps in the interpreter's loop that would only cost instances time.
void GetFromStruct(RValue& result, CInstance* self, CInstance* other, int argc, RValue* args) {
    Get(result, self, other, argc, args);
}
void SetInStruct(RValue& result, CInstance* self, CInstance* other, int argc, RValue* args) {
    Set<Answer::nothing>(result, self, other, argc, args);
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
        *name++ = RValue::String(Code_Variable_ShareName(variable.key));
}

void CountNames(RValue& result, CInstance* self, CInstance* other, int, RValue* args) {
    const WZObjectBase* object = ObjectOf(args, self, other);
    const VariableMap* variables = object ? object->Variables() : nullptr;
    result = RValue::Real(!object ? -1 : variables ? variables->Count() : 0);
}

void Remove(RValue&, CInstance* self, CInstance* other, int, RValue* args) {
    WZObjectBase* object = ObjectOf(args, self, other);
    if (!object) return;
    const auto [builtIn, named] = Name(args, 1).Ids();
    object->RemoveVar(builtIn >= 0 && object->FindVar(builtIn) ? builtIn : named);
}

constexpr BuiltinRow TABLE[] = {
    {"variable_global_exists", GlobalExists, 1},
    {"variable_global_get", GlobalGet, 1},
    {"variable_global_set", GlobalSet, 2},

    {"variable_instance_exists", Exists, 2},
    {"variable_instance_get", Get, 2},
    {"variable_instance_set", Set<Answer::nothing>, 3},
    {"variable_instance_get_names", GetNames, 1},
    {"variable_instance_names_count", CountNames, 1},

    {"variable_struct_exists", Exists, 2},
    {"variable_struct_get", GetFromStruct, 2},
    {"variable_struct_set", SetInStruct, 3},
    {"variable_struct_set_pre", Set<Answer::newValue>, 3},
    {"variable_struct_set_post", Set<Answer::oldValue>, 3},
    {"variable_struct_get_names", GetNames, 1},
    {"variable_struct_names_count", CountNames, 1},
    {"variable_struct_remove", Remove, 2},
};

// --- quick forms, for structs that serve as dictionaries, and for instances whose variables data names ---

// Dictionaries are also asked with numbers, whose texts are then the names. Null for all but small whole
// ones.
[[gnu::noinline]] const RefString* NameOfNumber(const RValue& number) {
    static RefString* names[4096]; // never freed
    const auto whole = static_cast<uint32_t>(Real_ToInt32(number.real));
    if (number.kind != VALUE_REAL || whole >= std::size(names) || RValue::Real(whole).int64 != number.int64)
        return nullptr;
    if (!names[whole]) names[whole] = RefString_Create(std::to_string(whole).c_str());
    return names[whole];
}

// A variable of a struct or a living instance that is kept in a cell and has one id, or is built in and
// plain.
class PlainMember {
  public:
    PlainMember(const RValue& holder, const RValue& name) {
        const RefString* text = name.kind == VALUE_STRING ? name.string : NameOfNumber(name);
        if (!text) return;
        AskedName* asked = Code_Variable_Ask(*text);
        const VariableIds ids = asked ? asked->ids : VariableIds{-1, -1};
        WZObjectBase* found = Holder(holder);
        if (!found) return;
        if (ids.builtIn >= 0 && found->objectKind == OBJECT_INSTANCE) {
            if (Variable_BuiltIn_IsPlain(ids.builtIn)) instance = found;
            id = ids.builtIn;
            return;
        }
        if (found->slots || !ids.IsSingle()) return;
        object = found;
        id = ids.Single();
        if (asked) cell = object->variables.FindAgain(id, asked->place);
    }
    bool HasValue() const { return cell && IsSet(*cell) && !RValue_GetAccessor(*cell); }
    bool IsMissing() const {
        if (!object || cell) return false;
        return !object->prototype || (!object->prototype->slots && !object->prototype->FindVar(id));
    }

    WZObjectBase* object = nullptr;   // of a variable in a cell
    WZObjectBase* instance = nullptr; // of one that is built in. Both are null for any other
    int id = -1;
    RValue* cell = nullptr; // the object's own

  private:
    static WZObjectBase* Holder(const RValue& holder) {
        if (holder.kind == VALUE_OBJECT && holder.object) {
            const ObjectKind kind = holder.object->objectKind;
            return kind == OBJECT_STRUCT || kind == OBJECT_INSTANCE ? holder.object : nullptr;
        }
        return holder.kind == VALUE_REAL ? Instance_ActiveById(Real_ToInt32(holder.real)) : nullptr;
    }
};

[[gnu::flatten]] RValue QuickExists(const RValue& holder, const RValue& name, const RValue&, const RValue&) {
    const PlainMember member(holder, name);
    return member.HasValue() || member.instance ? RValue::Bool(true)
           : member.IsMissing()                 ? RValue::Bool(false)
                                                : RValue::Unset();
}

[[gnu::flatten]] RValue QuickGet(const RValue& holder, const RValue& name, const RValue&, const RValue&) {
    const PlainMember member(holder, name);
    if (member.cell && member.cell->kind == VALUE_REAL) return RValue::Real(member.cell->real);
    if (RValue value; member.instance && Variable_BuiltIn_Get(member.instance, member.id, WHOLE_VALUE, value))
        return RValue::Real(value.real);
    if (!member.HasValue()) return member.IsMissing() ? RValue::Undefined() : RValue::Unset();
    return ScopedValue::CopyOf(*member.cell).Take();
}

[[gnu::flatten]] RValue QuickSet(const RValue& holder, const RValue& name, const RValue& value,
                                 const RValue&) {
    const PlainMember member(holder, name);
    const bool isPlain = member.instance ? value.kind == VALUE_REAL
                                         : member.HasValue() || (member.IsMissing() && member.id >= 0);
    if (!isPlain || VariableWriteGuard > 0 || *RValue_GetText(name) == '@') return RValue::Unset();
    if (member.cell && member.cell->kind == VALUE_REAL && value.kind == VALUE_REAL)
        member.cell->real = value.real;
    else if (member.instance)
        Variable_BuiltIn_Set(member.instance, member.id, WHOLE_VALUE, value);
    else
        Variable_SetValue(member.object, member.id, WHOLE_VALUE, value);
    return RValue::Undefined();
}

RValue QuickGlobalGet(const RValue& name, const RValue&, const RValue&, const RValue&) {
    const PlainMember member(RValue::Object(GlobalObject), name);
    const bool isNamed = member.id >= BUILTIN_VARIABLE_LIMIT;
    return isNamed && member.HasValue() ? ScopedValue::CopyOf(*member.cell).Take() : RValue::Unset();
}

bool IsStruct(const RValue* args) { return args[0].kind == VALUE_OBJECT; }

constexpr QuickForm QUICK_FORMS[] = {
    {GlobalGet, "t", QuickGlobalGet},
    QUICK_ROUTINE<Remove, "vt", IsStruct>,
    {Exists, "vv", QuickExists},
    {Get, "vv", QuickGet},
    {GetFromStruct, "vv", QuickGet, QuickStep::STRUCT_GET},
    {Set<Answer::nothing>, "vvv", QuickSet},
    {SetInStruct, "vvv", QuickSet, QuickStep::STRUCT_SET},
};

} // namespace

BuiltinTable Variable_Builtins() { return TABLE; }
QuickFormTable Variable_QuickForms() { return QUICK_FORMS; }
