// One compiled stage as the data file holds it: the bytecode, and tables that tell what it reads.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "core/byte_reader.h"

struct ShaderUniform {
    std::string name;
    uint32_t buffer = 0;           // among those of the stage; in a program, among those of both stages
    uint32_t offset = 0, size = 0; // bytes
    uint32_t type = 0;
    uint32_t columns = 0, rows = 0;
    uint32_t arrayElements = 0; // 0: no array
};

struct ShaderSampler {
    std::string name;
    int slot = 0;
};

struct ShaderReflection {
    struct Buffer {
        int slot = 0;
        uint32_t size = 0;
    };
    struct Input {
        std::string semantic;
        int index = 0;
    };
    std::vector<Buffer> buffers;
    std::vector<ShaderUniform> uniforms;
    std::vector<ShaderSampler> samplers;
    std::vector<Input> inputs;
    std::vector<uint8_t> bytecode;
};

// The blob begins at the reader's position. Throws DamagedData.
ShaderReflection ShaderM_ReadReflection(ByteReader place);
