// What the compiler calls for the parts of the language that have no instruction of their own: struct and
// array literals, new, delete, typeof, instanceof, try, catch, finally and throw, and the keywords self,
// other and global. Names with "@@" are out of game code's reach.
#include "core/consoles.h"
#include "core/scoped_change.h"
#include "script/argument_block.h"
#include "script/builtin_functions.h"
#include "script/code.h"
#include "script/errors.h"
#include "script/intrinsics/builtin_tables.h"
#include "script/methods.h"
#include "script/scripts.h"
#include "script/upcalls.h"
#include "script/variables.h"
#include "value/arguments.h"
#include "value/collector/collector.h"
#include "value/conversions.h"
#include "value/objects/properties.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"
#include "value/text/text_form.h"

namespace {

bool IsStruct(const RValue& value) { return RValue_GetKind(value) == VALUE_OBJECT; }

// --- struct and array literals -----------------------------------------------------------------------------

void NewObject(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    JS_NewPlainObject(result);
    for (int pair = 0; pair + 1 < argc; pair += 2)
        result.object->Add(RValue_GetText(args[pair]), args[pair + 1], PROPERTY_NORMAL);
}

// Interpreted code mostly comes to MakeArray in vm/steps/shortcuts.cpp instead.
void NewArray(RValue& result, CInstance*, CInstance*, int argc, RValue* args) {
    result = RValue::Array(RefDynamicArrayOfRValue_Create());
    if (!result.array->SetLength(argc)) return;
    // A literal belongs to nobody yet: whoever stores it first becomes its owner.
    const ScopedChange noArrayOwner(CurrentArrayOwner, 0);
    OwnerScope owner(result.array);
    for (int index = 0; index < argc; ++index)
        RValue_CopyConstruct(result.array->items[index], args[index]);
}

// --- constructors ------------------------------------------------------------------------------------------

// The method value behind a constructor that is named by its script's id: the global function of that name.
RValue ConstructorOfScript(CScript& script, int id) {
    const RValue* known = GlobalObject->FindVar(script.globalVariable);
    if (known && RValue_GetKind(*known) != VALUE_UNSET) return *known;
    const char* name = Script_BareName(script.name.c_str());
    script.globalVariable = Code_Variable_FindAlloc(name);
    if (GlobalObject->HasVar(name)) return GlobalObject->GetVarByName(name);
    RValue method;
    Method_Bind(method, nullptr, id);
    GlobalObject->Add(name, method, 0);
    return method;
}

RValue FindConstructor(const RValue& named) {
    const uint32_t kind = RValue_GetKind(named);
    if (ValueKind_IsNumber(kind)) {
        const int id = RValue_ToInt32(named);
        CScript* script = id >= FIRST_SCRIPT_ID ? Script_Get(id - FIRST_SCRIPT_ID) : nullptr;
        if (script) return ConstructorOfScript(*script, id);
    }
    return named;
}

// Interpreted code mostly comes to Construct in vm/steps/shortcuts.cpp instead.
void NewZVLObject(RValue& result, CInstance*, CInstance* other, int argc, RValue* args) {
    if (RValue_GetKind(args[0]) == VALUE_UNSET) {
        JS_NewPlainObject(result);
        Exception_ThrowReferenceError("Trying to find a constructor which does not exist");
        return;
    }
    const RValue constructor = FindConstructor(args[0]);
    CScriptRef* method = RValue_GetMethod(constructor);
    if (!method) {
        JS_NewPlainObject(result);
        Error_Raise("Trying to construct something that isn't a function");
        return;
    }
    WZObjectBase* object = Struct_NewFor(*method);
    result = RValue::Object(object);
    if (!(method->flags & OBJECT_CONSTRUCTOR)) Error_Raise("target function for 'new' must be a constructor");

    // The new struct is self, whatever the function is bound to otherwise.
    const ScopedChange unbound(method->boundSelf, RValue::Unset());
    OwnerScope owner(object);
    ScopedValue ignored;
    Call_ScriptFunction(object, Caller_Object(other), ignored, method, std::max(argc - 1, 0), args + 1);
}

void New(RValue& result, CInstance*, CInstance* other, int argc, RValue* args) {
    if (argc > 0 && IsStruct(args[0])) {
        CScriptRef* method = RValue_GetMethod(args[0]);
        if (method && method->construct) {
            ArgumentBlock rest(argc - 1);
            std::copy(args + 1, args + argc, rest.Values());
            OwnerScope owner(method);
            method->construct(result, Object_AsCaller(method), other, argc - 1, rest.Values());
        } else if (method) {
            Error_Raise("Trying to construct something that does not have a constructor");
        } else {
            Error_Raise("Trying to construct something that isn't a function");
        }
    } else if (argc > 0 && RValue_GetKind(args[0]) == VALUE_UNSET) {
        Exception_ThrowReferenceError("Trying to find a constructor which does not exist");
    } else {
        Error_Raise("Trying to construct something which isn't an object");
    }
}

void InstanceOf(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const RValue& constructor = args[0];
    const RValue& value = args[1];
    if (RValue_GetKind(value) == VALUE_UNSET) {
        Exception_ThrowReferenceError("lhs of instanceof does not exist");
        return;
    }
    if (RValue_GetKind(constructor) == VALUE_UNSET) {
        Exception_ThrowReferenceError("rhs of instanceof does not exist");
        return;
    }
    result = RValue::Bool(false);
    CScriptRef* method = RValue_GetMethod(constructor);
    if (!IsStruct(constructor)) {
        Error_Raise("Trying to look for instances of something which isn't an object");
    } else if (!method) {
        Error_Raise("Trying to find instances of something which isn't a function (2)");
    } else if (!method->instanceOf) {
        Error_Raise("Trying to find instances of something which isn't a function (1)");
    } else {
        const int answer = method->instanceOf(method, value);
        if (answer == 2) Error_Raise("Left-hand side of instanceof is not an object");
        result = RValue::Bool(answer == 1);
    }
}

// Once for each constructor: the statics of what it inherits from become its own. Interpreted code comes here
// only that once, and to CopyStatics in vm/steps/shortcuts.cpp from then on.
void CopyStatic(RValue&, CInstance* self, CInstance*, int, RValue* args) {
    const int id = Arg_GetInt32(args, 0);
    const CScript* script = Script_Get(id >= FIRST_SCRIPT_ID ? id - FIRST_SCRIPT_ID : id);
    WZObjectBase* prototype = self ? Caller_Object(self)->prototype : nullptr;
    if (!script || !prototype || prototype->FindVar(STATICS_READY_VARIABLE)) return;
    WZObjectBase* statics = script->code ? script->code->statics : script->statics;
    if (!statics || !statics->Variables()) return;
    OwnerScope owner(prototype);
    for (const VariableMap::Entry& entry : *statics->Variables())
        if (entry.key != STATICS_READY_VARIABLE && RValue_GetKind(*entry.value) != VALUE_UNSET)
            RValue_Assign(prototype->GetOrAddVar(entry.key), *entry.value);
}

void NewProperty(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    WZObjectBase* property = WZObjectBase_Alloc(2, VALUE_UNSET, OBJECT_GETTER_SETTER, false);
    result = RValue::Object(property);
    for (int variable = 0; variable < 2; ++variable) {
        const RValue& function = args[1 - variable]; // the setter comes first
        if (!IsStruct(function)) continue;
        RValue& cell = property->GetSlot(variable);
        cell = function;
        cell.kind = VALUE_ACCESSOR;
        GC_WriteBarrier(property, function.object);
    }
}

// --- try, catch, finally -----------------------------------------------------------------------------------

void TryHook(RValue&, CInstance*, CInstance*, int, RValue* args) {
    VM_OpenTry(Arg_GetInt32(args, 0), Arg_GetInt32(args, 1));
}
// Interpreted code comes to CloseTry in vm/steps/shortcuts.cpp instead.
void TryUnhook(RValue&, CInstance*, CInstance*, int, RValue*) { VM_CloseTry(); }
void Throw(RValue&, CInstance*, CInstance*, int, RValue* args) { Exception_RethrowIntoVM(args[0]); }
void FinishCatch(RValue&, CInstance*, CInstance*, int, RValue*) { Exception_Forget(); }
void FinishFinally(RValue&, CInstance*, CInstance*, int, RValue*) {
    if (VM_LeaveFinally()) Exception_Unwind();
}

// --- keywords and operators --------------------------------------------------------------------------------

// Interpreted code does not call the first three: it has a step for self (CALL_THIS) and comes to Other and
// Global in vm/steps/shortcuts.cpp.
void This(RValue& result, CInstance* self, CInstance*, int, RValue*) {
    result = RValue::Object(Caller_Object(self));
}
void Other(RValue& result, CInstance*, CInstance* other, int, RValue*) {
    result = RValue::Object(Caller_Object(other));
}
void Global(RValue& result, CInstance*, CInstance*, int, RValue*) { result = RValue::Object(GlobalObject); }
void GlobalScopeObject(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Object(GlobalScope);
}
void Null(RValue& result, CInstance*, CInstance*, int, RValue*) {
    result = RValue::Undefined();
    result.kind = VALUE_NULL;
}
void NullObject(RValue& result, CInstance*, CInstance*, int, RValue*) { result = RValue::Object(nullptr); }
void GetInstance(RValue& result, CInstance* self, CInstance* other, int, RValue* args) {
    result = RValue::Object(
        Instance_FirstOfTarget(Caller_Object(self), Caller_Object(other), Arg_GetInt32(args, 0)));
}
void Delete(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    RValue_Release(args[0]);
    result = RValue::Undefined();
}

void TypeOf(RValue& result, CInstance*, CInstance*, int, RValue* args) {
    const char* name = "[[unknown]]";
    switch (RValue_GetKind(args[0])) {
    case VALUE_REAL:
    case VALUE_INT32:
    case VALUE_INT64:
        name = "number";
        break;
    case VALUE_STRING:
        name = "string";
        break;
    case VALUE_UNDEFINED:
    case VALUE_UNSET:
        name = "undefined";
        break;
    case VALUE_OBJECT:
        name = RValue_GetMethod(args[0]) ? "function" : "object";
        break;
    case VALUE_NULL:
        name = "object";
        break;
    case VALUE_BOOL:
        name = "boolean";
        break;
    }
    RValue_SetString(result, name);
}

// --- for the compiler's own tests --------------------------------------------------------------------------

void Print(RValue&, CInstance*, CInstance*, int, RValue* args) {
    DebugConsole.Output("%s", RValue_AsText(args[0]).c_str());
}
void Fail(RValue&, CInstance*, CInstance*, int, RValue* args) {
    Error_Raise("%s", RValue_AsText(args[0]).c_str());
}

constexpr BuiltinRow TABLE[] = {
    {"@@NewZVLObject@@", NewZVLObject, 0},
    {"@@NewZVLArray@@", NewArray, 0},
    {"@@This@@", This, 0},
    {"@@Global@@", Global, 0},
    {"@@try_hook@@", TryHook, 2},
    {"@@try_unhook@@", TryUnhook, 0},
    {"@@throw@@", Throw, 1},
    {"@@finish_catch@@", FinishCatch, 0},
    {"@@finish_finally@@", FinishFinally, 0},
    {"$PRINT", Print, 1},
    {"$FAIL", Fail, 1},
    {"$ERROR", Fail, 1},
    {"ERROR", Fail, 1},
    {"testFailed", Fail, 1},
    {"@@typeof@@", TypeOf, 1},
    {"@@new@@", New, 1},
    {"@@delete@@", Delete, 1},
    {"exception_unhandled_handler", Exception_SetUnhandledHandler, 1},
    {"@@instanceof@@", InstanceOf, 2},
    {"@@Null@@", Null, 0},
    {"@@NullObject@@", NullObject, 0},
    {"@@Other@@", Other, 0},
    {"@@GetInstance@@", GetInstance, 1},
    {"@@GlobalScope@@", GlobalScopeObject, 0},
    {"@@NewObject@@", NewObject, 0},
    {"@@NewProperty@@", NewProperty, 0},
    {"@@CopyStatic@@", CopyStatic, 1},
};

} // namespace

BuiltinTable Intrinsic_Builtins() { return TABLE; }
