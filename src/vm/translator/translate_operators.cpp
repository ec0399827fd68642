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

constexpr uint32_t DUP_OF_VARIABLE = VMOP_DUP << 24 | VMTYPE_VARIABLE << 16;

bool IsPlainNumber(const VMItem& item) {
    const uint32_t kind = RValue_GetKind(item.constant);
    return item.place == VMItem::CONSTANT && (kind == VALUE_REAL || kind == VALUE_INT32);
}

// Enumerations are 64-bit integers. Beside a real a small one counts as any other number does, to most
// operators.
bool IsNumberFor(VMInstruction instruction, const VMItem& item, int type) {
    const int opcode = instruction.Opcode();
    if (type != VMTYPE_INT64 && IsPlainNumber(item)) return true;
    if (type != VMTYPE_INT64 && type != VMTYPE_VARIABLE) return false;
    return item.place == VMItem::CONSTANT && item.constant.kind == VALUE_INT64 &&
           item.constant.int64 == static_cast<int32_t>(item.constant.int64) && opcode != VMOP_REM &&
           opcode != VMOP_SHL && opcode != VMOP_SHR;
}

void PutNumber(VMStep& step, const VMItem& item) {
    step.number = VM_ItemReal(item.constant);
    if (item.constant.kind == VALUE_INT64) step.flags |= VMSTEP_WIDE_NUMBER;
}

RValue NewText(const char* text) { return RValue::String(text ? text : ""); }

RValue TextOfGame(uint32_t number) {
    GameCode.stringValues.resize(GameCode.strings.size());
    ScopedValue& text = GameCode.stringValues[number];
    if (text.kind != VALUE_STRING) text = ScopedValue::Owning(NewText(GameCode.strings[number]));
    text.string->Noted().isConstant = true;
    return ScopedValue::CopyOf(text).Take();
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
    case VMOP_REM:
        return VMStepKind::QUOTIENT;
    case VMOP_AND:
        return VMStepKind::AND;
    case VMOP_OR:
        return VMStepKind::OR;
    case VMOP_XOR:
        return VMStepKind::XOR;
    case VMOP_SHL:
        return VMStepKind::SHIFT_LEFT;
    default:
        return instruction.FillsWithZeros() ? VMStepKind::BINARY : VMStepKind::SHIFT_RIGHT;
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
        function.strings.push_back(type == VMTYPE_STRING ? TextOfGame(low) : NewText(table[low]));
        PushConstant(function.strings.back(), 8);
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
    if (TranslateNumberOperand(left, right) || TranslateCountDown(left, right)) return;

    // An integer on the left makes these work in 32 bits.
    const int opcode = instruction.Opcode();
    const bool widthMatters = opcode == VMOP_REM || opcode == VMOP_SHL || opcode == VMOP_SHR;
    const bool variables = instruction.Mode() == 0 && MayBeReals(left, right, !widthMatters);
    const bool areVariables =
        instruction.FirstType() == VMTYPE_VARIABLE && instruction.SecondType() == VMTYPE_VARIABLE;
    int flags = areVariables ? VMSTEP_KINDS_DECIDE : 0;
    const int b = Operand(left, VMSTEP_FREES_B, flags), c = Operand(right, VMSTEP_FREES_C, flags);
    const int step = Emit(variables ? QuickArithmetic(instruction) : VMStepKind::BINARY, 0, b, c, flags);
    PushResult(step, ResultWidth(instruction));
}

// Whether the instruction's types allow the rules for two reals. An integer that stands in the code can be
// made one beforehand: where the other operand turns out to be no real, its type still says what it was.
bool VMTranslator::MayBeReals(VMItem& left, VMItem& right, bool integersCount) const {
    const VMInstruction instruction = code.At(position);
    const auto mayBeReal = [](int type) { return type == VMTYPE_VARIABLE || type == VMTYPE_DOUBLE; };
    const bool leftMay = mayBeReal(instruction.SecondType()), rightMay = mayBeReal(instruction.FirstType());
    if (leftMay == rightMay) return leftMay;
    VMItem& other = leftMay ? right : left;
    const int otherType = leftMay ? instruction.FirstType() : instruction.SecondType();
    const bool isInteger = other.place == VMItem::CONSTANT && other.constant.kind == VALUE_INT32;
    if (!integersCount || !isInteger || otherType != VMTYPE_INT32) return false;
    other.constant = RValue::Real(other.constant.int32);
    return true;
}

// What a repeat loop does to its counter.
bool VMTranslator::TranslateCountDown(VMItem& left, const VMItem& right) {
    const VMInstruction instruction = code.At(position);
    const bool areIntegers =
        instruction.FirstType() == VMTYPE_INT32 && instruction.SecondType() == VMTYPE_INT32;
    if (instruction.Opcode() != VMOP_SUB || instruction.Mode() != 0 || !areIntegers || !IsPlainNumber(right))
        return false;
    int flags = 0;
    const int b = Operand(left, VMSTEP_FREES_B, flags);
    const int step = Emit(VMStepKind::COUNT_DOWN, 0, b, 0, flags);
    StepAt(step).number = StepAt(step).extra = VM_ItemInt32(right.constant);
    PushResult(step, 4);
    return true;
}

// An operator between a variable and a number that stands in the code.
bool VMTranslator::TranslateNumberOperand(VMItem& left, VMItem& right) {
    const VMInstruction instruction = code.At(position);
    const int opcode = instruction.Opcode();
    const bool turnsRound = opcode == VMOP_ADD || opcode == VMOP_MUL || opcode == VMOP_AND ||
                            opcode == VMOP_OR || opcode == VMOP_XOR;
    const bool onRight = IsNumberFor(instruction, right, instruction.FirstType());
    const bool onLeft = !onRight && IsNumberFor(instruction, left, instruction.SecondType()) && turnsRound;
    const int otherType = onLeft ? instruction.FirstType() : instruction.SecondType();
    VMItem& number = onLeft ? left : right;
    VMItem& other = onLeft ? right : left;
    if ((!onLeft && !onRight) || otherType != VMTYPE_VARIABLE) return false;

    // i++ and ++i within an expression: the operator works on the variable itself, and no copy of its result
    // is made.
    const int local = other.place == VMItem::VARIABLE && other.slot < 0 ? other.slot : 0;
    const bool copiesResult =
        local && next < code.Size() && code.At(next).word == DUP_OF_VARIABLE && !code.IsTarget(next);
    const int store = copiesResult ? code.Next(next) : next;
    const bool changesLocal = local && StoresInLocal(store, local);
    if (changesLocal) KeepVariable(local);

    int flags = onLeft ? VMSTEP_NUMBER_ON_LEFT : 0;
    const int numberType = onLeft ? instruction.SecondType() : instruction.FirstType();
    if (number.constant.kind == VALUE_REAL && (numberType == VMTYPE_DOUBLE || numberType == VMTYPE_VARIABLE))
        flags |= VMSTEP_KINDS_DECIDE;
    const int b = Operand(other, VMSTEP_FREES_B, flags);
    const int step = Emit(WithNumber(QuickArithmetic(instruction)), 0, b, 0, flags);
    PutNumber(StepAt(step), number);
    PushResult(step, ResultWidth(instruction));
    if (changesLocal && copiesResult) {
        VMItem result = PopItem();
        StoreInVariable(result, local);
        PushVariable(local);
        next = code.Next(store);
    }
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
    const bool negates = instruction.Opcode() == VMOP_NEG && !scripted && type == VMTYPE_VARIABLE;
    const bool turnsTruth = instruction.Opcode() == VMOP_NOT && !scripted && type == VMTYPE_BOOL;
    const int step = Emit(negates      ? VMStepKind::NEGATE
                          : turnsTruth ? VMStepKind::NOT
                                       : VMStepKind::UNARY,
                          0, b, 0, flags);
    const bool logicalNot = instruction.Opcode() == VMOP_NOT && instruction.Mode() == 1;
    PushResult(step, logicalNot                          ? 4
                     : scripted || type == VMTYPE_STRING ? 16
                                                         : VM_ItemWidth(type))
        .isTruth = turnsTruth;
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
    if ((type == VMTYPE_VARIABLE || type == VMTYPE_INT32) && target == VMTYPE_BOOL && FollowingBranch()) {
        MaterialiseAll();
        int flags = 0;
        const int b = Operand(operand, VMSTEP_FREES_B, flags);
        return FinishJump(
            Emit(type == VMTYPE_INT32 ? VMStepKind::JUMP_POSITIVE : VMStepKind::JUMP_TRUTH, 0, b, 0, flags));
    }
    stack.push_back(Converted(operand, type, target));
    stack.back().position = position;
}

// The item as one of the other type. What needs no work costs nothing; the rest is done in its home.
VMItem VMTranslator::Converted(VMItem item, int type, int targetType) {
    const bool intoVariable = targetType == VMTYPE_VARIABLE;
    const bool keepsValue =
        type == targetType
            ? type != VMTYPE_VARIABLE
            : intoVariable && (type == VMTYPE_DOUBLE || type == VMTYPE_FLOAT || type == VMTYPE_INT64 ||
                               type == VMTYPE_STRING || (type == VMTYPE_BOOL && item.isTruth));
    const uint32_t word = VM_ConversionWord(type, targetType);
    if (!keepsValue && item.place == VMItem::CONSTANT && type <= VMTYPE_BOOL && !item.IsTextConstant() &&
        targetType != VMTYPE_STRING) {
        item.constant = VM_Convert(word, item.constant);
        item.isTruth = RValue_GetKind(item.constant) == VALUE_BOOL;
    } else if (!keepsValue) {
        int flags = 0;
        const int b = Operand(item, VMSTEP_FREES_B, flags);
        const bool toInteger = type == VMTYPE_VARIABLE && targetType == VMTYPE_INT32;
        const int step = Emit(toInteger ? VMStepKind::TO_INTEGER : VMStepKind::UNARY, 0, b, 0, flags);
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
        {VMStepKind::JUMP_EQUAL_TEXT, VMStepKind::JUMP_NOT_EQUAL_TEXT},
    };
    for (const auto& [one, other] : PAIRS) {
        if (kind == one) return other;
        if (kind == other) return one;
    }
    return kind;
}

constexpr int LONGEST_LOOP_HEAD = 12; // instructions
constexpr int LONGEST_WAY_TO_BRANCH = 8;

} // namespace

// Whether the code there soon decides if a loop goes on. Its steps then stand a second time at the loop's
// end, which saves the jump back to them in every turn.
bool VMTranslator::IsLoopHead(int place) const {
    for (int count = 0; count < LONGEST_LOOP_HEAD && place < code.Size(); ++count, place = code.Next(place)) {
        const uint8_t opcode = code.At(place).Opcode();
        if (code.At(place).IsConditionalBranch()) return true;
        const bool isValue = opcode < VMOP_POP || opcode == VMOP_PUSH_SHORT || opcode == VMOP_PUSH ||
                             opcode == VMOP_PUSH_LOCAL || opcode == VMOP_PUSH_GLOBAL ||
                             opcode == VMOP_PUSH_BUILTIN || (opcode == VMOP_CALL && !code.OpensTry(place));
        if (!isValue || (count > 0 && code.IsTarget(place))) return false;
    }
    return false;
}

// --- comparisons and branches -----------------------------------------------------------------------------

// Conditions joined by "and", "or" and "not" leave their truth for one branch further on. Each of them can
// take that branch by itself.
std::optional<VMTranslator::Branch> VMTranslator::FollowingBranch() const {
    if (next < 0 || function.watchers.debugger) return std::nullopt;
    bool isTurned = false;
    for (int count = 0, place = next; count < LONGEST_WAY_TO_BRANCH && place < code.Size(); ++count) {
        const VMInstruction instruction = code.At(place);
        const int opcode = instruction.Opcode();
        if (instruction.IsConditionalBranch())
            return Branch{(opcode == VMOP_BRANCH_TRUE) != isTurned, place + instruction.BranchBytes(),
                          place + 4};
        const bool turns =
            opcode == VMOP_NOT && instruction.Mode() == 0 && instruction.FirstType() == VMTYPE_BOOL;
        if (!turns && opcode != VMOP_BRANCH) break;
        isTurned ^= turns;
        place += turns ? 4 : instruction.BranchBytes();
    }
    return std::nullopt;
}

void VMTranslator::FinishJump(int step) {
    const Branch branch = *FollowingBranch();
    next = JumpWhen(step, branch.waitsForTrue, branch.target, branch.behind);
}

void VMTranslator::FollowConstantCondition() {
    if (stack.empty() || stack.back().place != VMItem::CONSTANT || stack.back().width != 4) return;
    const RValue truth = stack.back().constant;
    const std::optional<Branch> branch = FollowingBranch();
    if (!branch || (truth.kind != VALUE_INT32 && truth.kind != VALUE_BOOL)) return;
    stack.pop_back();
    next = (VM_ItemInt32(truth) != 0) == branch->waitsForTrue ? branch->target : branch->behind;
    repeatsHead = false;
}

// Answers where the code goes on. At the end of a loop the jump leads back into it, and what follows is the
// way out.
int VMTranslator::JumpWhen(int step, bool isTrue, int target, int behind) {
    const Block through{behind, CurrentShape()};
    if (repeatsHead && blocks.count(through)) {
        std::swap(target, behind);
        isTrue = !isTrue;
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
    const bool jumps = FollowingBranch().has_value();
    if (jumps) MaterialiseAll();
    if (jumps && typed && (JumpOnNumber(left, right) || JumpOnText(left, right))) return;
    const bool variables = typed && MayBeReals(left, right, true);

    int flags = 0;
    const int b = Operand(left, VMSTEP_FREES_B, flags), c = Operand(right, VMSTEP_FREES_C, flags);
    if (!jumps) {
        static constexpr int ORDERS[] = {0b001, 0b011, 0b010, 0b101, 0b110, 0b100}; // by kind of comparison
        const int step = Emit(variables ? VMStepKind::COMPARE_REALS : VMStepKind::COMPARE, 0, b, c, flags);
        if (variables) StepAt(step).extra = ORDERS[comparison - 1];
        PushResult(step, 4).isTruth = true;
        return;
    }
    const int first = static_cast<int>(VMStepKind::JUMP_LESS);
    const VMStepKind kind =
        variables ? static_cast<VMStepKind>(first + comparison - 1) : VMStepKind::JUMP_COMPARED;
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
    const bool onLeft = !IsNumberFor(instruction, right, instruction.FirstType());
    if (onLeft && !IsNumberFor(instruction, left, instruction.SecondType())) return false;
    const VMItem& number = onLeft ? left : right;
    const int otherType = onLeft ? instruction.FirstType() : instruction.SecondType();
    if (otherType != VMTYPE_VARIABLE) return false;

    if (!onLeft) OfferJumpTable(left);
    int flags = onLeft ? VMSTEP_NUMBER_ON_LEFT : 0;
    const int b = Operand(onLeft ? right : left, VMSTEP_FREES_B, flags);
    const int step = Emit(KINDS[instruction.Mode() - 1][onLeft], 0, b, 0, flags);
    PutNumber(StepAt(step), number);
    FinishJump(step);
    return true;
}

// A switch compares a copy of its value with one case after the other.
void VMTranslator::OfferJumpTable(const VMItem& value) {
    constexpr int FEWEST_CASES = 4;
    if (value.place != VMItem::DUPLICATE) return;
    const VMStep* last = function.steps.empty() ? nullptr : &function.steps.back();
    if (last && last->kind == VMStepKind::JUMP_EQUAL_NUMBER && last->b == value.slot) return; // a later case
    int place = position;
    for (int cases = 1; cases < FEWEST_CASES; ++cases) {
        for (const uint8_t opcode : {VMOP_BRANCH_TRUE, VMOP_DUP, VMOP_PUSH, VMOP_SET}) {
            place = code.Next(place);
            if (place >= code.Size()) return;
            const uint8_t found = code.At(place).Opcode();
            if ((found == VMOP_PUSH_SHORT ? uint8_t{VMOP_PUSH} : found) != opcode) return;
        }
    }
    Emit(VMStepKind::JUMP_BY_TABLE, 0, value.slot);
}

// From the comparisons behind the step, as far as they are with whole numbers that lie close together.
void VMTranslator::FillJumpTable(int step) {
    constexpr int64_t WIDEST_SPAN = 512;
    std::map<int32_t, int32_t> cases;
    int end = step + 1;
    for (; end + 1 < static_cast<int>(function.steps.size()); ++end) {
        const VMStep& comparison = StepAt(end);
        if (comparison.kind != VMStepKind::JUMP_EQUAL_NUMBER || comparison.b != StepAt(step).b) break;
        const int64_t number = Real_ToInt32(comparison.number);
        if (number != comparison.number || comparison.flags & (VMSTEP_FREES_B | VMSTEP_HAS_READS)) break;
        if (!cases.empty() &&
            std::max(number - cases.begin()->first, cases.rbegin()->first - number) > WIDEST_SPAN)
            break;
        cases.try_emplace(static_cast<int32_t>(number), end + comparison.extra - step);
    }
    VMJumpTable& table = *function.jumpTables.emplace_back(std::make_unique<VMJumpTable>());
    StepAt(step).table = &table;
    if (cases.empty()) return;
    table.first = cases.begin()->first;
    table.distances.assign(cases.rbegin()->first - table.first + 1, end - step);
    for (const auto& [number, distance] : cases)
        table.distances[number - table.first] = distance;
}

// A jump on equality with a text that stands in the code.
bool VMTranslator::JumpOnText(VMItem& left, const VMItem& right) {
    constexpr int EQUAL = 3, NOT_EQUAL = 4;
    const VMInstruction instruction = code.At(position);
    const bool isText =
        instruction.FirstType() == VMTYPE_STRING || instruction.FirstType() == VMTYPE_VARIABLE;
    if (!right.IsTextConstant() || !isText || instruction.SecondType() != VMTYPE_VARIABLE) return false;
    if (instruction.Mode() != EQUAL && instruction.Mode() != NOT_EQUAL) return false;

    int flags = 0;
    const int b = Operand(left, VMSTEP_FREES_B, flags);
    const int step =
        Emit(instruction.Mode() == EQUAL ? VMStepKind::JUMP_EQUAL_TEXT : VMStepKind::JUMP_NOT_EQUAL_TEXT, 0,
             b, 0, flags);
    StepAt(step).text = right.constant.string;
    FinishJump(step);
    return true;
}

void VMTranslator::TranslateBranch() {
    const VMInstruction branch = code.At(position);
    const int target = position + branch.BranchBytes();
    if (branch.Opcode() == VMOP_BRANCH) {
        next = target; // the code there follows right here, unless it exists already
        repeatsHead = target < position && !function.watchers.debugger && IsLoopHead(target);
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
    if (bytes < 0) Fail(HALF_A_VALUE);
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
        stack[first + i].producer = -1; // its result has more than one reader now
        const VMItem original = stack[first + i];
        if (original.width == WITH_RECORD_WIDTH) Fail("a with-block that is copied");
        VMItem& copy = Push(original.width);
        const int home = copy.home;
        copy = original;
        copy.home = home;
        copy.finallyBlock = -1;
        if (original.place != VMItem::HOME) continue;
        copy.place = VMItem::DUPLICATE;
        copy.slot = TemporarySlot(original.home);
        copy.producer = -1;
        if (copy.isReference) Materialise(copy); // which is followed in place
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
    if (item.place != VMItem::HOME || item.width < 8) return;
    const int step = Emit(VMStepKind::DISCARD, 0, TemporarySlot(item.home));
    if (step > 0 && item.producer == step - 1 && VM_IsQuickCall(StepAt(item.producer).kind))
        StepAt(item.producer).flags |= VMSTEP_IS_STATEMENT;
}

void VMTranslator::TranslateDiscard() {
    const int type = code.At(position).FirstType();
    if (type > VMTYPE_STRING) return;
    SettleForEffects(); // a variable without a value is an error even here
    const VMItem item = PopItem();
    CheckWidth(item, type);
    Discard(item);
}
