// Variables of every scope, and the instructions for elements of arrays.
#include <algorithm>

#include "script/builtin_variables.h"
#include "script/variables.h"
#include "vm/frame.h"
#include "vm/operators/operators.h"
#include "vm/steps/step_handlers.h"
#include "vm/translator/translator.h"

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
    if (place < 1 || stack[place].place == VMItem::CONSTANT || stack[place].width != 4) return;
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
    if (reference.hasIndex) reference.index = Pop(VMTYPE_INT32, VMOperandUse::index);
    reference.kind = instruction.Short();
    if (!(reference.operand & VMREF_KIND_IN_WORD)) {
        const VMItem kind = Pop(VMTYPE_INT32, VMOperandUse::target);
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

// A step that works out by itself whose variable is meant. The handler is for the general kind.
int VMTranslator::EmitAccess(VMStepKind kind, VMHandler handler, Reference& reference, int value, int flags) {
    int b = 0, c = 0;
    const bool mayBeLocal = reference.kindOnStack || reference.kind == VMKIND_LOCAL_OR_SELF;
    if (mayBeLocal && !function.localsInObject) KeepVariable(LocalSlot(reference.Id()));
    if (reference.hasIndex) b = reference.rawIndex ? reference.rawIndex : Operand(reference.index, 0, flags);
    flags |= reference.indexFlags;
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
    const int step = kind == VMStepKind::GENERAL ? EmitGeneral(handler, value, b, c, flags)
                                                 : Emit(kind, value, b, c, flags);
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

// The step for a whole variable of one object that is known beforehand; the general kind when there is none.
VMStepKind VMTranslator::MemberStepKind(const Reference& reference, bool writes) const {
    using enum VMStepKind;
    if (reference.hasIndex || reference.kindOnStack) return GENERAL;
    switch (reference.kind) {
    case VMKIND_VALUE:
        return writes ? SET_MEMBER : GET_MEMBER;
    case VMKIND_SELF:
        if (reference.Id() < BuiltIn_InstanceVarCount) return writes ? SET_SELF_BUILTIN : GET_SELF_BUILTIN;
        return writes ? SET_SELF_MEMBER : GET_SELF_MEMBER;
    case VMKIND_OTHER:
        return writes ? SET_OTHER_MEMBER : GET_OTHER_MEMBER;
    case VMKIND_GLOBAL:
        return writes ? SET_GLOBAL : GET_GLOBAL;
    case VMKIND_STATIC:
        return writes ? SET_STATIC : GET_STATIC;
    default:
        return GENERAL;
    }
}

int VMTranslator::EmitMemberStep(VMStepKind kind, Reference& reference, int value, int flags) {
    const int b = reference.kind == VMKIND_VALUE ? Operand(reference.target, VMSTEP_FREES_B, flags) : 0;
    const int step = Emit(kind, value, b, 0, flags);
    StepAt(step).word = static_cast<uint32_t>(reference.kind);
    StepAt(step).extra = reference.Id();
    return step;
}

// The same for elements, and for the variables of other objects.
VMStepKind VMTranslator::VariableStepKind(const Reference& reference, bool writes) const {
    using enum VMStepKind;
    constexpr int OF_OBJECTS[] = {VMKIND_SELF,    VMKIND_OTHER, VMKIND_GLOBAL,
                                  VMKIND_BUILTIN, VMKIND_VALUE, VMKIND_STATIC};
    const bool isOfObject = reference.kind >= 0 || std::ranges::count(OF_OBJECTS, reference.kind);
    if (reference.kindOnStack || !isOfObject) return GENERAL;
    if (reference.WantsReference()) return writes ? GENERAL : REFER_TO_VARIABLE_ELEMENT;
    if (reference.hasIndex) return writes ? SET_VARIABLE_ELEMENT : GET_VARIABLE_ELEMENT;
    return writes ? SET_VARIABLE : GET_VARIABLE;
}

void VMTranslator::FoldIndex(Reference& reference) {
    if (reference.hasIndex)
        reference.rawIndex = TakeBackConversion(reference.index, VMSTEP_FREES_B, reference.indexFlags);
}

// --- reading ----------------------------------------------------------------------------------------------

void VMTranslator::TranslatePush() {
    const VMInstruction instruction = code.At(position);
    if (instruction.FirstType() != VMTYPE_VARIABLE) return PushOperand();
    ForkOnComputedKind(0);
    Reference reference = PopReference();
    if (!ReadFromFrame(reference) && !ReadArgument(reference)) TranslateRead(reference);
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
        int flags = 0;
        const int c = IndexOperand(reference.index, flags);
        SettleForEffects();
        KeepVariable(slot);
        const int step = Emit(VMStepKind::REFER_TO_ELEMENT, 0, slot, c, flags);
        StepAt(step).extra = static_cast<int32_t>(reference.operand);
        PushResult(step, 16).isReference = true;
    }
    return true;
}

// argument[n], or argument0 and its kin where the function declares fewer.
bool VMTranslator::ReadArgument(Reference& reference) {
    if (reference.kindOnStack || reference.kind != VMKIND_ARGUMENT || reference.WantsReference())
        return false;
    const int number = reference.Id() - BuiltIn_InstanceVarCount - 2;
    if (reference.hasIndex ? number != -1 : number < 0) return false;
    FoldIndex(reference);
    SettleForEffects();
    const int step = EmitAccess(VMStepKind::GET_ARGUMENT, nullptr, reference, 0, 0);
    StepAt(step).place = static_cast<uint32_t>(number);
    PushResult(step, 16);
    return true;
}

void VMTranslator::TranslateRead(Reference& reference) {
    NeedLocalsObjectFor(reference);
    if (const VMStepKind kind = MemberStepKind(reference, false); kind != VMStepKind::GENERAL) {
        PushResult(EmitMemberStep(kind, reference, 0, 0), 16);
        return;
    }
    const VMStepKind kind = VariableStepKind(reference, false);
    if (kind != VMStepKind::GENERAL) FoldIndex(reference);
    SettleForEffects();
    const VMHandler handler = reference.WantsReference() ? VM_ReferToVariableStep : VM_ReadVariableStep;
    const int step = EmitAccess(kind, handler, reference, 0, 0);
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
    if (kind == VMKIND_BUILTIN && id == Variable_BuiltIn_Find("undefined")) {
        PushConstant(RValue::Undefined(), 16);
        return;
    }
    int step;
    if (kind == VMKIND_GLOBAL) {
        step = Emit(VMStepKind::GET_GLOBAL);
        StepAt(step).word = static_cast<uint32_t>(kind);
    } else if (kind == VMKIND_BUILTIN && id == Variable_BuiltIn_Find("argument_count")) {
        step = Emit(VMStepKind::GET_ARGUMENT_COUNT);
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
    if (valueType == VMTYPE_UNDEFINED) setLocals.Distrust(); // a handler cannot tell if it came to this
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

// Whether the instruction there does just that, and can only be reached from the one before it.
bool VMTranslator::StoresInLocal(int place, int slot) const {
    if (place >= code.Size() || code.IsTarget(place) || function.watchers.debugger) return false;
    const VMInstruction instruction = code.At(place);
    return instruction.Opcode() == VMOP_POP && instruction.FirstType() == VMTYPE_VARIABLE &&
           instruction.SecondType() == VMTYPE_VARIABLE && instruction.Short() == VMKIND_LOCAL &&
           instruction.OperandSize() > 0 &&
           code.Operand(place) == (VMREF_NO_INDEX | VMREF_KIND_IN_WORD | function.localIds[-1 - slot]);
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

    const VMStepKind memberKind = MemberStepKind(reference, true), kind = VariableStepKind(reference, true);
    if (kind != VMStepKind::GENERAL) FoldIndex(reference);
    SettleForEffects();
    int flags = 0;
    const int a = Operand(value, VMSTEP_FREES_A, flags);
    if (memberKind != VMStepKind::GENERAL)
        EmitMemberStep(memberKind, reference, a, flags);
    else
        EmitAccess(kind, VM_WriteVariableStep, reference, a, flags);
}

void VMTranslator::TranslateDelete(Reference& reference) {
    NeedLocalsObjectFor(reference);
    SettleForEffects();
    const int step = EmitAccess(VMStepKind::GENERAL, VM_DeleteVariableStep, reference, 0, 0);
    PushResult(step, 16).isTruth = true;
}

// --- elements ---------------------------------------------------------------------------------------------

// An index that was only just made an integer is read from where it came from, which saves that step. Answers
// that slot, or 0.
int VMTranslator::TakeBackConversion(const VMItem& index, int freesFlag, int& flags) {
    const int last = static_cast<int>(function.steps.size()) - 1;
    if (index.place != VMItem::HOME || index.producer != last || last < 0 ||
        StepAt(last).kind != VMStepKind::TO_INTEGER)
        return 0;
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
    if (conversion.flags & VMSTEP_FREES_B)
        flags |= freesFlag;
    else
        std::erase(takenHomes, index.home); // nothing is written there now
    return conversion.b;
}

int VMTranslator::IndexOperand(VMItem& index, int& flags) {
    const int slot = TakeBackConversion(index, VMSTEP_FREES_C, flags);
    return slot ? slot : Operand(index, 0, flags);
}

// An array, or a reference to one.
VMItem VMTranslator::PopContainer() {
    const VMItem container = PopItem();
    CheckWidth(container, VMTYPE_VARIABLE);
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
        const VMItem index = Pop(VMTYPE_INT32, VMOperandUse::index);
        return GetElement(PopContainer(), index);
    }
    case VMBREAK_POP_ELEMENT: {
        VMItem index = Pop(VMTYPE_INT32, VMOperandUse::index), container = PopContainer();
        VMItem value = Pop(VMTYPE_VARIABLE);
        int flags = 0;
        const int c = IndexOperand(index, flags);
        SettleForEffects();
        const int a = Operand(value, VMSTEP_FREES_A, flags), b = Operand(container, VMSTEP_FREES_B, flags);
        Emit(VMStepKind::SET_REFERENCED_ELEMENT, a, b, c, flags);
        return;
    }
    case VMBREAK_PUSH_ARRAY: {
        SettleForEffects();
        VMItem index = Pop(VMTYPE_INT32, VMOperandUse::index), container = PopContainer();
        int flags = 0;
        const int c = Operand(index, 0, flags), b = Operand(container, VMSTEP_FREES_B, flags);
        PushResult(Emit(VMStepKind::DESCEND, 0, b, c, flags), 16).isReference = true;
        return;
    }
    case VMBREAK_SET_OWNER: {
        VMItem owner = Pop(VMTYPE_INT32);
        int flags = 0;
        const bool isConstant = owner.place == VMItem::CONSTANT;
        // Any struct can own arrays, under its address.
        if (owner.producer >= 0 && StepAt(owner.producer).kind == VMStepKind::TO_INTEGER)
            StepAt(owner.producer).word = VM_ConversionWord(VMTYPE_VARIABLE, VMTYPE_INT64);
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
        if (kind == VMBREAK_CHECK_INDEX)
            EmitGeneral(VM_CheckIndexStep, 0, b);
        else
            PushResult(Emit(VMStepKind::IS_NULLISH, 0, b), 4).isTruth = true;
    } else if (kind == VMBREAK_IS_STATIC_READY) {
        PushResult(Emit(VMStepKind::IS_STATIC_READY), 4).isTruth = true;
    } else if (kind == VMBREAK_SET_STATIC_READY) {
        EmitGeneral(VM_SetStaticReadyStep);
    } else {
        EmitGeneral(VM_UnhandledStep);
        next = -1;
    }
}
