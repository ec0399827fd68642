#include "graphics/shaders/shaders.h"

#include <algorithm>
#include <memory>
#include <optional>

#include "core/consoles.h"
#include "core/scoped_change.h"
#include "graphics/colours.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/shaders/shader_programs.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/textures/textures.h"
#include "graphics/view/lights.h"
#include "graphics/view/matrices.h"
#include "script/errors.h"

class CShader {
  public:
    int index = -1;
    std::string name;
    // It has either of the two.
    std::unique_ptr<ShaderProgram> program;
    std::optional<ShaderFault> fault;

    // What the engine fills in by itself; -1 where the shader does not ask for it.
    int baseTextureSlot = -1;
    int matrices = -1, ambientColour = -1, lightingEnabled = -1;
    int lightDirections = -1, lightPlaces = -1, lightColours = -1;
};

namespace {

// Null for damaged records. Never destroyed, for the device may be gone when the program ends.
auto& shaders = *new std::vector<std::unique_ptr<CShader>>;
CShader* requested = nullptr;
CShader* bound = nullptr;
const ShaderFault* raisedFault = nullptr;

// --- loading ----------------------------------------------------------------------------------------------

bool CreateDeviceObjects(CShader& shader) {
    const std::optional<ShaderProgram::Failure> failure = shader.program->CreateDeviceObjects();
    if (!failure) return true;
    const std::string text = std::string(failure->stage == GpuStage::vertex ? "Vertex" : "Pixel") +
                             " shader not compatible with this device";
    OutputConsole.Output("Shader \"%s\": %s: %s\n", shader.name.c_str(), text.c_str(),
                         failure->problem.c_str());
    shader.fault = {shader.name, failure->stage, text};
    shader.program.reset();
    return false;
}

void ShaderM_CompileShader(CShader& shader, uint32_t kind, const ByteReader& vertex,
                           const ByteReader& pixel) {
    constexpr uint32_t COLUMN_MAJOR_KIND = 1;
    shader.program = std::make_unique<ShaderProgram>(
        ShaderM_ReadReflection(vertex), ShaderM_ReadReflection(pixel), kind == COLUMN_MAJOR_KIND);
    if (!CreateDeviceObjects(shader)) return;
    const ShaderProgram& program = *shader.program;
    shader.baseTextureSlot = program.FindSamplerSlot("zv_BaseTexture");
    shader.matrices = program.FindUniform("zv_Matrices");
    shader.ambientColour = program.FindUniform("zv_AmbientColour");
    shader.lightingEnabled = program.FindUniform("zv_LightingEnabled");
    shader.lightDirections = program.FindUniform("zv_Lights_Direction");
    shader.lightPlaces = program.FindUniform("zv_Lights_PosRange");
    shader.lightColours = program.FindUniform("zv_Lights_Colour");
}

// A record holds the shader in other languages as well, for other devices.
std::unique_ptr<CShader> ReadShader(ByteReader record, const ByteReader& file) {
    constexpr uint32_t HAS_TAIL = 0x80000000;
    auto shader = std::make_unique<CShader>();
    shader->index = int(shaders.size());
    if (const uint32_t name = record.ReadUInt32()) shader->name = file.TextAt(name);
    const uint32_t kind = record.ReadUInt32() & ~HAS_TAIL;
    record.Skip(6 * sizeof(uint32_t));
    const uint32_t vertex = record.ReadUInt32(), pixel = record.ReadUInt32();
    if (vertex && pixel) {
        ShaderM_CompileShader(*shader, kind, file.At(vertex), file.At(pixel));
    } else if (vertex || pixel) { // what the compiler said stands in the place of the stage
        shader->fault = {shader->name, vertex ? GpuStage::vertex : GpuStage::pixel,
                         file.TextAt(vertex | pixel)};
    } else {
        OutputConsole.Output("Invalid shader (is it marked as incompatible type for this target?) \"%s\":\n",
                             shader->name.c_str());
        shader->fault = {shader->name, GpuStage::vertex, "Invalid shader"};
    }
    return shader;
}

} // namespace

bool Shader_Load(ByteReader chunk, const ByteReader& file) {
    Shader_FreeAll();
    for (int32_t left = chunk.ReadCount(sizeof(uint32_t)); left > 0; --left) {
        const uint32_t offset = chunk.ReadUInt32();
        if (offset == 0) continue;
        try {
            shaders.push_back(ReadShader(file.At(offset), file));
        } catch (const DamagedData& damage) {
            OutputConsole.Output("Shader %zu is left out: %s\n", shaders.size(), damage.what());
            shaders.emplace_back();
        }
    }
    return true;
}

void Shader_FreeAll() {
    if (bound) VertexBuilder_Flush();
    requested = bound = nullptr;
    shaders.clear();
}

void ShaderM_ReleaseAll() {
    for (const auto& shader : shaders)
        if (shader && shader->program) shader->program->ReleaseDeviceObjects();
}

void ShaderM_RecreatePrograms() {
    for (const auto& shader : shaders)
        if (shader && shader->program) CreateDeviceObjects(*shader);
}

// --- the table --------------------------------------------------------------------------------------------

int Shader_Count() { return int(shaders.size()); }
CShader* Shader_Get(int index) {
    return index >= 0 && index < Shader_Count() ? shaders[size_t(index)].get() : nullptr;
}
bool Shader_Exists(int index) { return Shader_Get(index) != nullptr; }

int Shader_Find(const char* name) {
    for (const auto& shader : shaders)
        if (shader && shader->name == name) return shader->index;
    return -1;
}

const char* Shader_GetName(int index) {
    const CShader* shader = Shader_Get(index);
    return shader ? shader->name.c_str() : "<undefined>";
}

int Shader_GetIndex(const CShader* shader) { return shader ? shader->index : -1; }
bool Shader_IsCompiled(const CShader& shader) { return !shader.fault; }

int Shader_GetUniform(const CShader* shader, const char* name) {
    return shader && shader->program && name ? shader->program->FindUniform(name) : -1;
}

int Shader_GetSamplerIndex(const CShader* shader, const char* name) {
    return shader && shader->program && name ? shader->program->FindSamplerSlot(name) : -1;
}

// --- uniforms ---------------------------------------------------------------------------------------------

namespace {

template<class Values> bool Write(int handle, const Values& values) {
    return bound && bound->program && bound->program->WriteConstant(handle, std::as_bytes(std::span(values)));
}

// Zeros follow as far as the uniform reaches.
template<class Number> bool WriteFour(int handle, std::span<const Number> values) {
    std::array<Number, 4> four{};
    const size_t given = std::min(values.size(), four.size());
    std::copy_n(values.begin(), given, four.begin());
    const size_t room = bound && bound->program ? bound->program->CountNumbers(handle) : 0;
    return Write(handle, std::span(four).first(std::clamp(room, given, four.size())));
}

void UploadLights() {
    std::array<LightVector, LIGHT_COUNT> directions, places, colours;
    for (size_t i = 0; i < LIGHT_COUNT; ++i) {
        const ScriptLight& light = GameLighting.lights[i];
        directions[i] = light.direction;
        places[i] = light.positionAndRange;
        std::ranges::transform(light.colour, colours[i].begin(),
                               [&](float part) { return part * light.enabled; });
    }
    Write(bound->ambientColour, Colour_ToFloats(GameLighting.ambient));
    Write(bound->lightDirections, directions);
    Write(bound->lightColours, colours);
    Write(bound->lightPlaces, places);
    Write(bound->lightingEnabled, std::array<int32_t, 1>{GameLighting.enabled});
}

} // namespace

bool Shader_SetUniformF(int handle, std::span<const float> values) { return WriteFour(handle, values); }
bool Shader_SetUniformI(int handle, std::span<const int32_t> values) { return WriteFour(handle, values); }
bool Shader_SetUniformFloatArray(int handle, std::span<const float> values) { return Write(handle, values); }
bool Shader_SetUniformIArray(int handle, std::span<const int32_t> values) { return Write(handle, values); }
bool Shader_SetUniformMatrix(int handle, std::span<const float> values) {
    return Write(handle, values.first(values.size() / 16 * 16));
}

void Shader_UploadBuiltinMatrices() {
    if (bound) Write(bound->matrices, GR_AllMatrices());
}

void Shader_SetTextureStage(int stage, int64_t texture) {
    VertexBuilder_Flush();
    TextureD3D* record = GR_Texture_GetTexture(Texture_FromHandle(texture));
    if (record || !TexturePage_FindEntry(texture)) GR_SetTexture(stage, record);
}

// --- the one that draws -----------------------------------------------------------------------------------

namespace {

void Raise(const ShaderFault& fault) {
    const ScopedChange raising(raisedFault, &fault);
    Error_Raise("%s", fault.text.c_str());
}

} // namespace

const ShaderFault* Shader_GetRaisedFault() { return raisedFault; }

CShader* Shader_GetCurrent() { return requested; }
void Shader_SetCurrent(CShader* shader) { requested = shader; }
bool Shader_IsBound() { return bound != nullptr; }
int Shader_BaseTextureStage() { return bound ? bound->baseTextureSlot : 0; }

void Shader_ApplyPending() {
    VertexBuilder_Flush();
    bound = requested;
    if (!bound) return;
    if (bound->fault) return Raise(*bound->fault);
    Shader_UploadBuiltinMatrices();
    UploadLights();
}

void Shader_Set(int index) {
    if (index != -1 && !Shader_Exists(index)) return Error_Raise("Illegal shader handle");
    requested = Shader_Get(index);
    if (requested != bound) Shader_ApplyPending();
}

void Shader_Reset() {
    requested = nullptr;
    Shader_ApplyPending();
}

bool Shader_PrepareDraw(uint32_t format, GpuProgram& program, GpuInputLayout& layout) {
    if (!bound->program || bound->program->DeviceProgram() == GpuProgram::none) return false;
    GR_D3D_RestoreTextures();
    bound->program->UploadConstants();
    program = bound->program->DeviceProgram();
    layout = bound->program->GetInputLayout(format);
    return true;
}
