#include "host/dxbc/dxbc_registers.h"

#include <algorithm>
#include <cstdio>

#include "host/dxbc/dxbc_opcodes.h"

using std::to_string;

namespace {

constexpr uint32_t MOST_REGISTERS = 4096; // temporaries, and the entries of one buffer
constexpr uint32_t MOST_PASSED = 32;      // inputs, and outputs
constexpr uint32_t MOST_TARGETS = 8;

enum SystemValue : uint32_t {
    POSITION = 1,
    VERTEX_ID = 6,
    PRIMITIVE_ID = 7,
    INSTANCE_ID = 8,
    FRONT_FACE = 9
};

void Require(bool holds, const char* problem) {
    if (!holds) throw DxbcRefusal(problem);
}

const DxbcIndex& IndexOf(const DxbcOperand& operand, size_t dimension) {
    Require(dimension < operand.indices.size(), "a register lacks its number");
    return operand.indices[dimension];
}

uint32_t NumberOf(const DxbcOperand& operand, uint32_t limit = MOST_REGISTERS) {
    const DxbcIndex& index = IndexOf(operand, 0);
    Require(index.computed.empty() && index.constant < limit, "a register's number is out of range");
    return index.constant;
}

uint32_t WordOf(const DxbcInstruction& declaration, size_t place) {
    Require(place < declaration.words.size(), "a declaration is cut short");
    return declaration.words[place];
}

bool IsDepth(const DxbcOperand& operand) {
    return operand.kind == DxbcRegister::depth || operand.kind == DxbcRegister::depthGreaterOrEqual ||
           operand.kind == DxbcRegister::depthLessOrEqual;
}

std::string Mask(const DxbcOperand& operand) {
    Require(operand.mask != 0, "an instruction writes no component");
    std::string letters = ".";
    for (int i = 0; i < 4; ++i)
        if (operand.mask >> i & 1) letters += "xyzw"[i];
    return operand.mask == 15 ? "" : letters;
}

std::string Literal(const uint32_t* four) {
    char text[64];
    std::snprintf(text, sizeof text, "uvec4(0x%Xu, 0x%Xu, 0x%Xu, 0x%Xu)", four[0], four[1], four[2], four[3]);
    return text;
}

// The name goes into source code, where nothing but a name may come of it.
std::string InputName(const DxbcInput& input) {
    std::string name = input.semantic;
    for (char& letter : name) {
        if (letter >= 'a' && letter <= 'z') letter -= 'a' - 'A';
        Require((letter >= 'A' && letter <= 'Z') || (letter >= '0' && letter <= '9') || letter == '_',
                "an input has no proper name");
    }
    Require(!name.empty() && name[0] >= 'A', "an input has no proper name");
    return name + to_string(input.semanticIndex);
}

const char* Interpolation(uint32_t mode) {
    constexpr const char* QUALIFIERS[] = {"",
                                          "flat ",
                                          "",
                                          "centroid ",
                                          "noperspective ",
                                          "noperspective centroid ",
                                          "sample ",
                                          "noperspective sample "};
    Require(mode < std::size(QUALIFIERS), "an input has an unknown interpolation");
    return QUALIFIERS[mode];
}

} // namespace

std::string Dxbc_Swizzle(const DxbcOperand& operand) {
    std::string letters = ".";
    for (uint8_t component : operand.swizzle)
        letters += "xyzw"[component];
    return letters == ".xyzw" ? "" : letters;
}

// --- declaring --------------------------------------------------------------------------------------------

void DxbcRegisters::Declare(const DxbcInstruction& declaration) {
    constexpr uint32_t IMMEDIATE_BUFFER_CLASS = 3; // the other data are comments and notes for debuggers
    switch (declaration.Opcode()) {
    case OP_CUSTOM_DATA:
        if (declaration.Switches(21) == IMMEDIATE_BUFFER_CLASS) DeclareImmediateBuffer(declaration.words);
        break;
    case OP_DECLARE_TEMPORARIES:
        temporaryCount = std::max(temporaryCount, WordOf(declaration, 0));
        Require(temporaryCount <= MOST_REGISTERS, "there are too many temporaries");
        break;
    case OP_DECLARE_INDEXABLE_TEMPORARY: {
        const std::string name = "x" + to_string(WordOf(declaration, 0)),
                          size = to_string(WordOf(declaration, 1));
        DeclareArray(name, WordOf(declaration, 1));
        indexableCount += SizeOf(name);
        Require(indexableCount <= MOST_REGISTERS, "there are too many temporaries");
        globals += "uvec4 " + name + "[" + size + "];\n";
        break;
    }
    case OP_DECLARE_RESOURCE:
        return DeclareTexture(declaration);
    case OP_DECLARE_CONSTANT_BUFFER:
        return DeclareConstantBuffer(declaration.operands[0]);
    case OP_DECLARE_INPUT:
        return DeclareVertexInput(declaration.operands[0]);
    case OP_DECLARE_PIXEL_INPUT:
        return DeclarePixelInput(declaration);
    case OP_DECLARE_GENERATED_INPUT:
    case OP_DECLARE_SYSTEM_INPUT:
    case OP_DECLARE_GENERATED_PIXEL_INPUT:
    case OP_DECLARE_SYSTEM_PIXEL_INPUT:
        return DeclareSystemInput(declaration.operands[0], WordOf(declaration, 0));
    case OP_DECLARE_OUTPUT:
        return DeclareOutput(declaration.operands[0]);
    case OP_DECLARE_SYSTEM_OUTPUT:
        return DeclareSystemOutput(declaration.operands[0], WordOf(declaration, 0));
    }
}

void DxbcRegisters::DeclareArray(const std::string& name, uint32_t size) {
    Require(size > 0 && size <= MOST_REGISTERS, "the size of an array is out of range");
    Require(arraySizes.emplace(name, size).second, "an array is declared twice");
}

// The device keeps a texture and its sampler on one stage, so the texture's number stands for both.
void DxbcRegisters::DeclareTexture(const DxbcInstruction& declaration) {
    constexpr uint32_t TEXTURE_2D = 3;
    Require(declaration.Switches(5) == TEXTURE_2D, "dcl_resource is supported for 2D textures only");
    const std::string number = to_string(NumberOf(declaration.operands[0], GPU_TEXTURE_STAGES));
    if (IsNew("t" + number))
        globals += "layout(binding = " + number + ") uniform sampler2D t" + number + ";\n";
}

void DxbcRegisters::DeclareConstantBuffer(const DxbcOperand& operand) {
    const uint32_t slot = NumberOf(operand, GPU_CONSTANT_SLOTS), given = IndexOf(operand, 1).constant;
    const uint32_t size = given ? given : MOST_REGISTERS; // 0 stands for unknown
    const std::string name = "cb" + to_string(slot);
    const std::string binding = to_string(slot + (stage == GpuStage::pixel ? GPU_CONSTANT_SLOTS : 0));
    DeclareArray(name + ".at", size);
    globals += "layout(std140, binding = " + binding + ") uniform Constants" + binding + " { uvec4 at[" +
               to_string(size) + "]; } " + name + ";\n";
}

void DxbcRegisters::DeclareImmediateBuffer(const std::vector<uint32_t>& words) {
    DeclareArray("icb", uint32_t(words.size() / 4));
    globals += "const uvec4 icb[] = uvec4[](";
    for (size_t i = 0; i < words.size() / 4; ++i)
        globals += (i ? ",\n    " : "\n    ") + Literal(&words[i * 4]);
    globals += ");\n";
}

void DxbcRegisters::Load(const DxbcOperand& operand, const std::string& bits) {
    Require(operand.kind == DxbcRegister::input, "this kind of input is not supported");
    arraySizes["v"] = std::max(arraySizes["v"], NumberOf(operand, MOST_PASSED) + 1);
    entry += "    " + Variable(operand) + Mask(operand) + " = " + bits + Mask(operand) + ";\n";
}

void DxbcRegisters::DeclareVertexInput(const DxbcOperand& operand) {
    Require(stage == GpuStage::vertex, "this kind of input is not supported");
    const auto input = std::ranges::find(inputs, NumberOf(operand), &DxbcInput::number);
    Require(input != inputs.end(), "an input has no name");
    const std::string name = InputName(*input);
    const std::string type = input->componentType == 1   ? "uvec4"
                             : input->componentType == 2 ? "ivec4"
                                                         : "vec4";
    if (IsNew(name)) globals += "in " + type + " " + name + ";\n";
    Load(operand, (type == "vec4" ? "floatBitsToUint(" : "uvec4(") + name + ")");
}

// The stages meet by the numbers of their registers, and the pixel stage alone says how to interpolate.
void DxbcRegisters::DeclarePixelInput(const DxbcInstruction& declaration) {
    Require(stage == GpuStage::pixel, "this kind of input is not supported");
    constexpr uint32_t CONSTANT = 1;
    const uint32_t mode = declaration.Switches(4);
    const std::string number = to_string(NumberOf(declaration.operands[0])), name = "passed" + number;
    if (IsNew(name))
        globals += "layout(location = " + number + ") " + Interpolation(mode) + "in vec4 " + name + ";\n";
    // Any input may be a texture coordinate. Those that do not come from the corners, as into a palette, stay
    // exact.
    const std::string nudge = " + TexelNudge(" + name + ")";
    Load(declaration.operands[0], "floatBitsToUint(" + name + (mode == CONSTANT ? "" : nudge) + ")");
}

// Textures hold their top row first, so that gl_FragCoord counts from the top as it is.
void DxbcRegisters::DeclareSystemInput(const DxbcOperand& operand, uint32_t meaning) {
    if (stage == GpuStage::vertex) {
        if (meaning == VERTEX_ID) return Load(operand, "uvec4(gl_VertexID)");
        if (meaning == INSTANCE_ID) return Load(operand, "uvec4(gl_InstanceID)");
    } else {
        if (meaning == POSITION)
            return Load(operand, "floatBitsToUint(vec4(gl_FragCoord.xyz, 1.0 / gl_FragCoord.w))");
        if (meaning == PRIMITIVE_ID) return Load(operand, "uvec4(gl_PrimitiveID)");
        if (meaning == FRONT_FACE) return Load(operand, "Mask(bvec4(gl_FrontFacing))");
    }
    throw DxbcRefusal("the system value " + to_string(meaning) + " is not supported as an input");
}

void DxbcRegisters::DeclareOutput(const DxbcOperand& operand) {
    if (stage == GpuStage::pixel && IsDepth(operand)) {
        if (!IsNew("depth")) return;
        globals += "uvec4 depth;\n";
        exit += "    gl_FragDepth = uintBitsToFloat(depth.x);\n";
        return;
    }
    Require(operand.kind == DxbcRegister::output, "this kind of output is not supported");
    const uint32_t number = NumberOf(operand, stage == GpuStage::pixel ? MOST_TARGETS : MOST_PASSED);
    const std::string name = (stage == GpuStage::pixel ? "target" : "passed") + to_string(number);
    arraySizes["o"] = std::max(arraySizes["o"], number + 1);
    if (!IsNew(name)) return;
    globals += "layout(location = " + to_string(number) + ") out vec4 " + name + ";\n";
    exit += "    " + name + " = uintBitsToFloat(" + Variable(operand) + ");\n";
}

void DxbcRegisters::DeclareSystemOutput(const DxbcOperand& operand, uint32_t meaning) {
    if (stage != GpuStage::vertex || meaning != POSITION)
        throw DxbcRefusal("the system value " + to_string(meaning) + " is not supported as an output");
    DeclareOutput(operand);
    exit += "    gl_Position = uintBitsToFloat(" + Variable(operand) + ");\n";
}

std::string DxbcRegisters::Declarations() const {
    std::string text = globals;
    for (const char* name : {"v", "o"})
        if (arraySizes.contains(name))
            text += "uvec4 " + std::string(name) + "[" + to_string(SizeOf(name)) + "];\n";
    for (uint32_t i = 0; i < temporaryCount; ++i)
        text += "uvec4 r" + to_string(i) + ";\n";
    return text;
}

// --- naming -----------------------------------------------------------------------------------------------

uint32_t DxbcRegisters::SizeOf(const std::string& array) const {
    const auto found = arraySizes.find(array);
    Require(found != arraySizes.end(), "a register is not declared");
    return found->second;
}

std::string DxbcRegisters::Place(const DxbcIndex& index) const {
    return Read(index.computed[0]) + ".x + " + to_string(index.constant) + "u";
}

// A computed index stays inside the array, whatever the game's numbers are.
std::string DxbcRegisters::Element(const std::string& array, const DxbcIndex& index) const {
    const uint32_t size = SizeOf(array);
    if (!index.computed.empty()) return array + "[min(" + Place(index) + ", " + to_string(size - 1) + "u)]";
    Require(index.constant < size, "a register's number is out of range");
    return array + "[" + to_string(index.constant) + "]";
}

std::string DxbcRegisters::ElementOrZero(const std::string& array, const DxbcIndex& index) const {
    if (index.computed.empty()) return Element(array, index);
    return "(" + Place(index) + " < " + to_string(SizeOf(array)) + "u ? " + Element(array, index) +
           " : uvec4(0u))";
}

std::string DxbcRegisters::Variable(const DxbcOperand& operand) const {
    switch (operand.kind) {
    case DxbcRegister::temporary:
        return "r" + to_string(NumberOf(operand, temporaryCount));
    case DxbcRegister::input:
        return Element("v", IndexOf(operand, 0));
    case DxbcRegister::output:
        return Element("o", IndexOf(operand, 0));
    case DxbcRegister::indexableTemporary:
        return Element("x" + to_string(NumberOf(operand)), IndexOf(operand, 1));
    default:
        if (IsDepth(operand) && declared.contains("depth")) return "depth";
        throw DxbcRefusal("registers of kind " + to_string(int(operand.kind)) + " are not supported here");
    }
}

std::string DxbcRegisters::Read(const DxbcOperand& operand) const {
    switch (operand.kind) {
    case DxbcRegister::immediate:
        return Literal(operand.values.data());
    case DxbcRegister::constantBuffer:
        return ElementOrZero("cb" + to_string(NumberOf(operand)) + ".at", IndexOf(operand, 1)) +
               Dxbc_Swizzle(operand);
    case DxbcRegister::immediateBuffer:
        return ElementOrZero("icb", IndexOf(operand, 0)) + Dxbc_Swizzle(operand);
    default:
        return Variable(operand) + Dxbc_Swizzle(operand);
    }
}

std::string DxbcRegisters::Store(const DxbcOperand& operand, const std::string& bits) const {
    return Variable(operand) + Mask(operand) + " = " + bits + Mask(operand) + ";";
}

std::string DxbcRegisters::Texture(const DxbcOperand& operand) const {
    const std::string name = "t" + to_string(NumberOf(operand));
    Require(operand.kind == DxbcRegister::texture && declared.contains(name), "a texture is not declared");
    return name;
}
