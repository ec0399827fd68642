#include "vm/debugging/listing.h"

#include <charconv>
#include <cstdio>
#include <cstring>
#include <iterator>
#include <string_view>
#include <vector>

#include "core/consoles.h"
#include "script/builtin_functions.h"
#include "script/code.h"
#include "script/game_code.h"
#include "script/scripts.h"
#include "script/variables.h"
#include "value/text/text_form.h"
#include "vm/debugging/debugging.h"
#include "vm/decoded_code.h"
#include "vm/frame.h"
#include "vm/steps/step_handlers.h"

int VM_DataTypeSize(int type) {
    switch (type) {
    case VMTYPE_DOUBLE:
    case VMTYPE_INT64:
        return 8;
    case VMTYPE_FLOAT:
    case VMTYPE_INT32:
    case VMTYPE_BOOL:
    case VMTYPE_VARIABLE:
    case VMTYPE_STRING:
        return 4;
    default:
        return 0;
    }
}

// --- names ------------------------------------------------------------------------------------------------

namespace {

struct NamedNumber {
    int number;
    const char* name;
};

constexpr NamedNumber OPCODES[] = {
    {VMOP_POP_KEY, "popv"},
    {VMOP_CONV, "conv"},
    {VMOP_MUL, "mul"},
    {VMOP_DIV, "div"},
    {VMOP_REM, "rem"},
    {VMOP_MOD, "mod"},
    {VMOP_ADD, "add"},
    {VMOP_SUB, "sub"},
    {VMOP_NEG, "neg"},
    {VMOP_AND, "and"},
    {VMOP_OR, "or"},
    {VMOP_XOR, "xor"},
    {VMOP_NOT, "not"},
    {VMOP_SHL, "shl"},
    {VMOP_SHR, "shr"},
    {VMOP_SET, "set"},
    {VMOP_POP, "pop"},
    {VMOP_PUSH_KEY, "pushv"},
    {VMOP_PUSH_SHORT, "push.i"},
    {VMOP_DUP, "dup"},
    {VMOP_CALL_VALUE, "call"},
    {VMOP_RET, "ret"},
    {VMOP_EXIT, "exit"},
    {VMOP_DISCARD, "popz"},
    {VMOP_BRANCH, "b"},
    {VMOP_BRANCH_TRUE, "bt"},
    {VMOP_BRANCH_FALSE, "bf"},
    {VMOP_PUSH_ENV, "pushenv"},
    {VMOP_POP_ENV, "popenv"},
    {VMOP_PUSH, "push"},
    {VMOP_PUSH_LOCAL, "push.l"},
    {VMOP_PUSH_GLOBAL, "push.g"},
    {VMOP_PUSH_BUILTIN, "push.b"},
    {VMOP_CALL, "call"},
};

constexpr NamedNumber BREAKS[] = {
    {VMBREAK_CHECK_INDEX, "chkindex"},
    {VMBREAK_PUSH_ELEMENT, "pushaf"},
    {VMBREAK_POP_ELEMENT, "popaf"},
    {VMBREAK_PUSH_ARRAY, "pushac"},
    {VMBREAK_SET_OWNER, "setowner"},
    {VMBREAK_IS_STATIC_READY, "isstaticok"},
    {VMBREAK_SET_STATIC_READY, "setstatic"},
    {VMBREAK_SAVE_REFERENCE, "savearef"},
    {VMBREAK_RESTORE_REFERENCE, "restorearef"},
};

template<size_t COUNT>
const char* NameOf(const NamedNumber (&names)[COUNT], int number, const char* otherwise) {
    for (const NamedNumber& entry : names)
        if (entry.number == number) return entry.name;
    return otherwise;
}

} // namespace

const char* VM_OpcodeName(uint8_t opcode, uint32_t word) {
    if (opcode == VMOP_BREAK) return NameOf(BREAKS, VMInstruction{word}.Short(), "break");
    return NameOf(OPCODES, opcode, "unknown");
}

const char* VM_DataTypeSuffix(int type) {
    static constexpr const char* SUFFIXES[] = {".d", ".f", ".i", ".l", ".b", ".v", ".s", ".ds", ".~", ".u"};
    if (type >= 0 && type <= VMTYPE_UNDEFINED) return SUFFIXES[type];
    return type == VMTYPE_SHORT ? ".e" : "";
}

// --- lines ------------------------------------------------------------------------------------------------

namespace {

constexpr size_t FIRST_COLUMN = 11, MNEMONIC_COLUMN = 36, OPERAND_COLUMN = 46;

template<typename... Values> std::string Printed(const char* format, Values... values) {
    char text[512];
    const int length = snprintf(text, sizeof(text), format, values...);
    return {text, std::min<size_t>(length, sizeof(text) - 1)};
}

template<typename Value> Value ReadAt(const uint8_t* place) {
    Value value;
    memcpy(&value, place, sizeof(value));
    return value;
}

std::string QuotedText(std::span<const char* const> table, uint32_t number) {
    const char* text = number < table.size() && table[number] ? table[number] : "";
    return '"' + std::string(text) + '"';
}

std::string FunctionOrNumber(int number) {
    const char* name = nullptr;
    BuiltinRoutine routine;
    int argumentCount;
    Function_GetInfo(number, name, routine, argumentCount);
    return name ? name : std::to_string(number);
}

std::string Operand(VMInstruction instruction, const uint8_t* place) {
    switch (instruction.FirstType()) {
    case VMTYPE_DOUBLE:
        return Printed("%f", ReadAt<double>(place));
    case VMTYPE_FLOAT:
        return Printed("%f", ReadAt<float>(place));
    case VMTYPE_INT32: {
        const auto number = ReadAt<int32_t>(place);
        return instruction.Opcode() == VMOP_CALL && number < FIRST_SCRIPT_ID ? FunctionOrNumber(number)
                                                                             : std::to_string(number);
    }
    case VMTYPE_INT64:
        return std::to_string(ReadAt<int64_t>(place));
    case VMTYPE_BOOL:
        return ReadAt<int32_t>(place) == 1 ? "true" : "false";
    case VMTYPE_VARIABLE: {
        const auto reference = ReadAt<uint32_t>(place);
        if (!(reference & VMREF_KIND_IN_WORD)) return "$unknown$";
        return Printed("$%s$", Code_Variable_GetName(static_cast<int>(reference & VMREF_ID)));
    }
    case VMTYPE_STRING:
        return QuotedText(GameCode.strings, ReadAt<uint32_t>(place));
    case VMTYPE_DEBUG_STRING:
        return QuotedText(VM_DebugStrings, ReadAt<uint32_t>(place));
    default:
        return std::to_string(instruction.Short());
    }
}

std::string OperandText(VMInstruction instruction, const uint8_t* place, int offset) {
    const uint8_t opcode = instruction.Opcode();
    if (opcode == VMOP_PUSH_SHORT) return std::to_string(instruction.Short());
    if (opcode & VMOP_HAS_OPERAND) return opcode == VMOP_BREAK ? "" : Operand(instruction, place);
    return opcode & 0x20 ? Printed("0x%08x", offset + instruction.BranchBytes()) : "";
}

std::string Mnemonic(VMInstruction instruction) {
    const uint8_t opcode = instruction.Opcode();
    std::string text = VM_OpcodeName(opcode, instruction.word);
    if (opcode & 0x20) return text;
    text += VM_DataTypeSuffix(instruction.FirstType());
    if (!(opcode & 0x80)) text += VM_DataTypeSuffix(instruction.SecondType());
    return text;
}

} // namespace

int VM_DumpInstruction(const VMBuffer& buffer, int offset, tagIConsole& console) {
    const uint8_t* place = buffer.code + offset;
    const VMInstruction instruction{ReadAt<uint32_t>(place)};
    const int size = static_cast<int>(std::min<int64_t>(4 + instruction.OperandSize(), buffer.size - offset));
    const bool isWhole = size == 4 + instruction.OperandSize();

    std::string bytes, rest = Mnemonic(instruction);
    for (int i = 0; i < size; ++i)
        bytes += Printed("%02x", place[i]);
    const size_t column = FIRST_COLUMN + bytes.size();
    if (column < MNEMONIC_COLUMN) bytes.append(MNEMONIC_COLUMN - column, ' ');
    rest.resize(std::max(rest.size(), OPERAND_COLUMN - MNEMONIC_COLUMN), ' ');
    if (isWhole) rest += OperandText(instruction, place + 4, offset);
    console.Output("[%08x] %08x : %s%s\n", static_cast<uint32_t>(reinterpret_cast<uintptr_t>(place)), offset,
                   bytes.c_str(), rest.c_str());
    return offset + size;
}

void VM_DumpCode(const VMBuffer& buffer, tagIConsole& console) {
    for (int offset = 0; offset + 4 <= buffer.size;)
        offset = VM_DumpInstruction(buffer, offset, console);
}

// --- steps ------------------------------------------------------------------------------------------------

namespace {

using enum VMStepKind;

#define VM_STEP_TEXT(name) #name,
constexpr std::string_view KINDS[] = {VM_STEP_KINDS(VM_STEP_TEXT)};
#undef VM_STEP_TEXT

// What steps of the general kind do. One that is missing here shows its slots all the same.
constexpr std::pair<VMHandler, std::string_view> GENERAL_STEPS[] = {
    {VM_CallComputedStep, "CALL_COMPUTED"},
    {VM_CallExtensionStep, "CALL_EXTENSION"},
    {VM_CallValueStep, "CALL_VALUE"},
    {VM_CheckIndexStep, "CHECK_INDEX"},
    {VM_CheckVariableStep, "CHECK_IS_SET"},
    {VM_DamageStep, "DAMAGE"},
    {VM_DeleteVariableStep, "DELETE_VARIABLE"},
    {VM_DereferenceStep, "DEREFERENCE"},
    {VM_JumpOnValueKindStep, "JUMP_ON_VALUE_KIND"},
    {VM_KeepResultStep, "KEEP_RESULT"},
    {VM_LeaveEnvStep, "LEAVE_WITH"},
    {VM_PopEnvStep, "JUMP_TO_NEXT_WITH"},
    {VM_PushEnvStep, "JUMP_PAST_WITH"},
    {VM_ReadBuiltinStep, "READ_BUILTIN"},
    {VM_ReadLocalStep, "READ_LOCAL"},
    {VM_ReadVariableStep, "READ_VARIABLE"},
    {VM_ReferToVariableStep, "REFER_TO_VARIABLE"},
    {VM_ReturnStep, "RETURN"},
    {VM_RotateStep, "ROTATE"},
    {VM_SetStaticReadyStep, "STATICS_ARE_READY"},
    {VM_TraceStep, "TRACE"},
    {VM_UnhandledStep, "UNHANDLED"},
    {VM_WriteVariableStep, "WRITE_VARIABLE"},
};

std::string_view NameOf(const VMStep& step) {
    if (step.kind == GENERAL)
        for (const auto& [handler, name] : GENERAL_STEPS)
            if (step.handler == handler) return name;
    return KINDS[static_cast<int>(step.kind)];
}

std::string NumberText(double number) {
    char digits[32];
    return {digits, std::to_chars(digits, std::end(digits), number).ptr};
}

std::string ValueText(const RValue& value) {
    const uint32_t kind = RValue_GetKind(value);
    if (kind == VALUE_REAL) return NumberText(value.real);
    if (kind == VALUE_STRING) return '"' + RValue_AsText(value) + '"';
    if (kind == VALUE_UNSET) return "unset";
    if (kind == VALUE_UNDEFINED) return "undefined";
    return RValue_KindName(value) + (' ' + RValue_AsText(value));
}

std::string SlotText(const VMFunction& function, int place) {
    const int slot = place / 2, local = -1 - slot;
    if (slot > 0) return "argument" + std::to_string(slot - VM_RECORD_SLOTS);
    if (local >= function.localCount) return '%' + std::to_string(local - function.localCount);
    return std::string("local.") + Code_Variable_GetName(function.localIds[local]);
}

// With its owner as listings of bytecode write it, or the number of an object.
std::string VariableText(const VMStep& step) {
    static constexpr const char* OWNERS[] = {"self",  "other", "all",      "none",  "global", "builtin",
                                             "local", "own",   "value",    "key",   "scope",  "outer",
                                             "slot",  "",      "argument", "static"};
    const int kind = static_cast<int>(step.word);
    const auto place = static_cast<size_t>(-1 - kind);
    const std::string owner = step.flags & VMSTEP_KIND_IN_C ? "target"
                              : place < std::size(OWNERS)   ? OWNERS[place]
                                                            : std::to_string(kind);
    return owner + '.' + Code_Variable_GetName(static_cast<int>(step.extra & VMREF_ID));
}

// Jumps that wait for either truth; the others have a kind for each.
const char* AwaitedTruth(const VMStep& step) {
    const bool isOfBoth =
        (step.kind >= JUMP_BOOL && step.kind <= JUMP_POSITIVE) || step.kind == JUMP_COMPARED;
    return !isOfBoth ? "" : step.flags & VMSTEP_WAITS_FOR_TRUE ? " if true" : " if false";
}

std::string OperatorText(VMInstruction instruction) {
    static constexpr const char* COMPARISONS[] = {"",   " <",  " <=", " ==", " !=", " >=", " >",   " <",
                                                  " >", " <=", " >=", " in", " ==", " !=", " ===", " !=="};
    return Mnemonic(instruction) + (instruction.Opcode() == VMOP_SET ? COMPARISONS[instruction.Mode()] : "");
}

// The slots a, b and c, and whatever else the words in the step's name speak of.
std::vector<std::string> OperandsOf(const VMFunction& function, const VMStep& step) {
    const std::string_view name = NameOf(step);
    const auto has = [name](auto... words) { return ((name.find(words) != name.npos) || ...); };
    std::vector<std::string> operands;
    const auto add = [&operands](std::string text) { operands.push_back(std::move(text)); };
    const auto addSlots = [&](int place, int count = 1) {
        for (; place && count > 0; place += 2, --count)
            add(SlotText(function, place));
    };
    const auto addNumber = [&](int side) {
        if (has("NUMBER") && (step.flags & VMSTEP_NUMBER_ON_LEFT) == side)
            add((step.flags & VMSTEP_WIDE_NUMBER ? "int64 " : "") + NumberText(step.number));
    };

    addSlots(step.a);
    if (step.kind >= CALL_SHORTCUT && step.kind <= CALL_THIS) {
        add(FunctionOrNumber(step.extra));
        for (const VMBuiltinSite::Argument& argument : step.builtin->arguments)
            add(argument.slot ? SlotText(function, argument.slot) : ValueText(argument.constant));
        return operands;
    }
    if (step.kind == CALL_SCRIPT) {
        add(Script_GetName(step.site->script));
        addSlots(step.b, step.extra);
        return operands;
    }
    if (step.kind == CALL_VALUE) {
        addSlots(step.b, step.extra + 2); // the callee and its self come first
        return operands;
    }
    if (has("BINARY", "UNARY", "COMPARE")) add(OperatorText({step.word}));
    addNumber(VMSTEP_NUMBER_ON_LEFT);
    addSlots(step.b);
    if (step.kind != RETURN) addSlots(step.c);
    addNumber(0);
    if (has("TEXT")) add(ValueText(RValue::String(step.text)));
    if (has("VARIABLE", "MEMBER", "GLOBAL", "GET_STATIC", "SET_STATIC", "SELF_BUILTIN"))
        add(VariableText(step));
    if (has("READ_LOCAL", "READ_BUILTIN")) add(Code_Variable_GetName(step.extra));
    if (step.kind == LOAD || step.kind == LOAD_LOCAL)
        add(ValueText({{.int64 = step.payload}, 0, static_cast<uint32_t>(step.extra)}));
    if (step.kind == COUNT_DOWN) add(std::to_string(step.extra));
    if (step.kind == GET_ARGUMENT && !step.b) add(std::to_string(step.place));
    if (step.kind == SET_OWNER && !step.b) add(std::to_string(step.payload));
    return operands;
}

} // namespace

std::string VM_StepText(const VMFunction& function, int index) {
    const VMStep& step = function.steps[index];
    std::string text(NameOf(step));
    const char* separator = " ";
    for (const std::string& operand : OperandsOf(function, step)) {
        text += separator + operand;
        separator = ", ";
    }
    if (text.starts_with("JUMP") && step.kind != JUMP_BY_TABLE)
        text += " -> " + std::to_string(index + step.extra) + AwaitedTruth(step);
    if (step.label == VM_LabelOf(step.kind)) return text;
    for (size_t way = 0; way < std::size(KINDS); ++way)
        if (step.label == VM_LabelOf(static_cast<VMStepKind>(way)))
            return text + " as " + std::string(KINDS[way]);
    return text;
}

std::string VM_ListSteps(const VMFunction& function) {
    constexpr size_t CODE_COLUMN = 70;
    std::string list;
    for (int index = 0; index < static_cast<int>(function.steps.size()); ++index) {
        std::string line = Printed("%4d  ", index) + VM_StepText(function, index);
        line.resize(std::max(line.size() + 2, CODE_COLUMN), ' ');
        const int position = function.origins[index].position;
        list += line + Printed("%08x : ", position);
        if (position < function.code->Size()) {
            const VMInstruction instruction = function.code->At(position);
            const auto* operand = reinterpret_cast<const uint8_t*>(&function.code->words[position / 4] + 1);
            const std::string text = OperandText(instruction, operand, position);
            list += Mnemonic(instruction) + (text.empty() ? "" : " ") + text;
        }
        list += '\n';
    }
    return list;
}
