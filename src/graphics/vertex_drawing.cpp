#include "graphics/vertex_drawing.h"

#include <algorithm>
#include <array>

#include "core/consoles.h"
#include "graphics/device.h"
#include "graphics/device_errors.h"
#include "graphics/device_state.h"
#include "graphics/shaders.h"
#include "graphics/vertex_batcher.h"
#include "graphics/vertex_formats.h"

namespace {

struct BuiltinProgram {
    std::vector<ShaderSemantic> semantics;
    GpuProgram program = GpuProgram::none;
    InputLayoutCache layouts;
};

// In the order of GpuBuiltinShader.
std::array<BuiltinProgram, 4> builtins = {{
    {{{usagePosition, 0}, {usageColour, 0}}, {}, {}},
    {{{usagePosition, 0}, {usageColour, 0}, {usageTexCoord, 0}}, {}, {}},
    {{{usagePosition, 0}, {usageNormal, 0}, {usageColour, 0}, {usageTexCoord, 0}}, {}, {}},
    {{{usagePosition, 0}, {usageNormal, 0}, {usageColour, 0}, {usageTexCoord, 0}}, {}, {}},
}};

constexpr uint32_t UsageBit(VertexUsage usage) { return 1u << usage; }
constexpr uint32_t ColourUsages = UsageBit(usagePosition) | UsageBit(usageColour);
constexpr uint32_t TexturedUsages = ColourUsages | UsageBit(usageTexCoord);
constexpr uint32_t LitUsages = TexturedUsages | UsageBit(usageNormal);

// Null for a format that none of them can draw.
BuiltinProgram* ChooseBuiltin(uint32_t format) {
    VertexFormat* script = VertexFormat_Find(format);
    uint32_t usages = script                     ? script->usageMask
                      : format == formatColour   ? ColourUsages
                      : format == formatTextured ? TexturedUsages
                      : format == formatLit      ? LitUsages
                                                 : 0;
    GpuBuiltinShader shader = usages == ColourUsages     ? GpuBuiltinShader::colour
                              : usages == TexturedUsages ? GpuBuiltinShader::textured
                              : RenderState_IsLit()      ? GpuBuiltinShader::lit
                                                         : GpuBuiltinShader::unlit;
    bool fits = usages == ColourUsages || usages == TexturedUsages || usages == LitUsages;
    return fits ? &builtins[size_t(shader)] : nullptr;
}

// Once for each format: a game that draws with one does so in every frame.
void ReportMissingLayout(uint32_t format) {
    static std::vector<uint32_t> reported;
    if (std::find(reported.begin(), reported.end(), format) != reported.end()) return;
    reported.push_back(format);
    OutputConsole.Output("Draw failed due to invalid input layout\n");
}

GpuTopology Topology(int kind) {
    return kind >= lineList && kind <= triangleStrip ? GpuTopology(kind) : GpuTopology::points;
}

} // namespace

int VertexFormat_GetStride(uint32_t format) {
    if (!(format & scriptFormatBit)) return int(format);
    if (VertexFormat* script = VertexFormat_Find(format)) return script->stride;
    OutputConsole.Output("Invalid vertex format: 0x%x\n", format);
    return 1;
}

void VertexBuilder_Draw(int kind, int vertexCount, size_t offset, uint32_t format, GpuBuffer buffer) {
    GpuProgram program = GpuProgram::none;
    GpuInputLayout layout = GpuInputLayout::none;
    bool builtin = !Shader_IsBound();
    if (!builtin) {
        if (!Shader_PrepareDraw(format, program, layout)) return; // it failed to compile, which was reported
        StateManager_MarkDirty(groupAllConstants);                // its constants take the places of ours
    } else if (BuiltinProgram* choice = ChooseBuiltin(format)) {
        program = choice->program;
        layout = choice->layouts.Get(format, program, choice->semantics);
    }
    if (layout == GpuInputLayout::none) {
        ReportMissingLayout(format);
        return;
    }
    GpuDevice& device = *GR_Device();
    device.SetVertexBuffer(buffer, VertexFormat_GetStride(format), offset);
    device.SetInputLayout(layout);
    device.SetProgram(program);
    StateManager_Apply(builtin);
    device.Draw(Topology(kind), vertexCount);
}

// --- the built-in shaders ---------------------------------------------------------------------------------

void BuiltinShaders_Create() {
    GpuDevice& device = *GR_Device();
    for (size_t i = 0; i < builtins.size(); i++) {
        std::string problem;
        auto compile = [&](GpuStage stage) {
            GpuShader shader =
                device.CreateShader(stage, Gpu_BuiltinShaderSource(GpuBuiltinShader(i), stage), &problem);
            GR_CHECK(device.LastResult(), "");
            return shader;
        };
        GpuShader vertex = compile(GpuStage::vertex), pixel = compile(GpuStage::pixel);
        if (vertex != GpuShader::none && pixel != GpuShader::none)
            builtins[i].program = device.CreateProgram(vertex, pixel, &problem);
        device.DestroyShader(vertex);
        device.DestroyShader(pixel);
        if (!problem.empty()) DebugConsole.Output("Built-in shader %d: %s\n", int(i), problem.c_str());
    }
}

void BuiltinShaders_Release() {
    for (BuiltinProgram& builtin : builtins) {
        builtin.layouts.Release();
        if (GR_Device()) GR_Device()->DestroyProgram(builtin.program);
        builtin.program = GpuProgram::none;
    }
}
