#include "graphics/drawing/vertex_drawing.h"

#include <algorithm>
#include <array>

#include "core/consoles.h"
#include "graphics/device/device.h"
#include "graphics/device/device_errors.h"
#include "graphics/device/device_state.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/shaders/shaders.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/vertex_buffers/vertex_formats.h"

namespace {

struct BuiltinProgram {
    GpuProgram program = GpuProgram::none;
    InputLayoutCache layouts;
    bool tried = false;
};
// For each set of features those in the order of GpuBuiltinShader. Features cost time to compile, so they are
// made when a game first asks for them.
std::array<std::array<BuiltinProgram, 4>, SHADER_FEATURE_SETS> builtins;

const std::vector<ShaderSemantic>& SemanticsOf(GpuBuiltinShader shader) {
    static const std::vector<ShaderSemantic> colour = {{USAGE_POSITION, 0}, {USAGE_COLOUR, 0}};
    static const std::vector<ShaderSemantic> textured = {
        {USAGE_POSITION, 0}, {USAGE_COLOUR, 0}, {USAGE_TEX_COORD, 0}};
    static const std::vector<ShaderSemantic> lit = {
        {USAGE_POSITION, 0}, {USAGE_NORMAL, 0}, {USAGE_COLOUR, 0}, {USAGE_TEX_COORD, 0}};
    return shader == GpuBuiltinShader::colour     ? colour
           : shader == GpuBuiltinShader::textured ? textured
                                                  : lit;
}

GpuProgram MakeProgram(GpuBuiltinShader which, uint8_t features) {
    GpuDevice& device = *GR_Device();
    std::string problem;
    auto compile = [&](GpuStage stage) {
        GpuShader shader =
            device.CreateShader(stage, Gpu_BuiltinShaderSource(which, stage, features), &problem);
        GR_CHECK(device.LastResult(), "");
        return shader;
    };
    GpuShader vertex = compile(GpuStage::vertex), pixel = compile(GpuStage::pixel);
    GpuProgram program = GpuProgram::none;
    if (vertex != GpuShader::none && pixel != GpuShader::none) {
        program = device.CreateProgram(vertex, pixel, &problem);
        GR_CHECK(device.LastResult(), "");
    }
    device.DestroyShader(vertex);
    device.DestroyShader(pixel);
    if (!problem.empty()) DebugConsole.Output("Built-in shader %d: %s\n", int(which), problem.c_str());
    return program;
}

BuiltinProgram& GetBuiltin(GpuBuiltinShader which, uint8_t features) {
    BuiltinProgram& builtin = builtins[features][size_t(which)];
    if (!builtin.tried) {
        builtin.tried = true;
        builtin.program = MakeProgram(which, features);
    }
    return builtin;
}

constexpr uint32_t UsageBit(VertexUsage usage) { return 1u << usage; }
constexpr uint32_t COLOUR_USAGES = UsageBit(USAGE_POSITION) | UsageBit(USAGE_COLOUR);
constexpr uint32_t TEXTURED_USAGES = COLOUR_USAGES | UsageBit(USAGE_TEX_COORD);
constexpr uint32_t LIT_USAGES = TEXTURED_USAGES | UsageBit(USAGE_NORMAL);

bool IsWhite(const TextureD3D* texture) { return !texture || texture == GR_GetDefaultTexture(); }

// Leaves both as they are for a format that none of them can draw.
void ChooseBuiltin(uint32_t format, VertexTraits traits, GpuProgram& program, GpuInputLayout& layout) {
    VertexFormat* script = VertexFormat_Find(format);
    uint32_t usages = script                      ? script->usageMask
                      : format == FORMAT_COLOUR   ? COLOUR_USAGES
                      : format == FORMAT_TEXTURED ? TEXTURED_USAGES
                      : format == FORMAT_LIT      ? LIT_USAGES
                                                  : 0;
    // Looking up what is white everywhere takes more than half of a large rectangle's time.
    if (usages == TEXTURED_USAGES && IsWhite(GR_D3D_GetBoundTexture(0))) usages = COLOUR_USAGES;
    GpuBuiltinShader shader = usages == COLOUR_USAGES     ? GpuBuiltinShader::colour
                              : usages == TEXTURED_USAGES ? GpuBuiltinShader::textured
                              : RenderState_IsLit()       ? GpuBuiltinShader::lit
                                                          : GpuBuiltinShader::unlit;
    if (usages != COLOUR_USAGES && usages != TEXTURED_USAGES && usages != LIT_USAGES) return;
    uint8_t features = RenderState_ShaderFeatures();
    if (shader == GpuBuiltinShader::colour || traits.nudged) features &= uint8_t(~SHADER_TEXEL_NUDGE);
    if (shader == GpuBuiltinShader::textured && traits.hasShapes) features |= SHADER_SHAPES;
    BuiltinProgram& builtin = GetBuiltin(shader, features);
    program = builtin.program;
    layout = builtin.layouts.Get(format, program, SemanticsOf(shader));
}

std::vector<uint32_t> reported;

// Once for each format: a game that draws with one does so in every frame.
void ReportMissingLayout(uint32_t format) {
    if (std::find(reported.begin(), reported.end(), format) != reported.end()) return;
    reported.push_back(format);
    OutputConsole.Output("Draw failed due to invalid input layout\n");
}

GpuTopology Topology(int kind) {
    return kind >= LINE_LIST && kind <= TRIANGLE_STRIP ? GpuTopology(kind) : GpuTopology::points;
}

} // namespace

int VertexFormat_GetStride(uint32_t format) {
    if (!(format & SCRIPT_FORMAT_BIT)) return int(format);
    if (VertexFormat* script = VertexFormat_Find(format)) return script->stride;
    OutputConsole.Output("Invalid vertex format: 0x%x\n", format);
    return 1;
}

void VertexBuilder_Draw(int kind, int vertexCount, size_t offset, uint32_t format, GpuBuffer buffer,
                        VertexTraits traits) {
    GpuProgram program = GpuProgram::none;
    GpuInputLayout layout = GpuInputLayout::none;
    bool builtin = !Shader_IsBound();
    if (!builtin) {
        if (!Shader_PrepareDraw(format, program, layout)) return; // it failed to compile, which was reported
        StateManager_MarkDirty(GROUP_ALL_CONSTANTS);              // its constants take the places of ours
    } else {
        ChooseBuiltin(format, traits, program, layout);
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
    for (size_t i = 0; i < builtins[0].size(); ++i)
        GetBuiltin(GpuBuiltinShader(i), 0);
}

void BuiltinShaders_Release() {
    reported.clear();
    for (auto& programs : builtins)
        for (BuiltinProgram& builtin : programs) {
            builtin.layouts.Release();
            if (GR_Device()) GR_Device()->DestroyProgram(builtin.program);
            builtin.program = GpuProgram::none;
            builtin.tried = false;
        }
}
