// Holds the place of what drawing still lacks. Each says so where game code could notice.
#include "core/consoles.h"
#include "graphics/image_blocks.h"
#include "graphics/shaders.h"
#include "graphics/surfaces.h"
#include "graphics/texture_objects.h"
#include "graphics/texture_pixels.h"
#include "graphics/textures.h"

// --- the game's own shaders: none can be made yet, so none is ever bound ---

CShader* Shader_GetCurrent() { return nullptr; }
void Shader_SetCurrent(CShader*) {}
void Shader_ApplyPending() {}
bool Shader_IsBound() { return false; }
int Shader_BaseTextureStage() { return 0; }
void Shader_UploadBuiltinMatrices() {}
bool Shader_PrepareDraw(uint32_t, GpuProgram&, GpuInputLayout&) { return false; }
void ShaderM_ReleaseAll() {}
void ShaderM_RecreatePrograms() {}

// --- texture pages and surfaces: neither can be made yet ---

ImageBlockPixels ImageBlock_Decode(const uint8_t*, uint32_t, bool) {
    DebugConsole.Output("Pictures of texture pages cannot be unpacked yet\n");
    return {};
}
const TPageEntry* TexturePage_FindEntry(int64_t) { return nullptr; }
void Texture_ReportGpuData(const TextureD3D*, bool) {}
void GR_Surface_FreeAll() {}
std::unique_ptr<uint32_t[]> GR_ReadScreenPixels(int, int, int, int) {
    DebugConsole.Output("Pixels cannot be read back yet\n");
    return nullptr;
}
