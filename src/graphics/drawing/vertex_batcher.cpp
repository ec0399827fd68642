#include "graphics/drawing/vertex_batcher.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <memory>
#include <utility>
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
    int fanCount = 0;       // vertices of the last reservation that still wait in `fan`
    bool hasShapes = false; // some of it has no texture
    bool onlyShapes = true; // any texture will do
    float shapeArea = 0;    // of the shapes since the last picture
};
Batch batch;

// Both only ever get larger.
std::vector<uint8_t> scratch; // where the open batch grows
std::vector<uint8_t> fan;     // where a fan is written
int capacity = 0;             // how many vertices the open batch may take

// A shape that shares a draw with pictures looks up a texture that it does not have. Without a graphics card
// that costs more than a draw of its own when the shape is larger than this.
constexpr float MOST_SHARED_AREA = 2000;

bool shaderForShapes = false; // the last draw had one
constexpr int FEW_VERTICES = 600;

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

int TriangleVertices(int fanCount) { return std::max(3 * (fanCount - 2), 0); }

// Fans cannot share a draw with others, their triangles can. When a fan ends where it began, the last one has
// no area, and some software renderers lose its neighbours over that.
void AddFan() {
    const auto stride = size_t(batch.stride);
    const uint8_t* last = fan.data() + size_t(batch.fanCount - 1) * stride;
    if (batch.fanCount > 3 && std::memcmp(fan.data(), last, stride) == 0) --batch.fanCount;
    uint8_t* out = scratch.data() + size_t(batch.count) * stride;
    for (int i = 1; i < batch.fanCount - 1; ++i, out += 3 * stride) {
        std::memcpy(out, fan.data(), stride);
        std::memcpy(out + stride, &fan[size_t(i) * stride], 2 * stride);
    }
    batch.count += TriangleVertices(std::exchange(batch.fanCount, 0));
}

void Submit(const Batch& done) {
    if (done.count < 1 || !GR_HasDevice()) return;
    const size_t bytes = size_t(done.count) * size_t(done.stride);
    VertexBufferObject* room = FindRoom(bytes, done.format, done.stride);
    if (!room) return;
    GpuDevice& device = *GR_Device();
    // Few shapes and pictures in turn leave texture and shader where they are: to change these takes longer.
    if (!done.onlyShapes || done.shapeArea > MOST_SHARED_AREA)
        GR_SetTexture(Shader_BaseTextureStage(), done.texture);
    const size_t start = room->used;
    void* memory =
        device.MapBuffer(room->buffer, start, bytes, start ? GpuMap::noOverwrite : GpuMap::discard);
    if (!memory) {
        GR_CHECK(device.LastResult(), "GR_D3D_Context->Map");
        return;
    }
    bool needsNoNudge = done.onlyShapes;
    if (done.kind == TRIANGLE_LIST && done.format == FORMAT_TEXTURED && !done.onlyShapes)
        needsNoNudge = TexelNudge_Copy(static_cast<TexturedVertex*>(memory),
                                       reinterpret_cast<const TexturedVertex*>(scratch.data()), done.count);
    else
        std::memcpy(memory, scratch.data(), bytes);
    device.UnmapBuffer(room->buffer);
    room->lastUsedFrame = frameNumber;
    room->used += bytes;

    shaderForShapes = done.hasShapes || (shaderForShapes && done.count < FEW_VERTICES);
    VertexBuilder_Draw(done.kind, done.count, start, done.format, room->buffer,
                       {.hasShapes = shaderForShapes, .needsNoNudge = needsNoNudge});
    ++GR_FrameCounters.drawCalls;
}

// Closes what is open and begins a batch for vertices of another kind, or for more than it could hold.
void Open(int kind, TextureD3D* texture, uint32_t format, int count) {
    VertexBuilder_Flush();
    int stride = VertexFormat_GetStride(format);
    batch = {.kind = kind, .texture = texture, .format = format, .stride = stride};
    capacity = std::min(VertexBuilder_GetMaxVerts(), VertexBuilder_GetMaxBytes() / stride);
    // A single reservation may be larger than a batch.
    size_t needed = std::max(size_t(VertexBuilder_GetMaxBytes()), size_t(count) * size_t(stride));
    if (needed > scratch.size()) scratch.resize(std::bit_ceil(needed));
}

// `suits`: the open batch has the right texture.
void* Reserve(int kind, TextureD3D* texture, uint32_t format, int count, bool suits) {
    ++GR_FrameCounters.reservations;
    if (batch.fanCount) AddFan();
    const int fanCount = VertexBuilder_IsFan(kind) ? count : 0;
    if (fanCount) {
        kind = TRIANGLE_LIST;
        count = TriangleVertices(fanCount);
    }
    const bool isStrip = kind == LINE_STRIP || kind == TRIANGLE_STRIP; // which nothing can continue
    const bool continues = suits && kind == batch.kind && format == batch.format && !isStrip &&
                           batch.count + count <= capacity && !RenderStates.IsDirty();
    if (!continues) Open(kind, texture, format, count);
    const auto stride = size_t(batch.stride);
    if (fanCount) {
        batch.fanCount = fanCount;
        if (fan.size() < size_t(fanCount) * stride) fan.resize(size_t(fanCount) * stride);
        return fan.data();
    }
    uint8_t* room = scratch.data() + size_t(batch.count) * stride;
    batch.count += count;
    return room;
}

} // namespace

// --- reserving --------------------------------------------------------------------------------------------

void* VertexBuilder_Alloc(int kind, TextureD3D* texture, uint32_t format, int count) {
    const bool suits = batch.onlyShapes ? batch.shapeArea <= MOST_SHARED_AREA : batch.texture == texture;
    void* room = Reserve(kind, texture, format, count, suits);
    batch.texture = texture;
    batch.onlyShapes = false;
    batch.shapeArea = 0;
    return room;
}

TexturedVertex* VertexBuilder_AllocShape(int kind, int count, float area) {
    const bool suits = batch.onlyShapes || batch.shapeArea + area <= MOST_SHARED_AREA;
    void* room = Reserve(kind, GR_GetDefaultTexture(), FORMAT_TEXTURED, count, suits);
    batch.hasShapes = true;
    batch.shapeArea += area;
    return static_cast<TexturedVertex*>(room);
}

void VertexBuilder_ReturnVerts(int count) {
    int& given = batch.fanCount ? batch.fanCount : batch.count;
    given -= std::min(count, given);
}

void VertexBuilder_Flush() {
    if (batch.fanCount) AddFan();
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
