// Bytecode as text, one instruction a line, for whoever looks for a fault. The packer's assembler reads the
// same mnemonics.
#pragma once

#include <cstdint>

class tagIConsole;
class VMBuffer;

const char* VM_OpcodeName(uint8_t opcode, uint32_t word); // "unknown" for what is no instruction
const char* VM_DataTypeSuffix(int type);                  // ".d" ".i" ..., or the empty text

// Writes one line and answers where the next instruction begins.
int VM_DumpInstruction(const VMBuffer& buffer, int offset, tagIConsole& console);
void VM_DumpCode(const VMBuffer& buffer, tagIConsole& console);
