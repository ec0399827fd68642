// Every instruction that can be translated: what it reads and writes, and the GLSL that does the same. All
// four components are always computed; the driver's compiler drops those that are not stored.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

// Those that the translator has to tell apart.
enum DxbcOpcode : uint32_t {
    opElse = 18,
    opEndIf = 21,
    opEndLoop = 22,
    opEndSwitch = 23,
    opIf = 31,
    opLoop = 48,
    opCustomData = 53,
    opResourceInfo = 61,
    opSwitch = 76,
    opDeclareResource = 88,
    opDeclareConstantBuffer = 89,
    opDeclareInput = 95,
    opDeclareGeneratedInput = 96,
    opDeclareSystemInput = 97,
    opDeclarePixelInput = 98,
    opDeclareGeneratedPixelInput = 99,
    opDeclareSystemPixelInput = 100,
    opDeclareOutput = 101,
    opDeclareSystemOutput = 103,
    opDeclareTemporaries = 104,
    opDeclareIndexableTemporary = 105,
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
