#include "graphics/shaders/shader_programs.h"

#include <algorithm>
#include <cctype>
#include <cstring>
#include <utility>

#include "core/consoles.h"
#include "graphics/device/device.h"
#include "graphics/device/device_errors.h"
#include "host/dxbc/dxbc.h"

namespace {

constexpr size_t REGISTER_BYTES = 16, MATRIX_BYTES = 64;
constexpr uint32_t FLOAT_TYPE = 5;
constexpr GpuStage STAGES[] = {GpuStage::vertex, GpuStage::pixel};

int UsageOf(std::string semantic) {
    for (char& letter : semantic)
        letter = char(std::toupper(uint8_t(letter)));
    for (int usage = USAGE_POSITION; usage <= USAGE_FOG; ++usage)
        if (semantic == VertexUsage_SemanticName(usage)) return usage;
    return USAGE_TEX_COORD;
}

// Compilers put something in front of the names that the game's author gave.
template<class Named>
auto FindByName(const std::vector<Named>& list, std::string_view prefix, std::string_view name) {
    return std::ranges::find_if(list, [&](const Named& entry) {
        const std::string_view stored = entry.name;
        return stored == name || (stored.starts_with(prefix) && stored.substr(prefix.size()) == name);
    });
}

// Each element of an array begins a register of its own.
void WriteSpread(std::byte* to, const ShaderUniform& uniform, std::span<const std::byte> data) {
    const size_t ELEMENT_BYTES = size_t(uniform.columns) * 4;
    const size_t given = data.size() / ELEMENT_BYTES;
    if (given == 0 || (given - 1) * REGISTER_BYTES + ELEMENT_BYTES > uniform.size) {
        DebugConsole.Output("Trying to set too %s data for shader uniform %s...\n", given ? "much" : "little",
                            uniform.name.c_str());
        return;
    }
    for (size_t from = 0, place = 0; from < data.size() && place < uniform.size;
         from += ELEMENT_BYTES, place += REGISTER_BYTES)
        std::memcpy(to + place, &data[from],
                    std::min({ELEMENT_BYTES, data.size() - from, uniform.size - place}));
}

void WriteTransposed(std::byte* to, std::span<const std::byte> data) {
    for (size_t matrix = 0; matrix + MATRIX_BYTES <= data.size(); matrix += MATRIX_BYTES)
        for (size_t row = 0; row < 4; ++row)
            for (size_t column = 0; column < 4; ++column)
                std::memcpy(to + matrix + (column * 4 + row) * 4, &data[matrix + (row * 4 + column) * 4], 4);
}

} // namespace

ShaderProgram::ShaderProgram(ShaderReflection vertex, ShaderReflection pixel, bool transposes)
    : transposes(transposes) {
    AddStage(GpuStage::vertex, vertex);
    AddStage(GpuStage::pixel, pixel);
    for (const ShaderReflection::Input& input : vertex.inputs)
        semantics.push_back({UsageOf(input.semantic), input.index});
}

void ShaderProgram::AddStage(GpuStage stage, ShaderReflection& reflection) {
    const auto firstBuffer = uint32_t(buffers.size());
    for (const ShaderReflection::Buffer& buffer : reflection.buffers) {
        const size_t registers = (buffer.size + REGISTER_BYTES - 1) / REGISTER_BYTES;
        buffers.push_back({stage, buffer.slot, std::vector<std::byte>(registers * REGISTER_BYTES)});
    }
    for (ShaderUniform& uniform : reflection.uniforms) {
        if (uniform.buffer >= reflection.buffers.size() ||
            uint64_t(uniform.offset) + uniform.size > reflection.buffers[uniform.buffer].size)
            continue;
        uniform.buffer += firstBuffer;
        uniforms.push_back(std::move(uniform));
    }
    samplers.insert(samplers.end(), reflection.samplers.begin(), reflection.samplers.end());
    bytecode[size_t(stage)] = std::move(reflection.bytecode);
}

// --- on the device ----------------------------------------------------------------------------------------

// Stages that do not fit each other count against the pixel stage, which asks for what is missing.
std::optional<ShaderProgram::Failure> ShaderProgram::Link(const std::array<std::string, 2>& sources) {
    GpuDevice& device = *GR_Device();
    std::string problem;
    const GpuShader vertex = device.CreateShader(GpuStage::vertex, sources[0], &problem);
    if (vertex == GpuShader::none) return Failure{GpuStage::vertex, problem};
    if (const GpuShader pixel = device.CreateShader(GpuStage::pixel, sources[1], &problem);
        pixel != GpuShader::none) {
        program = device.CreateProgram(vertex, pixel, &problem);
        device.DestroyShader(pixel);
    }
    device.DestroyShader(vertex);
    if (program == GpuProgram::none) return Failure{GpuStage::pixel, problem};
    return std::nullopt;
}

std::optional<ShaderProgram::Failure> ShaderProgram::CreateDeviceObjects() {
    ReleaseDeviceObjects();
    std::array<std::string, 2> sources;
    for (GpuStage stage : STAGES) {
        std::string problem;
        sources[size_t(stage)] = Dxbc_Translate(bytecode[size_t(stage)], stage, problem);
        if (sources[size_t(stage)].empty()) return Failure{stage, problem};
    }
    if (!GR_HasDevice()) return std::nullopt;
    if (std::optional<Failure> failure = Link(sources)) return failure;
    for (ConstantBuffer& constants : buffers) {
        if (constants.shadow.empty()) continue;
        constants.buffer = GR_Device()->CreateBuffer(GpuBufferKind::constant, constants.shadow.size(), false);
        GR_CHECK(GR_Device()->LastResult(), "GR_D3D_Device->CreateBuffer");
        constants.dirty = true;
    }
    return std::nullopt;
}

void ShaderProgram::ReleaseDeviceObjects() {
    if (program == GpuProgram::none || !GR_Device()) return;
    layouts.Release();
    GR_Device()->DestroyProgram(std::exchange(program, GpuProgram::none));
    for (ConstantBuffer& constants : buffers)
        if (constants.buffer != GpuBuffer::none)
            GR_Device()->DestroyBuffer(std::exchange(constants.buffer, GpuBuffer::none));
}

void ShaderProgram::UploadConstants() {
    GpuDevice& device = *GR_Device();
    for (ConstantBuffer& constants : buffers) {
        if (constants.buffer == GpuBuffer::none) continue;
        if (std::exchange(constants.dirty, false))
            device.UpdateBuffer(constants.buffer, constants.shadow.data(), constants.shadow.size());
        device.SetConstants(constants.stage, constants.slot, constants.buffer);
    }
}

// --- uniforms and samplers --------------------------------------------------------------------------------

int ShaderProgram::FindUniform(std::string_view name) const {
    const auto found = FindByName(uniforms, "_", name);
    return found == uniforms.end() ? -1 : int(found - uniforms.begin());
}

int ShaderProgram::FindSamplerSlot(std::string_view name) const {
    const auto found = FindByName(samplers, "sampler__", name);
    return found == samplers.end() ? -1 : found->slot;
}

size_t ShaderProgram::CountNumbers(int handle) const {
    if (handle < 0 || size_t(handle) >= uniforms.size()) return 0;
    const ShaderUniform& uniform = uniforms[size_t(handle)];
    return size_t(uniform.columns) * uniform.rows * std::max(uniform.arrayElements, 1u);
}

bool ShaderProgram::WriteConstant(int handle, std::span<const std::byte> data) {
    if (handle < 0 || size_t(handle) >= uniforms.size()) return false;
    const ShaderUniform& uniform = uniforms[size_t(handle)];
    ConstantBuffer& constants = buffers[uniform.buffer];
    constants.dirty = true;
    std::byte* to = constants.shadow.data() + uniform.offset;
    const std::span<const std::byte> fitting = data.first(std::min<size_t>(data.size(), uniform.size));
    if (uniform.arrayElements && uniform.rows == 1 && uniform.columns >= 1 && uniform.columns < 4)
        WriteSpread(to, uniform, data);
    else if (transposes && uniform.columns == 4 && uniform.rows == 4 && uniform.type == FLOAT_TYPE)
        WriteTransposed(to, fitting);
    else
        std::ranges::copy(fitting, to);
    return true;
}
