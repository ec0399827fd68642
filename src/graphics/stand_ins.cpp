// Holds the place of the game's own shaders: none can be made yet, so none is ever bound.
#include "graphics/shaders.h"

CShader* Shader_GetCurrent() { return nullptr; }
void Shader_SetCurrent(CShader*) {}
void Shader_ApplyPending() {}
bool Shader_IsBound() { return false; }
int Shader_BaseTextureStage() { return 0; }
void Shader_UploadBuiltinMatrices() {}
bool Shader_PrepareDraw(uint32_t, GpuProgram&, GpuInputLayout&) { return false; }
void ShaderM_ReleaseAll() {}
void ShaderM_RecreatePrograms() {}
