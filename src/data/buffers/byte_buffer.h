// Blocks of bytes that game code fills and reads with typed values, and that the rest of the engine uses as
// its carrier of bytes: saved games, packets, recordings. All multi-byte values are little-endian. Buffers
// report nothing: they answer with codes, and the built-in functions turn those into messages.
#pragma once

#include <cstdint>
#include <span>

#include "core/memory_manager.h"
#include "value/rvalue.h"

// What happens at the buffer's end. The numbers are those of game code.
enum BufferType : int32_t {
    buffer_fixed = 0,
    buffer_grow = 1,    // writes enlarge the buffer
    buffer_wrap = 2,    // goes on at the start
    buffer_fast = 3,    // a Buffer_Fast
    buffer_vbuffer = 4, // as fixed, for vertex data
};

enum BufferDataType : int32_t {
    buffer_u8 = 1,
    buffer_s8 = 2,
    buffer_u16 = 3,
    buffer_s16 = 4,
    buffer_u32 = 5,
    buffer_s32 = 6,
    buffer_f16 = 7,
    buffer_f32 = 8,
    buffer_f64 = 9,
    buffer_bool = 10,
    buffer_string = 11, // a text and its zero byte
    buffer_u64 = 12,
    buffer_text = 13, // a text alone
};

enum BufferResult : int {
    BUFFER_OK = 0,
    BUFFER_ERROR = -1, // unknown type, missing text, or a read past the end, which also answers the real -3
    BUFFER_NO_ROOM = -2,
    BUFFER_BYTES_ONLY = -4,
};

enum BufferSeekBase { BUFFER_SEEK_START = 0, BUFFER_SEEK_RELATIVE = 1, BUFFER_SEEK_END = 2 };

// Bytes of one value; 0 for texts and unknown types.
int Buffer_SizeOfType(int type);

uint16_t Float_ToHalf(float number);
float Half_ToFloat(uint16_t half);

class IBuffer : public EngineObject {
  public:
    virtual ~IBuffer();
    IBuffer(const IBuffer&) = delete;
    IBuffer& operator=(const IBuffer&) = delete;

    // Typed values at the position, which moves past them. `result` holds a value before and after.
    virtual int Write(int type, const RValue& value) = 0;
    virtual int Read(int type, RValue& result) = 0;
    // Typed values at an offset, wherever the position is. What lies outside the buffer is left alone.
    virtual void Peek(int64_t offset, int type, RValue& result) = 0;
    virtual void Poke(int64_t offset, int type, const RValue& value) = 0;

    // The same four for numbers that lie well within a fixed or growing buffer, as nearly all do. Elsewhere
    // they do nothing, and answer false or an unset value.
    bool WriteNumber(int type, double number);
    RValue ReadNumber(int type);
    RValue PeekNumber(int32_t offset, int type) const;
    bool PokeNumber(int32_t offset, int type, double number);

    int Seek(int base, int64_t offset); // answers the new position
    int WriteArray(int type, const void* bytes, int count);
    // Plain bytes, never aligned. Answer how many bytes were moved.
    int ReadBlock(void* destination, int64_t elementSize, int64_t elementCount);
    int WriteBlock(const void* source, int64_t elementSize, int64_t elementCount);
    OwnedText ReadString(); // null when there is none
    int WriteString(const char* text);

    // Answers the new used size. When there is no memory for it, everything stays as it was.
    int Resize(int64_t newSize);
    void RaiseUsedSize(int64_t end); // never lowers it, nor takes it beyond the size

    // --- ranges, see buffer_ranges.cpp. A negative count means all; `result` holds a value before and after
    // ---

    // Of the whole buffer, round and round in a buffer_wrap.
    void CopyTo(int offset, int count, IBuffer* destination, int destinationOffset) const;
    // A value every `stride` bytes; for a stride below 1, at every aligned place that is free.
    void Fill(int offset, int count, int type, const RValue& value, int stride, bool zeroGaps);
    void MD5(RValue& result, int offset, int count) const; // no result for a buffer without bytes
    void SHA1(RValue& result, int offset, int count) const;
    void CRC32(RValue& result, int offset, int count) const;
    bool Base64Decode(const char* text, int offset, int count); // false when the text holds nothing
    // Of the used part. An offset beyond it means its last byte.
    std::span<const uint8_t> UsedPart(int offset, int count) const;
    void Base64Encode(RValue& result, int offset, int count) const;
    // A zlib stream, and what one holds. Null when nothing comes of it.
    OwnedBlock<uint8_t[]> Compress(int offset, int count, int& length) const;
    OwnedBlock<uint8_t[]> Decompress(int& length) const;

    // --- files ---
    bool Save(const char* name, int offset, int count) const; // a range of the used part
    // False when there is no such file; true even when none of it fits.
    bool Load(const char* name, int fileOffset, int count, int offset);

    // --- graphics: four bytes a pixel, top row first ---
    void GetSurface(int surface);                   // to the position, as many rows as fit
    void SetSurface(int surface, int offset) const; // nothing unless all pixels are there

    uint8_t* data = nullptr; // offset 0
    int32_t size = 0;
    int32_t alignment = 1; // a power of two
    int32_t kind = buffer_grow;
    int32_t position = 0;
    int32_t usedSize = 0; // the end of the furthest byte written so far
    // The wrapped bytes, modulo the alignment: values stay aligned to what was written.
    int32_t wrapOffset = 0;
    int32_t inUseCount = 0; // loads still to be written into the buffer, which must not be deleted before
    // An event brings the buffer and frees it afterwards. Game code may have deleted it by then, and have
    // another buffer of the same number.
    bool belongsToEvent = false;
    bool holdsQueuedGame = false; // the next step loads it, unless game code deletes it before

  protected:
    IBuffer() = default; // an empty buffer that grows
    IBuffer(int size, int kind, int alignment);
    IBuffer(void* memory, int size, int kind, int alignment, bool ownsMemory);

    // For wrap buffers: puts the position where the stream of bytes goes on.
    void WrapPosition(int64_t streamPosition);
    // The same for plain bytes, which never count for the alignment.
    int WrapOffset(int64_t offset) const;

  private:
    bool HasPlainNumberAt(int64_t offset, int type) const;
    int64_t AlignedPosition() const {
        return (int64_t{position} + alignment - 1) & -alignment;
    }                                        // without wrapping
    uint8_t* AllocateBlock(int64_t newSize); // its first aligned address, or null

    uint8_t* rawBlock = nullptr;
    bool ownsMemory = true;

    friend class BufferLoan;
    std::shared_ptr<void> lentBlock;   // owns the memory once it has been lent
    std::shared_ptr<IBuffer> asLender; // owns nothing: it tells loans whether the buffer still exists
};

// Serves every kind but buffer_fast. Typed values are aligned: the position moves to the next multiple of the
// alignment first, and stays there even when there is no room for the value.
class Buffer_Standard : public IBuffer {
  public:
    Buffer_Standard() = default;
    // The block is zero-filled. An alignment is rounded up to a power of two, up to 512; see the constructor.
    Buffer_Standard(int size, int kind, int alignment) : IBuffer(size, kind, alignment) {}
    Buffer_Standard(void* memory, int size, int kind, int alignment, bool ownsMemory)
        : IBuffer(memory, size, kind, alignment, ownsMemory) {}

    int Write(int type, const RValue& value) override;
    int Read(int type, RValue& result) override;
    void Peek(int64_t offset, int type, RValue& result) override;
    void Poke(int64_t offset, int type, const RValue& value) override;

  private:
    bool AlignPosition(); // false when it lies at or beyond the end
    bool MakeRoom(int64_t end);
    bool FindPlace(int64_t& offset, int64_t width) const;
    RValue TextAt(int64_t offset) const;
    RValue NumberAt(int64_t offset, int type) const;
    void Store(int64_t offset, const uint8_t* bytes, int64_t count);
};

// For streams of bytes: no other types, no alignment, no growth.
class Buffer_Fast : public IBuffer {
  public:
    Buffer_Fast(int size, int alignment) : IBuffer(size, buffer_fast, alignment) {}

    int Write(int type, const RValue& value) override;
    int Read(int type, RValue& result) override;
    void Peek(int64_t offset, int type, RValue& result) override;
    void Poke(int64_t offset, int type, const RValue& value) override;
};
