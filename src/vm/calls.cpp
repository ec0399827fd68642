// Entering and leaving functions, and the calls that game code makes.
#include <algorithm>
#include <cstring>

#include "core/check.h"
#include "core/consoles.h"
#include "core/profiler_marks.h"
#include "script/builtin_functions.h"
#include "script/code.h"
#include "script/errors.h"
#include "script/game_code.h"
#include "script/methods.h"
#include "script/scripts.h"
#include "script/variables.h"
#include "value/arguments.h"
#include "value/collector/collector.h"
#include "value/conversions.h"
#include "value/ref_array.h"
#include "value/scoped_value.h"
#include "vm/builtin_arguments.h"
#include "vm/frame.h"
#include "vm/interpreter.h"
#include "vm/operators/operators.h"
#include "vm/steps/quick_calls.h"
#include "vm/steps/shortcuts.h"
#include "vm/steps/step_handlers.h"
#include "vm/upcalls.h"

// --- functions --------------------------------------------------------------------------------------------

VMFunction* VM_TranslateEntry(CCode& entry, const WZObjectBase* locals, VMWatchers watchers) {
    VMBuffer& buffer = *entry.buffer;
    buffer.Prepare(&entry);
    if (!buffer.decoded) return nullptr;
    const bool isShared = entry.flags & (CODE_ARGUMENTS_OBJECT | CODE_KEEPS_LOCALS);
    const bool holdsSomething = locals && (locals->prototype || locals->Variables());
    const auto place = isShared || holdsSomething ? VMLocalsPlace::inObject : VMLocalsPlace::inFrame;
    VMFunction* function = buffer.decoded->FunctionOf(entry, place, watchers);
    if (!locals && !watchers.Any()) buffer.usualForm = function;
    return function;
}

const VMCallTarget* VM_FindTarget(const CScript& script) {
    CCode* entry = script.code.get();
    const VMBuffer* buffer = entry ? entry->buffer.get() : nullptr;
    const VMFunction* function = buffer && buffer->size > 0 ? buffer->usualForm : nullptr;
    if (!function || function->localsInObject || VM_TraceCalls) return nullptr;
    script.target = {.generation = VM_CodeGeneration,
                     .isConstructor = (entry->flags & CODE_CONSTRUCTOR) != 0,
                     .mostSlots = function->argumentCount + VM_RECORD_SLOTS + function->slotCount,
                     .function = function,
                     .firstStep = function->steps.data(),
                     .entry = entry};
    return &script.target;
}

namespace {

void PrepareExtras(VMCallRecord& record, const VMCallee& callee) {
    if (callee.function->localsInObject) {
        VMCallExtras& extras = record.Extras();
        extras.ownsLocals = callee.ownsLocals || !callee.locals;
        extras.locals = callee.locals ? callee.locals : Locals_Create(std::max(GameCode.maxLocalCount, 1));
    }
    if (callee.swapsPrototype) VM_InheritStatics(record);
}

void ReleaseExtras(VMCallRecord& record) {
    VMCallExtras& extras = *record.extras;
    if (extras.heir) extras.heir->SetPrototype(extras.prototype);
    VM_FreeTries(extras);
    const bool isKept = record.entry && record.entry->flags & CODE_KEEPS_LOCALS;
    if (extras.ownsLocals && !isKept) WZObjectBase::Dispose(extras.locals);
    delete record.extras;
    record.extras = nullptr;
}

void ReleaseLocals(VMCallRecord& record) {
    for (int local = 0; local < record.function->localCount; ++local)
        VM_Drop(record.Local(local));
    if (record.extras) ReleaseExtras(record);
}

void ReleaseValues(RValue* values, int count) { VM_DropAll(values, values + count); }

} // namespace

void VM_InheritStatics(VMCallRecord& record) {
    if (!record.self) return;
    VMCallExtras& extras = record.Extras();
    extras.heir = record.self;
    extras.prototype = record.self->prototype;
    record.self->SetPrototype(CCode_GetMethodPrototype(record.entry));
}

VMCallRecord& VM_EnterFunction(VMExecFrame& frame, const VMCallee& callee, RValue* arguments,
                               int argumentCount) {
    const int missing = std::max(callee.function->argumentCount - argumentCount, 0);
    if (!VM_HasRoom(*callee.function, arguments - missing))
        VM_ReportStackOverflow(callee.entry ? callee.entry->Name() : "");
    VM_CompleteArguments(*callee.function, arguments, argumentCount);
    VMCallRecord& record = VM_PushRecord(frame, *callee.function, callee.entry, callee.self, callee.other,
                                         arguments, argumentCount);
    if (callee.function->localsInObject || callee.swapsPrototype) PrepareExtras(record, callee);
    return record;
}

void VM_AbandonValues(VMCallRecord& record, const VMStep* step, int highestSlot) {
    constexpr int BELOW = -static_cast<int>(sizeof(RValue) / sizeof(int64_t));
    for (const VMLiveSlots& slots : record.function->liveSets[record.function->OriginOf(step).live])
        for (int i = 0, slot = slots.first; i < slots.count; ++i, slot += BELOW)
            if (slot <= highestSlot) RValue_Release(record.Slot(slot));
}

void VM_LeaveFunction(VMExecFrame& frame, const VMStep* abandoned) {
    VMCallRecord& record = *frame.record;
    CHECK_RULE(record.marker == VM_CALL_MARKER, "no step writes below its function's slots");
    if (abandoned) VM_AbandonValues(record, abandoned, 0);
    ReleaseLocals(record);
    if (!record.caller) {
        frame.finished = true; // the arguments go back to whoever gave them
        return;
    }
    if (record.outer) return VM_LeaveOuterBuiltin(frame);
    ReleaseValues(record.arguments, record.argumentCount);
    VM_MakeInnermost(frame, *record.caller);
    if (frame.watchers.profiler && ProfilerEnabled) Profiler_Pop();
}

[[gnu::flatten]] const VMStep* VM_ReturnStep(VMExecFrame& frame, const VMStep* step) {
    RValue& place = frame.record->Slot(step->b);
    RValue result;
    VM_CopyValue(result, place);
    place = RValue::Undefined();
    const bool keepsResult = step->flags & VMSTEP_KEEPS_RESULT;
    if (frame.record->outer) {
        ReleaseLocals(*frame.record);
        return VM_ReturnToBuiltin(frame, result, keepsResult);
    }
    VM_LeaveFunction(frame, nullptr);
    if (frame.finished) {
        VM_FinishRun(frame, result, keepsResult);
        return &VM_StopStep;
    }
    const VMStep* call = frame.record->step;
    VM_PutResult(*frame.record, call, result);
    return call + 1;
}

// What code leaves on the stack at its end is its answer to the engine. A debugger's code answers so.
const VMStep* VM_KeepResultStep(VMExecFrame& frame, const VMStep* step) {
    VMCallRecord& record = *frame.record;
    if (record.outer) {
        RValue copy = ScopedValue::CopyOf(record.Slot(step->b)).Take();
        record.outer->SetScriptResult(copy);
    } else if (!record.caller && frame.result) {
        RValue_Assign(*frame.result, record.Slot(step->b));
    }
    return step + 1;
}

// --- scripts ----------------------------------------------------------------------------------------------

namespace {

const VMStep* FinishCall(VMExecFrame& frame, const VMStep* step, ScopedValue& result) {
    // Field by field, as many routines write it: the processor would stall at one load over two stores.
    uint32_t kind = result.kind;
    asm("" : "+r"(kind));
    RValue value;
    VM_PutValue(value, result.int64, result.flags, kind);
    VM_PutResult(*frame.record, step, value);
    result.kind = VALUE_UNDEFINED;
    return step + 1;
}

// Null when the script has no code to run.
VMFunction* FunctionOfScript(const CScript& script, const WZObjectBase* locals, VMWatchers watchers) {
    CCode* entry = script.code.get();
    if (!entry || !entry->buffer || entry->buffer->size == 0) return nullptr;
    return VM_FunctionOf(*entry, locals, watchers);
}

// Goes on in the script, or after the call when there is nothing to run. Takes over the arguments.
const VMStep* CallScript(VMExecFrame& frame, const VMStep* step, CScript* script, VMCallee callee,
                         RValue* arguments, int count) {
    if (!script) {
        ReleaseValues(arguments, count);
        VM_Error("call to non-existent script\n");
    }
    if (VM_TraceCalls) DebugConsole.Output("script call = %s\n", script->name.c_str());
    callee.entry = script->code.get();
    callee.function = FunctionOfScript(*script, callee.locals, frame.watchers);
    if (!callee.function) {
        ReleaseValues(arguments, count);
        frame.record->Slot(step->a) = RValue::Undefined();
        return step + 1;
    }
    callee.swapsPrototype = callee.entry->flags & CODE_CONSTRUCTOR;
    if (frame.watchers.profiler && ProfilerEnabled) Profiler_Push(PROFILER_CODE, callee.entry->index);
    VM_EnterFunction(frame, callee, arguments, count);
    return callee.function->steps.data();
}

// Every call instruction tells how many arguments it brings.
int ArgumentCount(const VMStep* step) { return step->word & 0xFFFF; }

// They end where the result will stand.
RValue* ArgumentsOf(VMExecFrame& frame, const VMStep* step, int count) {
    return &frame.record->Slot(step->a) + 1 - count;
}

} // namespace

const VMStep* VM_CallScriptStep(VMExecFrame& frame, const VMStep* step) {
    VMCallSite& site = *step->site;
    CScript* script = Script_Get(site.script);
    const int count = ArgumentCount(step);
    const VMCallee callee{.self = frame.record->self, .other = frame.record->other};
    const VMStep* next = CallScript(frame, step, script, callee, ArgumentsOf(frame, step, count), count);
    const VMCallTarget* target = frame.watchers.Any() ? nullptr : VM_TargetOf(script);
    if (target) site.target = *target; // the loop calls it by itself from now on
    return next;
}

const VMStep* VM_CallComputedStep(VMExecFrame& frame, const VMStep* step) {
    const ScopedValue id = VM_TakeOperand(*frame.record, step->b, step->flags & VMSTEP_FREES_B);
    const int script = Arg_GetInt32(&id, 0) - FIRST_SCRIPT_ID;
    const VMCallee callee{.self = frame.record->self, .other = frame.record->other};
    const int count = ArgumentCount(step) - 1; // the id was one of them
    return CallScript(frame, step, Script_Get(script), callee, ArgumentsOf(frame, step, count), count);
}

// --- built-in and extension functions ---------------------------------------------------------------------

[[gnu::flatten, gnu::noinline]] const VMStep* VM_CallBuiltinStep(VMExecFrame& frame, const VMStep* step) {
    VMCallRecord& record = *frame.record;
    const auto id = static_cast<uint32_t>(step->extra);
    ScopedValue result;
    if (id < BuiltinFunctions.size()) {
        const BuiltinFunction& function = BuiltinFunctions[id];
        ProfilerMark mark(PROFILER_BUILTIN, static_cast<int>(id));
        VMBuiltinArguments arguments(record, *step->builtin);
        VMBuiltinCall call(frame, function);
        function.routine(result, Object_AsCaller(record.self), Object_AsCaller(record.other),
                         arguments.Count(), arguments.Values());
    } else {
        VMBuiltinArguments unused(record, *step->builtin);
        Error_Raise("attempting to call invalid function with script index %d", step->extra);
    }
    if (ExceptionInFlight.unwinding) return &VM_StopStep; // the function was `throw`
    return FinishCall(frame, step, result);
}

const VMStep* VM_CallExtensionStep(VMExecFrame& frame, const VMStep* step) {
    const VMCallRecord& record = *frame.record;
    const int count = ArgumentCount(step);
    VMBuiltinArguments arguments(ArgumentsOf(frame, step, count), count);
    ScopedValue result;
    Extension_CallFunction(Object_AsCaller(record.self), Object_AsCaller(record.other),
                           step->extra - FIRST_EXTENSION_ID, count, arguments.Values(), result);
    if (ExceptionInFlight.unwinding) return &VM_StopStep; // no native exception crosses an extension
    return FinishCall(frame, step, result);
}

// --- method values ----------------------------------------------------------------------------------------

namespace {

// Makes a number that names a function a method value.
void BindNumber(ScopedValue& callee) {
    if (RValue_IsNumeric(callee)) Function_BindId(callee);
}

void ReportNoMethod(const RValue& callee) {
    if (callee.kind == VALUE_UNSET)
        Exception_ThrowReferenceError("Invalid callv target");
    else if (!BadReferencesIgnored)
        Error_Raise("Invalid callv target #2");
}

// The self of a call that is not bound to one.
WZObjectBase* SelfOfValue(const VMCallRecord& record, const RValue& value) {
    const uint32_t kind = RValue_GetKind(value);
    if (kind == VALUE_OBJECT || kind == VALUE_PTR) return value.object;
    if (kind == VALUE_UNDEFINED || kind == VALUE_UNSET) return nullptr;
    return Instance_FirstOfTarget(record.self, record.other, RValue_ToInt32(value));
}

// Arguments that the method was given beforehand go in front of the call's own.
void AddBoundArguments(const CScriptRef& method, RValue*& arguments, int& count) {
    if (!method.Variables()) return;
    const RValue* bound = method.FindVar(Code_Variable_Lookup("[[BoundArgs]]"));
    if (!bound || RValue_GetKind(*bound) != VALUE_ARRAY || !bound->array) return;
    if (arguments - VM_Stack.low < bound->array->length) VM_ReportStackOverflow(method.functionName);
    for (int i = bound->array->length - 1; i >= 0; --i)
        RValue_CopyConstruct(*--arguments, bound->array->items[i]);
    count += bound->array->length;
}

void AddDeclaredArguments(const CScriptRef& method, RValue*& arguments, int& count) {
    const RValue* length = method.FindVar(Variable_LengthId());
    const int declared = length && RValue_GetKind(*length) == VALUE_REAL ? Real_ToInt32(length->real) : 0;
    const int missing = declared - count;
    if (missing <= 0) return;
    if (arguments - VM_Stack.low < missing) VM_ReportStackOverflow(method.functionName);
    memmove(arguments - missing, arguments, count * sizeof(RValue));
    arguments -= missing;
    std::fill(arguments + count, arguments + count + missing, RValue::Undefined());
    count = declared;
}

const VMStep* CallMethodScript(VMExecFrame& frame, const VMStep* step, const CScriptRef& method,
                               const RValue& selfValue, RValue* arguments, int count) {
    VMCallee callee{.self = frame.record->self, .other = frame.record->other};
    // A closure: the variables of the function around it are the outer scope of its own.
    if (RValue_GetKind(method.scope) == VALUE_OBJECT && method.scope.object) {
        callee.locals = Locals_Create(std::max(GameCode.maxLocalCount, 1));
        callee.locals->SetPrototype(method.scope.object);
        callee.ownsLocals = true;
    }
    if (RValue_GetKind(method.boundSelf) == VALUE_OBJECT && method.boundSelf.object) {
        callee.self = method.boundSelf.object;
        AddBoundArguments(method, arguments, count);
    } else if (WZObjectBase* self = SelfOfValue(*frame.record, selfValue)) {
        callee.self = self;
    }
    AddDeclaredArguments(method, arguments, count);
    return CallScript(frame, step, method.script, callee, arguments, count);
}

} // namespace

const VMStep* VM_CallValueStep(VMExecFrame& frame, const VMStep* step) {
    VMCallRecord& record = *frame.record;
    RValue* values = &record.Slot(step->b);
    ScopedValue callee = ScopedValue::Owning(values[0]), self = ScopedValue::Owning(values[1]);
    RValue* arguments = values + 2;
    const int count = ArgumentCount(step);
    BindNumber(callee);
    CScriptRef* method = RValue_GetMethod(callee);
    if (method && method->script) return CallMethodScript(frame, step, *method, self, arguments, count);

    VMBuiltinArguments taken(arguments, count);
    ScopedValue result;
    if (!method) {
        ReportNoMethod(callee);
    } else if (!method->builtin && !method->compiled) {
        Error_Raise("Invalid callv target #1");
    } else {
        WZObjectBase* object = SelfOfValue(record, self);
        const bool isBound = RValue_GetKind(method->boundSelf) == VALUE_OBJECT && method->boundSelf.object;
        if (!object && !isBound) Error_Raise("Unable to get object for index %d\n", VM_ItemInt32(self));
        Call_ScriptFunction(object, record.other, result, method, count, taken.Values());
    }
    return FinishCall(frame, step, result);
}
