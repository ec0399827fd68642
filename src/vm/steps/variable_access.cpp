#include "vm/steps/variable_access.h"

#include <cstdio>
#include <cstring>

#include "script/builtin_variables.h"
#include "script/code.h"
#include "script/errors.h"
#include "script/methods.h"
#include "script/variables.h"
#include "value/collector/collector.h"
#include "value/conversions.h"
#include "value/objects/properties.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"
#include "vm/operators/operators.h"
#include "vm/upcalls.h"

// --- what an instruction asks for -------------------------------------------------------------------------

VMAccess::VMAccess(VMExecFrame& frame, const VMStep* step, uint32_t operand)
    : frame(frame), record(*frame.record), step(step), kind(static_cast<int>(step->word)),
      id(static_cast<int>(operand & VMREF_ID)), target(&record.Slot(step->c)), key(target + 1) {
    if (step->flags & VMSTEP_KIND_IN_C) {
        kind = VM_ItemInt32(*target);
        if (operand & VMREF_INSTANCE_ID) kind += FIRST_NAMED_VARIABLE;
        key = target; // none was taken off the stack
    }
    if (!(operand & VMREF_NO_INDEX) || (operand & VMREF_WANTS_REFERENCE))
        index = VM_IndexOf(record.Slot(step->b));
}

const char* VMAccess::Name() const { return Code_Variable_GetName(id); }
const char* VMAccess::OwnerName() const { return Variable_ObjectKindName(record.self, record.other, kind); }

bool VMAccess::IsGameVariable() const {
    return id >= BuiltIn_InstanceVarCount && id < BUILTIN_VARIABLE_LIMIT;
}

void VMAccess::ReportUnresolved() const {
    char text[2048];
    snprintf(text, sizeof(text), "Variable %s.%s(%d, %d) cannot be resolved.", OwnerName(), Name(), id,
             index);
    if (target->kind == VALUE_UNSET)
        Exception_ThrowReferenceError(text);
    else
        Error_Raise("%s", text);
}

WZObjectBase* VMAccess::ObjectOfTarget() const {
    switch (RValue_GetKind(*target)) {
    case VALUE_OBJECT:
        if (target->object) return target->object;
        break;
    case VALUE_REAL:
    case VALUE_STRING:
    case VALUE_INT32:
    case VALUE_INT64:
    case VALUE_BOOL: {
        const int number = RValue_ToInt32(*target);
        WZObjectBase* instance = Instance_FirstOfTarget(record.self, record.other, number);
        if (!instance && kind == VMKIND_KEY) Error_Raise("Unable to get object for index %d\n", number);
        if (!instance) Error_Raise("Unable to find instance for object index %d", number);
        return instance;
    }
    default:
        break;
    }
    // Raw pointers end here as well: game code can make one of any number.
    if (!BadReferencesIgnored) ReportUnresolved();
    return nullptr;
}

int VM_IndexOf(const RValue& value) {
    constexpr uint32_t TO_INTEGER = VM_ConversionWord(VMTYPE_VARIABLE, VMTYPE_INT32);
    const int64_t index = RValue_IsNumber(value) ? VM_PlainIndex(value) : VM_Convert(TO_INTEGER, value).int32;
    return index > WHOLE_VALUE && index <= INT32_MAX ? static_cast<int>(index) : -1;
}

// --- places -----------------------------------------------------------------------------------------------

namespace {

bool IsSet(const RValue* cell) { return cell && cell->kind != VALUE_UNSET; }

// The collector must know on what object an array hangs while its elements are handed out. An outer
// scope's object does not come back: null stands for the global one, and that is as old as the game.
struct ContainerScope {
    explicit ContainerScope(WZObjectBase* holder) { CurrentContainer = holder; }
    ~ContainerScope() { CurrentContainer = nullptr; }
};

bool ReadCell(const VMAccess& access, RValue& cell, WZObjectBase* holder, RValue& result) {
    const ContainerScope container(holder);
    return Array_GetIndexed(result, cell, holder, access.index);
}

bool WriteCell(const VMAccess& access, RValue& cell, WZObjectBase* holder, const RValue& value) {
    const uint32_t attributes = IsSet(&cell) ? cell.flags : PROPERTY_NORMAL;
    OwnerScope owner(holder);
    Array_SetIndexed(cell, value, holder, access.index);
    cell.flags = (cell.flags & ~PROPERTY_NORMAL) | (attributes & PROPERTY_NORMAL);
    return true;
}

// The argument that a variable of the argument scope names, by its own number or by its index.
RValue* FindArgument(const VMAccess& access, int& index) {
    const int number = access.id - BuiltIn_InstanceVarCount - 2;
    index = number == -1 ? WHOLE_VALUE : access.index;
    const int place = number == -1 ? access.index : number;
    return place >= 0 && place < access.record.argumentCount ? &access.record.arguments[place] : nullptr;
}

RValue* LocalForWriting(const VMAccess& access, WZObjectBase*& holder) {
    RValue* cell = VM_FindLocal(access.record, access.id, holder);
    return !cell && holder && holder->HasSlots() ? &holder->GetSlot(access.id) : cell;
}

WZObjectBase* StaticsOf(const VMCallRecord& record) {
    return record.entry ? CCode_GetMethodPrototype(record.entry) : nullptr;
}

} // namespace

RValue* VM_FindLocal(VMCallRecord& record, int id, WZObjectBase*& holder) {
    holder = record.LocalsObject();
    if (holder) return holder->FindSlot(id);
    const int index = record.function->FindLocal(id);
    return index >= 0 ? &record.Local(index) : nullptr;
}

RValue* VM_FindInLocalsChain(const VMCallRecord& record, int id, WZObjectBase*& holder) {
    for (holder = record.LocalsObject(); holder; holder = holder->prototype) {
        RValue* cell = holder->HasSlots() ? holder->FindSlot(id) : nullptr;
        if (IsSet(cell)) return cell;
    }
    return nullptr;
}

RValue* VM_FindArgumentSlot(const VMCallRecord& record, int id) {
    const int slot = id & 0xFF, depth = id >> 8 & 0xFF;
    if (depth == 0) return slot < record.argumentCount ? &record.arguments[slot] : nullptr;
    // An enclosing function keeps its arguments in a struct within the struct in its first local.
    const WZObjectBase* scope = record.LocalsObject();
    for (int i = 0; scope && i < depth; ++i)
        scope = scope->prototype;
    for (int variable = 0; scope && variable < 2; ++variable) {
        const RValue* cell = scope->FindSlot(variable);
        scope = cell && RValue_GetKind(*cell) == VALUE_OBJECT ? cell->object : nullptr;
    }
    return scope ? scope->FindSlot(slot) : nullptr;
}

// --- reading ----------------------------------------------------------------------------------------------

namespace {

bool CopyOut(RValue& result, const RValue& cell) {
    RValue_CopyConstruct(result, cell);
    return true;
}

bool ReadTarget(const VMAccess& access, RValue& result) {
    if (Variable_GetValueByTarget(access.kind, access.id, access.index, result)) return true;
    if (Variable_NoInstance)
        VM_Error("Unable to find any instance for object index '%d' name '%s'", access.kind,
                 Object_GetName(access.kind));
    return false;
}

bool ReadUnscoped(const VMAccess& access, RValue& result) {
    if (Variable_IsGlobalMarked(access.id)) return Variable_GetGlobal(access.id, access.index, result);
    if (access.IsGameVariable())
        return Variable_BuiltIn_Get(access.record.self, access.id, access.index, result);
    return Variable_GetValue(access.record.self, access.id, access.index, result);
}

bool ReadOfValue(const VMAccess& access, RValue& result) {
    if (WZObjectBase* object = access.ObjectOfTarget())
        return Variable_GetValue(object, access.id, access.index, result);
    result = RValue::Undefined();
    return true;
}

bool ReadByKey(const VMAccess& access, RValue& result) {
    if (RValue_GetKind(*access.target) == VALUE_ARRAY) {
        RValue container = *access.target;
        return Array_GetIndexed(result, container, nullptr, VM_IndexOf(*access.key));
    }
    WZObjectBase* object = access.ObjectOfTarget();
    if (!object) {
        result = RValue::Undefined();
        return true;
    }
    if (object->className && strcmp(object->className, "Array") == 0) {
        JS_GetArrayElement(RValue::Object(object), *access.key, result);
    } else {
        ScopedValue name;
        JS_ToString(name, *access.key);
        JS_GetValue(object, result, RValue_GetText(name));
    }
    if (result.kind == VALUE_UNSET) result = RValue::Undefined();
    return true;
}

bool ReadArgument(const VMAccess& access, RValue& result) {
    if (access.id <= BuiltIn_InstanceVarCount) return false;
    int index;
    RValue* argument = FindArgument(access, index);
    if (argument) return Array_GetIndexed(result, *argument, nullptr, index);
    result = RValue::Undefined();
    return true;
}

bool ReadStatic(const VMAccess& access, RValue& result) {
    WZObjectBase* statics = StaticsOf(access.record);
    RValue* cell = statics ? statics->FindSlot(access.id) : nullptr;
    if (cell) return ReadCell(access, *cell, statics, result);
    const WZObjectBase* self = access.record.self;
    return self && Variable_GetValue(self->prototype, access.id, access.index, result);
}

} // namespace

bool VM_ReadVariable(const VMAccess& access, RValue& result) {
    const VMCallRecord& record = access.record;
    WZObjectBase* holder = nullptr;
    RValue* cell = nullptr;
    result = RValue::Unset();
    switch (access.kind) {
    case VMKIND_SELF:
        return Variable_GetValue(record.self, access.id, access.index, result);
    case VMKIND_OTHER:
        return Variable_GetValue(record.other, access.id, access.index, result);
    case VMKIND_NONE:
        Variable_NoInstance = true;
        return false;
    case VMKIND_GLOBAL:
        return Variable_GetGlobal(access.id, access.index, result);
    case VMKIND_BUILTIN:
        return ReadUnscoped(access, result);
    case VMKIND_LOCAL:
        cell = VM_FindLocal(access.record, access.id, holder);
        return cell && ReadCell(access, *cell, holder, result);
    case VMKIND_LOCAL_OR_SELF:
        cell = access.id >= FIRST_NAMED_VARIABLE ? VM_FindLocal(access.record, access.id, holder) : nullptr;
        if (IsSet(cell) && ReadCell(access, *cell, holder, result)) return true;
        return Variable_GetValue(record.self, access.id, access.index, result);
    case VMKIND_VALUE:
        return ReadOfValue(access, result);
    case VMKIND_KEY:
        return ReadByKey(access, result);
    case VMKIND_SCOPE_CHAIN:
        return Variable_GetScoped(access.id, access.index, result);
    case VMKIND_LOCALS_CHAIN:
        cell = VM_FindInLocalsChain(record, access.id, holder);
        return cell && ReadCell(access, *cell, holder, result);
    case VMKIND_ARGUMENT_SLOT:
        cell = VM_FindArgumentSlot(record, access.id);
        return cell && CopyOut(result, *cell);
    case VMKIND_ARGUMENT:
        return ReadArgument(access, result);
    case VMKIND_STATIC:
        return ReadStatic(access, result);
    default:
        return (access.kind >= 0 || access.kind == VMKIND_ALL) && ReadTarget(access, result);
    }
}

// --- writing ----------------------------------------------------------------------------------------------

namespace {

bool WriteUnscoped(const VMAccess& access, const RValue& value) {
    if (Variable_IsGlobalMarked(access.id)) return Variable_SetGlobal(access.id, access.index, value);
    if (!access.IsGameVariable())
        return Variable_SetValue(access.record.self, access.id, access.index, value);
    if (Variable_BuiltIn_CanSet(access.id))
        return Variable_BuiltIn_Set(access.record.self, access.id, access.index, value);
    Error_Raise("unable to set built in variable %s\n", access.Name());
    return true;
}

bool WriteLocal(const VMAccess& access, const RValue& value) {
    WZObjectBase* holder = nullptr;
    RValue* cell = LocalForWriting(access, holder);
    return !cell || WriteCell(access, *cell, holder, value); // with nowhere to keep it, nobody minds
}

bool WriteOfValue(const VMAccess& access, const RValue& value) {
    const uint32_t kind = RValue_GetKind(*access.target);
    if (kind == VALUE_OBJECT)
        return !access.target->object ||
               Variable_SetValue(access.target->object, access.id, access.index, value);
    if (RValue_IsNumeric(*access.target)) {
        const int number = RValue_ToInt32(*access.target);
        if (number == VMKIND_SELF || number == VMKIND_OTHER || number == VMKIND_GLOBAL)
            return Variable_SetValue(access.ObjectOfTarget(), access.id, access.index, value);
        return Variable_SetByTarget(number, access.id, access.index, value);
    }
    if (!BadReferencesIgnored) access.ReportUnresolved();
    return true;
}

bool WriteToStruct(WZObjectBase* object, const RValue& key, const RValue& value) {
    ScopedValue text;
    if (JS_ToString(text, key) == JS_FAILED || RValue_GetKind(text) != VALUE_STRING) {
        Error_Raise("could not convert array-style access key to a string");
        return true;
    }
    const char* name = RValue_GetText(text);
    const int id = Code_Variable_Lookup(name);
    const RValue* cell = id >= 0 ? object->FindSlot(id) : nullptr;
    if (cell && RValue_IsGetterSetter(*cell))
        Accessor_CallSetter(object, value, *cell);
    else
        JS_PutValue(object, value, name);
    return true;
}

bool WriteByKey(const VMAccess& access, const RValue& value) {
    const uint32_t kind = RValue_GetKind(*access.target);
    if (kind == VALUE_ARRAY) {
        RValue container = *access.target; // the array itself changes, in place
        const int index = VM_IndexOf(*access.key);
        if (!container.array || index < 0) {
            IndexOutOfRange = {
                .set = true, .index = index, .length = container.array ? container.array->length : 0};
            return false;
        }
        Array_SetElement(container, value, nullptr, index);
        return true;
    }
    if (kind == VALUE_OBJECT && access.target->object)
        return WriteToStruct(access.target->object, *access.key, value);
    if (!BadReferencesIgnored)
        Error_Raise("Variable %s[%s](%d, %d) cannot be resolved.", access.OwnerName(),
                    RValue_GetText(*access.key), access.id, access.index);
    return true;
}

bool WriteArgument(const VMAccess& access, const RValue& value) {
    if (access.id <= BuiltIn_InstanceVarCount) return false;
    int index;
    RValue* argument = FindArgument(access, index);
    if (argument) Array_SetIndexed(*argument, value, nullptr, index);
    return argument != nullptr;
}

bool WriteArgumentSlot(const VMAccess& access, const RValue& value) {
    RValue* argument = VM_FindArgumentSlot(access.record, access.id);
    const int depth = access.id >> 8 & 0xFF;
    if (!argument && depth > 0)
        VM_Error("Unable to find any instance for argument scope '%d / %d'", access.id & 0xFF, depth);
    if (argument) RValue_Assign(*argument, value);
    return argument != nullptr;
}

bool WriteStatic(const VMAccess& access, const RValue& value) {
    WZObjectBase* statics = StaticsOf(access.record);
    if (!statics) return false;
    RValue* cell = statics->FindSlot(access.id);
    return cell ? WriteCell(access, *cell, statics, value)
                : Variable_SetValue(statics, access.id, access.index, value);
}

} // namespace

bool VM_WriteVariable(const VMAccess& access, const RValue& value) {
    const VMCallRecord& record = access.record;
    WZObjectBase* holder = nullptr;
    switch (access.kind) {
    case VMKIND_SELF:
        return Variable_SetValue(record.self, access.id, access.index, value);
    case VMKIND_OTHER:
        return Variable_SetValue(record.other, access.id, access.index, value);
    case VMKIND_ALL:
    case VMKIND_NONE:
    case VMKIND_NEVER:
        VM_Error("Pop :: Execution Error - Variable references invalid object (%d).%s", access.kind,
                 access.Name());
    case VMKIND_GLOBAL:
        return Variable_SetGlobal(access.id, access.index, value);
    case VMKIND_BUILTIN:
        return WriteUnscoped(access, value);
    case VMKIND_LOCAL:
        return WriteLocal(access, value);
    case VMKIND_LOCAL_OR_SELF:
        return Variable_IsGlobalMarked(access.id)
                   ? Variable_SetGlobal(access.id, access.index, value)
                   : Variable_SetValue(record.self, access.id, access.index, value);
    case VMKIND_VALUE:
        return WriteOfValue(access, value);
    case VMKIND_KEY:
        return WriteByKey(access, value);
    case VMKIND_SCOPE_CHAIN:
        return Variable_SetScoped(access.id, access.index, value);
    case VMKIND_LOCALS_CHAIN: {
        RValue* cell = VM_FindInLocalsChain(record, access.id, holder);
        return cell && WriteCell(access, *cell, holder, value);
    }
    case VMKIND_ARGUMENT_SLOT:
        return WriteArgumentSlot(access, value);
    case VMKIND_ARGUMENT:
        return WriteArgument(access, value);
    case VMKIND_STATIC:
        return WriteStatic(access, value);
    default:
        return access.kind >= 0 && Variable_SetByTarget(access.kind, access.id, access.index, value);
    }
}

void VM_ReportFailedWrite(int id) {
    VM_Error("Pop :: Execution Error - Variable set failed %s - read only variable?",
             Code_Variable_GetName(id));
}

// --- references -------------------------------------------------------------------------------------------

namespace {

bool Grows(const VMAccess& access) { return static_cast<uint32_t>(access.step->extra) & VMREF_NO_INDEX; }

bool ReferIntoCell(const VMAccess& access, RValue* cell, WZObjectBase* holder, RValue& result) {
    const ContainerScope container(holder);
    return cell && Array_GetIndexed(result, *cell, nullptr, access.index, true, Grows(access));
}

bool ReferIntoObject(const VMAccess& access, WZObjectBase* object, RValue& result) {
    return object && Variable_GetValue(object, access.id, access.index, result, true, Grows(access));
}

bool ReferIntoArgument(const VMAccess& access, RValue& result) {
    if (access.id <= BuiltIn_InstanceVarCount) return false;
    int index;
    RValue* argument = FindArgument(access, index);
    if (!argument || index != WHOLE_VALUE) return ReferIntoCell(access, argument, nullptr, result);
    if (RValue_GetKind(*argument) != VALUE_ARRAY) {
        RValue_Free(*argument);
        *argument = RValue::Array(RefDynamicArrayOfRValue_Create());
    }
    result = RValue::Ptr(argument);
    result.kind = VALUE_ARGUMENT_REFERENCE;
    return true;
}

} // namespace

bool VM_ReferToVariable(const VMAccess& access, RValue& result) {
    const VMCallRecord& record = access.record;
    WZObjectBase* holder = nullptr;
    RValue* cell = nullptr;
    switch (access.kind) {
    case VMKIND_SELF:
        return ReferIntoObject(access, record.self, result);
    case VMKIND_OTHER:
        return ReferIntoObject(access, record.other, result);
    case VMKIND_BUILTIN:
        if (!Variable_IsGlobalMarked(access.id)) return ReferIntoObject(access, record.self, result);
        [[fallthrough]];
    case VMKIND_GLOBAL:
        return Variable_GetGlobal(access.id, access.index, result, true, Grows(access));
    case VMKIND_VALUE:
        return ReferIntoObject(access, access.ObjectOfTarget(), result);
    case VMKIND_ARGUMENT:
        return ReferIntoArgument(access, result);
    case VMKIND_ARGUMENT_SLOT:
        cell = VM_FindArgumentSlot(record, access.id);
        break;
    case VMKIND_LOCAL:
        cell = LocalForWriting(access, holder);
        break;
    case VMKIND_LOCAL_OR_SELF:
        cell = access.id >= FIRST_NAMED_VARIABLE ? VM_FindLocal(access.record, access.id, holder) : nullptr;
        if (!IsSet(cell)) return ReferIntoObject(access, record.self, result);
        break;
    case VMKIND_LOCALS_CHAIN:
        cell = VM_FindInLocalsChain(record, access.id, holder);
        break;
    case VMKIND_STATIC:
        holder = StaticsOf(record);
        cell = holder ? &holder->GetSlot(access.id) : nullptr;
        break;
    default:
        return (access.kind >= 0 || access.kind == VMKIND_ALL) &&
               Variable_GetValueByTarget(access.kind, access.id, access.index, result, true, Grows(access));
    }
    return ReferIntoCell(access, cell, holder, result);
}

RefDynamicArrayOfRValue* VM_ReferencedArray(const RValue& reference) {
    return reference.kind == VALUE_ELEMENT_REFERENCE ? reference.array : nullptr;
}
