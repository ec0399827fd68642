// Vertices that game code writes in a format of its own and draws as often as it likes. A buffer is filled
// between Begin and End; its vertices are copied into the batch at each draw, unless it was frozen, which
// moves them to the device for good. Misuse is for the built-in functions to find and report.
#pragma once

#include <cstdint>
#include <cstring>
#include <memory>
#include <span>

#include "core/memory_manager.h"
#include "graphics/drawing/vertex_batcher.h"
#include "graphics/vertex_buffers/vertex_formats.h"

class VertexBuffer : public EngineObject {
  public:
    static constexpr uint32_t NO_FORMAT = ~0u;
    static constexpr size_t SMALLEST_SIZE = 256, LARGEST_SIZE = INT32_MAX;

    // Zero-filled. Null when there is no memory for it.
    static std::unique_ptr<VertexBuffer> Create(size_t capacity);

    void Begin(const VertexFormat& format);
    void End();
    // The first bytes are finished vertices.
    void Commit(const VertexFormat& format, size_t bytes);
    bool IsFilling() const { return buildingFormat != NO_FORMAT; }

    // For elements in any order.
    void Store(const VertexFormat& format, const VertexFormatElement& element, const void* value,
               size_t size);
    // For elements in the order of the format, which nobody checks.
    template<class Value> void Append(const Value& value);

    // The finished vertices, as far as the bytes hold them: the buffer may be filling in another format.
    std::span<const uint8_t> Vertices(const VertexFormat& format) const;
    // False, with nothing drawn, for strips and fans that no batch can hold.
    bool Submit(const VertexFormat& format, int kind, TextureD3D* texture);
    bool Freeze();
    void ReleaseDeviceBuffer() { deviceBuffer.Release(); }

    OwnedBlock<uint8_t[]> data;
    size_t capacity = 0;
    int vertexCount = 0;
    uint32_t writtenElements = 0; // of the vertex that is not finished
    uint32_t buildingFormat = NO_FORMAT, committedFormat = NO_FORMAT;
    bool frozen = false;

  private:
    bool Grow(size_t needed);
    void SendToDevice(const VertexFormat& format);

    size_t used = 0;
    size_t stride = 0; // of the format that it is filled in
    size_t elementIndex = 0, elementsPerVertex = 0;
    VertexBufferObject deviceBuffer;
};

int VertexBuffer_Add(std::unique_ptr<VertexBuffer> buffer); // answers the lowest free number
VertexBuffer* VertexBuffer_Get(int index);                  // null when there is none
void VertexBuffer_Free(int index);
void VertexBuffer_FreeAll();
void VertexBuffer_ReleaseDeviceObjects(); // frozen buffers make theirs again when they are drawn

// --- bodies that belong into the callers ---

template<class Value> void VertexBuffer::Append(const Value& value) {
    // Game code may hand in more than the format has room for.
    const size_t needed = stride > sizeof value ? stride : sizeof value;
    if (capacity - used < needed && !Grow(needed)) return;
    std::memcpy(data.get() + used, &value, sizeof value);
    used += sizeof value;
    if (++elementIndex < elementsPerVertex) return;
    elementIndex = 0;
    ++vertexCount;
}
