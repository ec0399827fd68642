// Variables of every scope, and the instructions for elements of arrays.
#include "script/variables.h"
#include "vm/frame.h"
#include "vm/operators/operators.h"
#include "vm/steps/step_handlers.h"
#include "vm/translator/translator.h"
#include "vm/upcalls.h"

// --- references -------------------------------------------------------------------------------------------

namespace {

// What is referred to is always an element. The other bit then says whether the array may grow for it.
bool HasIndex(uint32_t operand) { return !(operand & VMREF_NO_INDEX) || (operand & VMREF_WANTS_REFERENCE); }

} // namespace

uint32_t VMTranslator::ReferenceOperand() const {
    const bool hasOperand = code.At(position).OperandSize() > 0;
    return hasOperand ? code.Operand(position) : VMREF_NO_INDEX | VMREF_KIND_IN_WORD | VMREF_ID;
}

// A kind that is computed may turn out to take its target off the stack as well. Where there is a value that
// could be one, the code is translated both ways from here on.
void VMTranslator::ForkOnComputedKind(int itemsAbove) {
    const uint32_t operand = ReferenceOperand();
    if (operand & (VMREF_KIND_IN_WORD | VMREF_INSTANCE_ID)) return;
    const int place = static_cast<int>(stack.size()) - 1 - itemsAbove - HasIndex(operand);
    if (place < 1 || stack[place].place != VMItem::HOME || stack[place].width != 4) return;
    if (stack[place - 1].width != 16) return;

    hasForked = true;
    MaterialiseAll();
    VMItem& kind = stack[place];
    const int step = EmitGeneral(VM_JumpOnValueKindStep, 0, TemporarySlot(kind.home));
    kind.place = VMItem::CONSTANT;
    kind.constant = RValue::Int32(VMKIND_VALUE);
    JumpTo(StepAt(step), position);
    kind.place = VMItem::HOME;
}

VMTranslator::Reference VMTranslator::PopReference() {
    const VMInstruction instruction = code.At(position);
    Reference reference;
    reference.operand = ReferenceOperand();
    reference.hasIndex = HasIndex(reference.operand);
    if (reference.hasIndex) reference.index = Pop(VMTYPE_INT32);
    reference.kind = instruction.Short();
    if (!(reference.operand & VMREF_KIND_IN_WORD)) {
        const VMItem kind = Pop(VMTYPE_INT32);
        reference.kindOnStack = kind.place != VMItem::CONSTANT;
        reference.kind = VM_ItemInt32(kind.constant);
        reference.target = kind;
    }
    if (reference.operand & VMREF_INSTANCE_ID) reference.kind += FIRST_NAMED_VARIABLE;
    if (reference.kindOnStack) return reference;
    if (reference.kind == VMKIND_VALUE || reference.kind == VMKIND_KEY)
        reference.target = Pop(VMTYPE_VARIABLE);
    if (reference.kind == VMKIND_KEY) reference.key = Pop(VMTYPE_VARIABLE);
    return reference;
}

// Arguments that the function declares are always there; any others depend on the call.
int VMTranslator::FrameSlotOf(int kind, int id) {
    int argument = -1;
    if (kind == VMKIND_LOCAL && !function.localsInObject) return LocalSlot(id);
    if (kind == VMKIND_ARGUMENT || kind == VMKIND_BUILTIN) argument = id - BuiltIn_InstanceVarCount - 2;
    if (kind == VMKIND_BUILTIN && argument >= 16) return 0;
    if (kind == VMKIND_ARGUMENT_SLOT && (id >> 8 & 0xFF) == 0) argument = id & 0xFF;
    return argument >= 0 && argument < function.argumentCount ? VM_RECORD_SLOTS + argument : 0;
}

// A step that works out by itself whose variable is meant.
int VMTranslator::EmitAccess(VMHandler handler, Reference& reference, int value, int flags) {
    int b = 0, c = 0;
    const bool mayBeLocal = reference.kindOnStack || reference.kind == VMKIND_LOCAL_OR_SELF;
    if (mayBeLocal && !function.localsInObject) KeepVariable(LocalSlot(reference.Id()));
    if (reference.hasIndex) b = Operand(reference.index, 0, flags);
    if (reference.kindOnStack) {
        flags |= VMSTEP_KIND_IN_C;
        c = Operand(reference.target, 0, flags);
    } else if (reference.kind == VMKIND_KEY) {
        // The key follows its container, so that one slot tells of both.
        Materialise(reference.target);
        Materialise(reference.key);
        c = Operand(reference.target, VMSTEP_FREES_C, flags);
    } else if (reference.kind == VMKIND_VALUE) {
        c = Operand(reference.target, VMSTEP_FREES_C, flags);
    }
    const int step = EmitGeneral(handler, value, b, c, flags);
    StepAt(step).word = static_cast<uint32_t>(reference.kind);
    StepAt(step).extra = static_cast<int32_t>(reference.operand);
    return step;
}

// Variables of enclosing functions are reached through structs.
void VMTranslator::NeedLocalsObjectFor(const Reference& reference) const {
    if (reference.kindOnStack) return;
    const bool outerArgument = reference.kind == VMKIND_ARGUMENT_SLOT && (reference.Id() >> 8 & 0xFF) != 0;
    if (reference.kind == VMKIND_LOCALS_CHAIN || outerArgument) NeedLocalsObject();
}

// The step for a whole variable of one object that is known beforehand.
VMStepKind VMTranslator::QuickAccess(const Reference& reference, bool writes) const {
    if (reference.hasIndex || reference.kindOnStack) return VMStepKind::GENERAL;
    switch (reference.kind) {
    case VMKIND_VALUE:
        return writes ? VMStepKind::SET_MEMBER : VMStepKind::GET_MEMBER;
    case VMKIND_SELF:
        return writes ? VMStepKind::SET_SELF_MEMBER : VMStepKind::GET_SELF_MEMBER;
    case VMKIND_GLOBAL:
        return writes ? VMStepKind::SET_GLOBAL : VMStepKind::GET_GLOBAL;
    default:
        return VMStepKind::GENERAL;
    }
}

// --- reading ----------------------------------------------------------------------------------------------

void VMTranslator::TranslatePush() {
    const VMInstruction instruction = code.At(position);
    if (instruction.FirstType() != VMTYPE_VARIABLE) return PushOperand();
    ForkOnComputedKind(0);
    Reference reference = PopReference();
    if (!ReadFromFrame(reference)) TranslateRead(reference);
}

bool VMTranslator::ReadFromFrame(Reference& reference) {
    const int slot = reference.kindOnStack ? 0 : FrameSlotOf(reference.kind, reference.Id());
    if (slot == 0) return false;
    if (!reference.hasIndex) {
        PushVariable(slot);
    } else if (!reference.WantsReference()) {
        VMItem variable;
        variable.place = VMItem::VARIABLE;
        variable.slot = slot;
        GetElement(variable, reference.index);
    } else {
        SettleForEffects();
        KeepVariable(slot);
        int flags = 0;
        const int step = EmitGeneral(VM_ReferToElementStep, 0, slot, Operand(reference.index, 0, flags));
        StepAt(step).extra = static_cast<int32_t>(reference.operand);
        PushResult(step, 16).isReference = true;
    }
    return true;
}

void VMTranslator::TranslateRead(Reference& reference) {
    NeedLocalsObjectFor(reference);
    int flags = 0;
    const VMStepKind quick = QuickAccess(reference, false);
    if (quick != VMStepKind::GENERAL) {
        const int b = reference.kind == VMKIND_VALUE ? Operand(reference.target, VMSTEP_FREES_B, flags) : 0;
        const int step = Emit(quick, 0, b, 0, flags);
        StepAt(step).extra = reference.Id();
        PushResult(step, 16);
        return;
    }
    SettleForEffects();
    const int step = EmitAccess(reference.WantsReference() ? VM_ReferToVariableStep : VM_ReadVariableStep,
                                reference, 0, flags);
    PushResult(step, 16).isReference = reference.WantsReference();
}

void VMTranslator::TranslatePushNamed() {
    if (code.At(position).FirstType() != VMTYPE_VARIABLE) return PushOperand();
    const uint8_t opcode = code.At(position).Opcode();
    const int id = static_cast<int>(code.Operand(position) & VMREF_ID);
    const int kind = opcode == VMOP_PUSH_LOCAL    ? VMKIND_LOCAL
                     : opcode == VMOP_PUSH_GLOBAL ? VMKIND_GLOBAL
                                                  : VMKIND_BUILTIN;
    if (const int slot = FrameSlotOf(kind, id)) {
        PushVariable(slot);
        return;
    }
    int step;
    if (kind == VMKIND_GLOBAL) {
        step = Emit(VMStepKind::GET_GLOBAL);
    } else {
        SettleForEffects();
        step = EmitGeneral(kind == VMKIND_LOCAL ? VM_ReadLocalStep : VM_ReadBuiltinStep);
    }
    StepAt(step).extra = id;
    PushResult(step, 16);
}

// --- writing ----------------------------------------------------------------------------------------------

void VMTranslator::TranslatePop() {
    const VMInstruction instruction = code.At(position);
    const int form = instruction.FirstType(), valueType = instruction.SecondType();
    const bool valueOnTop = form == VMTYPE_INT32;
    if (form == VMTYPE_SHORT) return TranslateSwap();
    const bool hasNoValue = valueType == VMTYPE_DELETE || valueType == VMTYPE_UNDEFINED;
    const bool isValue = valueType != VMTYPE_FLOAT && valueType <= VMTYPE_STRING;
    if ((form != VMTYPE_VARIABLE && !valueOnTop) || (!isValue && (valueOnTop || !hasNoValue))) {
        SettleForEffects();
        EmitGeneral(VM_UnhandledStep);
        next = -1;
        return;
    }
    ForkOnComputedKind(valueOnTop ? 1 : 0);
    VMItem value;
    value.place = VMItem::CONSTANT;
    value.constant = RValue::Unset();
    value.home = Depth() + SPARE_HOMES;
    if (valueOnTop) value = PopStoredValue(true);
    Reference reference = PopReference();
    if (valueType == VMTYPE_DELETE) return TranslateDelete(reference);
    if (valueType == VMTYPE_UNDEFINED && !reference.kindOnStack && reference.kind == VMKIND_LOCALS_CHAIN &&
        reference.Id() != FIRST_NAMED_VARIABLE) {
        // This form clears the function's own variable, and never one of those around it.
        reference.kind = VMKIND_LOCAL;
        value.constant = RValue::Undefined();
    }
    if (!valueOnTop && !hasNoValue) value = PopStoredValue(false);
    TranslateWrite(reference, value);
}

VMItem VMTranslator::PopStoredValue(bool valueOnTop) {
    const int type = code.At(position).SecondType();
    VMItem value = Pop(type);
    if (type == VMTYPE_VARIABLE) return value;
    // Only here a large integer may lose its kind.
    if (type == VMTYPE_INT64 && valueOnTop)
        return Converted(Converted(value, type, VMTYPE_DOUBLE), VMTYPE_DOUBLE, VMTYPE_VARIABLE);
    return Converted(value, type, VMTYPE_VARIABLE);
}

void VMTranslator::TranslateWrite(Reference& reference, VMItem& value) {
    const int slot = reference.kindOnStack ? 0 : FrameSlotOf(reference.kind, reference.Id());
    if (slot != 0 && reference.hasIndex) return SetElement(slot, reference.index, value);
    if (slot != 0) return StoreInVariable(value, slot);
    NeedLocalsObjectFor(reference);

    SettleForEffects();
    int flags = 0;
    const int a = Operand(value, VMSTEP_FREES_A, flags);
    const VMStepKind quick = reference.WantsReference() ? VMStepKind::GENERAL : QuickAccess(reference, true);
    if (quick == VMStepKind::GENERAL) {
        EmitAccess(VM_WriteVariableStep, reference, a, flags);
        return;
    }
    const int b = reference.kind == VMKIND_VALUE ? Operand(reference.target, VMSTEP_FREES_B, flags) : 0;
    StepAt(Emit(quick, a, b, 0, flags)).extra = reference.Id();
}

void VMTranslator::TranslateDelete(Reference& reference) {
    NeedLocalsObjectFor(reference);
    SettleForEffects();
    const int step = EmitAccess(VM_DeleteVariableStep, reference, 0, 0);
    PushResult(step, 16).isTruth = true;
}

// --- elements ---------------------------------------------------------------------------------------------

// An index that was only just made an integer is read from where it came from, which saves that step.
int VMTranslator::IndexOperand(VMItem& index, int& flags) {
    const int last = static_cast<int>(function.steps.size()) - 1;
    const bool isConversion = index.place == VMItem::HOME && index.producer == last && last >= 0 &&
                              StepAt(last).kind == VMStepKind::UNARY &&
                              StepAt(last).word == VM_ConversionWord(VMTYPE_VARIABLE, VMTYPE_INT32);
    if (!isConversion) return Operand(index, 0, flags);
    const VMStep conversion = StepAt(last);
    function.steps.pop_back();
    function.origins.pop_back();
    while (!function.pendingReads.empty() && function.pendingReads.back().step == last) {
        const VMPendingRead read = function.pendingReads.back();
        function.pendingReads.pop_back();
        if (read.slot != conversion.b) continue;
        takenReads.push_back(read);
        SetVerified(read.slot, false);
    }
    if (conversion.flags & VMSTEP_FREES_B) flags |= VMSTEP_FREES_C;
    return conversion.b;
}

// An array, or a reference to one.
VMItem VMTranslator::PopContainer() {
    const VMItem container = PopItem();
    if (container.width != 16) Fail("an instruction that takes half a value from the stack");
    return container;
}

void VMTranslator::GetElement(VMItem container, VMItem index) {
    int flags = 0;
    const int c = IndexOperand(index, flags);
    const int b = Operand(container, VMSTEP_FREES_B, flags);
    PushResult(Emit(VMStepKind::GET_ELEMENT, 0, b, c, flags), 16);
}

void VMTranslator::SetElement(int slot, VMItem index, VMItem value) {
    int flags = 0;
    const int c = IndexOperand(index, flags);
    KeepVariable(slot);
    const int a = Operand(value, VMSTEP_FREES_A, flags);
    Emit(VMStepKind::SET_ELEMENT, a, slot, c, flags);
    SetVerified(slot); // an array now, whatever it was
}

void VMTranslator::TranslateBreak() {
    const int kind = code.At(position).Short();
    switch (kind) {
    case VMBREAK_STOP:           // the debugger is asked before every instruction
    case VMBREAK_SAVE_REFERENCE: // references know their array by themselves
    case VMBREAK_RESTORE_REFERENCE:
        return;
    case VMBREAK_PUSH_ELEMENT: {
        const VMItem index = Pop(VMTYPE_INT32);
        return GetElement(PopContainer(), index);
    }
    case VMBREAK_POP_ELEMENT: {
        SettleForEffects();
        VMItem index = Pop(VMTYPE_INT32), container = PopContainer(), value = Pop(VMTYPE_VARIABLE);
        int flags = 0;
        const int c = Operand(index, 0, flags), a = Operand(value, VMSTEP_FREES_A, flags);
        EmitGeneral(VM_SetReferencedElementStep, a, Operand(container, VMSTEP_FREES_B, flags), c, flags);
        return;
    }
    case VMBREAK_PUSH_ARRAY: {
        SettleForEffects();
        VMItem index = Pop(VMTYPE_INT32), container = PopContainer();
        int flags = 0;
        const int c = Operand(index, 0, flags), b = Operand(container, VMSTEP_FREES_B, flags);
        PushResult(EmitGeneral(VM_DescendStep, 0, b, c, flags), 16).isReference = true;
        return;
    }
    case VMBREAK_SET_OWNER: {
        VMItem owner = Pop(VMTYPE_INT32);
        int flags = 0;
        const bool isConstant = owner.place == VMItem::CONSTANT;
        const int b = isConstant ? 0 : Operand(owner, 0, flags);
        StepAt(Emit(VMStepKind::SET_OWNER, 0, b)).payload = VM_ItemInt32(owner.constant);
        return;
    }
    default:
        break;
    }
    SettleForEffects();
    if (kind == VMBREAK_CHECK_INDEX || kind == VMBREAK_IS_NULLISH) {
        const int width = kind == VMBREAK_CHECK_INDEX ? 4 : 16;
        if (stack.empty() || stack.back().width != width) Fail("an instruction that looks at half a value");
        int flags = 0;
        const int b = Operand(stack.back(), 0, flags);
        const int step =
            EmitGeneral(kind == VMBREAK_CHECK_INDEX ? VM_CheckIndexStep : VM_IsNullishStep, 0, b);
        if (kind == VMBREAK_IS_NULLISH) PushResult(step, 4).isTruth = true;
    } else if (kind == VMBREAK_IS_STATIC_READY) {
        PushResult(EmitGeneral(VM_IsStaticReadyStep), 4).isTruth = true;
    } else if (kind == VMBREAK_SET_STATIC_READY) {
        EmitGeneral(VM_SetStaticReadyStep);
    } else {
        EmitGeneral(VM_UnhandledStep);
        next = -1;
    }
}
