// Game code as the assembler of listings makes it and the packer takes it. Names stay names until the game is
// packed: only then is it known where everything lies.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace packer {

// An operand that means something by its name.
struct NamedOperand {
    uint32_t offset = 0; // of the operand's word, in bytes from the beginning of the code
    std::string name;
};

// A function declared inside a piece of code shares its instructions and begins further down.
struct InnerFunction {
    std::string name;
    uint32_t offset = 0;
    uint16_t localCount = 0;
    uint16_t argumentWord = 0;
};

struct AssembledCode {
    std::string name; // "zvl_Object_obj_ball_Step_0", "zvl_Script_jump"
    std::vector<uint8_t> bytes;
    uint16_t localCount = 0;
    uint16_t argumentWord = 0; // bits 0-12 the number of arguments, above them the entry's flags

    std::vector<NamedOperand> functions;
    std::vector<NamedOperand> variables; // the top five bits of the operand are set already and stay
    std::vector<NamedOperand> texts;     // ".s" operands
    std::vector<NamedOperand> resources; // ".i" operands: the number of an object, sprite, room, sound ...
    std::vector<InnerFunction> inner;

    // For debuggers. In pairs: from this byte of the code on, it comes from that character of the source.
    std::string source;
    std::vector<int32_t> lineTable;
};

} // namespace packer
