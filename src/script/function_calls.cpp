// The ways to call a function that is held as an id or as a value.
#include <new>

#include "core/profiler_marks.h"
#include "core/scoped_change.h"
#include "script/argument_block.h"
#include "script/builtin_functions.h"
#include "script/code.h"
#include "script/errors.h"
#include "script/game_code.h"
#include "script/methods.h"
#include "script/reports/out_of_memory.h"
#include "script/scripts.h"
#include "script/upcalls.h"
#include "script/variables.h"
#include "value/collector/collector.h"
#include "value/conversions.h"
#include "value/objects/properties.h"

namespace {

constexpr char INVALID_FUNCTION[] = "attempting to call invalid function with script index %d";

// The routine behind `throw` only chooses a handler, and trusts the interpreter to go there. Whoever else has
// called it must be stopped.
void RunRoutine(BuiltinRoutine routine, RValue& result, CInstance* self, CInstance* other, int argc,
                RValue* args) {
    const bool wasUnwinding = ExceptionInFlight.unwinding; // as it is for destructors
    routine(result, self, other, argc, args);
    if (ExceptionInFlight.unwinding && !wasUnwinding) VM_LeaveEngineCode();
}

// What a function object or method value sees as self.
WZObjectBase* SelfOfCall(const CScriptRef& method, WZObjectBase* self) {
    const bool bound = RValue_GetKind(method.boundSelf) == VALUE_OBJECT && method.boundSelf.object;
    return bound ? method.boundSelf.object : self;
}

void CallScriptById(CInstance* self, CInstance* other, RValue& result, int argc, int id, RValue** args) {
    ArgumentCopies copies(argc);
    for (int index = 0; index < argc; ++index)
        RValue_CopyConstruct(copies[index], *args[index]);
    ArgumentList list{argc, copies.Values()};
    Script_Perform(id, Caller_Object(self), Caller_Object(other), argc, result, list);
}

} // namespace

const char* Function_CurrentName() { return CurrentBuiltin ? CurrentBuiltin->name.c_str() : ""; }

void Function_Run(const BuiltinFunction& function, RValue& result, CInstance* self, CInstance* other,
                  int argc, RValue* args) {
    const ScopedChange current(CurrentBuiltin, &function);
    try {
        RunRoutine(function.routine, result, self, other, argc, args);
    } catch (const std::bad_alloc&) {
        Error_RaiseOutOfMemory();
    }
}

RValue& Function_CallBuiltin(CInstance* self, CInstance* other, RValue& result, int argc, int id,
                             RValue** args) {
    RValue_Release(result);
    if (id >= FIRST_SCRIPT_ID && id < FIRST_EXTENSION_ID && Script_Exists(id)) {
        CallScriptById(self, other, result, argc, id, args);
        return result;
    }
    const bool isExtension = id >= FIRST_EXTENSION_ID;
    if (!isExtension && (id < 0 || id >= static_cast<int>(BuiltinFunctions.size()))) {
        Error_Raise(INVALID_FUNCTION, id);
        return result;
    }
    // The callee sees the caller's own values, uncounted: a function that changes an array changes the
    // caller's, and not a copy made because the array looks shared.
    ArgumentBlock block(argc);
    for (int index = 0; index < argc; ++index)
        block[index] = *args[index];
    if (isExtension)
        Extension_CallFunction(self, other, id - FIRST_EXTENSION_ID, argc, block.Values(), result);
    else
        Function_Run(BuiltinFunctions[id], result, self, other, argc, block.Values());
    return result;
}

bool Function_BindId(RValue& function) {
    const int id = RValue_ToInt32(function);
    const bool exists =
        id < FIRST_SCRIPT_ID ? id >= 0 && id < static_cast<int>(BuiltinFunctions.size()) : Script_Exists(id);
    if (!exists) Error_Raise(INVALID_FUNCTION, id);
    return exists && Method_Bind(function, nullptr, id);
}

RValue& Script_CallMethod(WZObjectBase* self, WZObjectBase* other, RValue& result, int argc,
                          const RValue& calleeOrId, RValue** args) {
    RValue callee = calleeOrId;
    if (RValue_IsNumeric(callee)) Function_BindId(callee);
    CScriptRef* method = RValue_GetMethod(callee);
    if (!method) {
        Error_Raise("argument is not a method, unable to call");
        return result;
    }
    RValue_Release(result);
    if (method->compiled) {
        method->compiled(Object_AsCaller(SelfOfCall(*method, self)), Object_AsCaller(other), result, argc,
                         args);
        return result;
    }
    ArgumentCopies copies(argc);
    for (int index = 0; index < argc; ++index)
        RValue_CopyConstruct(copies[index], *args[index]);
    Call_ScriptFunction(self, other, result, method, argc, copies.Values());
    return result;
}

bool Call_ScriptFunctionValue(WZObjectBase* self, RValue& result, const RValue& callee, int argc,
                              RValue* args) {
    CScriptRef* method = RValue_GetMethod(callee);
    if (method) Call_ScriptFunction(self, self, result, method, argc, args);
    return method != nullptr;
}

// --- method values -----------------------------------------------------------------------------------------

namespace {

int DeclaredLength(const CScriptRef& method) {
    if (!method.Variables()) return 0;
    const RValue* length = method.FindVar(Variable_LengthId());
    return length && length->kind == VALUE_REAL ? Real_ToInt32(length->real) : 0;
}

// Arguments up to the length that a method declares. The callee may write to them, so those that the caller
// gave go back to it in the end.
class DeclaredArguments {
  public:
    DeclaredArguments(int declared, int given, RValue* givenValues)
        : block(std::max(declared, given)), given(given), givenValues(givenValues) {
        std::copy(givenValues, givenValues + given, block.Values());
    }
    ~DeclaredArguments() {
        std::copy(block.Values(), block.Values() + given, givenValues);
        for (int index = given; index < block.Count(); ++index)
            RValue_Free(block[index]);
    }
    DeclaredArguments(const DeclaredArguments&) = delete;
    DeclaredArguments& operator=(const DeclaredArguments&) = delete;

    int Count() const { return block.Count(); }
    RValue* Values() { return block.Values(); }

  private:
    ArgumentBlock block;
    int given;
    RValue* givenValues;
};

void RunCode(WZObjectBase* self, WZObjectBase* other, RValue& result, CCode* code, WZObjectBase* locals,
             int argc, RValue* args) {
    ProfilerMark mark(PROFILER_CODE, code->index);
    VM_ExecCall(code, self, other, &result, locals, argc, args);
}

void RunScript(WZObjectBase* self, WZObjectBase* other, RValue& result, CScriptRef& method, int argc,
               RValue* args) {
    CCode* code = method.script->code.get();
    const bool isClosure = RValue_GetKind(method.scope) == VALUE_OBJECT;
    const bool handsOutLocals = code->flags & (CODE_ARGUMENTS_OBJECT | CODE_KEEPS_LOCALS);
    // Any other function keeps its locals to itself and needs no struct for them.
    const bool needsLocals = isClosure || handsOutLocals;
    if (!needsLocals && DeclaredLength(method) <= argc)
        return RunCode(self, other, result, code, nullptr, argc, args);

    WZObjectBase* locals = needsLocals ? Locals_Create(std::max(GameCode.maxLocalCount, 1)) : nullptr;
    if (isClosure) locals->SetPrototype(method.scope.object);
    DeclaredArguments arguments(DeclaredLength(method), argc, args);
    if (code->flags & CODE_ARGUMENTS_OBJECT)
        JS_NewArgumentsObject(locals->GetOrAddVar(LOCALS_ARGUMENTS), RValue::Object(&method),
                              arguments.Count(), arguments.Values(), false);
    RunCode(self, other, result, code, locals, arguments.Count(), arguments.Values());
    if (locals && !handsOutLocals) WZObjectBase::Dispose(locals);
}

void RunBuiltin(CInstance* self, CInstance* other, RValue& result, const CScriptRef& method, int argc,
                RValue* args) {
    ArgumentBlock block(argc);
    std::copy(args, args + argc, block.Values());
    const ScopedChange current(CurrentBuiltin, Function_FindBuiltin(method.functionName));
    RunRoutine(method.builtin, result, self, other, argc, block.Values());
}

} // namespace

void Call_ScriptFunction(WZObjectBase* self, WZObjectBase* other, RValue& result, CScriptRef* method,
                         int argc, RValue* args) {
    self = SelfOfCall(*method, self);
    if (method->script) {
        RunScript(self, other, result, *method, argc, args);
    } else {
        OwnerScope owner(self);
        if (method->builtin)
            RunBuiltin(Object_AsCaller(self), Object_AsCaller(other), result, *method, argc, args);
        else if (method->compiled)
            method->compiled(Object_AsCaller(self), Object_AsCaller(other), result, argc,
                             ArgumentPointers(argc, args).Values());
    }
}
