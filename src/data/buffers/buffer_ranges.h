// Copies of plain bytes into buffers and between blocks, cut or wrapped so that they never leave either side.
// Whoever has bytes for game code (files, downloads, vertices, the debugger) brings them in through here.
#pragma once

#include "data/buffers/byte_buffer.h"

// A negative count means the source's length. A source offset outside a source that does not wrap counts as
// its first or last byte. Both answer the offset behind the copy; -1, with nothing copied, when a side is
// missing or empty, or the destination offset lies beyond the end. Only a buffer_grow ever grows.
int Buffer_CopyFromMemory(IBuffer* destination, const void* source, int sourceLength, int sourceOffset,
                          int count, int destinationOffset, bool mayGrow, bool destinationWraps,
                          bool sourceWraps);
int Buffer_CopyMemory(void* destination, int destinationLength, const void* source, int sourceLength,
                      int sourceOffset, int count, int destinationOffset, bool destinationWraps,
                      bool sourceWraps);
