// The game's own shaders: their table, which the data file's SHDR chunk fills, and the one that draws. A
// shader is asked for first and bound when that is applied; uniforms always go to the bound one. Without a
// bound one the built-in shaders draw.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "host/gpu/gpu_device.h"

class ByteReader;
class CShader;

// --- the table ---
bool Shader_Load(ByteReader chunk, const ByteReader& file);
void Shader_FreeAll();
void ShaderM_ReleaseAll(); // what they have on the device
void ShaderM_RecreatePrograms();

CShader* Shader_Get(int index); // null when there is none
bool Shader_Exists(int index);
int Shader_Count();                         // one more than the highest index
int Shader_Find(const char* name);          // -1 when there is none
const char* Shader_GetName(int index);      // "<undefined>" when there is none
int Shader_GetIndex(const CShader* shader); // -1 for null
bool Shader_IsCompiled(const CShader& shader);
// Both answer -1 for what the shader does not have, and for no shader.
int Shader_GetUniform(const CShader* shader, const char* name);
int Shader_GetSamplerIndex(const CShader* shader, const char* name); // its texture stage

// --- the one that draws ---
CShader* Shader_GetCurrent(); // as game code has set it; null for none
void Shader_SetCurrent(CShader* shader);
void Shader_ApplyPending(); // a runtime error for a shader that did not compile
bool Shader_IsBound();
// By number, as game code and layers know them; -1 for none. Any other that names none is a runtime error.
void Shader_Set(int shader);
void Shader_Reset(); // back to the built-in ones

// For the head of that error's report: null unless it is being raised.
struct ShaderFault {
    std::string shaderName;
    GpuStage stage = GpuStage::vertex;
    std::string text;
};
const ShaderFault* Shader_GetRaisedFault();

// --- uniforms of the bound shader; false, with nothing done, when it has none of that handle ---
// The caller flushes the batch first. These two fill up to four components with 0 and leave out the rest.
bool Shader_SetUniformF(int handle, std::span<const float> values);
bool Shader_SetUniformI(int handle, std::span<const int32_t> values);
bool Shader_SetUniformFloatArray(int handle, std::span<const float> values);
bool Shader_SetUniformIArray(int handle, std::span<const int32_t> values);
bool Shader_SetUniformMatrix(int handle, std::span<const float> values); // 16 each; a rest is left out
void Shader_UploadBuiltinMatrices();                                     // after a matrix changed

// `texture` as game code holds it. What names no texture empties the stage.
void Shader_SetTextureStage(int stage, int64_t texture);

// --- for the batcher ---
int Shader_BaseTextureStage(); // where the batch's texture goes; 0 without a shader
// Sends the bound shader's constants and finds its layout for a vertex format. False when it has no program.
bool Shader_PrepareDraw(uint32_t format, GpuProgram& program, GpuInputLayout& layout);
