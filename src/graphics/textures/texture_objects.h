// The device's side of a texture. A TextureD3D keeps what is needed to make the GPU's objects (an encoded
// image or the pixels) and makes them on first use, so that a game can hold many texture pages while only
// those in use take video memory. They may vanish at any time, with a flush or a lost device, and come back
// on the next use. Also here: which texture is bound where, and the stack of render targets that surfaces
// stand on.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>

#include "host/gpu/gpu_device.h"

enum TextureFormatCode : int { TEXTURE_RGBA8 = 6, TEXTURE_RGB565 = 11 };

enum TextureRecordFlag : uint32_t {
    TEXTURE_KEEPS_SIZE = 0x2,       // not reduced by the global texture scale
    TEXTURE_HAS_MIPS = 0x10,        // marked for mip levels
    TEXTURE_ON_GPU = 0x80,          // GPU data present
    TEXTURE_SURVIVES_FLUSH = 0x100, // unless the flush is forced
    TEXTURE_HAS_DEPTH = 0x200,      // a target with a depth buffer
};

// For TextureD3D_Create.
enum TextureCreateFlag : uint32_t {
    CREATE_TARGET = 0x2, // exact size, no pixels in memory
    CREATE_DEPTH = 0x4,  // with CREATE_TARGET only
    CREATE_MIPS = 0x20,
    CREATE_SURVIVES_FLUSH = 0x40,
};

struct TextureGPUData {
    GpuTextureDescription description;
    GpuTexture texture = GpuTexture::none;
    GpuTexture multisampled = GpuTexture::none; // what is drawn into, with antialiasing
    GpuTexture depth = GpuTexture::none;
    bool needsResolve = false;
    bool mayHaveMips = false;
    bool hasMips = false;
    bool mipsAreStale = false; // they are made anew before the next use, once for many changes
};

class TextureD3D {
  public:
    TextureD3D(int width, int height, int mipRequest);

    int format = TEXTURE_RGBA8;
    int width = 0, height = 0;
    int mipRequest = 0; // levels below the base; 0 for as many as the size allows
    int textureId = -1; // in the texture table
    uint32_t flags = 0;
    std::unique_ptr<TextureGPUData> gpu;
    bool failed = false; // could not be made; said once, and not tried again

    std::unique_ptr<uint8_t[]> pixels; // width x height x 4 bytes
    const uint8_t* block = nullptr;    // an encoded image
    uint32_t blockSize = 0;
    std::unique_ptr<uint8_t[]> ownedBlock; // when the record is to free it

    TextureD3D* next = nullptr; // all of them, newest first
    TextureD3D* previous = nullptr;
};

// --- records ---
TextureD3D* TextureD3D_First();
TextureD3D* TextureD3D_Create(int width, int height, int mipRequest, uint32_t flags, int format);
TextureD3D* TextureD3D_CreateFromRaw(const void* pixels, int width, int height);
bool TextureD3D_Upload(TextureD3D* record, int width, int height, const void* pixels);
bool TextureD3D_UpdateRegion(TextureD3D* record, int x, int y, int width, int height);
void TextureD3D_EnsureGPU(TextureD3D* record, bool resolve, int mipMode);
void TextureD3D_Prefetch(TextureD3D* record);
void TextureD3D_PrefetchAll(std::span<TextureD3D* const> records); // unpacks some at a time
void TextureD3D_Flush(TextureD3D* record);
void TextureD3D_ReleaseGPU(TextureD3D* record);
bool TextureD3D_Free(TextureD3D* record); // false when it is drawn into and must stay

// Tells developers, where game code asked for it, that a texture got or lost its GPU objects.
void Texture_ReportGpuData(const TextureD3D* record, bool present);

// --- texture stages ---
void GR_D3D_BindTexture(int stage, TextureD3D* record, bool force);
void GR_SetTexture(int stage, TextureD3D* record);
// Binds again what has lost its GPU objects since it was bound. Only the batch's texture is bound for each
// draw.
void GR_D3D_RestoreTextures();
void GR_D3D_UnbindAllTextures();
TextureD3D* GR_D3D_GetBoundTexture(int stage); // null for none

// --- render targets ---
struct RenderTargetSet {
    std::array<TextureD3D*, GPU_COLOUR_TARGETS> colour{};
    TextureD3D* depth = nullptr;
};
const RenderTargetSet& GR_D3D_GetRenderTargets(); // the current set; without any the window's back buffer
bool GR_D3D_PushRenderTargets();
bool GR_D3D_PopRenderTargets();
bool GR_D3D_SetRenderTarget(int slot, TextureD3D* record);
void GR_D3D_ApplyRenderTargets();
void GR_D3D_SetViewport(int x, int y, int width, int height);
// Copies a whole picture, pixel by pixel and without blending, into the current target; much faster than
// drawing it. False, with nothing done, where it must be drawn: it does not fit inside, or the target is
// antialiased.
bool GR_D3D_CopyToTarget(TextureD3D* picture, int x, int y);

// --- the display's own textures ---
extern int MaxTextureSize;
void GR_D3D_UpdateMaxTextureSize();
TextureD3D* GR_D3D_GetDisplayTarget(); // what each frame is drawn into
void GR_D3D_CreateFallbackTexture();
void GR_D3D_CreateDisplayTarget();
void GR_D3D_FreeDefaultTextures();
void GR_D3D_ResetDefaultTextures();
void GR_D3D_ResetDisplayTarget();
