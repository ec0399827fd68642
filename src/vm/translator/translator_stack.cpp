// The translator's picture of the value stack, and the steps that keep the real one in line with it.
#include <algorithm>

#include "script/game_code.h"
#include "vm/steps/step_handlers.h"
#include "vm/translator/translator.h"

namespace {

// No compiler's code comes near it, only loops that leave ever more on the stack. They would take all memory.
constexpr size_t MOST_LIVE_GROUPS = 1 << 25;

// Kinds whose steps look at their operands before anything else, and can tell that a variable has no value.
bool ChecksReads(VMStepKind kind) {
    using enum VMStepKind;
    return kind != GENERAL && kind != LOAD && kind != LOAD_LOCAL && kind != LOAD_TEXT;
}

// Makes the step put its result into a variable. False for one that cannot.
bool AimAtVariable(VMStep& step, int slot) {
    using enum VMStepKind;
    if (step.kind >= ADD && step.kind < BINARY) {
        step.kind = static_cast<VMStepKind>(static_cast<int>(step.kind) + 1);
    } else if (!VM_IsQuickCall(step.kind)) {
        constexpr VMStepKind ABLE[] = {
            LOAD_TEXT,         BINARY,           BINARY_NUMBER, CALL_BUILTIN,
            CALL_THIS,         GET_ELEMENT,      GET_MEMBER,    GET_SELF_MEMBER,
            GET_GLOBAL,        GET_SELF_BUILTIN, GET_VARIABLE,  GET_VARIABLE_ELEMENT,
            CALL_SHORTCUT,     GET_OTHER_MEMBER, GET_STATIC,    GET_ARGUMENT,
            GET_ARGUMENT_COUNT};
        if (std::ranges::find(ABLE, step.kind) == std::end(ABLE)) return false;
    }
    step.a = static_cast<int16_t>(slot);
    step.flags |= VMSTEP_TO_LOCAL;
    return true;
}

void AddStackReads(std::vector<VMPendingRead>& reads, const std::vector<VMItem>& stack) {
    for (const VMItem& item : stack)
        if (item.place == VMItem::VARIABLE)
            reads.push_back({0, item.position, static_cast<int16_t>(item.slot)});
    std::sort(reads.begin(), reads.end(),
              [](const VMPendingRead& a, const VMPendingRead& b) { return a.position < b.position; });
}

} // namespace

int VM_ItemWidth(int type) {
    switch (type) {
    case VMTYPE_DOUBLE:
    case VMTYPE_INT64:
    case VMTYPE_STRING:
    case VMTYPE_DEBUG_STRING:
        return 8;
    case VMTYPE_FLOAT:
    case VMTYPE_INT32:
    case VMTYPE_BOOL:
    case VMTYPE_SHORT:
        return 4;
    case VMTYPE_VARIABLE:
        return 16;
    default:
        return 0;
    }
}

// --- items ------------------------------------------------------------------------------------------------

int VMItem::KnownKind() const {
    const bool isInteger = place == CONSTANT && width == 4 && constant.kind == VALUE_INT32;
    return isInteger && constant.int32 <= VMKIND_LOCAL && constant.int32 >= VMKIND_STATIC ? constant.int32
                                                                                          : 0;
}

int VMTranslator::Depth() const {
    if (stack.empty()) return 0;
    return stack.back().home + (stack.back().width == WITH_RECORD_WIDTH ? WITH_RECORD_SLOTS : 1);
}

VMItem& VMTranslator::Push(int width) {
    VMItem item;
    item.width = static_cast<uint8_t>(width);
    item.home = Depth();
    item.position = position;
    stack.push_back(item);
    deepest = std::max(deepest, Depth());
    if (deepest > MOST_SLOTS) Fail("too many values on the stack");
    return stack.back();
}

VMItem& VMTranslator::PushResult(int step, int width) {
    VMItem& item = Push(width);
    item.producer = step;
    StepAt(step).a = static_cast<int16_t>(TemporarySlot(item.home));
    return item;
}

VMItem& VMTranslator::PushConstant(const RValue& value, int width) {
    VMItem& item = Push(width);
    item.place = VMItem::CONSTANT;
    item.constant = value;
    item.isTruth = RValue_GetKind(value) == VALUE_BOOL;
    return item;
}

VMItem& VMTranslator::PushVariable(int slot) {
    VMItem& item = Push(16);
    item.place = VMItem::VARIABLE;
    item.slot = slot;
    return item;
}

VMItem VMTranslator::PopItem() {
    if (stack.empty()) Fail("an instruction that takes more from the stack than there is");
    VMItem item = stack.back();
    stack.pop_back();
    item.finallyBlock = -1;
    if (item.place == VMItem::HOME) takenHomes.push_back(item.home);
    if (item.place == VMItem::VARIABLE)
        takenReads.push_back({0, item.position, static_cast<int16_t>(item.slot)});
    return item;
}

VMItem VMTranslator::Pop(int type, VMOperandUse use) {
    const int width = VM_ItemWidth(type);
    if (width == 0) {
        VMItem nothing;
        nothing.place = VMItem::CONSTANT;
        nothing.home = Depth() + SPARE_HOMES;
        return nothing;
    }
    VMItem item = PopItem();
    CheckWidth(item, type, HALF_A_VALUE, -1, use);
    if (item.isReference) EmitGeneral(VM_DereferenceStep, TemporarySlot(item.home));
    item.isReference = false;
    return item;
}

void VMTranslator::PopArguments(int count) {
    if (count < 0 || count > static_cast<int>(stack.size())) Fail(MISSING_ARGUMENTS);
    for (size_t i = stack.size() - count; i < stack.size(); ++i) {
        CheckWidth(stack[i], VMTYPE_VARIABLE, NO_VARIABLE, static_cast<int>(stack.size() - 1 - i));
        if (stack[i].isReference) EmitGeneral(VM_DereferenceStep, TemporarySlot(stack[i].home));
        stack[i].isReference = false;
        Materialise(stack[i]);
    }
    stack.resize(stack.size() - count);
}

// --- where they are ---------------------------------------------------------------------------------------

void VMTranslator::Materialise(VMItem& item) {
    if (item.place == VMItem::HOME) return;
    const int home = TemporarySlot(item.home);
    int step;
    if (item.IsTextConstant()) {
        step = Emit(VMStepKind::LOAD_TEXT, home);
        StepAt(step).text = item.constant.string;
    } else if (item.place == VMItem::CONSTANT) {
        step = Emit(VMStepKind::LOAD, home);
        StepAt(step).payload = item.constant.int64;
        StepAt(step).extra = static_cast<int32_t>(item.constant.kind);
    } else {
        step = Emit(VMStepKind::COPY, home, item.slot);
    }
    item.place = VMItem::HOME;
    item.producer = step;
    deepest = std::max(deepest, item.home + 1);
    const bool isOnStack = !stack.empty() && &item >= stack.data() && &item <= &stack.back();
    if (!isOnStack) takenHomes.push_back(item.home);
}

void VMTranslator::MaterialiseAll() {
    for (VMItem& item : stack)
        if (!item.KnownKind()) Materialise(item);
}

void VMTranslator::MaterialiseDuplicates() {
    for (VMItem& item : stack)
        if (item.place == VMItem::DUPLICATE) Materialise(item);
}

void VMTranslator::KeepVariable(int slot) {
    for (VMItem& item : stack)
        if (item.place == VMItem::VARIABLE && item.slot == slot) Materialise(item);
    CheckReads({}); // a catch block would see the write
}

void VMTranslator::SettleForEffects() {
    // Engine code can reach arguments, and so can the events that it runs.
    for (VMItem& item : stack)
        if (item.place == VMItem::VARIABLE && item.slot > 0) Materialise(item);
    CheckReads(takenReads);
}

void VMTranslator::CheckReads(std::vector<VMPendingRead> reads) {
    AddStackReads(reads, stack);
    for (const VMPendingRead& read : reads) {
        if (IsVerified(read.slot)) continue;
        const int step = EmitGeneral(VM_CheckVariableStep, 0, read.slot);
        function.origins[step].position = read.position;
        SetVerified(read.slot);
    }
}

int VMTranslator::Operand(VMItem& item, int freesFlag, int& flags) {
    if (item.place == VMItem::VARIABLE || item.place == VMItem::DUPLICATE) return item.slot;
    Materialise(item);
    flags |= freesFlag;
    return TemporarySlot(item.home);
}

void VMTranslator::StoreInVariable(VMItem& value, int slot) {
    KeepVariable(slot);
    if (value.IsTextConstant()) Materialise(value);
    const int last = static_cast<int>(function.steps.size()) - 1;
    const bool justComputed = value.place == VMItem::HOME && value.producer == last && last >= 0;
    if (justComputed && !function.watchers.debugger && AimAtVariable(StepAt(last), slot))
        return SetVerified(slot);
    if (value.place == VMItem::CONSTANT) {
        const int step = Emit(VMStepKind::LOAD_LOCAL, slot, 0, 0, VMSTEP_TO_LOCAL);
        StepAt(step).payload = value.constant.int64;
        StepAt(step).extra = static_cast<int32_t>(value.constant.kind);
    } else if (value.place == VMItem::VARIABLE) {
        Emit(VMStepKind::COPY_LOCAL, slot, value.slot, 0, VMSTEP_TO_LOCAL);
    } else {
        Materialise(value);
        Emit(VMStepKind::MOVE_LOCAL, slot, TemporarySlot(value.home), 0, VMSTEP_TO_LOCAL);
    }
    SetVerified(slot, value.place != VMItem::CONSTANT || value.constant.kind != VALUE_UNSET);
}

// --- steps ------------------------------------------------------------------------------------------------

int VMTranslator::Emit(VMStepKind kind, int a, int b, int c, int flags) {
    const int index = static_cast<int>(function.steps.size());
    VMStep step{};
    step.a = static_cast<int16_t>(a);
    step.b = static_cast<int16_t>(b);
    step.c = static_cast<int16_t>(c);
    step.kind = kind;
    step.flags = static_cast<uint8_t>(flags);
    step.word = position < code.Size() ? code.At(position).word : 0;
    if (ChecksReads(kind)) NotePendingReads(step);
    function.steps.push_back(step);
    const bool canFail = kind != VMStepKind::LOAD && kind != VMStepKind::JUMP;
    function.origins.push_back({position, canFail ? LiveSet() : 0});
    return index;
}

int VMTranslator::EmitGeneral(VMHandler handler, int a, int b, int c, int flags) {
    const int index = Emit(VMStepKind::GENERAL, a, b, c, flags);
    StepAt(index).handler = handler;
    return index;
}

int VMTranslator::LiveSet() {
    std::vector<VMLiveSlots> live;
    const auto add = [&live](int home) {
        const int slot = TemporarySlot(home);
        if (!live.empty() && slot == live.back().first - live.back().count)
            ++live.back().count;
        else
            live.push_back({static_cast<int16_t>(slot), 1});
    };
    for (const VMItem& item : stack)
        if (item.place == VMItem::HOME)
            add(item.home + (item.width == WITH_RECORD_WIDTH ? WITH_RECORD_SLOTS - 1 : 0));
    for (int home : takenHomes)
        add(home);
    const auto [place, isNew] = liveSets.try_emplace(live, static_cast<int>(function.liveSets.size()));
    if (isNew) {
        function.liveSets.push_back(live);
        liveGroups += live.size();
        if (liveGroups > MOST_LIVE_GROUPS) Fail("too many values on the stack");
    }
    return place->second;
}

void VMTranslator::NotePendingReads(VMStep& step) {
    std::vector<VMPendingRead> reads = takenReads;
    AddStackReads(reads, stack);
    for (VMPendingRead& read : reads) {
        if (IsVerified(read.slot)) continue;
        read.step = static_cast<int>(function.steps.size());
        function.pendingReads.push_back(read);
        step.flags |= VMSTEP_HAS_READS;
    }
    // The quick form of a step notices only what is wrong with its own operands.
    const int stored = step.kind == VMStepKind::SET_ELEMENT ? step.a : 0;
    for (const VMPendingRead& read : takenReads)
        if (read.slot == step.b || read.slot == step.c || read.slot == stored) SetVerified(read.slot);
}

// --- variables of the frame -------------------------------------------------------------------------------

bool VMTranslator::IsVerified(int slot) const {
    const auto local = static_cast<size_t>(-1 - slot);
    return slot > 0 || (local < verified.size() && verified[local]);
}

void VMTranslator::SetVerified(int slot, bool isVerified) {
    if (slot >= 0) return;
    verified.resize(function.localIds.size());
    verified[-1 - slot] = isVerified;
}

int VMTranslator::LocalSlot(int variableId) {
    if (const int index = function.FindLocal(variableId); index >= 0) return -1 - index;
    auto& ids = function.localIds;
    if (ids.size() >= static_cast<size_t>(MOST_SLOTS)) Fail("too many local variables");
    ids.push_back(variableId);
    return -static_cast<int>(ids.size());
}
