// Functions bound to a self, and references that do not keep what they refer to alive.
#include <algorithm>

#include "builtins/builtin_tables.h"
#include "builtins/upcalls.h"
#include "script/errors.h"
#include "script/methods.h"
#include "script/scripts.h"
#include "value/arguments.h"
#include "value/ref_array.h"

namespace {

// --- methods -----------------------------------------------------------------------------------------------

constexpr int NO_TARGET = -16; // the compiler's own way to ask for a method without a self

CScript* ScriptOf(const RValue& function) {
    const CScriptRef* method = RValue_GetMethod(function);
    if (!method || method->script) return method ? method->script : nullptr;
    return method->compiled ? Script_FindByCompiledFunction(method->compiled) : nullptr;
}

// Interpreted code mostly comes to BindMethod in vm/steps/shortcuts.cpp instead.
void Bind(RValue& result, CInstance* self, CInstance* other, int, RValue* args) {
    WZObjectBase* bound = nullptr;
    if (RValue_GetKind(args[0]) == VALUE_OBJECT) {
        bound = args[0].object;
    } else if (RValue_GetKind(args[0]) != VALUE_UNDEFINED) {
        const int target = Arg_GetInt32(args, 0);
        bound = Instance_FirstOfTarget(Caller_Object(self), Caller_Object(other), target);
        if (!bound && target != NO_TARGET) {
            Error_Raise("Unable to find instance for id %d", target);
            return;
        }
    }
    if (RValue_GetKind(args[1]) != VALUE_OBJECT)
        Method_Bind(result, bound, Arg_GetInt32(args, 1));
    else if (CScript* script = ScriptOf(args[1]))
        Method_BindScript(result, bound, *script);
}

void GetIndex(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    if (const CScriptRef* method = RValue_GetMethod(args[0]))
        result = RValue::Real(Method_GetFunctionId(method));
}

void GetSelf(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const CScriptRef* method = RValue_GetMethod(args[0]);
    if (!method || RValue_GetKind(method->boundSelf) != VALUE_OBJECT || !method->boundSelf.object) return;
    WZObjectBase* self = method->boundSelf.object;
    if (self->objectKind == OBJECT_INSTANCE)
        result = RValue::Real(Instance_Id(self));
    else
        RValue_CopyConstruct(result, RValue::Object(self));
}

// --- weak references ---------------------------------------------------------------------------------------

bool HasArguments(int argc, int least, int most, const char* name) {
    if (argc < least || argc > most) Error_Raise("incorrect number of arguments to %s", name);
    return argc >= least && argc <= most;
}

const CWeakRef* WeakRefOf(const RValue& value) {
    const bool isOne =
        RValue_GetKind(value) == VALUE_OBJECT && value.object && value.object->objectKind == OBJECT_WEAK_REF;
    return isOne ? static_cast<const CWeakRef*>(value.object) : nullptr;
}

void CreateWeakRef(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (!HasArguments(argc, 1, 1, "weak_ref_create")) return;
    if (RValue_GetKind(args[0]) != VALUE_OBJECT || !args[0].object) {
        Error_Raise("invalid argument passed to weak_ref_create");
        return;
    }
    auto* reference = new CWeakRef;
    reference->SetTarget(args[0].object);
    args[0].object->AddWeakRef(reference);
    result = RValue::Object(reference);
}

void IsAlive(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (!HasArguments(argc, 1, 1, "weak_ref_alive")) return;
    if (const CWeakRef* reference = WeakRefOf(args[0])) result = RValue::Bool(reference->target);
}

// Of a part of an array, or all of it. Undefined when that is empty or holds anything but weak references.
void IsAnyAlive(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    if (!HasArguments(argc, 1, 3, "weak_ref_any_alive")) return;
    if (RValue_GetKind(args[0]) != VALUE_ARRAY) {
        Error_Raise("first argument to weak_ref_any_alive is not an array");
        return;
    }
    const RefDynamicArrayOfRValue* array = args[0].array;
    if (!array || array->length == 0) {
        Error_Raise("array passed to weak_ref_any_alive is invalid");
        return;
    }
    const int64_t start = argc > 1 ? Arg_GetInt32(args, 1) : 0;
    const int64_t count = argc > 2 ? Arg_GetInt32(args, 2) : array->length;
    const int64_t begin = std::max<int64_t>(start, 0), end = std::min<int64_t>(start + count, array->length);
    if (begin >= end) return;
    bool alive = false;
    for (int64_t index = begin; index < end; ++index) {
        const CWeakRef* reference = WeakRefOf(array->items[index]);
        if (!reference) return;
        alive |= reference->target != nullptr;
    }
    result = RValue::Bool(alive);
}

constexpr BuiltinRow TABLE[] = {
    {"method", Bind, 2},
    {"method_get_index", GetIndex, 1},
    {"method_get_self", GetSelf, 1},
    {"weak_ref_create", CreateWeakRef, 1},
    {"weak_ref_alive", IsAlive, 1},
    {"weak_ref_any_alive", IsAnyAlive, -1},
};

} // namespace

BuiltinTable Method_Builtins() { return TABLE; }
