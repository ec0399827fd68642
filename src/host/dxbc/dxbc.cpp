#include "host/dxbc/dxbc.h"

#include "host/dxbc/dxbc_code.h"
#include "host/dxbc/dxbc_opcodes.h"
#include "host/dxbc/dxbc_registers.h"

namespace {

// One line of GLSL for each instruction, in a function of its own: "ret" may stand anywhere, and the outputs
// are handed over after it.
class Translator {
  public:
    Translator(const DxbcCode& code, GpuStage stage) : code(code), registers(stage, code.inputs) {}
    std::string Translate();

  private:
    std::string Source(const DxbcInstruction& instruction, const DxbcOperand& operand, char type) const;
    std::string Fill(std::string_view pattern, const DxbcInstruction& instruction,
                     const DxbcOperation& operation) const;
    std::string ResultBits(const DxbcInstruction& instruction, const DxbcOperation& operation,
                           size_t result) const;
    std::string Statement(const DxbcInstruction& instruction, const DxbcOperation& operation) const;
    void AddLine(uint32_t opcode, const std::string& statement);
    void CloseBlock(uint32_t opener);

    const DxbcCode& code;
    DxbcRegisters registers;
    std::vector<uint32_t> openBlocks; // the opcodes that opened them
    std::string body;
};

// --- operands ---------------------------------------------------------------------------------------------

std::string Modified(std::string value, const DxbcOperand& operand) {
    if (operand.absolute) value = "abs(" + value + ")";
    return operand.negated ? "(-" + value + ")" : value;
}

// A move modifies its source as a float, of which it touches nothing but the sign.
std::string ModifiedBits(std::string bits, const DxbcOperand& operand) {
    if (operand.absolute) bits = "(" + bits + " & 0x7FFFFFFFu)";
    return operand.negated ? "(" + bits + " ^ 0x80000000u)" : bits;
}

// The operand of the first source of a type; null when the instruction has none.
const DxbcOperand* FindSource(const DxbcInstruction& instruction, const DxbcOperation& operation, char type) {
    const size_t place = operation.sources.find(type);
    return place == std::string_view::npos ? nullptr
                                           : &instruction.operands[operation.results.size() + place];
}

std::string Translator::Source(const DxbcInstruction& instruction, const DxbcOperand& operand,
                               char type) const {
    if (type == 't') return registers.Texture(operand);
    const std::string bits = registers.Read(operand);
    switch (type) {
    case 'f':
        return Modified("uintBitsToFloat(" + bits + ")", operand);
    case 'i':
        return Modified("ivec4(" + bits + ")", operand);
    case 'u':
        return operand.negated ? "(-" + bits + ")" : bits;
    case 'c':
        return bits + (instruction.TestsNonZero() ? ".x != 0u" : ".x == 0u");
    default:
        return ModifiedBits(bits, operand);
    }
}

// --- instructions -----------------------------------------------------------------------------------------

std::string Translator::Fill(std::string_view pattern, const DxbcInstruction& instruction,
                             const DxbcOperation& operation) const {
    using std::to_string;
    std::string text;
    for (size_t i = 0; i < pattern.size(); ++i) {
        if (pattern[i] != '$') {
            text += pattern[i];
        } else if (const char name = pattern[++i]; name == 'o') {
            text += "ivec2(" + to_string(instruction.texelOffset[0]) + ", " +
                    to_string(instruction.texelOffset[1]) + ")";
        } else if (name == 'c') {
            text += to_string(FindSource(instruction, operation, 's')->swizzle[0]);
        } else if (name == 'm') {
            text += to_string(instruction.Switches(2));
        } else {
            const size_t source = size_t(name - '0');
            text += Source(instruction, instruction.operands[operation.results.size() + source],
                           operation.sources[source]);
        }
    }
    return text;
}

std::string Translator::ResultBits(const DxbcInstruction& instruction, const DxbcOperation& operation,
                                   size_t result) const {
    std::string value = "(" + Fill(operation.glsl[result], instruction, operation) + ")";
    // A texture's swizzle applies to what is read from it.
    if (const DxbcOperand* texture = FindSource(instruction, operation, 't')) value += Dxbc_Swizzle(*texture);
    const char type = operation.results[result];
    if (type == 'i' || type == 'u') return "uvec4" + value;
    if (!instruction.Saturates()) return type == 'f' ? "floatBitsToUint(" + value + ")" : value;
    if (type == 'b') value = "uintBitsToFloat(" + value + ")";
    return "floatBitsToUint(clamp(" + value + ", 0.0, 1.0))";
}

std::string Translator::Statement(const DxbcInstruction& instruction, const DxbcOperation& operation) const {
    if (operation.results.empty()) return Fill(operation.glsl[0], instruction, operation);
    // Of two results, the first may be a source of the second: both are computed before either is stored.
    std::string computing, storing;
    for (size_t result = 0; result < operation.results.size(); ++result) {
        const DxbcOperand& operand = instruction.operands[result];
        if (operand.kind == DxbcRegister::null) continue;
        const std::string bits = ResultBits(instruction, operation, result);
        if (operation.results.size() == 1) return registers.Store(operand, bits);
        const std::string name = result == 0 ? "first" : "second";
        computing += "uvec4 " + name + " = " + bits + "; ";
        storing += registers.Store(operand, name) + " ";
    }
    return "{ " + computing + storing + "}";
}

// --- the whole --------------------------------------------------------------------------------------------

void Translator::CloseBlock(uint32_t opener) {
    if (openBlocks.empty() || openBlocks.back() != opener)
        throw DxbcRefusal("a block ends that has not begun");
    openBlocks.pop_back();
}

void Translator::AddLine(uint32_t opcode, const std::string& statement) {
    constexpr size_t DEEPEST_BLOCK = 64;
    if (opcode == OP_ELSE || opcode == OP_END_IF) CloseBlock(OP_IF);
    if (opcode == OP_END_LOOP) CloseBlock(OP_LOOP);
    if (opcode == OP_END_SWITCH) CloseBlock(OP_SWITCH);
    body += std::string(4 * (openBlocks.size() + 1), ' ') + statement + "\n";
    if (opcode == OP_IF || opcode == OP_ELSE) openBlocks.push_back(OP_IF);
    if (opcode == OP_LOOP || opcode == OP_SWITCH) openBlocks.push_back(opcode);
    if (openBlocks.size() > DEEPEST_BLOCK) throw DxbcRefusal("blocks lie too deep in each other");
}

std::string Translator::Translate() {
    for (const DxbcInstruction& instruction : code.instructions) {
        const DxbcOperation& operation = Dxbc_FindOperation(instruction.Opcode());
        if (operation.glsl[0].empty())
            registers.Declare(instruction);
        else
            AddLine(instruction.Opcode(), Statement(instruction, operation));
    }
    if (!openBlocks.empty()) throw DxbcRefusal("a block does not end");
    const std::string functions = "void Run() {\n" + body + "}\nvoid main() {\n" + registers.Entry() +
                                  "    Run();\n" + registers.Exit() + "}\n";
    return "#version 450 core\n" + registers.Declarations() + Dxbc_HelpersOf(functions) + functions;
}

} // namespace

std::string Dxbc_Translate(std::span<const uint8_t> container, GpuStage stage, std::string& problem) {
    try {
        const DxbcCode code = Dxbc_Read(container, stage);
        return Translator(code, stage).Translate();
    } catch (const DxbcRefusal& refusal) {
        problem = refusal.what();
        return "";
    }
}
