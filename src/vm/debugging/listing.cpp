#include "vm/debugging/listing.h"

#include <cstdio>
#include <cstring>
#include <string>

#include "core/consoles.h"
#include "script/builtin_functions.h"
#include "script/code.h"
#include "script/game_code.h"
#include "script/variables.h"
#include "vm/debugging/debugging.h"
#include "vm/instructions.h"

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
