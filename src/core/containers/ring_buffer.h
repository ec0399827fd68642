// A queue of bytes between two threads, one that writes and one that reads, as for recorded sound. Nobody
// ever waits: what does not fit is left with the writer.
#pragma once

#include <cstdint>

#include "core/memory_manager.h"
#include "core/threads.h"

class RingBuffer {
  public:
    explicit RingBuffer(int64_t size); // holds one byte less

    int64_t Available();
    // Both answer how many bytes they moved.
    uint32_t Read(void* destination, uint32_t mostBytes);
    uint32_t Write(const void* source, uint32_t mostBytes);

  private:
    Mutex lock{"WZRingBufferMutex"};
    OwnedBlock<uint8_t[]> data;
    int64_t size;
    int64_t readIndex = 0;
    int64_t writeIndex = 0; // equal to readIndex when the buffer is empty
};
