#include "graphics/vertex_buffers/vertex_buffers.h"

#include <algorithm>
#include <utility>

#include "data/handle_table.h"
#include "script/errors.h"

namespace {

// Never destroyed, for the device may be gone when the program ends.
auto& buffers = *new HandleTable<VertexBuffer>;

int VerticesPerPrimitive(int kind) { // 0 for strips and fans, which cannot be cut anywhere
    return kind == POINT_LIST ? 1 : kind == LINE_LIST ? 2 : kind == TRIANGLE_LIST ? 3 : 0;
}

} // namespace

int VertexBuffer_Add(std::unique_ptr<VertexBuffer> buffer) { return buffers.Add(std::move(buffer)); }
VertexBuffer* VertexBuffer_Get(int index) { return buffers.Get(index); }
void VertexBuffer_Free(int index) { buffers.Take(index); }
void VertexBuffer_FreeAll() { buffers = {}; }

void VertexBuffer_ReleaseDeviceObjects() {
    for (int index = 0; index < buffers.SlotCount(); ++index)
        if (VertexBuffer* buffer = buffers.Get(index)) buffer->ReleaseDeviceBuffer();
}

// --- filling ----------------------------------------------------------------------------------------------

std::unique_ptr<VertexBuffer> VertexBuffer::Create(size_t capacity) {
    if (capacity > LARGEST_SIZE) return nullptr;
    auto buffer = std::make_unique<VertexBuffer>();
    buffer->data.reset(static_cast<uint8_t*>(MemoryManager_Alloc(capacity)));
    buffer->capacity = capacity;
    return buffer->data || capacity == 0 ? std::move(buffer) : nullptr;
}

bool VertexBuffer::Grow(size_t needed) {
    const size_t wanted = std::min(capacity + capacity / 2 + needed, LARGEST_SIZE);
    void* block = wanted - used >= needed ? MemoryManager_Realloc(data.get(), wanted) : nullptr;
    if (!block) {
        Error_Raise("VERTEX BUILDER: out of memory");
        return false;
    }
    (void)data.release(); // it has moved
    data.reset(static_cast<uint8_t*>(block));
    capacity = wanted;
    return true;
}

void VertexBuffer::Begin(const VertexFormat& format) {
    used = elementIndex = 0;
    vertexCount = 0;
    writtenElements = 0;
    buildingFormat = format.id;
    stride = size_t(format.stride);
    elementsPerVertex = format.elements.size();
}

void VertexBuffer::End() {
    if (IsFilling()) committedFormat = std::exchange(buildingFormat, NO_FORMAT);
}

void VertexBuffer::Commit(const VertexFormat& format, size_t bytes) {
    used = bytes;
    vertexCount = int(bytes / size_t(format.stride));
    committedFormat = format.id;
}

void VertexBuffer::Store(const VertexFormat& format, const VertexFormatElement& element, const void* value,
                         size_t size) {
    if (capacity - used < stride && !Grow(stride)) return;
    std::memcpy(data.get() + used + element.offset, value, size);
    writtenElements |= element.bit;
    if (writtenElements == format.elementsMask) {
        writtenElements = 0;
        ++vertexCount;
        used += stride;
    }
}

// --- drawing ----------------------------------------------------------------------------------------------

std::span<const uint8_t> VertexBuffer::Vertices(const VertexFormat& format) const {
    const auto size = size_t(format.stride);
    return {data.get(), std::min(size_t(vertexCount), used / size) * size};
}

void VertexBuffer::SendToDevice(const VertexFormat& format) {
    const std::span<const uint8_t> vertices = Vertices(format);
    deviceBuffer.Create(format.id, int(vertices.size()) / format.stride, 0);
    deviceBuffer.Upload(vertices.data(), vertices.size());
}

// The vertices stay in memory too, without the spare room: a lost device would take the only copy along, and
// game code cannot tell that it has.
bool VertexBuffer::Freeze() {
    if (const VertexFormat* format = VertexFormat_Find(committedFormat))
        SendToDevice(*format);
    else if (vertexCount > 0)
        return false;
    if (OwnedBlock<uint8_t[]> fitting{static_cast<uint8_t*>(MemoryManager_Alloc(used, false))}) {
        std::copy_n(data.get(), used, fitting.get());
        data = std::move(fitting);
    }
    frozen = true;
    return true;
}

bool VertexBuffer::Submit(const VertexFormat& format, int kind, TextureD3D* texture) {
    const std::span<const uint8_t> vertices = Vertices(format);
    int count = int(vertices.size()) / format.stride;
    if (count == 0) return true;
    if (frozen) {
        if (deviceBuffer.buffer == GpuBuffer::none) SendToDevice(format);
        VertexBuilder_DrawStatic(kind, count, 0, format.id, texture, &deviceBuffer);
        return true;
    }
    int run = count;
    if (const int each = VerticesPerPrimitive(kind)) {
        count -= count % each; // a rest would join the vertices of the next draw in the batch
        const int most = std::min(VertexBuilder_GetMaxBytes() / format.stride, VertexBuilder_GetMaxVerts());
        run = std::max(most - most % each, each);
    } else if (int(vertices.size()) >= VertexBuilder_GetMaxBytes() || count >= VertexBuilder_GetMaxVerts()) {
        return false;
    }
    for (int first = 0; first < count; first += run) {
        const int taken = std::min(run, count - first);
        std::memcpy(VertexBuilder_Alloc(kind, texture, format.id, taken),
                    &vertices[size_t(first * format.stride)], size_t(taken * format.stride));
    }
    return true;
}
