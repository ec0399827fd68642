#include "graphics/drawing/vertex_batcher.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <memory>
#include <vector>

#include "graphics/device/device.h"
#include "graphics/device/device_errors.h"
#include "graphics/device/render_state.h"
#include "graphics/drawing/texel_nudge.h"
#include "graphics/drawing/vertex_drawing.h"
#include "graphics/shaders/shaders.h"
#include "graphics/textures/texture_objects.h"

FrameCounters GR_FrameCounters;

namespace {

struct Batch {
    int kind = -1; // -1: no batch is open
    TextureD3D* texture = nullptr;
    uint32_t format = 0;
    int stride = 0;
    int count = 0;
    bool closed = true; // strips and fans cannot be continued
};
Batch batch;

std::vector<uint8_t> scratch; // where the open batch grows; only ever gets larger
int capacity = 0;             // how many vertices the open batch may take

// Buffers are filled one after the other. One that this frame has used is only appended to: the device may
// still be reading it.
std::vector<std::unique_ptr<VertexBufferObject>> ring;
size_t currentBuffer = 0;
uint64_t frameNumber = 1;

size_t RoundUp(size_t number, size_t step) { return (number + step - 1) / step * step; }

VertexBufferObject* FindRoom(size_t bytes, uint32_t format, int stride) {
    if (!ring.empty()) {
        VertexBufferObject& current = *ring[currentBuffer];
        size_t start = RoundUp(current.used, size_t(stride));
        if (start + bytes <= current.size) {
            current.used = start;
            return &current;
        }
        for (size_t step = 1; step <= ring.size(); ++step) {
            size_t place = (currentBuffer + step) % ring.size();
            VertexBufferObject& candidate = *ring[place];
            if (candidate.size < bytes || candidate.lastUsedFrame >= frameNumber) continue;
            candidate.used = 0;
            currentBuffer = place;
            return &candidate;
        }
    }
    size_t size = std::max(size_t(VertexBuilder_GetMaxBytes()), bytes);
    auto made = std::make_unique<VertexBufferObject>();
    made->Create(format, int(size / size_t(stride)), VertexBufferObject::DYNAMIC);
    if (made->buffer == GpuBuffer::none) return nullptr;
    ring.push_back(std::move(made));
    currentBuffer = ring.size() - 1;
    return ring.back().get();
}

void CopyFan(uint8_t* out, const uint8_t* vertices, int count, size_t stride) {
    for (int i = 1; i < count - 1; ++i, out += 3 * stride) {
        std::memcpy(out, vertices, stride);
        std::memcpy(out + stride, vertices + size_t(i) * stride, 2 * stride);
    }
}

void Submit(const Batch& done) {
    bool fan = VertexBuilder_IsFan(done.kind);
    int vertices = fan ? 3 * (done.count - 2) : done.count;
    if (vertices < 1 || !GR_HasDevice()) return;
    size_t stride = size_t(done.stride), bytes = size_t(vertices) * stride;
    VertexBufferObject* room = FindRoom(bytes, done.format, done.stride);
    if (!room) return;
    GpuDevice& device = *GR_Device();
    GR_SetTexture(Shader_BaseTextureStage(), done.texture);
    size_t start = room->used;
    void* memory =
        device.MapBuffer(room->buffer, start, bytes, start ? GpuMap::noOverwrite : GpuMap::discard);
    if (!memory) {
        GR_CHECK(device.LastResult(), "GR_D3D_Context->Map");
        return;
    }
    const bool nudged = done.kind == TRIANGLE_LIST && done.format == FORMAT_TEXTURED &&
                        TexelNudge_CopyCorners(static_cast<TexturedVertex*>(memory),
                                               reinterpret_cast<const TexturedVertex*>(scratch.data()),
                                               vertices, done.texture);
    if (fan)
        CopyFan(static_cast<uint8_t*>(memory), scratch.data(), done.count, stride);
    else if (!nudged)
        std::memcpy(memory, scratch.data(), bytes);
    device.UnmapBuffer(room->buffer);
    room->lastUsedFrame = frameNumber;
    room->used += bytes;

    VertexBuilder_Draw(fan ? int(TRIANGLE_LIST) : done.kind, vertices, start, done.format, room->buffer,
                       nudged);
    ++GR_FrameCounters.drawCalls;
}

// Closes what is open and begins a batch for vertices of another kind, or for more than it could hold.
void Open(int kind, TextureD3D* texture, uint32_t format, int count) {
    VertexBuilder_Flush();
    int stride = VertexFormat_GetStride(format);
    batch = {.kind = kind,
             .texture = texture,
             .format = format,
             .stride = stride,
             .closed = kind == LINE_STRIP || kind == TRIANGLE_STRIP || VertexBuilder_IsFan(kind)};
    capacity = std::min(VertexBuilder_GetMaxVerts(), VertexBuilder_GetMaxBytes() / stride);
    // A single reservation may be larger than a batch.
    size_t needed = std::max(size_t(VertexBuilder_GetMaxBytes()), size_t(count) * size_t(stride));
    if (needed > scratch.size()) scratch.resize(std::bit_ceil(needed));
}

} // namespace

// --- reserving --------------------------------------------------------------------------------------------

void* VertexBuilder_Alloc(int kind, TextureD3D* texture, uint32_t format, int count) {
    ++GR_FrameCounters.reservations;
    bool continues = texture == batch.texture && kind == batch.kind && format == batch.format &&
                     !batch.closed && batch.count + count <= capacity && !RenderStates.IsDirty();
    if (!continues) Open(kind, texture, format, count);
    uint8_t* room = scratch.data() + size_t(batch.count) * size_t(batch.stride);
    batch.count += count;
    return room;
}

void VertexBuilder_ReturnVerts(int count) { batch.count -= std::min(count, batch.count); }

void VertexBuilder_Flush() {
    if (batch.kind >= 0) {
        // Closed before it is drawn, for whatever the draw sets off may come back here.
        Batch done = batch;
        batch = {};
        Submit(done);
    }
    RenderStates.Flush();
}

void VertexBuilder_EndFrame() {
    ++frameNumber;
    batch = {};
}

void VertexBuilder_ForgetTexture(TextureD3D* texture) {
    if (batch.kind >= 0 && batch.texture == texture) VertexBuilder_Flush();
}

uint64_t VertexBuilder_FrameNumber() { return frameNumber; }

bool VertexBuilder_IsFan(int kind) { return (kind & TRIANGLE_FAN) == TRIANGLE_FAN; }
bool VertexBuilder_SupportsStaticKind(int kind) { return kind != TRIANGLE_FAN; }
bool VertexBuilder_SupportsStaticBuffers() { return true; }

// --- buffers that keep their vertices ---------------------------------------------------------------------

VertexBufferObject::~VertexBufferObject() { Release(); }

void VertexBufferObject::Release() {
    if (buffer != GpuBuffer::none && GR_Device()) GR_Device()->DestroyBuffer(buffer);
    buffer = GpuBuffer::none;
}

bool VertexBufferObject::Create(uint32_t formatId, int vertexCount, uint32_t bufferFlags) {
    Release();
    flags = bufferFlags;
    format = formatId;
    stride = VertexFormat_GetStride(formatId);
    size = size_t(vertexCount) * size_t(stride);
    used = 0;
    if (GR_HasDevice() && size) {
        buffer = GR_Device()->CreateBuffer(GpuBufferKind::vertex, size, flags & DYNAMIC);
        GR_CHECK(GR_Device()->LastResult(), "GR_D3D_Device->CreateBuffer");
    }
    return true;
}

void VertexBufferObject::Upload(const void* data, size_t bytes) {
    if (buffer != GpuBuffer::none) GR_Device()->UpdateBuffer(buffer, data, std::min(bytes, size));
}

void VertexBuilder_DrawStatic(int kind, int vertexCount, size_t offset, uint32_t format, TextureD3D* texture,
                              VertexBufferObject* object) {
    if (!object || !GR_HasDevice()) return;
    VertexBuilder_Flush();
    GR_SetTexture(Shader_BaseTextureStage(), texture);
    VertexBuilder_Draw(kind, vertexCount, offset, format, object->buffer);
    ++GR_FrameCounters.drawCalls;
}

// --- for the display --------------------------------------------------------------------------------------

void VertexBuilder_CreateInputLayout() {
    VertexBuilder_ReleaseDeviceObjects();
    BuiltinShaders_Create();
}

void VertexBuilder_ReleaseDeviceObjects() {
    ring.clear();
    currentBuffer = 0;
    BuiltinShaders_Release();
}
