#include "host/dxbc/dxbc_code.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <string_view>

#include "host/dxbc/dxbc_opcodes.h"

namespace {

// 32-bit words of a range of bytes. The engine's own reader stands a floor too high to be used here.
class Words {
  public:
    explicit Words(std::span<const uint8_t> bytes) : bytes(bytes) {}

    bool AtEnd() const { return position == bytes.size(); }
    uint32_t Next() {
        uint32_t word;
        std::memcpy(&word, Take(1).bytes.data(), sizeof word);
        return word;
    }
    Words Take(uint64_t count) {
        Words taken = Part(position, count * 4);
        position += taken.bytes.size();
        return taken;
    }
    Words Part(uint64_t offset, uint64_t length) const {
        if (offset > bytes.size() || length > bytes.size() - offset)
            throw DxbcRefusal("the code is cut short");
        return Words(bytes.subspan(offset, length));
    }
    std::string Name(uint32_t offset) const {
        constexpr size_t LONGEST = 48;
        std::string name;
        while (char letter = char(Part(uint64_t(offset) + name.size(), 1).bytes[0])) {
            if (name.size() == LONGEST) throw DxbcRefusal("the name of an input is too long");
            name += letter;
        }
        return name;
    }

  private:
    std::span<const uint8_t> bytes;
    size_t position = 0;
};

constexpr uint32_t Tag(std::string_view letters) {
    return uint32_t(letters[0] | letters[1] << 8 | letters[2] << 16 | letters[3] << 24);
}

bool IsExtended(uint32_t token) { return token >> 31; }

// --- operands ---------------------------------------------------------------------------------------------

void ReadComponents(uint32_t token, DxbcOperand& operand) {
    constexpr uint32_t ONE = 1, FOUR = 2;
    constexpr uint32_t MASKED = 0, SWIZZLED = 1;
    const uint32_t count = token & 3, selection = token >> 2 & 3;
    if (count == ONE) {
        operand.mask = 1;
        operand.swizzle.fill(0);
    } else if (count == FOUR && selection == MASKED) {
        operand.mask = token >> 4 & 15;
    } else if (count == FOUR) {
        for (size_t i = 0; i < 4; ++i)
            operand.swizzle[i] = token >> (selection == SWIZZLED ? 4 + 2 * i : 4) & 3;
    }
}

void ReadModifiers(uint32_t token, Words& words, DxbcOperand& operand) {
    constexpr uint32_t MODIFIER = 1;
    while (IsExtended(token)) {
        token = words.Next();
        if ((token & 63) != MODIFIER) continue;
        operand.negated = token >> 6 & 1;
        operand.absolute = token >> 7 & 1;
    }
}

DxbcOperand ReadOperand(Words& words, int depth = 0) {
    constexpr uint32_t CONSTANT = 0, COMPUTED = 2, BOTH = 3;
    if (depth > 3) throw DxbcRefusal("indices lie too deep in each other");
    const uint32_t token = words.Next();
    DxbcOperand operand{.kind = DxbcRegister(token >> 12 & 255)};
    ReadComponents(token, operand);
    ReadModifiers(token, words, operand);
    if (operand.kind == DxbcRegister::immediate) {
        operand.values.fill(words.Next());
        for (size_t i = 1; i < 4 && (token & 3) != 1; ++i)
            operand.values[i] = words.Next();
    }
    for (uint32_t dimension = 0; dimension < (token >> 20 & 3); ++dimension) {
        const uint32_t form = token >> (22 + 3 * dimension) & 7;
        if (form != CONSTANT && form != COMPUTED && form != BOTH) throw DxbcRefusal("an index has 64 bits");
        DxbcIndex& index = operand.indices.emplace_back();
        if (form != COMPUTED) index.constant = words.Next();
        if (form != CONSTANT) index.computed.push_back(ReadOperand(words, depth + 1));
    }
    return operand;
}

// --- instructions -----------------------------------------------------------------------------------------

// The other extensions repeat what the declarations say.
void ReadExtensions(Words& words, DxbcInstruction& instruction) {
    constexpr uint32_t SAMPLE_CONTROLS = 1;
    auto signedNibble = [](uint32_t bits) { return int((bits & 15) ^ 8) - 8; };
    for (uint32_t token = instruction.token; IsExtended(token);) {
        token = words.Next();
        if ((token & 63) == SAMPLE_CONTROLS)
            instruction.texelOffset = {signedNibble(token >> 9), signedNibble(token >> 13)};
    }
}

DxbcInstruction ReadInstruction(Words& code) {
    DxbcInstruction instruction{.token = code.Next()};
    const DxbcOperation& operation = Dxbc_FindOperation(instruction.Opcode());
    const bool isData = instruction.Opcode() == OP_CUSTOM_DATA; // too long for the token to count
    const uint32_t head = isData ? 2 : 1;
    const uint32_t length = isData ? code.Next() : instruction.token >> 24 & 127;
    if (length < head) throw DxbcRefusal("an instruction has no length");
    Words words = code.Take(length - head);
    if (!isData) ReadExtensions(words, instruction);
    for (size_t i = 0; i < operation.results.size() + operation.sources.size(); ++i)
        instruction.operands.push_back(ReadOperand(words));
    while (!words.AtEnd())
        instruction.words.push_back(words.Next());
    return instruction;
}

std::vector<DxbcInstruction> ReadInstructions(Words chunk, GpuStage stage) {
    const uint32_t version = chunk.Next(), length = chunk.Next();
    if (version >> 16 != (stage == GpuStage::vertex ? 1 : 0))
        throw DxbcRefusal("it is another kind of stage");
    if ((version & 255) < 0x40 || (version & 255) > 0x50)
        throw DxbcRefusal("shader model " + std::to_string(version >> 4 & 15) + "." +
                          std::to_string(version & 15) + " is not supported");
    std::vector<DxbcInstruction> instructions;
    for (Words code = chunk.Take(length - 2); !code.AtEnd();)
        instructions.push_back(ReadInstruction(code));
    return instructions;
}

// --- the container ----------------------------------------------------------------------------------------

// The wide form has a stream before each entry and a precision behind it.
std::vector<DxbcInput> ReadInputs(Words chunk, bool wide) {
    const uint32_t count = chunk.Next(), first = chunk.Next();
    Words entries = chunk.Part(first, uint64_t(count) * (wide ? 32 : 24));
    std::vector<DxbcInput> inputs(count);
    for (DxbcInput& input : inputs) {
        if (wide) entries.Next();
        input.semantic = chunk.Name(entries.Next());
        input.semanticIndex = entries.Next();
        entries.Next();
        input.componentType = entries.Next();
        input.number = entries.Next();
        entries.Take(wide ? 2 : 1);
    }
    return inputs;
}

std::optional<Words> FindChunk(Words container, uint32_t tag) {
    constexpr int CHECKSUM_VERSION_AND_LENGTH = 6;
    if (container.Next() != Tag("DXBC")) throw DxbcRefusal("it is no DXBC container");
    container.Take(CHECKSUM_VERSION_AND_LENGTH);
    for (Words offsets = container.Take(container.Next()); !offsets.AtEnd();) {
        const uint64_t offset = offsets.Next();
        Words head = container.Part(offset, 8);
        if (head.Next() == tag) return container.Part(offset + 8, head.Next());
    }
    return std::nullopt;
}

} // namespace

DxbcCode Dxbc_Read(std::span<const uint8_t> bytes, GpuStage stage) {
    const Words container(bytes);
    std::optional<Words> instructions = FindChunk(container, Tag("SHDR"));
    if (!instructions) instructions = FindChunk(container, Tag("SHEX"));
    if (!instructions) throw DxbcRefusal("the container holds no code");
    DxbcCode code{.instructions = ReadInstructions(*instructions, stage)};
    if (std::optional<Words> inputs = FindChunk(container, Tag("ISGN")))
        code.inputs = ReadInputs(*inputs, false);
    else if (std::optional<Words> wide = FindChunk(container, Tag("ISG1")))
        code.inputs = ReadInputs(*wide, true);
    return code;
}
