// Byte buffers by number, as game code and the rest of the engine hand them around. They belong to the main
// thread; other threads that copy bytes out of or into one hold g_pBufferMutex.
#pragma once

#include <cstdint>

#include "core/memory_manager.h"
#include "core/threads.h"
#include "data/buffers/byte_buffer.h"
#include "data/handle_table.h"

// The engine's main lock. The frame holds it from its audio tick to its end, so other threads reach the
// contents of buffers only between frames. Never destroyed, as threads may go on while the process ends.
extern Mutex& g_pBufferMutex;

// The new buffer's number; -1, after a runtime error, for an unknown kind or when there is no memory.
int Buffer_Create(int size, int kind, int alignment);
// All of the memory counts as used. The buffer takes it over, or works on the caller's, who keeps it until
// the buffer is freed. A buffer_fast always copies it, and stands at its end.
int Buffer_CreateFromMemory(OwnedBlock<uint8_t[]> memory, int size, int kind, int alignment);
int Buffer_CreateFromMemory(void* memory, int size, int kind, int alignment);
int Buffer_Add(std::unique_ptr<IBuffer> buffer); // for buffers that were filled first

namespace buffer_table_detail {
extern HandleTable<IBuffer>& Buffers;
}
// Null when there is none.
inline IBuffer* Buffer_Get(int index) { return buffer_table_detail::Buffers.Get(index); }
IBuffer* Buffer_Require(int index); // the same, after a runtime error
void Buffer_Free(int index);        // whoever uses it; does nothing when there is none
void Buffer_FreeAll();
int Buffer_CountLive(int& tableSize);

// The answers of IBuffer::WriteArray and IBuffer::Write; -1, after a runtime error, when there is no such
// buffer.
int Buffer_WriteBytes(int index, const void* bytes, int count);
int Buffer_WriteValue(int index, int type, const RValue& value);
