// Calls, returns, try blocks and with-blocks.
#include <algorithm>

#include "script/builtin_functions.h"
#include "vm/frame.h"
#include "vm/operators/operators.h"
#include "vm/steps/shortcuts.h"
#include "vm/steps/step_handlers.h"
#include "vm/translator/translator.h"
#include "vm/upcalls.h"

// --- calls ------------------------------------------------------------------------------------------------

void VMTranslator::TranslateCall() {
    const VMInstruction instruction = code.At(position);
    const int count = instruction.word & 0xFFFF;
    if (instruction.FirstType() == VMTYPE_INT32)
        return CallFunction(static_cast<int>(code.Operand(position)), count);
    SettleForEffects();
    EmitGeneral(VM_UnhandledStep);
    next = -1;
}

void VMTranslator::CallFunction(int id, int count) {
    if (code.OpensTry(position) && stack.size() >= 2) return OpenTry(id);
    if (id < FIRST_SCRIPT_ID) {
        PushResult(EmitBuiltinCall(id, count), 16);
        // The exception goes on from here, and what follows does not expect it on the stack.
        if (EndsEnteredFinally()) TranslateExit();
        return;
    }
    SettleForEffects();
    if (id == VM_SCRIPT_ON_STACK) {
        VMItem script = Pop(VMTYPE_VARIABLE);
        int flags = 0;
        const int b = Operand(script, VMSTEP_FREES_B, flags);
        PopArguments(count - 1);
        takenHomes.clear(); // from here on they belong to the call
        PushResult(EmitGeneral(VM_CallComputedStep, 0, b, 0, flags), 16);
        return;
    }
    if (id < FIRST_EXTENSION_ID) {
        PopArguments(count);
        function.sites.push_back(std::make_unique<VMCallSite>(VMCallSite{.script = id - FIRST_SCRIPT_ID}));
        const int step = Emit(VMStepKind::CALL_SCRIPT);
        StepAt(step).site = function.sites.back().get();
        StepAt(step).extra = count;
        PushResult(step, 16);
        return;
    }
    PopArguments(count);
    const int step = EmitGeneral(VM_CallExtensionStep);
    StepAt(step).extra = id;
    PushResult(step, 16);
}

namespace {

// The steps for lists and grids have their second argument in c.
bool TakesIndexFromSlot(QuickStep step) { return step >= QuickStep::LIST_GET && step <= QuickStep::GRID_SET; }

// Both lists have these steps in one order.
VMStepKind KindOf(QuickStep step) {
    constexpr int FIRST =
        static_cast<int>(VMStepKind::ARRAY_LENGTH) - static_cast<int>(QuickStep::ARRAY_LENGTH);
    return static_cast<VMStepKind>(FIRST + static_cast<int>(step));
}

// Answers the kind of step that makes the call.
VMStepKind AdoptQuickForm(VMBuiltinSite& site, const QuickForm& form) {
    const int count = static_cast<int>(site.arguments.size());
    site.quick = form.quick;
    if (count > MOST_QUICK_ARGUMENTS) return VMStepKind::CALL_QUICK_MANY;
    int16_t* taken = site.taken;
    for (int index = 0; index < count; ++index)
        if (site.arguments[index].isTaken && form.MayHoldReference(index))
            *taken++ = site.arguments[index].slot;
    if (form.step != QuickStep::NONE && site.arguments[0].slot) return KindOf(form.step);
    return static_cast<VMStepKind>(static_cast<int>(VMStepKind::CALL_QUICK_1) + count - 1);
}

} // namespace

int VMTranslator::EmitBuiltinCall(int id, int count) {
    if (count > static_cast<int>(stack.size())) Fail(MISSING_ARGUMENTS);
    std::vector<VMItem> arguments;
    for (int index = 0; index < count; ++index) {
        CheckWidth(stack.back(), VMTYPE_VARIABLE, NO_VARIABLE, index);
        arguments.push_back(Pop(VMTYPE_VARIABLE));
    }
    SettleForEffects();

    VMBuiltinSite& site = *function.builtinSites.emplace_back(std::make_unique<VMBuiltinSite>());
    const BuiltinFunction* builtin =
        id >= 0 && id < static_cast<int>(BuiltinFunctions.size()) ? &BuiltinFunctions[id] : nullptr;
    const QuickForm* form =
        builtin && !function.watchers.profiler ? Function_FindQuickForm(builtin->routine, count) : nullptr;
    if (form && TakesIndexFromSlot(form->step) && arguments[1].place == VMItem::CONSTANT)
        Materialise(arguments[1]);
    for (VMItem& argument : arguments) {
        if (argument.place == VMItem::CONSTANT) {
            site.arguments.push_back({.constant = argument.constant});
        } else {
            const bool isNewMethod = argument.place == VMItem::HOME && argument.producer >= 0 &&
                                     VM_MakesMethod(StepAt(argument.producer));
            int isTaken = 0;
            const auto slot = static_cast<int16_t>(Operand(argument, 1, isTaken));
            site.arguments.push_back({slot, isTaken != 0, isNewMethod});
        }
    }
    VMStepKind kind = form ? AdoptQuickForm(site, *form) : VMStepKind::CALL_BUILTIN;
    if (builtin && !function.watchers.Any()) site.shortcut = VM_FindShortcut(builtin->name, count);
    if (site.shortcut) kind = VMStepKind::CALL_SHORTCUT;
    const bool takesReferences = site.taken[0] != 0;
    if (count == 0 && code.Calls(position, "@@This@@") && !function.watchers.profiler)
        kind = VMStepKind::CALL_THIS;
    const int b = site.quick ? site.arguments[0].slot : 0,
              c = site.quick && count > 1 ? site.arguments[1].slot : 0;
    const int step = Emit(kind, 0, b, c, takesReferences ? VMSTEP_FREES_B : 0);
    StepAt(step).builtin = &site;
    StepAt(step).extra = id;
    // The arguments are gone, and must not count as values that the next steps hold.
    takenHomes.clear();
    return step;
}

void VMTranslator::TranslateCallValue() {
    const VMInstruction instruction = code.At(position);
    SettleForEffects();
    if (instruction.FirstType() != VMTYPE_VARIABLE) {
        EmitGeneral(VM_UnhandledStep);
        next = -1;
        return;
    }
    // The callee and its self stand in front of the arguments, in one row with them.
    const int count = instruction.word & 0xFFFF;
    PopArguments(count + 2);
    const int callee = TemporarySlot(Depth() + count + 1);
    const int step = function.watchers.Any() ? EmitGeneral(VM_CallValueStep, 0, callee)
                                             : Emit(VMStepKind::CALL_VALUE, 0, callee);
    StepAt(step).extra = count;
    PushResult(step, 16);
}

// --- try blocks -------------------------------------------------------------------------------------------

void VMTranslator::OpenTry(int id) {
    SettleForEffects();
    VMItem catches = Pop(VMTYPE_VARIABLE), finallies = Pop(VMTYPE_VARIABLE);
    if (catches.place != VMItem::CONSTANT || finallies.place != VMItem::CONSTANT)
        Fail("a try block whose handlers are not known beforehand");
    DropLeftExceptions();
    MaterialiseAll(); // the handlers find them there
    PushConstant(finallies.constant, 16);
    PushConstant(catches.constant, 16);
    const int step = EmitBuiltinCall(id, 2);
    NoteHandler(step, catches, false);
    NoteHandler(step, finallies, true);
    PushResult(step, 16).producer = -1; // the step must keep this slot, where handlers find the exception
}

// A handler finds the exception on top of what lay on the stack when the try block was opened.
void VMTranslator::NoteHandler(int step, const VMItem& positionItem, bool isFinally) {
    const int handler = VM_ItemInt32(positionItem.constant);
    if (handler == -1) return;
    if (!code.IsInstruction(handler)) Fail("a try block with a handler where no instruction begins");
    Block block{handler, CurrentShape()};
    Add(block.second, {.width = 16, .finallyBlock = isFinally ? handler : -1});
    setLocals.Arrive(handler, verified);
    handlers.push_back({static_cast<int>(function.handlers.size()), block});
    function.handlers.push_back({step, handler, -1});
    if (!blocks.count(block)) waiting.push_back(block);
    deepest = std::max(deepest, Depth() + 1);
}

// Finally code that the normal way shares cannot pop the exception before it jumps out of the block. In a
// loop these would pile up.
void VMTranslator::DropLeftExceptions() {
    while (!stack.empty() && stack.back().finallyBlock >= 0) {
        const int begin = stack.back().finallyBlock;
        if (position >= begin && position < code.FinallyEnd(begin)) return;
        Discard(PopItem());
        takenHomes.clear();
    }
}

bool VMTranslator::EndsEnteredFinally() const {
    return std::any_of(stack.begin(), stack.end(), [this](const VMItem& item) {
        return item.finallyBlock >= 0 && code.FinallyEnd(item.finallyBlock) == position;
    });
}

// --- returns ----------------------------------------------------------------------------------------------

void VMTranslator::TranslateReturn() {
    SettleForEffects();
    const int type = code.At(position).word >> 16 & 0xFF;
    next = -1;
    if (type == VMTYPE_SHORT || VM_ItemWidth(type) == 0) {
        VMItem undefined;
        undefined.place = VMItem::CONSTANT;
        undefined.home = Depth();
        return EmitReturn(undefined, 0);
    }
    VMItem value = Pop(type);
    if (type != VMTYPE_VARIABLE) value = Converted(value, type, VMTYPE_VARIABLE);
    EmitReturn(value, 0);
}

void VMTranslator::TranslateExit() {
    SettleForEffects();
    next = -1;
    VMItem undefined;
    undefined.place = VMItem::CONSTANT;
    undefined.home = Depth();
    EmitReturn(undefined, VMSTEP_KEEPS_RESULT);
}

// The code ends without a return: its caller gets a 0, and the engine whatever is left on the stack.
void VMTranslator::TranslateEnd() {
    SettleForEffects();
    if (!stack.empty() && stack.back().width != WITH_RECORD_WIDTH && !stack.back().isReference) {
        int flags = 0;
        const int b = Operand(stack.back(), 0, flags);
        EmitGeneral(VM_KeepResultStep, 0, b);
    }
    VMItem zero;
    zero.place = VMItem::CONSTANT;
    zero.constant = RValue::Real(0);
    zero.home = Depth();
    EmitReturn(zero, VMSTEP_KEEPS_RESULT);
}

void VMTranslator::EmitReturn(VMItem& value, int flags) {
    // An argument belongs to the caller, who may look at it again.
    if (value.place == VMItem::VARIABLE && value.slot > 0) Materialise(value);
    while (!stack.empty()) {
        VMItem abandoned = PopItem();
        if (abandoned.width == WITH_RECORD_WIDTH) abandoned.home += WITH_RECORD_SLOTS - 1;
        Discard(abandoned);
    }
    int unused = 0;
    const int b = Operand(value, 0, unused);
    takenHomes.clear();
    if (function.watchers.profiler)
        EmitGeneral(VM_ReturnStep, 0, b, 0, flags);
    else
        Emit(VMStepKind::RETURN, 0, b, 0, flags);
}

// --- with-blocks ------------------------------------------------------------------------------------------

void VMTranslator::TranslatePushEnv() {
    const VMInstruction instruction = code.At(position);
    SettleForEffects();
    const bool isStruct = instruction.word & 0x800000;
    VMItem target = Pop(isStruct ? VMTYPE_VARIABLE : VMTYPE_INT32);
    bool isValue = isStruct;
    if (!isStruct && target.place == VMItem::CONSTANT && VM_ItemInt32(target.constant) == VMKIND_VALUE) {
        target = Pop(VMTYPE_VARIABLE);
        isValue = true;
    }
    MaterialiseAll();
    int flags = isValue ? VMSTEP_KIND_IN_C : 0;
    const int b = Operand(target, VMSTEP_FREES_B, flags);
    const int step = EmitGeneral(VM_PushEnvStep, 0, b, 0, flags);
    PushResult(step, WITH_RECORD_WIDTH);
    JumpTo(StepAt(step), position + instruction.BranchBytes());
}

void VMTranslator::TranslatePopEnv() {
    const VMInstruction instruction = code.At(position);
    if (stack.empty() || stack.back().width != WITH_RECORD_WIDTH)
        FailOverTop("the end of a with-block that was not begun");
    MaterialiseAll();
    const int record = TemporarySlot(stack.back().home);
    if ((instruction.word >> 16 & 0xFF) == 0xF0) {
        EmitGeneral(VM_LeaveEnvStep, record);
    } else {
        JumpTo(StepAt(EmitGeneral(VM_PopEnvStep, record)), position + instruction.BranchBytes());
    }
    stack.pop_back();
}
