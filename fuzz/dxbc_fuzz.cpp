// Compiled shaders, damaged in every way. Chance hardly ever finds a container, so the bytes are also tried
// as the code inside a sound one.
#include <cstring>

#include "graphics/shaders/shader_blobs.h"
#include "host/dxbc/dxbc.h"
#include "packer/shaders/shader_container.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    std::string problem;
    for (GpuStage stage : {GpuStage::vertex, GpuStage::pixel}) {
        Dxbc_Translate({data, size}, stage, problem);
        std::vector<uint32_t> code(2 + size / 4);
        code[0] = stage == GpuStage::vertex ? 0x10050 : 0x50;
        code[1] = uint32_t(code.size());
        if (size >= 4) std::memcpy(&code[2], data, size / 4 * 4);
        Dxbc_Translate(packer::MakeShaderContainer({{"POSITION"}}, {}, code), stage, problem);
    }
    try {
        ShaderM_ReadReflection({data, size, "fuzz"});
    } catch (const DamagedData&) {
        // That is how a damaged stage is refused.
    }
    return 0;
}
