// Puts assembled code into a DXBC container, with the signatures and the checksum that other readers insist
// on.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace packer {

// Bytes with offsets of their own, as containers and the tables around them are made of.
struct ShaderBytes : std::vector<uint8_t> {
    void Add(uint32_t word);
    void Add(const std::vector<uint8_t>& bytes); // and zeros up to a whole word
    void AddText(const std::string& text);
    void Set(size_t offset, size_t word);
    void PointHere(size_t offset) { Set(offset, size()); }
};

struct SignatureElement {
    std::string semantic;
    uint32_t index = 0;
    uint32_t systemValue = 0;
    uint32_t componentType = 3; // float
    uint32_t number = 0;        // of the register
    uint32_t mask = 15;
};

// `code` begins with the version and the length.
std::vector<uint8_t> MakeShaderContainer(const std::vector<SignatureElement>& inputs,
                                         const std::vector<SignatureElement>& outputs,
                                         const std::vector<uint32_t>& code);

} // namespace packer
