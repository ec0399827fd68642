// A compiled stage taken apart: its inputs, and its instructions with their operands. Reading checks that
// everything lies inside the container; whether it makes sense is the translator's business.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <stdexcept>
#include <string>
#include <vector>

#include "host/gpu/gpu_device.h"

// Ends a translation. It does not leave this folder.
class DxbcRefusal : public std::runtime_error {
  public:
    using std::runtime_error::runtime_error;
};

enum class DxbcRegister : uint8_t {
    temporary = 0,
    input = 1,
    output = 2,
    indexableTemporary = 3,
    immediate = 4,
    sampler = 6,
    texture = 7,
    constantBuffer = 8,
    immediateBuffer = 9,
    depth = 12,
    null = 13,
    depthGreaterOrEqual = 38,
    depthLessOrEqual = 39,
};

struct DxbcOperand;

struct DxbcIndex {
    uint32_t constant = 0;
    std::vector<DxbcOperand> computed; // none or one; its value is added to the constant
};

struct DxbcOperand {
    DxbcRegister kind = DxbcRegister::null;
    std::vector<DxbcIndex> indices;
    uint8_t mask = 15;                          // where it is written: bits x, y, z, w
    std::array<uint8_t, 4> swizzle{0, 1, 2, 3}; // where it is read
    std::array<uint32_t, 4> values{};           // of an immediate
    bool absolute = false, negated = false;
};

struct DxbcInstruction {
    uint32_t token = 0; // the opcode, and switches whose meaning depends on it
    std::array<int, 2> texelOffset{};
    std::vector<DxbcOperand> operands;
    std::vector<uint32_t> words; // plain numbers behind the operands

    uint32_t Opcode() const { return token & 0x7FF; }
    uint32_t Switches(int bits) const { return token >> 11 & ((1u << bits) - 1); }
    bool Saturates() const { return token >> 13 & 1; }
    bool TestsNonZero() const { return token >> 18 & 1; }
};

struct DxbcInput {
    std::string semantic;
    uint32_t semanticIndex = 0;
    uint32_t componentType = 0; // 1 unsigned, 2 signed, 3 float
    uint32_t number = 0;        // of its register
};

struct DxbcCode {
    std::vector<DxbcInput> inputs;
    std::vector<DxbcInstruction> instructions; // declarations among them
};

DxbcCode Dxbc_Read(std::span<const uint8_t> container, GpuStage stage); // throws DxbcRefusal
