// Every instruction that can be translated: what it reads and writes, and the GLSL that does the same. All
// four components are always computed; the driver's compiler drops those that are not stored.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

// Those that the translator has to tell apart.
enum DxbcOpcode : uint32_t {
    OP_ELSE = 18,
    OP_END_IF = 21,
    OP_END_LOOP = 22,
    OP_END_SWITCH = 23,
    OP_IF = 31,
    OP_LOOP = 48,
    OP_CUSTOM_DATA = 53,
    OP_RESOURCE_INFO = 61,
    OP_SWITCH = 76,
    OP_DECLARE_RESOURCE = 88,
    OP_DECLARE_CONSTANT_BUFFER = 89,
    OP_DECLARE_INPUT = 95,
    OP_DECLARE_GENERATED_INPUT = 96,
    OP_DECLARE_SYSTEM_INPUT = 97,
    OP_DECLARE_PIXEL_INPUT = 98,
    OP_DECLARE_GENERATED_PIXEL_INPUT = 99,
    OP_DECLARE_SYSTEM_PIXEL_INPUT = 100,
    OP_DECLARE_OUTPUT = 101,
    OP_DECLARE_SYSTEM_OUTPUT = 103,
    OP_DECLARE_TEMPORARIES = 104,
    OP_DECLARE_INDEXABLE_TEMPORARY = 105,
};

struct DxbcOperation {
    uint32_t opcode;
    // One letter for each operand, the type that its bits are taken as: f float, i signed, u unsigned, b just
    // bits; c a condition, t a texture, s a sampler, - something that is declared.
    std::string_view results, sources;
    // An expression for each result, or a statement where there is none; empty for declarations. $0 to $4 are
    // the sources, $o the offset in texels, $c the component that the sampler selects, $m the form of a
    // measure.
    std::array<std::string_view, 2> glsl;
};

const DxbcOperation& Dxbc_FindOperation(uint32_t opcode); // throws a DxbcRefusal that names the instruction

// The functions that these expressions call in the code. Even unused ones would cost the driver time.
std::string Dxbc_HelpersOf(const std::string& code);
