// The two stages of a shader, ready to draw. Uniforms are written into copies of the constant buffers in
// memory, which go to the device before a draw; so a write costs no call of the driver, and the values
// outlive a lost device.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "graphics/shaders/shader_blobs.h"
#include "graphics/vertex_buffers/vertex_formats.h"

class ShaderProgram {
  public:
    // `transposes`: its matrices are stored column by column.
    ShaderProgram(ShaderReflection vertex, ShaderReflection pixel, bool transposes);
    ~ShaderProgram() { ReleaseDeviceObjects(); }
    ShaderProgram(const ShaderProgram&) = delete;
    ShaderProgram& operator=(const ShaderProgram&) = delete;

    struct Failure {
        GpuStage stage;
        std::string problem;
    };
    // Without a device the stages are only looked over.
    std::optional<Failure> CreateDeviceObjects();
    void ReleaseDeviceObjects();

    int FindUniform(std::string_view name) const;                    // its handle, -1 when there is none
    int FindSamplerSlot(std::string_view name) const;                // -1 when there is none
    size_t CountNumbers(int handle) const;                           // that the uniform holds
    bool WriteConstant(int handle, std::span<const std::byte> data); // false for a handle that names nothing

    GpuProgram DeviceProgram() const { return program; }
    void UploadConstants();
    GpuInputLayout GetInputLayout(uint32_t format) { return layouts.Get(format, program, semantics); }

  private:
    struct ConstantBuffer {
        GpuStage stage;
        int slot;
        std::vector<std::byte> shadow;
        GpuBuffer buffer = GpuBuffer::none;
        bool dirty = true;
    };
    void AddStage(GpuStage stage, ShaderReflection& reflection);
    std::optional<Failure> Link(const std::array<std::string, 2>& sources);

    const bool transposes;
    std::array<std::vector<uint8_t>, 2> bytecode; // by stage
    // Of the vertex stage first, then of the pixel stage.
    std::vector<ConstantBuffer> buffers;
    std::vector<ShaderUniform> uniforms;
    std::vector<ShaderSampler> samplers;
    std::vector<ShaderSemantic> semantics;
    GpuProgram program = GpuProgram::none;
    InputLayoutCache layouts;
};
