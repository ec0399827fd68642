#include "core/containers/ring_buffer.h"

#include <algorithm>
#include <cstring>
#include <new>

RingBuffer::RingBuffer(int64_t size)
    : data(static_cast<uint8_t*>(MemoryManager_Alloc(std::max<int64_t>(size, 1)))),
      size(std::max<int64_t>(size, 1)) {
    if (!data) throw std::bad_alloc();
}

int64_t RingBuffer::Available() {
    ScopedLock held(lock);
    return (size + writeIndex - readIndex) % size;
}

uint32_t RingBuffer::Read(void* destination, uint32_t mostBytes) {
    ScopedLock held(lock);
    const int64_t count = std::min<int64_t>(Available(), mostBytes);
    const int64_t untilEnd = std::min(count, size - readIndex);
    auto* bytes = static_cast<uint8_t*>(destination);
    std::copy_n(&data[readIndex], untilEnd, bytes);
    std::copy_n(&data[0], count - untilEnd, bytes + untilEnd);
    readIndex = (readIndex + count) % size;
    return static_cast<uint32_t>(count);
}

uint32_t RingBuffer::Write(const void* source, uint32_t mostBytes) {
    ScopedLock held(lock);
    const int64_t count = std::min<int64_t>(size - 1 - Available(), mostBytes);
    const int64_t untilEnd = std::min(count, size - writeIndex);
    auto* bytes = static_cast<const uint8_t*>(source);
    std::copy_n(bytes, untilEnd, &data[writeIndex]);
    std::copy_n(bytes + untilEnd, count - untilEnd, &data[0]);
    writeIndex = (writeIndex + count) % size;
    return static_cast<uint32_t>(count);
}
