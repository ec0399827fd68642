// Compiled shaders, damaged in every way. Chance hardly ever finds a container, so the bytes are also tried
// as the code inside a sound one.
#include <cstring>

#include "graphics/shaders/shader_blobs.h"
#include "host/dxbc/dxbc.h"
#include "packer/shaders/shader_assembler.h"
#include "packer/shaders/shader_container.h"
#include "seeds.h"
#include "support/shader_listings.h"

std::vector<Seed> MakeSeeds() {
    const packer::Shader shader = SpriteShader("shader", "dcl_indexableTemp x0[4]", R"(
    ftou r1.x, r0.x
    loop
    breakc_nz r1.x
    if_z r0.y
    mov x0[r1.x + 1].xyzw, -|cb0[r1.x + 2].xyzw|
    else
    discard_nz r0.w
    endif
    endloop
    sincos r2.x, r3.x, l(0.5))");
    std::vector<Seed> seeds;
    for (const packer::Listing& stage : {shader.vertex, shader.pixel}) {
        const std::vector<uint8_t> container = packer::AssembleStage(stage).container;
        const std::string text(container.begin(), container.end());
        constexpr size_t BEFORE_CODE = 16; // the chunk's name and length, the version, the count of words
        seeds.insert(seeds.end(),
                     {text, text.substr(std::min(text.find("SHDR"), text.find("SHEX")) + BEFORE_CODE)});
    }
    return seeds;
}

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
