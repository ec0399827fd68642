#include "vm/translator/translator.h"

#include <algorithm>

#include "vm/frame.h"
#include "vm/steps/step_handlers.h"

namespace {

// Code that leaves more on the stack with every turn of a loop would be translated for ever.
constexpr int MOST_SHAPES = 64;

constexpr int MOST_HOPS = 4; // from jump to jump; they may lead in a circle

struct LocalsObjectNeeded {};

void TranslateUntilSettled(VMFunction& function, void (VMTranslator::*run)()) {
    VMSetLocals setLocals;
    if (function.watchers.debugger) setLocals.Distrust(); // the debugger may do anything to a local
    do {
        function.Clear();
        VMTranslator translator(function, setLocals);
        (translator.*run)();
    } while (setLocals.EndPass());
}

void Translate(VMFunction& function, void (VMTranslator::*run)()) {
    try {
        TranslateUntilSettled(function, run);
    } catch (LocalsObjectNeeded) {
        function.localsInObject = true;
        TranslateUntilSettled(function, run);
    }
}

// Whether the instruction leaves alone what lies below its operands, and changes none of them in place.
bool OnlyReads(VMInstruction instruction) {
    const uint8_t opcode = instruction.Opcode();
    return (opcode >= VMOP_CONV && opcode <= VMOP_SET) || opcode == VMOP_PUSH_SHORT ||
           (opcode >= VMOP_PUSH && opcode <= VMOP_PUSH_BUILTIN);
}

} // namespace

void VM_Translate(VMFunction& function) { Translate(function, &VMTranslator::Run); }

void VM_CheckTranslation(VMFunction& function) { Translate(function, &VMTranslator::RunChecked); }

void VMTranslator::NeedLocalsObject() const {
    if (!function.localsInObject) throw LocalsObjectNeeded{};
}

VMTranslator::VMTranslator(VMFunction& function, VMSetLocals& setLocals)
    : code(*function.code), function(function), setLocals(setLocals) {}

void VMTranslator::Fail(const char* what) const { throw VMDamage{what, position}; }

void VMTranslator::FailOverTop(const char* what) const {
    if (stack.empty()) Fail(what);
    throw VMDamage{what, position, -1, {stack.back().width, stack.back().position}};
}

void VMTranslator::CheckWidth(const VMItem& item, int type, const char* what, int argument,
                              VMOperandUse use) const {
    if (item.width != VM_ItemWidth(type))
        throw VMDamage{what, position, type, {item.width, item.position, argument, use}};
}

void VMTranslator::Run() {
    function.liveSets.push_back({}); // for steps that cannot be left halfway
    waiting.push_back({function.start, {}});
    setLocals.Arrive(function.start, {});
    while (!waiting.empty()) {
        const Block block = TakeWaiting();
        if (!blocks.count(block)) TranslateOrRefuse(block);
    }
    ResolveJumps();
    AssignSlots();
    const auto leadsToStart = [this](const auto& jump) { return blocks.at(jump.second) == 0; };
    VM_ChooseWays(function.steps, std::ranges::any_of(jumps, leadsToStart));
}

// Where one guess has failed, another one may have made sense of the instruction.
void VMTranslator::RunChecked() {
    understood.resize(code.words.size() + 1);
    understood.back() = true; // the end, where no instruction stands
    Run();
    for (const VMDamage& damage : refused)
        if (!understood[damage.position / 4]) throw damage;
}

// A wrong guess can leave ever more on the stack, and must not use up the shapes that the right one needs.
VMTranslator::Block VMTranslator::TakeWaiting() {
    const auto depth = [](const Block& block) {
        int items = 0;
        for (const ItemShape& shape : block.second)
            items += shape.count;
        return items;
    };
    const auto isShallower = [&](const Block& a, const Block& b) { return depth(a) < depth(b); };
    if (hasForked) std::swap(*std::min_element(waiting.begin(), waiting.end(), isShallower), waiting.back());
    const Block block = std::move(waiting.back());
    waiting.pop_back();
    return block;
}

// What makes no sense after a guess is an error only when the code really comes there.
void VMTranslator::TranslateOrRefuse(const Block& block) {
    try {
        TranslateFrom(block);
    } catch (const VMDamage& damage) {
        if (!hasForked || deepest > MOST_SLOTS) throw;
        takenHomes.clear();
        blocks.try_emplace(block, static_cast<int>(function.steps.size()));
        StepAt(EmitGeneral(VM_DamageStep)).extra = static_cast<int32_t>(function.damages.size());
        function.damages.push_back(damage.what);
        refused.push_back(damage);
    }
}

void VMTranslator::TranslateFrom(const Block& block) {
    stack.clear();
    for (const ItemShape& shape : block.second) {
        for (int i = 0; i < shape.count; ++i) {
            const bool isKnown = shape.knownKind != 0;
            VMItem& item = isKnown ? PushConstant(RValue::Int32(shape.knownKind), 4) : Push(shape.width);
            item.isReference = shape.isReference;
            item.finallyBlock = shape.finallyBlock;
            item.position = -1;
        }
    }
    next = block.first;
    repeatsHead = false;
    bool begins = true;
    while (next >= 0) {
        position = next;
        takenHomes.clear();
        takenReads.clear();
        if ((begins || code.IsTarget(position)) && !JoinBlock(begins)) return;
        begins = false;
        if (position == code.Size()) return TranslateEnd();
        next = code.Next(position);
        if (function.watchers.debugger) TranslateTrace();
        if (!OnlyReads(code.At(position))) MaterialiseDuplicates();
        TranslateInstruction();
        if (!understood.empty()) understood[position / 4] = true;
        FollowConstantCondition();
    }
}

bool VMTranslator::JoinBlock(bool begins) {
    MaterialiseAll();
    for (VMItem& item : stack) {
        item.producer = -1; // somebody else may have put it there
        item.isTruth = false;
    }
    if (begins) verified = setLocals.RelyOn(position);
    const Block block{position, CurrentShape()};
    const auto known = blocks.find(block);
    if (known != blocks.end() && repeatsHead) return true;
    repeatsHead = false;
    const bool mustWait = hasForked && !begins && shapes[position] > 0;
    if (known != blocks.end() || mustWait) {
        JumpTo(StepAt(Emit(VMStepKind::JUMP)), position);
        return false;
    }
    if (++shapes[position] > MOST_SHAPES) FailOverTop("a stack that grows with every turn of a loop");
    blocks[block] = static_cast<int>(function.steps.size());
    setLocals.Arrive(position, verified);
    verified = setLocals.RelyOn(position);
    return true;
}

VMTranslator::Shape VMTranslator::CurrentShape() const {
    Shape shape;
    for (const VMItem& item : stack)
        Add(shape, {item.width, item.isReference, item.KnownKind(), item.finallyBlock});
    return shape;
}

void VMTranslator::Add(Shape& shape, ItemShape item) {
    if (!shape.empty()) item.count = shape.back().count;
    if (!shape.empty() && item == shape.back()) {
        ++shape.back().count;
    } else {
        item.count = 1;
        shape.push_back(item);
    }
}

void VMTranslator::JumpTo(VMStep& step, int target) {
    const Block block{target, CurrentShape()};
    setLocals.Arrive(target, verified);
    jumps.push_back({static_cast<int>(&step - function.steps.data()), block});
    if (!blocks.count(block)) waiting.push_back(block);
}

void VMTranslator::ResolveJumps() {
    for (const auto& [step, block] : jumps)
        StepAt(step).extra = blocks.at(block) - step;
    for (const auto& [step, block] : jumps) {
        int32_t& distance = StepAt(step).extra;
        for (int hop = 0; hop < MOST_HOPS && StepAt(step + distance).kind == VMStepKind::JUMP; ++hop)
            distance += StepAt(step + distance).extra;
    }
    for (int step = 0; step < static_cast<int>(function.steps.size()); ++step)
        if (StepAt(step).kind == VMStepKind::JUMP_BY_TABLE) FillJumpTable(step);
    for (const auto& [place, block] : handlers)
        function.handlers[place].step = blocks.at(block);
}

// Locals lie next to the call record, so the slots of everything below are known only now.
void VMTranslator::AssignSlots() {
    const int locals = static_cast<int>(function.localIds.size());
    const auto assign = [locals](int16_t& slot) {
        const int place = slot <= -FIRST_TEMPORARY ? slot + FIRST_TEMPORARY - 1 - locals : slot;
        slot = static_cast<int16_t>(place * 2);
    };
    for (VMStep& step : function.steps) {
        assign(step.a);
        assign(step.b);
        assign(step.c);
        if (step.kind == VMStepKind::CALL_SCRIPT)
            step.b = static_cast<int16_t>(step.a + (1 - step.extra) * 2);
        if (step.kind == VMStepKind::RETURN) step.c = static_cast<int16_t>(-locals * 2);
    }
    for (const auto& site : function.builtinSites) {
        std::ranges::for_each(site->taken, assign);
        for (size_t index = 0; index < site->arguments.size(); ++index) {
            VMBuiltinSite::Argument& argument = site->arguments[index];
            assign(argument.slot);
            argument.place = argument.slot ? VMValuePlace(argument.slot) : VMValuePlace(argument.constant);
            if (index < MOST_QUICK_ARGUMENTS) site->places[index] = argument.place;
        }
    }
    for (auto& live : function.liveSets)
        for (VMLiveSlots& slots : live)
            assign(slots.first);
    for (VMPendingRead& read : function.pendingReads)
        assign(read.slot);
    function.localCount = locals;
    function.slotCount = std::max(locals + deepest, VM_FIRST_LOCALS);
}

// The debugger may write to a variable that was read already.
void VMTranslator::TranslateTrace() {
    for (VMItem& item : stack)
        if (item.place == VMItem::VARIABLE) Materialise(item);
    EmitGeneral(VM_TraceStep);
}

void VMTranslator::TranslateInstruction() {
    switch (code.At(position).Opcode()) {
    case VMOP_ADD:
    case VMOP_SUB:
    case VMOP_MUL:
    case VMOP_DIV:
    case VMOP_REM:
    case VMOP_MOD:
    case VMOP_AND:
    case VMOP_OR:
    case VMOP_XOR:
    case VMOP_SHL:
    case VMOP_SHR:
        return TranslateBinary();
    case VMOP_NEG:
    case VMOP_NOT:
        return TranslateUnary();
    case VMOP_CONV:
        return TranslateConversion();
    case VMOP_SET:
        return TranslateComparison();
    case VMOP_DUP:
        return TranslateDup();
    case VMOP_PUSH_SHORT:
        return PushShort();
    case VMOP_PUSH:
    case VMOP_PUSH_KEY:
        return TranslatePush();
    case VMOP_PUSH_LOCAL:
    case VMOP_PUSH_GLOBAL:
    case VMOP_PUSH_BUILTIN:
        return TranslatePushNamed();
    case VMOP_POP:
    case VMOP_POP_KEY:
        return TranslatePop();
    case VMOP_DISCARD:
        return TranslateDiscard();
    case VMOP_BRANCH:
    case VMOP_BRANCH_TRUE:
    case VMOP_BRANCH_FALSE:
        return TranslateBranch();
    case VMOP_CALL:
        return TranslateCall();
    case VMOP_CALL_VALUE:
        return TranslateCallValue();
    case VMOP_RET:
        return TranslateReturn();
    case VMOP_EXIT:
        return TranslateExit();
    case VMOP_PUSH_ENV:
        return TranslatePushEnv();
    case VMOP_POP_ENV:
        return TranslatePopEnv();
    default:
        return TranslateBreak();
    }
}
