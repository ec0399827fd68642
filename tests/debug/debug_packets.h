// The commands of a debugger, byte by byte.
#pragma once

#include <cstring>
#include <initializer_list>
#include <string>

#include "debug/link/commands.h"
#include "packer/listing_assembler.h"

struct Fields {
    Fields(std::initializer_list<int32_t> words = {}) {
        for (int32_t word : words)
            Add(word);
    }
    template<class Number> Fields& Add(Number number) {
        bytes.append(reinterpret_cast<const char*>(&number), sizeof number);
        return *this;
    }
    Fields& Bytes(const std::string& more) {
        bytes += more;
        return *this;
    }
    Fields& Text(const std::string& text) { return Add(int(text.size() + 1)).Bytes(text).Add('\0'); }

    std::string bytes;
};

inline std::string DebugPacket(int command, const Fields& fields) {
    return Fields{int32_t(0xBE11C0DE), 44, int(16 + fields.bytes.size()), command}.bytes + fields.bytes;
}

// A watch, or with 4 a condition, whose offsets of functions name the instruction and not its operand.
inline std::string CodeBlock(const std::string& listing, int beforeFunctions) {
    packer::AssembledCode code = packer::AssembleListing("watch", listing);
    for (int number = 0; number < std::ssize(code.texts); ++number)
        std::memcpy(&code.bytes[code.texts[number].offset], &number, sizeof number);
    Fields block;
    block.Text("watch").Add(int(code.bytes.size())).Bytes({code.bytes.begin(), code.bytes.end()});
    block.Add(int(code.variables.size()));
    for (const packer::NamedOperand& use : code.variables)
        block.Text(use.name).Add(1).Add(0).Add(use.offset - 4);
    block.Add(int(code.functions.size()));
    for (const packer::NamedOperand& use : code.functions)
        block.Text(use.name).Add(1).Add(use.offset - beforeFunctions);
    block.Add(int(code.texts.size()));
    for (const packer::NamedOperand& use : code.texts)
        block.Text(use.name);
    block.Add(int(code.texts.size()));
    for (const packer::NamedOperand& use : code.texts)
        block.Add(use.offset);
    return block.bytes;
}
