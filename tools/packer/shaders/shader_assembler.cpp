#include "packer/shaders/shader_assembler.h"

#include <algorithm>
#include <bit>
#include <cctype>
#include <map>
#include <sstream>

#include "packer/data_writer.h"
#include "packer/shaders/shader_container.h"

namespace packer {

namespace {

using Words = std::vector<uint32_t>;
using Texts = std::vector<std::string>;

constexpr uint32_t EXTENDED = 1u << 31;

// In the order of their numbers, from the one that stands before them.
constexpr const char* OPCODES =
    "0 add and break breakc call callc case continue continuec cut default deriv_rtx deriv_rty discard div "
    "dp2 "
    "dp3 dp4 else emit emit_then_cut endif endloop endswitch eq exp frc ftoi ftou ge iadd if ieq ige ilt "
    "imad "
    "imax imin imul ine ineg ishl ishr itof label ld ld_ms log loop lt mad min max "
    "dcl_immediateConstantBuffer "
    "mov movc mul ne nop not or resinfo ret retc round_ne round_ni round_pi round_z rsq sample sample_c "
    "sample_c_lz sample_l sample_d sample_b sqrt switch sincos udiv ult uge umul umad umax umin ushr utof "
    "xor "
    "dcl_resource dcl_constantbuffer dcl_sampler 95 dcl_input dcl_input_sgv dcl_input_siv dcl_input_ps "
    "dcl_input_ps_sgv dcl_input_ps_siv dcl_output dcl_output_sgv dcl_output_siv dcl_temps dcl_indexableTemp "
    "108 lod gather4 122 deriv_rtx_coarse deriv_rtx_fine deriv_rty_coarse deriv_rty_fine gather4_c "
    "gather4_po "
    "gather4_po_c rcp f32tof16 f16tof32 uaddc usubb countbits firstbit_hi firstbit_lo firstbit_shi ubfe ibfe "
    "bfi "
    "bfrev swapc";

const std::map<std::string, uint32_t>& Opcodes() {
    static const auto opcodes = [] {
        std::map<std::string, uint32_t> numbers;
        std::istringstream names(OPCODES);
        uint32_t next = 0;
        for (std::string name; names >> name;) {
            if (std::isdigit(name[0]))
                next = static_cast<uint32_t>(std::stoul(name));
            else
                numbers[name] = next++;
        }
        return numbers;
    }();
    return opcodes;
}

size_t ResultCount(const std::string& name) {
    auto isAmong = [&](const Texts& names) { return std::ranges::count(names, name) > 0; };
    if (isAmong({"if", "breakc", "continuec", "retc", "discard", "switch", "case"})) return 0;
    return isAmong({"sincos", "imul", "umul", "udiv", "uaddc", "usubb", "swapc"}) ? 2 : 1;
}

template<class Value> Value Choose(const std::map<std::string, Value>& choices, const std::string& word) {
    const auto found = choices.find(word);
    if (found == choices.end()) throw std::invalid_argument("'" + word + "' is not known");
    return found->second;
}

// At the commas outside of brackets, without blanks.
Texts Split(const std::string& text) {
    Texts parts(1);
    int depth = 0;
    for (char letter : text) {
        depth += (letter == '(') - (letter == ')');
        if (letter == ',' && depth == 0)
            parts.emplace_back();
        else if (!std::isspace(static_cast<uint8_t>(letter)))
            parts.back() += letter;
    }
    return parts.back().empty() ? Texts() : parts;
}

// What stands in the round brackets.
Words Numbers(const std::string& text) {
    Words words;
    const size_t open = text.find('(');
    for (const std::string& number : Split(text.substr(open + 1, text.find(')') - open - 1)))
        words.push_back(number.find('.') != std::string::npos
                            ? std::bit_cast<uint32_t>(std::stof(number))
                            : static_cast<uint32_t>(std::stoll(number, nullptr, 0)));
    return words;
}

void Append(Words& words, const Words& more) { words.insert(words.end(), more.begin(), more.end()); }

// --- operands ---------------------------------------------------------------------------------------------

// As in cb0[r1.x+2].xyz: the file, its indices (the first one may follow the name), the components.
struct Register {
    explicit Register(const std::string& text);
    uint32_t Number(size_t index = 0) const { return static_cast<uint32_t>(std::stoul(indices.at(index))); }
    uint32_t Component(size_t place) const;
    uint32_t Mask() const;

    std::string file;
    Texts indices;
    std::string components;
};

Register::Register(const std::string& text) {
    size_t place = std::min(text.find_first_of("0123456789[."), text.size());
    file = text.substr(0, place);
    const size_t numberEnd = std::min(text.find_first_of("[.", place), text.size());
    if (numberEnd > place) indices.push_back(text.substr(place, numberEnd - place));
    for (place = numberEnd; place < text.size() && text[place] == '[';) {
        const size_t close = text.find(']', place);
        if (close == std::string::npos) throw std::invalid_argument("a ']' is missing");
        indices.push_back(text.substr(place + 1, close - place - 1));
        place = close + 1;
    }
    if (place < text.size()) components = text.substr(place + 1);
}

uint32_t Register::Component(size_t place) const {
    return Choose<uint32_t>({{"x", 0}, {"y", 1}, {"z", 2}, {"w", 3}},
                            components.substr(std::min(place, components.size() - 1), 1));
}

uint32_t Register::Mask() const {
    uint32_t mask = 0;
    for (size_t i = 0; i < components.size(); ++i)
        mask |= 1u << Component(i);
    return mask;
}

uint32_t ComponentBits(const Register& named, bool isResult) {
    constexpr uint32_t ONE = 1, FOUR = 2, SWIZZLED = 1 << 2, SELECTED = 2 << 2;
    if (named.components.empty()) return named.file == "oDepth" ? ONE : 0;
    if (isResult) return FOUR | named.Mask() << 4;
    if (named.components.size() == 1) return FOUR | SELECTED | named.Component(0) << 4;
    uint32_t bits = FOUR | SWIZZLED;
    for (size_t i = 0; i < 4; ++i)
        bits |= named.Component(i) << (4 + 2 * i);
    return bits;
}

Words Operand(std::string text, bool isResult);

// Answers how the index is given: 0 by a number, 2 by a register, 3 by both.
uint32_t AddIndex(Words& words, const std::string& index) {
    const size_t plus = index.find('+');
    const bool isComputed = !std::isdigit(index.at(0)), hasNumber = !isComputed || plus != std::string::npos;
    if (hasNumber)
        words.push_back(static_cast<uint32_t>(std::stoul(isComputed ? index.substr(plus + 1) : index)));
    if (isComputed) Append(words, Operand(index.substr(0, plus), false));
    return isComputed ? 2 + hasNumber : 0;
}

Words Operand(std::string text, bool isResult) {
    constexpr uint32_t IMMEDIATE = 4, MODIFIER = 1;
    if (text.starts_with("l(")) {
        Words words = Numbers(text);
        if (words.size() != 1 && words.size() != 4)
            throw std::invalid_argument("l() takes one number or four");
        words.insert(words.begin(), IMMEDIATE << 12 | (words.size() == 1 ? 1 : 2));
        return words;
    }
    const uint32_t modifiers = uint32_t(text.starts_with('-')) | uint32_t(text.ends_with('|')) << 1;
    std::erase_if(text, [](char letter) { return letter == '-' || letter == '|'; });
    const Register named(text);
    const auto kind = Choose<uint32_t>({{"r", 0},
                                        {"v", 1},
                                        {"o", 2},
                                        {"x", 3},
                                        {"s", 6},
                                        {"t", 7},
                                        {"cb", 8},
                                        {"icb", 9},
                                        {"oDepth", 12},
                                        {"null", 13}},
                                       named.file);
    Words words = {ComponentBits(named, isResult) | kind << 12 |
                   static_cast<uint32_t>(named.indices.size()) << 20};
    if (modifiers) {
        words[0] |= EXTENDED;
        words.push_back(MODIFIER | modifiers << 6);
    }
    for (size_t i = 0; i < named.indices.size(); ++i) {
        const uint32_t form = AddIndex(words, named.indices[i]);
        words[0] |= form << (22 + 3 * i);
    }
    return words;
}

// --- lines ------------------------------------------------------------------------------------------------

class StageAssembler {
  public:
    void ReadLine(const std::string& line);
    AssembledStage Finish();

  private:
    void AddUniform(const Texts& parts);
    void AddInstruction(std::string name, const Texts& parts);
    void AddDeclaration(const std::string& name, const Texts& parts);
    void DeclarePassed(const std::string& name, const Texts& parts, Words& words);
    void Add(Words instruction);
    bool IsVertexStage() const { return code[0] >> 16 == 1; }

    Words code;
    std::vector<SignatureElement> inputs, outputs;
    AssembledStage stage;
};

void StageAssembler::Add(Words instruction) {
    instruction[0] |= static_cast<uint32_t>(instruction.size()) << 24;
    Append(code, instruction);
}

void StageAssembler::AddUniform(const Texts& parts) {
    const std::string& type = parts.at(1);
    const size_t digits = type.find_first_of("1234["), times = type.find('x'), open = type.find('[');
    auto numberAt = [&](size_t place) { return static_cast<uint32_t>(std::stoul(type.substr(place))); };
    const uint32_t columns = digits == open ? 1 : numberAt(digits);
    const uint32_t rows = times == std::string::npos ? 1 : numberAt(times + 1);
    const uint32_t elements = open == std::string::npos ? 0 : numberAt(open + 1);
    const Register place(parts.at(2));
    stage.uniforms.push_back(
        {.name = parts[0],
         .buffer = place.Number(), // the slot, until all buffers are known
         .offset = place.Number(1) * 16 + (place.components.empty() ? 0 : place.Component(0) * 4),
         .size = (std::max(elements, 1u) * rows - 1) * 16 + columns * 4,
         .type = Choose<uint32_t>({{"bool", 1}, {"int", 2}, {"float", 5}}, type.substr(0, digits)),
         .columns = columns,
         .rows = rows,
         .elements = elements});
}

void StageAssembler::AddInstruction(std::string name, const Texts& parts) {
    constexpr uint32_t SAMPLE_CONTROLS = 1;
    Words words = {0};
    if (const size_t open = name.find('('); open != std::string::npos) {
        const Words offset = Numbers(name);
        words = {EXTENDED, SAMPLE_CONTROLS | (offset.at(0) & 15) << 9 | (offset.at(1) & 15) << 13};
        name.erase(open);
    }
    while (!Opcodes().contains(name)) {
        const size_t last = name.rfind('_');
        words[0] |= Choose<uint32_t>(
            {{"_sat", 1 << 13}, {"_z", 0}, {"_nz", 1 << 18}, {"_rcpFloat", 1 << 11}, {"_uint", 2 << 11}},
            name.substr(last == std::string::npos ? 0 : last));
        name.erase(last);
    }
    words[0] |= Opcodes().at(name);
    for (size_t i = 0; i < parts.size(); ++i)
        Append(words, Operand(parts[i], i < ResultCount(name)));
    Add(words);
}

// Inputs and outputs. Between the stages, what has no meaning of its own is a texture coordinate.
void StageAssembler::DeclarePassed(const std::string& name, const Texts& parts, Words& words) {
    constexpr uint32_t UNSIGNED = 1, CONSTANT = 1, NO_PERSPECTIVE = 4;
    const bool isInput = name.starts_with("dcl_input");
    std::vector<SignatureElement>& signature = isInput ? inputs : outputs;
    const Register named(parts.at(0));
    Append(words, Operand(parts[0], true));
    if (named.file == "oDepth")
        return signature.push_back({.semantic = "SV_Depth", .number = ~0u, .mask = 1});
    SignatureElement element{"TEXCOORD", static_cast<uint32_t>(signature.size())};
    if (name.ends_with("v")) { // _siv and _sgv
        element = Choose<SignatureElement>({{"position", {"SV_Position", 0, 1}},
                                            {"vertex_id", {"SV_VertexID", 0, 6, UNSIGNED}},
                                            {"primitive_id", {"SV_PrimitiveID", 0, 7, UNSIGNED}},
                                            {"instance_id", {"SV_InstanceID", 0, 8, UNSIGNED}},
                                            {"is_front_face", {"SV_IsFrontFace", 0, 9, UNSIGNED}}},
                                           parts.at(1));
        words.push_back(element.systemValue);
        if (!IsVertexStage())
            words[0] |= (element.componentType == UNSIGNED ? CONSTANT : NO_PERSPECTIVE) << 11;
    } else if (name == "dcl_input_ps") {
        words[0] |=
            Choose<uint32_t>(
                {{"constant", CONSTANT}, {"linear", 2}, {"centroid", 3}, {"noperspective", NO_PERSPECTIVE}},
                parts.at(1))
            << 11;
    } else if (isInput) {
        const Register semantic(parts.at(1));
        element = {semantic.file, semantic.Number()};
        if (parts.size() > 2)
            element.componentType = Choose<uint32_t>({{"uint", UNSIGNED}, {"int", 2}}, parts[2]);
        stage.inputs.push_back({element.semantic, element.index});
    } else if (!IsVertexStage()) {
        element = {"SV_Target", named.Number()};
    }
    element.number = named.Number();
    element.mask = named.Mask();
    signature.push_back(element);
}

void StageAssembler::AddDeclaration(const std::string& name, const Texts& parts) {
    constexpr uint32_t TEXTURE_2D = 3, FOUR_FLOATS = 0x5555, IMMEDIATE_BUFFER = 3;
    Words words = {Choose(Opcodes(), name)};
    if (name == "dcl_immediateConstantBuffer") {
        Append(code, {words[0] | IMMEDIATE_BUFFER << 11, static_cast<uint32_t>(2 + 4 * parts.size())});
        for (const std::string& entry : parts)
            Append(code, Numbers(entry));
        return;
    }
    const Register named(parts.at(0));
    if (name == "dcl_temps") {
        words.push_back(named.Number());
    } else if (name == "dcl_indexableTemp") {
        Append(words, {named.Number(), named.Number(1), 4});
    } else if (name == "dcl_constantbuffer") {
        Append(words, Operand(parts[0] + ".xyzw", false));
        stage.buffers.push_back({named.Number(), named.Number(1) * 16});
    } else if (name == "dcl_sampler") {
        Append(words, Operand(parts[0], false));
        stage.samplers.push_back({parts.at(1), named.Number()});
    } else if (name == "dcl_resource") {
        words[0] |= TEXTURE_2D << 11;
        Append(words, Operand(parts[0], false));
        words.push_back(FOUR_FLOATS);
    } else {
        DeclarePassed(name, parts, words);
    }
    Add(words);
}

void StageAssembler::ReadLine(const std::string& line) {
    std::istringstream stream(line.substr(0, line.find(';')));
    std::string name, rest;
    if (!(stream >> name)) return;
    std::getline(stream, rest);
    if (code.empty()) {
        code = {Choose<uint32_t>({{"vs", 1 << 16}, {"ps", 0}}, name.substr(0, 2)) |
                    Choose<uint32_t>({{"_4_0", 0x40}, {"_4_1", 0x41}, {"_5_0", 0x50}},
                                     name.substr(std::min<size_t>(2, name.size()))),
                0};
    } else if (name == "uniform") {
        AddUniform(Split(rest));
    } else if (name.starts_with("dcl_")) {
        AddDeclaration(name, Split(rest));
    } else {
        AddInstruction(name, Split(rest));
    }
}

AssembledStage StageAssembler::Finish() {
    if (code.empty()) throw std::invalid_argument("the stage is empty");
    for (AssembledStage::Uniform& uniform : stage.uniforms) {
        const auto buffer = std::ranges::find(stage.buffers, uniform.buffer, &AssembledStage::Buffer::slot);
        if (buffer == stage.buffers.end()) throw std::invalid_argument(uniform.name + " has no buffer");
        uniform.buffer = static_cast<uint32_t>(buffer - stage.buffers.begin());
    }
    code[1] = static_cast<uint32_t>(code.size());
    stage.container = MakeShaderContainer(inputs, outputs, code);
    return stage;
}

} // namespace

AssembledStage AssembleStage(const Listing& listing) {
    StageAssembler assembler;
    SourceText line("", listing.file, listing.line);
    try {
        for (std::istringstream lines(listing.text); std::getline(lines, line.text);) {
            ++line.line;
            assembler.ReadLine(line.text);
        }
        return assembler.Finish();
    } catch (const std::logic_error& fault) { // numbers and operands that are missing among them
        throw PackError(line.Place() + "Cannot assemble '" + line.text + "': " + fault.what());
    }
}

} // namespace packer
