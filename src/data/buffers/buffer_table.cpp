#include "data/buffers/buffer_table.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "script/errors.h"

Mutex& g_pBufferMutex = *new Mutex("g_pBufferMutex");
HandleTable<IBuffer>& buffer_table_detail::Buffers = *new HandleTable<IBuffer>;
using buffer_table_detail::Buffers;

namespace {

constexpr unsigned FIRST_TABLE_SIZE = 32;

Mutex& AllocLock = *new Mutex("Buffer_Alloc");

bool IsKind(int kind) { return kind >= buffer_fixed && kind <= buffer_vbuffer; }

int RefuseKind() {
    Error_Raise("Unknown buffer type, should be one of buffer_fixed, buffer_grow, buffer_wrap, buffer_fast, "
                "buffer_vbuffer");
    return -1;
}

int AddFilled(std::unique_ptr<IBuffer> buffer) {
    buffer->usedSize = buffer->size;
    return Buffer_Add(std::move(buffer));
}

} // namespace

int Buffer_Add(std::unique_ptr<IBuffer> buffer) {
    ScopedLock lock(AllocLock);
    return Buffers.Add(std::move(buffer));
}

int Buffer_Create(int size, int kind, int alignment) {
    if (!IsKind(kind)) return RefuseKind();
    std::unique_ptr<IBuffer> buffer;
    if (kind == buffer_fast) {
        buffer = std::make_unique<Buffer_Fast>(size, alignment);
    } else {
        buffer = std::make_unique<Buffer_Standard>(size, kind, alignment);
    }
    if (buffer->size < size) {
        Error_Raise("Memory allocation failed: Attempting to allocate %d bytes\n", size);
        return -1;
    }
    return Buffer_Add(std::move(buffer));
}

int Buffer_CreateFromMemory(OwnedBlock<uint8_t[]> memory, int size, int kind, int alignment) {
    if (kind == buffer_fast) return Buffer_CreateFromMemory(memory.get(), size, kind, alignment);
    return AddFilled(std::make_unique<Buffer_Standard>(memory.release(), size, kind, alignment, true));
}

int Buffer_CreateFromMemory(void* memory, int size, int kind, int alignment) {
    if (kind != buffer_fast) {
        return AddFilled(std::make_unique<Buffer_Standard>(memory, size, kind, alignment, false));
    }
    auto buffer = std::make_unique<Buffer_Fast>(size, alignment);
    buffer->WriteArray(buffer_u8, memory, size);
    return AddFilled(std::move(buffer));
}

IBuffer* Buffer_Require(int index) {
    IBuffer* buffer = Buffer_Get(index);
    if (!buffer) Error_Raise("Illegal Buffer Index %d", index);
    return buffer;
}

void Buffer_Free(int index) {
    ScopedLock lock(AllocLock);
    Buffers.Take(index);
}

void Buffer_FreeAll() {
    for (int index = 0; index < Buffers.SlotCount(); ++index)
        Buffer_Free(index);
}

// Games are told of a table that doubles its size whenever it is full.
int Buffer_CountLive(int& tableSize) {
    auto slots = static_cast<unsigned>(Buffers.SlotCount());
    tableSize = slots ? static_cast<int>(std::max(std::bit_ceil(slots), FIRST_TABLE_SIZE)) : 0;
    return Buffers.CountLive();
}

int Buffer_WriteBytes(int index, const void* bytes, int count) {
    IBuffer* buffer = Buffer_Require(index);
    return buffer ? buffer->WriteArray(buffer_u8, bytes, count) : -1;
}

int Buffer_WriteValue(int index, int type, const RValue& value) {
    IBuffer* buffer = Buffer_Require(index);
    return buffer ? buffer->Write(type, value) : -1;
}
