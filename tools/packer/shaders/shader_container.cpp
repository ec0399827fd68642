#include "packer/shaders/shader_container.h"

#include <algorithm>
#include <cstring>

#include "core/hashes.h"

namespace packer {

void ShaderBytes::Add(uint32_t word) {
    resize(size() + sizeof word);
    Set(size() - sizeof word, word);
}

void ShaderBytes::Add(const std::vector<uint8_t>& bytes) {
    insert(end(), bytes.begin(), bytes.end());
    resize((size() + 3) / 4 * 4);
}

void ShaderBytes::AddText(const std::string& text) { Add({text.c_str(), text.c_str() + text.size() + 1}); }

void ShaderBytes::Set(size_t offset, size_t word) {
    const auto narrow = static_cast<uint32_t>(word);
    std::memcpy(&at(offset), &narrow, sizeof narrow);
}

namespace {

ShaderBytes Signature(const std::vector<SignatureElement>& elements, bool isRead) {
    constexpr uint32_t HEAD = 8, ENTRY = 24;
    ShaderBytes chunk;
    chunk.Add(static_cast<uint32_t>(elements.size()));
    chunk.Add(HEAD);
    for (const SignatureElement& element : elements)
        for (uint32_t word : {0u, element.index, element.systemValue, element.componentType, element.number,
                              element.mask | (isRead ? element.mask << 8 : 0)})
            chunk.Add(word);
    for (size_t i = 0; i < elements.size(); ++i) {
        chunk.PointHere(HEAD + i * ENTRY);
        chunk.AddText(elements[i].semantic);
    }
    return chunk;
}

// MD5 with a padding of its own: the length stands first in the last block, and once more at its end.
void SetChecksum(ShaderBytes& container) {
    constexpr size_t CHECKSUM = 4, CONTENTS = 20, BLOCK = 64;
    ShaderBytes padded;
    padded.assign(container.begin() + CONTENTS, container.end());
    const size_t bits = padded.size() * 8, rest = padded.size() % BLOCK;
    size_t lastBlock = padded.size() - rest;
    padded.push_back(0x80);
    if (rest < 56)
        padded.insert(padded.begin() + static_cast<ptrdiff_t>(lastBlock), 4, 0);
    else
        lastBlock += BLOCK;
    padded.resize(lastBlock + BLOCK);
    padded.Set(lastBlock, bits);
    padded.Set(padded.size() - 4, bits >> 2 | 1);
    MD5Context digest;
    MD5_Init(digest);
    MD5_Update(digest, padded.data(), padded.size());
    std::memcpy(&container[CHECKSUM], digest.state, sizeof digest.state);
}

} // namespace

std::vector<uint8_t> MakeShaderContainer(const std::vector<SignatureElement>& inputs,
                                         const std::vector<SignatureElement>& outputs,
                                         const std::vector<uint32_t>& code) {
    constexpr size_t VERSION = 20, LENGTH = 24, COUNT = 28, OFFSETS = 32;
    ShaderBytes instructions;
    for (uint32_t word : code)
        instructions.Add(word);
    const std::pair<const char*, ShaderBytes> chunks[] = {
        {"ISGN", Signature(inputs, true)},
        {"OSGN", Signature(outputs, false)},
        {(code[0] & 0xF0) == 0x50 ? "SHEX" : "SHDR", instructions}};
    ShaderBytes container;
    container.Add({'D', 'X', 'B', 'C'});
    container.resize(OFFSETS + 4 * std::size(chunks));
    container.Set(VERSION, 1);
    container.Set(COUNT, std::size(chunks));
    for (size_t i = 0; i < std::size(chunks); ++i) {
        const auto& [tag, contents] = chunks[i];
        container.PointHere(OFFSETS + 4 * i);
        container.Add({tag, tag + 4});
        container.Add(static_cast<uint32_t>(contents.size()));
        container.Add(contents);
    }
    container.PointHere(LENGTH);
    SetChecksum(container);
    return container;
}

} // namespace packer
