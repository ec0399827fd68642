#include "script/variables.h"

#include <cstring>
#include <vector>

#include "core/start_value.h"
#include "script/builtin_functions.h"
#include "script/builtin_variables.h"
#include "script/code.h"
#include "script/errors.h"
#include "script/methods.h"
#include "script/scripts.h"
#include "script/upcalls.h"
#include "value/collector/collector.h"
#include "value/objects/properties.h"
#include "value/ref_array.h"

WZObjectBase* GlobalObject = nullptr;
WZObjectBase* GlobalScope = nullptr;
const StartValue ScopeAtStart(GlobalScope);
bool Variable_NoInstance = false;
bool BadReferencesIgnored = false;
int VariableWriteGuard = 0;
uint8_t GlobalVariableMarks[GLOBAL_MARK_COUNT];

namespace {

constexpr int OBJECT_INDEX_LIMIT = 100000; // from here on, a target is the id of an instance
constexpr char NO_INSTANCE[] = "Unable to find any instance for object index '%d' name '%s'";

bool IsSet(const RValue* cell) { return cell && RValue_GetKind(*cell) != VALUE_UNSET; }

// Built-in variables of instances run routines; on any other object their ids are ordinary variables.
bool IsBuiltInOf(const WZObjectBase* object, int id) {
    return id >= 0 && id < BuiltIn_InstanceVarCount && object->objectKind == OBJECT_INSTANCE;
}

// The collector must know which object an array hangs on while its elements are handed out.
bool ReadCell(RValue& out, RValue& cell, WZObjectBase* self, WZObjectBase* holder, int arrayIndex,
              bool createArray, bool grow) {
    CurrentContainer = holder;
    struct Reset {
        ~Reset() { CurrentContainer = nullptr; }
    } reset;
    return Array_GetIndexed(out, cell, self, arrayIndex, createArray, grow);
}

// Property attributes stand in the flags of the value, and belong to the variable, not to what is written.
void WriteCell(RValue& cell, const RValue& value, WZObjectBase* holder, int arrayIndex) {
    const uint32_t attributes = IsSet(&cell) ? cell.flags & PROPERTY_NORMAL : PROPERTY_NORMAL;
    OwnerScope owner(holder);
    Array_SetIndexed(cell, value, holder, arrayIndex);
    cell.flags = (cell.flags & ~PROPERTY_NORMAL) | attributes;
}

RValue& MakeArrayCell(WZObjectBase* object, int id) {
    RValue& cell = object->GetSlot(id);
    if (RValue_GetKind(cell) != VALUE_ARRAY) {
        RValue_Free(cell);
        cell = RValue::Array(RefDynamicArrayOfRValue_Create());
        cell.flags = PROPERTY_NORMAL;
        GC_WriteBarrier(object, cell.array);
    }
    return cell;
}

// What a variable that nobody wrote reads as when it is named like a function.
bool ReadAsFunction(int id, RValue& out) {
    int function = -1;
    return Code_Function_Find(Code_Variable_GetName(id), function) && Method_Bind(out, nullptr, function);
}

} // namespace

// --- one object --------------------------------------------------------------------------------------------

bool Variable_GetValue(WZObjectBase* object, int id, int arrayIndex, RValue& out, bool createArray,
                       bool grow) {
    out = RValue::Unset();
    if (!object) return false;
    if (IsBuiltInOf(object, id)) return Variable_BuiltIn_Get(object, id, arrayIndex, out);

    WZObjectBase* holder = object;
    RValue* cell = object->FindSlot(id);
    if (!IsSet(cell) && object->prototype) {
        holder = object->prototype;
        cell = holder->FindSlot(id);
    }
    if (!IsSet(cell)) {
        CCode* running = VM_RunningEntry();
        holder = running ? running->statics : nullptr;
        cell = holder ? holder->FindSlot(id) : nullptr;
    }
    if (!IsSet(cell)) {
        if (!createArray) return false;
        holder = object;
        cell = &MakeArrayCell(object, id);
    }
    return ReadCell(out, *cell, object, holder, arrayIndex, createArray, grow);
}

bool Variable_SetValue(WZObjectBase* object, int id, int arrayIndex, const RValue& value) {
    if (!object) return false;
    if (VariableWriteGuard > 0 && object->objectKind == OBJECT_INSTANCE && Instance_IsManaged(object))
        return false;
    if (IsBuiltInOf(object, id)) {
        if (Variable_BuiltIn_CanSet(id)) return Variable_BuiltIn_Set(object, id, arrayIndex, value);
        Error_Raise("unable to set built in variable %s\n", Variable_BuiltIn_GetName(id));
        return false;
    }
    RValue* cell = object->FindSlot(id);
    if (!IsSet(cell) && object->prototype) {
        RValue* inherited = object->prototype->FindSlot(id);
        if (inherited && RValue_GetAccessor(*inherited)) {
            OwnerScope owner(object);
            Array_SetIndexed(*inherited, value, object, arrayIndex);
            return true;
        }
    }
    WriteCell(cell ? *cell : object->GetSlot(id), value, object, arrayIndex);
    return true;
}

const char* Variable_ObjectKindName(WZObjectBase* self, WZObjectBase* other, int target) {
    WZObjectBase* object = Instance_FirstOfTarget(self, other, target);
    const char* name = nullptr;
    if (object) {
        switch (object->objectKind) {
        case OBJECT_INSTANCE:
            name = Instance_ObjectName(object);
            break;
        case OBJECT_GETTER_SETTER:
            return "accessor";
        case OBJECT_METHOD:
            return "function";
        default:
            name = object->className ? Script_BareName(object->className) : nullptr;
            if (name && std::strncmp(name, "___struct___", 12) == 0) return "struct";
        }
    }
    if (name) return name;
    Variable_NoInstance = true;
    return "<unknown_object>";
}

// --- instances by target -----------------------------------------------------------------------------------

bool Variable_GetValueByTarget(int target, int id, int arrayIndex, RValue& out, bool createArray, bool grow) {
    Variable_NoInstance = false;
    IndexOutOfRange.set = false;
    out = RValue::Unset();
    WZObjectBase* instance = target >= 0 || target == TARGET_ALL ? Instance_FirstLive(target) : nullptr;
    if (!instance) {
        Variable_NoInstance = true;
        return false;
    }
    return Variable_GetValue(instance, id, arrayIndex, out, createArray, grow);
}

bool Variable_SetByTarget(int target, int id, int arrayIndex, const RValue& value) {
    std::vector<WZObjectBase*> instances;
    if (!Instance_CollectLive(target, instances)) {
        if (target >= 0 && target < OBJECT_INDEX_LIMIT)
            Error_Raise(NO_INSTANCE, target, Object_Get(target) ? Object_GetName(target) : "(null)");
        else
            Error_Raise("Unable to find any instance for object index '%d'", target);
        return false;
    }
    bool written = false;
    for (WZObjectBase* instance : instances)
        written = Variable_SetValue(instance, id, arrayIndex, value);
    return written;
}

bool Variable_GetValueChecked(int target, int id, int arrayIndex, RValue& out) {
    if (Variable_GetValueByTarget(target, id, arrayIndex, out)) return true;
    if (IndexOutOfRange.set)
        Error_Raise("Variable Index [%d] out of range [%d] - %d.%d(%d,%d)", IndexOutOfRange.index,
                    IndexOutOfRange.length, target, id, id, arrayIndex);
    else if (Variable_NoInstance)
        Error_Raise(NO_INSTANCE, target, Object_GetName(target));
    else
        Error_Raise("Variable Get %d (%d, %d)", target, id, arrayIndex);
    return false;
}

// --- the global object and the scope chain -----------------------------------------------------------------

bool Variable_GetGlobal(int id, int arrayIndex, RValue& out, bool createArray, bool grow) {
    out = RValue::Unset();
    if (!GlobalObject || !GlobalObject->HasSlots()) return false;
    RValue* cell = createArray ? &MakeArrayCell(GlobalObject, id) : GlobalObject->FindSlot(id);
    if (!IsSet(cell)) return ReadAsFunction(id, out);
    return ReadCell(out, *cell, GlobalObject, GlobalObject, arrayIndex, createArray, grow);
}

bool Variable_SetGlobal(int id, int arrayIndex, const RValue& value) {
    if (!GlobalObject) return false;
    WriteCell(GlobalObject->GetSlot(id), value, GlobalObject, arrayIndex);
    return true;
}

namespace {

// The innermost scope that has a value for the variable.
WZObjectBase* FindScope(int id, RValue*& cell) {
    for (WZObjectBase* scope = GlobalScope; scope; scope = scope->prototype) {
        cell = scope->HasSlots() ? scope->FindSlot(id) : nullptr;
        if (IsSet(cell)) return scope;
    }
    return nullptr;
}

} // namespace

bool Variable_GetScoped(int id, int arrayIndex, RValue& out) {
    out = RValue::Unset();
    RValue* cell = nullptr;
    WZObjectBase* scope = FindScope(id, cell);
    if (!scope) return ReadAsFunction(id, out);
    if (RValue_IsGetterSetter(*cell)) {
        Accessor_CallGetter(scope, out, *cell);
        return true;
    }
    return ReadCell(out, *cell, scope, scope, arrayIndex, false, false);
}

bool Variable_SetScoped(int id, int arrayIndex, const RValue& value) {
    RValue* cell = nullptr;
    WZObjectBase* scope = FindScope(id, cell);
    if (!scope) {
        if (!GlobalScope) return false;
        scope = GlobalScope;
        cell = &scope->GetSlot(id);
    }
    if (RValue_IsGetterSetter(*cell))
        Accessor_CallSetter(scope, value, *cell);
    else
        WriteCell(*cell, value, scope, arrayIndex);
    return true;
}

bool Variable_DeleteScoped(int id, int arrayIndex) {
    RValue* cell = nullptr;
    if (!FindScope(id, cell)) return true;
    RValue* element = arrayIndex == WHOLE_VALUE ? cell : RValue_GetArrayElementPtr(*cell, arrayIndex);
    if (!IsSet(element)) return true;
    if (!(element->flags & PROPERTY_CONFIGURABLE)) return false;
    RValue_Free(*element);
    *element = RValue::Unset();
    return true;
}

bool Variable_IsGlobalMarked(int id) {
    const int position = id - FIRST_NAMED_VARIABLE;
    return position >= 0 && position < GLOBAL_MARK_COUNT && GlobalVariableMarks[position];
}

void Temp_ArrayInit() { std::memset(GlobalVariableMarks, 0, sizeof GlobalVariableMarks); }

WZObjectBase* Locals_Create(int slotCount) {
    WZObjectBase* locals = WZObjectBase_Alloc(slotCount, VALUE_UNSET, OBJECT_STRUCT, false);
    locals->className = "Locals";
    return locals;
}
