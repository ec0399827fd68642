// Code as text, for whoever looks for a fault: the game's bytecode, one instruction a line, and the steps
// that the translator has made of it. The packer's assembler reads the same mnemonics.
#pragma once

#include <cstdint>
#include <string>

class tagIConsole;
class VMBuffer;
struct VMFunction;

const char* VM_OpcodeName(uint8_t opcode, uint32_t word); // "unknown" for what is no instruction
const char* VM_DataTypeSuffix(int type);                  // ".d" ".i" ..., or the empty text

// Writes one line and answers where the next instruction begins.
int VM_DumpInstruction(const VMBuffer& buffer, int offset, tagIConsole& console);
void VM_DumpCode(const VMBuffer& buffer, tagIConsole& console);

// One step of a finished function: "ADD_LOCAL local.sum, local.sum, %0" puts the sum of the variable and the
// first intermediate value into the variable. Jumps name the step that they lead to. "as" names the shorter
// way that the loop takes, see translator/step_ways.cpp.
std::string VM_StepText(const VMFunction& function, int index);
// All of them with their numbers, and beside each the instruction that it came from.
std::string VM_ListSteps(const VMFunction& function);
