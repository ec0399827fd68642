// Holds the place of the game's own shaders, of layer effects and of vertex buffers: none can be made yet, so
// none is ever bound, no value is an effect, and no function writes vertices.
#include "core/consoles.h"
#include "graphics/layer_effects.h"
#include "graphics/shaders/shaders.h"
#include "script/upcalls.h"

CShader* Shader_GetCurrent() { return nullptr; }
void Shader_SetCurrent(CShader*) {}
void Shader_ApplyPending() {}
bool Shader_IsBound() { return false; }
int Shader_BaseTextureStage() { return 0; }
void Shader_UploadBuiltinMatrices() {}
bool Shader_PrepareDraw(uint32_t, GpuProgram&, GpuInputLayout&) { return false; }
void ShaderM_ReleaseAll() {}
void ShaderM_RecreatePrograms() {}

void Shader_Set(int) {
    static bool reported = false;
    if (!reported) OutputConsole.Output("This game draws with shaders, which are not available yet\n");
    reported = true;
}
void Shader_Reset() {}

WZObjectBase* FX_GetHostOfStruct(const RValue&) { return nullptr; }
void FX_CallStructMethod(WZObjectBase*, const char*, int, RValue*) {}

void SetVertexWriterFunctions(bool) {}
