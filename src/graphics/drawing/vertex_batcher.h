// The one way to the screen: whoever draws reserves vertices here and writes them. They are collected while
// kind, texture, format and render state stay the same, and go to the device in one draw. Call
// VertexBuilder_Flush before changing anything that vertices already written depend on.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "host/gpu/gpu_device.h"

class TextureD3D;

// The numbers that scripts use as well.
enum PrimitiveKind : int {
    POINT_LIST = 1,
    LINE_LIST,
    LINE_STRIP,
    TRIANGLE_LIST,
    TRIANGLE_STRIP,
    TRIANGLE_FAN,
};

// Formats of the engine are named by their size in bytes; formats of game code carry SCRIPT_FORMAT_BIT.
enum VertexFormatId : uint32_t { FORMAT_COLOUR = 16, FORMAT_TEXTURED = 24, FORMAT_LIT = 36 };
constexpr uint32_t SCRIPT_FORMAT_BIT = 0x1000000;

struct ColourVertex {
    float x, y, z;
    uint32_t colour;
};
struct TexturedVertex {
    float u, v;
    uint32_t colour;
    float x, y, z;
};
struct LitVertex {
    float x, y, z;
    float normalX, normalY, normalZ;
    uint32_t colour;
    float u, v;
};
static_assert(sizeof(ColourVertex) == 16 && sizeof(TexturedVertex) == 24 && sizeof(LitVertex) == 36);

// Room for `count` vertices, all of which must be written before the next call into this module. `texture`
// may be null. The caller keeps each reservation within the two limits below.
void* VertexBuilder_Alloc(int kind, TextureD3D* texture, uint32_t format, int count);
// The same for a shape without a texture, whose vertices have GPU_NO_TEXTURE as their u. Shapes that fill a
// small `area` share a draw with the pictures around them. Not while a shader of the game draws.
TexturedVertex* VertexBuilder_AllocShape(int kind, int count, float area);
constexpr int VertexBuilder_GetMaxVerts() { return 16384; }
constexpr int VertexBuilder_GetMaxBytes() { return 0x90000; }
void VertexBuilder_ReturnVerts(int count); // the last ones reserved, when fewer were needed
void VertexBuilder_Flush();
void VertexBuilder_EndFrame();
// The open batch forgets a texture that is about to go; its quads are drawn first.
void VertexBuilder_ForgetTexture(TextureD3D* texture);

bool VertexBuilder_IsFan(int kind);
bool VertexBuilder_SupportsStaticKind(int kind);
bool VertexBuilder_SupportsStaticBuffers();

// Counts up with every frame drawn. Caches stamp their entries with it.
uint64_t VertexBuilder_FrameNumber();

struct FrameCounters {
    int reservations = 0;
    int drawCalls = 0;
    int textureSwitches = 0;
};
extern FrameCounters GR_FrameCounters; // since the debug overlay's frame began, which resets them

// --- buffers that keep their vertices ---
class VertexBufferObject {
  public:
    enum Flag : uint32_t { DYNAMIC = 2 }; // the processor can write into it at any time

    VertexBufferObject() = default;
    ~VertexBufferObject();
    VertexBufferObject(const VertexBufferObject&) = delete;
    VertexBufferObject& operator=(const VertexBufferObject&) = delete;

    bool Create(uint32_t format, int vertexCount, uint32_t flags);
    void Upload(const void* data, size_t size);
    void Release();

    uint32_t flags = 0;
    GpuBuffer buffer = GpuBuffer::none;
    uint32_t format = 0;
    int stride = 0;
    size_t used = 0; // where the next batch goes
    size_t size = 0;
    uint64_t lastUsedFrame = 0;
};
void VertexBuilder_DrawStatic(int kind, int vertexCount, size_t offset, uint32_t format, TextureD3D* texture,
                              VertexBufferObject* object);

// --- for the display ---
void VertexBuilder_CreateInputLayout();
void VertexBuilder_ReleaseDeviceObjects();
