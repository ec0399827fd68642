#include "vm/steps/shortcuts.h"

#include "script/errors.h"
#include "script/game_code.h"
#include "script/methods.h"
#include "script/upcalls.h"
#include "script/variables.h"
#include "vm/steps/quick_calls.h"
#include "vm/steps/step_handlers.h"

namespace {

const RValue& Argument(const VMExecFrame& frame, const VMStep* step, int index) {
    return step->builtin->arguments[index].place.In(frame.record);
}

// For calls whose arguments held no references.
const VMStep* Answer(VMExecFrame& frame, const VMStep* step, const RValue& result) {
    VM_PutResult(*frame.record, step, result);
    return step + 1;
}

// --- functions that run a script ---

constexpr int OUTER_SLOTS = (sizeof(VMOuterBuiltin) + sizeof(RValue) - 1) / sizeof(RValue);

RValue* PlaceOfOuter(VMCallRecord& caller) {
    return caller.Slots() - caller.function->slotCount - OUTER_SLOTS;
}

// Deeper calls get a run of their own, so that the native stack ends an endless circle of constructors long
// before their structs fill the memory. No function's arguments and slots reach from here to the stack's end.
constexpr int DEEPEST_OUTER = 1 << 18; // values

// Null when the script needs a run of its own. It does while errors are suppressed, each of which ends a run.
const VMCallTarget* TargetOf(const VMExecFrame& frame, const CScript* script) {
    const bool isDeep = VM_Stack.high - frame.record->Slots() > DEEPEST_OUTER;
    return ErrorsSuppressed || isDeep ? nullptr : VM_TargetOf(script);
}

// The first argument named the script, the others are for it.
const VMStep* Run(VMExecFrame& frame, const VMStep* step, const VMCallTarget& found, WZObjectBase* self,
                  CScriptRef* constructor) {
    VMCallRecord& caller = *frame.record;
    VMBuiltinSite& site = *step->builtin;
    const VMCallTarget& target = *VM_AsLastTime(&found, site.lastTarget);
    const VMFunction& function = *target.function;
    const int given = static_cast<int>(site.arguments.size()) - 1;
    const int count = std::max(given, function.argumentCount);
    RValue* place = PlaceOfOuter(caller);
    RValue* arguments = place - count;
    for (int index = 0; index < given; ++index)
        VM_TakeArgument(caller, site.arguments[index + 1], arguments[index]);
    for (int index = given; index < count; ++index)
        arguments[index] = RValue::Undefined();
    auto* outer = new (place) VMOuterBuiltin(frame, BuiltinFunctions[step->extra], constructor, self);
    VM_PushRecord(frame, function, target.entry, self, caller.other, arguments, count).outer = outer;
    return target.firstStep;
}

CScriptRef* ConstructorOf(const RValue& named, uint32_t& place) {
    const CScript* script = VM_ScriptOfId(named);
    const RValue* value = script ? GlobalObject->variables.FindAgain(script->globalVariable, place) : &named;
    CScriptRef* method = value ? RValue_GetMethod(*value) : nullptr;
    return method && method->flags & OBJECT_CONSTRUCTOR ? method : nullptr;
}

[[gnu::flatten]] const VMStep* Construct(VMExecFrame& frame, const VMStep* step) {
    CScriptRef* constructor = ConstructorOf(Argument(frame, step, 0), step->builtin->place);
    const VMCallTarget* target = constructor ? TargetOf(frame, VM_PlainScriptOf(*constructor)) : nullptr;
    if (!target) return VM_CallBuiltinStep(frame, step);
    return Run(frame, step, *target, Struct_NewFor(*constructor), constructor);
}

[[gnu::flatten]] const VMStep* ExecuteScript(VMExecFrame& frame, const VMStep* step) {
    const VMCallTarget* target = TargetOf(frame, VM_ScriptOfId(Argument(frame, step, 0)));
    if (!target) return VM_CallBuiltinStep(frame, step);
    ErrorPending = false;
    return Run(frame, step, *target, frame.record->self, nullptr);
}

// There is something to do only the first time that a constructor runs.
const VMStep* CopyStatics(VMExecFrame& frame, const VMStep* step) {
    const WZObjectBase* self = frame.record->self;
    const bool isDone = self && self->prototype && self->prototype->FindVar(STATICS_READY_VARIABLE);
    if (!isDone || Argument(frame, step, 0).kind != VALUE_REAL) return VM_CallBuiltinStep(frame, step);
    return Answer(frame, step, RValue::Undefined());
}

// --- values ---

[[gnu::flatten]] const VMStep* MakeArray(VMExecFrame& frame, const VMStep* step) {
    const std::vector<VMBuiltinSite::Argument>& arguments = step->builtin->arguments;
    RefDynamicArrayOfRValue* array = RefDynamicArrayOfRValue_Create();
    if (!array->SetFirstLength(static_cast<int>(arguments.size()))) return VM_CallBuiltinStep(frame, step);
    RValue* item = array->items;
    for (const VMBuiltinSite::Argument& argument : arguments) {
        RValue& given = argument.place.In(frame.record);
        VM_CopyValue(*item, given);
        if (!VM_Admit(array, given, argument.isTaken)) {
            const OwnerScope owner(array);
            RValue_AddRef(*item);
            if (argument.isTaken) RValue_Free(given);
        }
        ++item;
    }
    return Answer(frame, step, RValue::Array(array));
}

[[gnu::flatten]] const VMStep* BindMethod(VMExecFrame& frame, const VMStep* step) {
    const RValue &target = Argument(frame, step, 0), &function = Argument(frame, step, 1);
    CScriptRef* method = RValue_GetMethod(function);
    const CScript* script = method ? method->script : VM_ScriptOfId(function);
    const bool isSelf = target.kind == VALUE_REAL && target.real == int{VMKIND_SELF} && frame.record->self;
    if (!script || (!isSelf && target.kind != VALUE_OBJECT && target.kind != VALUE_UNDEFINED))
        return VM_CallBuiltinStep(frame, step);
    WZObjectBase* self = isSelf ? frame.record->self : target.kind == VALUE_OBJECT ? target.object : nullptr;
    if (method && step->builtin->arguments[1].isNewMethod) { // method(self, function() { ... })
        method->boundSelf = self ? RValue::Object(self) : RValue::Unset();
        GC_WriteBarrier(method, self);
        return Answer(frame, step, RValue::Object(method));
    }
    RValue result;
    Method_BindScript(result, self, const_cast<CScript&>(*script));
    return Answer(frame, step, RValue::Object(result.object));
}

// --- keywords ---

const VMStep* Other(VMExecFrame& frame, const VMStep* step) {
    return Answer(frame, step, RValue::Object(frame.record->other));
}
const VMStep* Global(VMExecFrame& frame, const VMStep* step) {
    return Answer(frame, step, RValue::Object(GlobalObject));
}
const VMStep* CloseTry(VMExecFrame& frame, const VMStep* step) {
    VM_CloseTry();
    return Answer(frame, step, RValue::Undefined());
}

struct Shortcut {
    std::string_view builtin;
    int fewestArguments, mostArguments;
    VMHandler handler;
};
constexpr Shortcut SHORTCUTS[] = {
    {"@@NewZVLObject@@", 1, INT32_MAX, Construct},
    {"script_execute", 1, INT32_MAX, ExecuteScript},
    {"@@CopyStatic@@", 1, 1, CopyStatics},
    {"@@NewZVLArray@@", 0, INT32_MAX, MakeArray},
    {"method", 2, 2, BindMethod},
    {"@@Other@@", 0, 0, Other},
    {"@@Global@@", 0, 0, Global},
    {"@@try_unhook@@", 0, 0, CloseTry},
};

} // namespace

VMHandler VM_FindShortcut(std::string_view builtin, int argumentCount) {
    for (const auto& [name, fewest, most, handler] : SHORTCUTS)
        if (name == builtin && argumentCount >= fewest && argumentCount <= most) return handler;
    return nullptr;
}

bool VM_MakesMethod(const VMStep& step) {
    return step.kind == VMStepKind::CALL_SHORTCUT && step.builtin->shortcut == BindMethod;
}

[[gnu::flatten]] const VMStep* VM_ReturnToBuiltin(VMExecFrame& frame, RValue result, bool keepsResult) {
    VMCallRecord& record = *frame.record;
    if (!keepsResult) record.outer->SetScriptResult(result);
    record.outer->MoveResultTo(result);
    VM_LeaveOuterBuiltin(frame);
    VM_ClaimArray(result);
    return Answer(frame, frame.record->step, result);
}
