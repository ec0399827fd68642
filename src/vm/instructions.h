// The instruction format of bytecode games. An instruction is one little-endian word, followed by an operand
// when its opcode byte has bit 0x40. Whoever reads, writes or lists code takes the numbers from here.
#pragma once

#include <cstdint>

// The types of items on the value stack. Each instruction names the types that it takes.
enum VMDataType : uint8_t {
    VMTYPE_DOUBLE = 0,
    VMTYPE_FLOAT = 1,
    VMTYPE_INT32 = 2,
    VMTYPE_INT64 = 3,
    VMTYPE_BOOL = 4,
    VMTYPE_VARIABLE = 5, // a whole RValue
    VMTYPE_STRING = 6,
    VMTYPE_DEBUG_STRING = 7, // from the table of a debugger's piece of code
    VMTYPE_DELETE = 8,
    VMTYPE_UNDEFINED = 9,
    VMTYPE_SHORT = 15, // 16 bits of the instruction word itself
};

// Opcodes as they stand in the word's top byte.
enum VMOpcode : uint8_t {
    VMOP_POP_KEY = 0x05,
    VMOP_CONV = 0x07,
    VMOP_MUL = 0x08,
    VMOP_DIV = 0x09,
    VMOP_REM = 0x0A,
    VMOP_MOD = 0x0B,
    VMOP_ADD = 0x0C,
    VMOP_SUB = 0x0D,
    VMOP_AND = 0x0E,
    VMOP_OR = 0x0F,
    VMOP_XOR = 0x10,
    VMOP_NEG = 0x11,
    VMOP_NOT = 0x12,
    VMOP_SHL = 0x13,
    VMOP_SHR = 0x14,
    VMOP_SET = 0x15,
    VMOP_POP = 0x45,
    VMOP_PUSH_KEY = 0x80,
    VMOP_PUSH_SHORT = 0x84,
    VMOP_DUP = 0x86,
    VMOP_CALL_VALUE = 0x99,
    VMOP_RET = 0x9C,
    VMOP_EXIT = 0x9D,
    VMOP_DISCARD = 0x9E,
    VMOP_BRANCH = 0xB6,
    VMOP_BRANCH_TRUE = 0xB7,
    VMOP_BRANCH_FALSE = 0xB8,
    VMOP_PUSH_ENV = 0xBA,
    VMOP_POP_ENV = 0xBB,
    VMOP_PUSH = 0xC0,
    VMOP_PUSH_LOCAL = 0xC1,
    VMOP_PUSH_GLOBAL = 0xC2,
    VMOP_PUSH_BUILTIN = 0xC3,
    VMOP_CALL = 0xD9,
    VMOP_BREAK = 0xFF,
};
constexpr uint8_t VMOP_HAS_OPERAND = 0x40;

// What the break instruction does, in the word's low half.
enum VMBreakKind : int16_t {
    VMBREAK_STOP = 0, // the debugger's breakpoint
    VMBREAK_CHECK_INDEX = -1,
    VMBREAK_PUSH_ELEMENT = -2,
    VMBREAK_POP_ELEMENT = -3,
    VMBREAK_PUSH_ARRAY = -4,
    VMBREAK_SET_OWNER = -5,
    VMBREAK_IS_STATIC_READY = -6,
    VMBREAK_SET_STATIC_READY = -7,
    VMBREAK_SAVE_REFERENCE = -8,
    VMBREAK_RESTORE_REFERENCE = -9,
    VMBREAK_IS_NULLISH = -10,
};
constexpr uint32_t VM_BREAK_WORD = 0xFFFF0000; // what an armed breakpoint writes over an instruction

// Where a variable lives, as instructions name it; 0 and above are objects and instances.
enum VMInstanceKind : int32_t {
    VMKIND_SELF = -1,
    VMKIND_OTHER = -2,
    VMKIND_ALL = -3,
    VMKIND_NONE = -4,
    VMKIND_GLOBAL = -5,
    VMKIND_BUILTIN = -6,
    VMKIND_LOCAL = -7,
    VMKIND_LOCAL_OR_SELF = -8,
    VMKIND_VALUE = -9, // the object or instance held by a value on the stack
    VMKIND_KEY = -10,  // an element of the container on the stack, by the key below it
    VMKIND_SCOPE_CHAIN = -11,
    VMKIND_LOCALS_CHAIN = -12,
    VMKIND_ARGUMENT_SLOT = -13,
    VMKIND_NEVER = -14,
    VMKIND_ARGUMENT = -15,
    VMKIND_STATIC = -16,
};
constexpr int VM_FIRST_INSTANCE_ID = 100000;

// The operand that names a variable: its id, and how much of the reference lies on the stack.
constexpr uint32_t VMREF_ID = 0x07FFFFFF;
constexpr uint32_t VMREF_WANTS_REFERENCE = 1u << 28;
constexpr uint32_t VMREF_KIND_IN_WORD = 1u << 29;
constexpr uint32_t VMREF_INSTANCE_ID = 1u << 30; // add 100000 to the instance kind
constexpr uint32_t VMREF_NO_INDEX = 1u << 31;

// Calls: where the spaces of function ids meet, and the id that takes the script from the stack.
constexpr int VM_SCRIPT_ON_STACK = 499999;

struct VMInstruction {
    uint32_t word;

    uint8_t Opcode() const { return word >> 24; }
    int Slot() const { return word >> 24 & 0x1F; }
    int FirstType() const { return word >> 16 & 15; }
    int SecondType() const { return word >> 20 & 15; }
    int Mode() const { return word >> 8 & 15; }
    int16_t Short() const { return static_cast<int16_t>(word); }
    int BranchBytes() const { return (static_cast<int32_t>(word << 9) >> 9) * 4; }
    bool FillsWithZeros() const { return word & 0x8000; } // on shr: instead of copies of the sign
    bool IsConditionalBranch() const { return Opcode() == VMOP_BRANCH_TRUE || Opcode() == VMOP_BRANCH_FALSE; }
    bool HasOperand() const { return Opcode() & VMOP_HAS_OPERAND; }
    int OperandSize() const {
        if (!HasOperand()) return 0;
        const int type = FirstType();
        return type == VMTYPE_DOUBLE || type == VMTYPE_INT64 ? 8 : type <= VMTYPE_DEBUG_STRING ? 4 : 0;
    }
};

// A conv instruction between two types.
constexpr uint32_t VM_ConversionWord(int type, int targetType) {
    return uint32_t{VMOP_CONV} << 24 | static_cast<uint32_t>(targetType) << 20 |
           static_cast<uint32_t>(type) << 16;
}

// For the reader that translates the code of older games: what follows an instruction word of that type.
int VM_DataTypeSize(int type);
