// What the rest of drawing asks of the game's own shaders. Without a bound one the built-in shaders draw.
#pragma once

#include <cstdint>

#include "host/gpu/gpu_device.h"

class CShader;

CShader* Shader_GetCurrent(); // as game code has set it; null for none
void Shader_SetCurrent(CShader* shader);
void Shader_ApplyPending();
bool Shader_IsBound();
int Shader_BaseTextureStage();       // where the batch's texture goes; 0 without a shader
void Shader_UploadBuiltinMatrices(); // after a matrix changed

// Sends the bound shader's constants and finds its layout for a vertex format. False when it has no program.
bool Shader_PrepareDraw(uint32_t format, GpuProgram& program, GpuInputLayout& layout);

void ShaderM_ReleaseAll();
void ShaderM_RecreatePrograms();

// By number, as game code and layers know them. A number that names none is a runtime error.
void Shader_Set(int shader);
void Shader_Reset(); // back to the built-in ones
