// Constants, operators, conversions, comparisons and branches.
#include <algorithm>
#include <bit>

#include "script/game_code.h"
#include "value/conversions.h"
#include "vm/debugging/debugging.h"
#include "vm/operators/operators.h"
#include "vm/steps/step_handlers.h"
#include "vm/translator/translator.h"

namespace {

bool IsPlainNumber(const VMItem& item) {
    const uint32_t kind = RValue_GetKind(item.constant);
    return item.place == VMItem::CONSTANT && (kind == VALUE_REAL || kind == VALUE_INT32);
}

double NumberOf(const VMItem& item) {
    return RValue_GetKind(item.constant) == VALUE_INT32 ? item.constant.int32 : item.constant.real;
}

// The operators that have quick steps for variables, in the order of those steps.
VMStepKind QuickArithmetic(VMInstruction instruction) {
    if (instruction.Mode() != 0) return VMStepKind::BINARY;
    switch (instruction.Opcode()) {
    case VMOP_ADD:
        return VMStepKind::ADD;
    case VMOP_SUB:
        return VMStepKind::SUB;
    case VMOP_MUL:
        return VMStepKind::MUL;
    case VMOP_DIV:
        return VMStepKind::DIV;
    case VMOP_MOD:
        return VMStepKind::MOD;
    default:
        return VMStepKind::BINARY;
    }
}

VMStepKind WithNumber(VMStepKind kind) {
    return static_cast<VMStepKind>(static_cast<int>(kind) + (kind == VMStepKind::BINARY ? 1 : 2));
}

// What two operands of plain types leave on the stack; a variable among them makes the result one.
int ResultWidth(VMInstruction instruction) {
    const int left = instruction.SecondType(), right = instruction.FirstType();
    if (instruction.Mode() != 0 || left == VMTYPE_VARIABLE || right == VMTYPE_VARIABLE) return 16;
    return VM_ItemWidth(left) == 4 && (VM_ItemWidth(right) == 4 || right == VMTYPE_STRING) ? 4 : 8;
}

} // namespace

// --- constants --------------------------------------------------------------------------------------------

void VMTranslator::PushShort() { PushConstant(RValue::Int32(code.At(position).Short()), 4); }

void VMTranslator::PushOperand() {
    const VMInstruction instruction = code.At(position);
    const int type = instruction.FirstType();
    const uint32_t low = instruction.OperandSize() > 0 ? code.Operand(position) : 0;
    const uint64_t whole =
        instruction.OperandSize() > 4 ? low | uint64_t{code.Operand(position, 1)} << 32 : low;
    switch (type) {
    case VMTYPE_DOUBLE:
        PushConstant(RValue::Real(std::bit_cast<double>(whole)), 8);
        break;
    case VMTYPE_FLOAT:
        PushConstant(RValue::Real(std::bit_cast<float>(low)), 4);
        break;
    case VMTYPE_INT32:
        PushConstant(RValue::Int32(static_cast<int32_t>(low)), 4);
        break;
    case VMTYPE_INT64:
        PushConstant(RValue::Int64(static_cast<int64_t>(whole)), 8);
        break;
    case VMTYPE_BOOL:
        PushConstant(RValue::Bool(low != 0), 4);
        break;
    case VMTYPE_SHORT:
        PushShort();
        break;
    case VMTYPE_STRING:
    case VMTYPE_DEBUG_STRING: {
        const std::span<const char* const> table = type == VMTYPE_STRING ? GameCode.strings : VM_DebugStrings;
        if (low >= table.size()) Fail("a text that does not exist");
        RValue place = RValue::Int32(static_cast<int32_t>(function.strings.size()));
        place.kind = VALUE_STRING;
        function.strings.push_back(RValue::String(table[low] ? table[low] : ""));
        PushConstant(place, 8);
        break;
    }
    default:
        break;
    }
}

// --- operators --------------------------------------------------------------------------------------------

void VMTranslator::TranslateBinary() {
    const VMInstruction instruction = code.At(position);
    // The rules of script objects may run game code.
    if (instruction.Mode() != 0) SettleForEffects();
    VMItem right = Pop(instruction.FirstType()), left = Pop(instruction.SecondType());
    if (TranslateNumberOperand(left, right)) return;

    const bool variables =
        instruction.FirstType() == VMTYPE_VARIABLE && instruction.SecondType() == VMTYPE_VARIABLE;
    int flags = 0;
    const int b = Operand(left, VMSTEP_FREES_B, flags), c = Operand(right, VMSTEP_FREES_C, flags);
    const int step = Emit(variables ? QuickArithmetic(instruction) : VMStepKind::BINARY, 0, b, c, flags);
    PushResult(step, ResultWidth(instruction));
}

// An operator between a variable and a number that stands in the code.
bool VMTranslator::TranslateNumberOperand(VMItem& left, VMItem& right) {
    const VMInstruction instruction = code.At(position);
    const int opcode = instruction.Opcode();
    const bool turnsRound = opcode == VMOP_ADD || opcode == VMOP_MUL;
    const bool onLeft = !IsPlainNumber(right) && IsPlainNumber(left) && turnsRound;
    const int otherType = onLeft ? instruction.FirstType() : instruction.SecondType();
    VMItem& number = onLeft ? left : right;
    VMItem& other = onLeft ? right : left;
    if (!IsPlainNumber(number) || otherType != VMTYPE_VARIABLE) return false;

    int flags = onLeft ? VMSTEP_NUMBER_ON_LEFT : 0;
    const int b = Operand(other, VMSTEP_FREES_B, flags);
    const int step = Emit(WithNumber(QuickArithmetic(instruction)), 0, b, 0, flags);
    StepAt(step).number = NumberOf(number);
    const int32_t whole = Real_ToInt32(NumberOf(number));
    StepAt(step).extra = whole == NumberOf(number) ? whole : 0; // remainders want it like this
    PushResult(step, ResultWidth(instruction));
    return true;
}

void VMTranslator::TranslateUnary() {
    const VMInstruction instruction = code.At(position);
    const int type = instruction.FirstType();
    const bool scripted = instruction.Mode() == 1 || instruction.Mode() == 2;
    if (type > VMTYPE_STRING && !scripted) return; // these stay as they are
    if (scripted) SettleForEffects();
    VMItem operand = Pop(type);
    int flags = 0;
    const int b = Operand(operand, VMSTEP_FREES_B, flags);
    const int step = Emit(VMStepKind::UNARY, 0, b, 0, flags);
    const bool logicalNot = instruction.Opcode() == VMOP_NOT && instruction.Mode() == 1;
    PushResult(step, logicalNot ? 4 : scripted || type == VMTYPE_STRING ? 16 : VM_ItemWidth(type));
}

// --- conversions ------------------------------------------------------------------------------------------

void VMTranslator::TranslateConversion() {
    const VMInstruction instruction = code.At(position);
    const int type = instruction.FirstType(), target = instruction.SecondType(),
              mode = instruction.Mode() & 3;
    if (mode != 0) {
        SettleForEffects();
        VMItem operand = Pop(type);
        int flags = 0;
        const int b = Operand(operand, VMSTEP_FREES_B, flags);
        PushResult(Emit(VMStepKind::UNARY, 0, b, 0, flags), mode & 1 ? 4 : 16);
        return;
    }
    if (type > VMTYPE_STRING || target > VMTYPE_STRING) {
        // An error when it runs, and then the code ends.
        SettleForEffects();
        EmitGeneral(VM_UnhandledStep);
        next = -1;
        return;
    }
    VMItem operand = Pop(type);
    if (type == VMTYPE_VARIABLE && target == VMTYPE_BOOL && BranchFollows()) {
        MaterialiseAll();
        int flags = 0;
        const int b = Operand(operand, VMSTEP_FREES_B, flags);
        return FinishJump(Emit(VMStepKind::JUMP_TRUTH, 0, b, 0, flags));
    }
    stack.push_back(Converted(operand, type, target));
}

// The item as one of the other type. What needs no work costs nothing; the rest is done in its home.
VMItem VMTranslator::Converted(VMItem item, int type, int targetType) {
    const bool intoVariable = targetType == VMTYPE_VARIABLE;
    const bool isString = item.place == VMItem::CONSTANT && RValue_GetKind(item.constant) == VALUE_STRING;
    const bool keepsValue =
        type == targetType
            ? type != VMTYPE_VARIABLE
            : intoVariable && (type == VMTYPE_DOUBLE || type == VMTYPE_FLOAT || type == VMTYPE_INT64 ||
                               type == VMTYPE_STRING || (type == VMTYPE_BOOL && item.isTruth));
    const uint32_t word = VM_ConversionWord(type, targetType);
    if (!keepsValue && item.place == VMItem::CONSTANT && type <= VMTYPE_BOOL && !isString &&
        targetType != VMTYPE_STRING) {
        RValue result = RValue::Undefined();
        VM_Convert(word, item.constant, result);
        item.constant = result;
        item.isTruth = RValue_GetKind(result) == VALUE_BOOL;
    } else if (!keepsValue) {
        int flags = 0;
        const int b = Operand(item, VMSTEP_FREES_B, flags);
        const int step = Emit(VMStepKind::UNARY, 0, b, 0, flags);
        StepAt(step).word = word;
        StepAt(step).a = static_cast<int16_t>(TemporarySlot(item.home));
        item.place = VMItem::HOME;
        item.producer = step;
        item.isTruth = targetType == VMTYPE_BOOL;
    }
    item.width = static_cast<uint8_t>(VM_ItemWidth(targetType));
    return item;
}

namespace {

// The comparison that holds when the other does not.
VMStepKind Opposite(VMStepKind kind) {
    static constexpr VMStepKind PAIRS[][2] = {
        {VMStepKind::JUMP_LESS, VMStepKind::JUMP_GREATER_EQUAL},
        {VMStepKind::JUMP_LESS_EQUAL, VMStepKind::JUMP_GREATER},
        {VMStepKind::JUMP_EQUAL, VMStepKind::JUMP_NOT_EQUAL},
        {VMStepKind::JUMP_LESS_NUMBER, VMStepKind::JUMP_GREATER_EQUAL_NUMBER},
        {VMStepKind::JUMP_LESS_EQUAL_NUMBER, VMStepKind::JUMP_GREATER_NUMBER},
        {VMStepKind::JUMP_EQUAL_NUMBER, VMStepKind::JUMP_NOT_EQUAL_NUMBER},
    };
    for (const auto& [one, other] : PAIRS) {
        if (kind == one) return other;
        if (kind == other) return one;
    }
    return kind;
}

constexpr int LONGEST_LOOP_HEAD = 8; // instructions

} // namespace

// Whether the code there soon decides if a loop goes on. Its steps then stand a second time at the loop's
// end, which saves the jump back to them in every turn.
bool VMTranslator::IsLoopHead(int place) const {
    for (int count = 0; count < LONGEST_LOOP_HEAD && place < code.Size(); ++count, place = code.Next(place)) {
        const uint8_t opcode = code.At(place).Opcode();
        if (opcode == VMOP_BRANCH_TRUE || opcode == VMOP_BRANCH_FALSE) return true;
        const bool isValue = opcode < VMOP_POP || opcode == VMOP_PUSH_SHORT || opcode == VMOP_PUSH ||
                             opcode == VMOP_PUSH_LOCAL || opcode == VMOP_PUSH_GLOBAL ||
                             opcode == VMOP_PUSH_BUILTIN;
        if (!isValue || (count > 0 && code.IsTarget(place))) return false;
    }
    return false;
}

// --- comparisons and branches -----------------------------------------------------------------------------

bool VMTranslator::BranchFollows() const {
    if (next >= code.Size() || code.IsTarget(next) || function.traced) return false;
    const uint8_t opcode = code.At(next).Opcode();
    return opcode == VMOP_BRANCH_TRUE || opcode == VMOP_BRANCH_FALSE;
}

void VMTranslator::FinishJump(int step) {
    const VMInstruction branch = code.At(next);
    next = JumpWhen(step, branch.Opcode() == VMOP_BRANCH_TRUE, next + branch.BranchBytes(), next + 4);
}

// Answers where the code goes on. At the end of a loop the jump leads back into it, and what follows is the
// way out.
int VMTranslator::JumpWhen(int step, bool isTrue, int target, int behind) {
    const Block through{behind, CurrentShape()};
    if (repeatsHead && blocks.count(through)) {
        std::swap(target, behind);
        isTrue = !isTrue;
    } else if (!code.IsTarget(behind)) {
        blocks.emplace(through, static_cast<int>(function.steps.size()));
    }
    repeatsHead = false;
    if (isTrue) StepAt(step).flags |= VMSTEP_WAITS_FOR_TRUE;
    if (!isTrue) StepAt(step).kind = Opposite(StepAt(step).kind);
    JumpTo(StepAt(step), target);
    return behind;
}

void VMTranslator::TranslateComparison() {
    const VMInstruction instruction = code.At(position);
    const int comparison = instruction.Mode();
    const bool typed = comparison >= 1 && comparison <= 6;
    if (!typed) SettleForEffects();
    VMItem right = Pop(instruction.FirstType()), left = Pop(instruction.SecondType());
    const bool jumps = BranchFollows();
    if (jumps) MaterialiseAll();
    if (jumps && typed && JumpOnNumber(left, right)) return;

    int flags = 0;
    const int b = Operand(left, VMSTEP_FREES_B, flags), c = Operand(right, VMSTEP_FREES_C, flags);
    if (!jumps) {
        PushResult(Emit(VMStepKind::COMPARE, 0, b, c, flags), 4).isTruth = true;
        return;
    }
    const bool variables =
        instruction.FirstType() == VMTYPE_VARIABLE && instruction.SecondType() == VMTYPE_VARIABLE;
    const int first = static_cast<int>(VMStepKind::JUMP_LESS);
    const VMStepKind kind =
        typed && variables ? static_cast<VMStepKind>(first + comparison - 1) : VMStepKind::JUMP_COMPARED;
    FinishJump(Emit(kind, 0, b, c, flags));
}

// A jump on the comparison of a variable with a number that stands in the code.
bool VMTranslator::JumpOnNumber(VMItem& left, VMItem& right) {
    // By kind of comparison, for the number on the right and on the left.
    static constexpr VMStepKind KINDS[][2] = {
        {VMStepKind::JUMP_LESS_NUMBER, VMStepKind::JUMP_GREATER_NUMBER},
        {VMStepKind::JUMP_LESS_EQUAL_NUMBER, VMStepKind::JUMP_GREATER_EQUAL_NUMBER},
        {VMStepKind::JUMP_EQUAL_NUMBER, VMStepKind::JUMP_EQUAL_NUMBER},
        {VMStepKind::JUMP_NOT_EQUAL_NUMBER, VMStepKind::JUMP_NOT_EQUAL_NUMBER},
        {VMStepKind::JUMP_GREATER_EQUAL_NUMBER, VMStepKind::JUMP_LESS_EQUAL_NUMBER},
        {VMStepKind::JUMP_GREATER_NUMBER, VMStepKind::JUMP_LESS_NUMBER}};
    const VMInstruction instruction = code.At(position);
    const bool onLeft = !IsPlainNumber(right);
    const VMItem& number = onLeft ? left : right;
    const int otherType = onLeft ? instruction.FirstType() : instruction.SecondType();
    if (!IsPlainNumber(number) || otherType != VMTYPE_VARIABLE) return false;

    int flags = onLeft ? VMSTEP_NUMBER_ON_LEFT : 0;
    const int b = Operand(onLeft ? right : left, VMSTEP_FREES_B, flags);
    const int step = Emit(KINDS[instruction.Mode() - 1][onLeft], 0, b, 0, flags);
    StepAt(step).number = NumberOf(number);
    FinishJump(step);
    return true;
}

void VMTranslator::TranslateBranch() {
    const VMInstruction branch = code.At(position);
    const int target = position + branch.BranchBytes();
    if (branch.Opcode() == VMOP_BRANCH) {
        next = target; // the code there follows right here, unless it exists already
        repeatsHead = target < position && !function.traced && IsLoopHead(target);
        return;
    }
    VMItem condition = Pop(VMTYPE_BOOL);
    MaterialiseAll();
    int flags = 0;
    const int step = Emit(VMStepKind::JUMP_BOOL, 0, Operand(condition, 0, flags));
    next = JumpWhen(step, branch.Opcode() == VMOP_BRANCH_TRUE, target, next);
}

// --- duplicates and exchanges -----------------------------------------------------------------------------

// How many items make up so many bytes, below the topmost `skipped` items.
int VMTranslator::ItemsOfBytes(int bytes, int skipped) const {
    int count = 0;
    while (bytes > 0) {
        const int place = static_cast<int>(stack.size()) - 1 - skipped - count;
        if (place < 0) Fail("an instruction that takes more from the stack than there is");
        bytes -= stack[place].width;
        ++count;
    }
    if (bytes < 0) Fail("an instruction that takes half a value from the stack");
    return count;
}

void VMTranslator::TranslateDup() {
    const uint32_t word = code.At(position).word;
    const int type = word >> 16 & 0xFF, width = type <= VMTYPE_STRING ? VM_ItemWidth(type) : 0;
    if (width == 0) return;
    if (word & 0x8000) {
        const int upper = word & 0x7FF, lower = word >> 11 & 15;
        if (type == VMTYPE_INT32 || type == VMTYPE_VARIABLE)
            return ExchangeBlocks(upper * width, lower * width);
        SettleForEffects();
        EmitGeneral(VM_UnhandledStep);
        return;
    }
    const int count = ItemsOfBytes((static_cast<int>(word & 0x7FFF) + 1) * width, 0);
    const size_t first = stack.size() - count;
    for (int i = 0; i < count; ++i) {
        const VMItem original = stack[first + i];
        if (original.width == WITH_RECORD_WIDTH) Fail("a with-block that is copied");
        VMItem& copy = Push(original.width);
        const int home = copy.home;
        copy = original;
        copy.home = home;
        copy.finallyBlock = -1;
        if (original.place != VMItem::HOME) continue;
        copy.place = VMItem::CONSTANT; // nothing stands in its home while the copy is made
        const int step = Emit(VMStepKind::COPY, TemporarySlot(home), TemporarySlot(original.home));
        stack.back().place = VMItem::HOME;
        stack.back().producer = step;
    }
}

// pop's other form: the topmost item goes below the next ones.
void VMTranslator::TranslateSwap() {
    const VMInstruction instruction = code.At(position);
    const int below = static_cast<int8_t>(instruction.word) * 4,
              drop = static_cast<int8_t>(instruction.word >> 8) * 4;
    if (below < 0 || drop < 0) Fail("an exchange with what is not on the stack");
    ExchangeBlocks(VM_ItemWidth(instruction.SecondType()), below);
    if (drop > 0) SettleForEffects();
    for (int count = ItemsOfBytes(drop, 0); count > 0; --count)
        Discard(PopItem());
}

void VMTranslator::ExchangeBlocks(int upperBytes, int lowerBytes) {
    const int upper = ItemsOfBytes(upperBytes, 0), lower = ItemsOfBytes(lowerBytes, upper);
    if (upper == 0 || lower == 0) return;
    const auto first = stack.end() - upper - lower;
    bool anyAtHome = false;
    for (auto item = first; item != stack.end(); ++item) {
        if (item->width == WITH_RECORD_WIDTH) Fail("a with-block that is moved");
        anyAtHome |= item->place == VMItem::HOME;
    }
    const int home = first->home;
    if (anyAtHome) {
        // The empty homes of the others move along, and they stay what they are.
        const int step = EmitGeneral(VM_RotateStep, TemporarySlot(home));
        StepAt(step).word = static_cast<uint32_t>(upper);
        StepAt(step).extra = lower;
    }
    std::rotate(first, first + lower, stack.end());
    int place = home;
    for (auto item = stack.end() - upper - lower; item != stack.end(); ++item) {
        item->home = place++;
        item->producer = -1;
    }
}

void VMTranslator::Discard(const VMItem& item) {
    if (item.place == VMItem::HOME && item.width >= 8) Emit(VMStepKind::DISCARD, 0, TemporarySlot(item.home));
}

void VMTranslator::TranslateDiscard() {
    const int type = code.At(position).FirstType();
    if (type > VMTYPE_STRING) return;
    SettleForEffects(); // a variable without a value is an error even here
    const VMItem item = PopItem();
    if (item.width != VM_ItemWidth(type)) Fail("an instruction that takes half a value from the stack");
    Discard(item);
}
