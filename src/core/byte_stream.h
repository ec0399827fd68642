// A growable run of bytes with one position: typed values go in and come out at it, little-endian and without
// gaps. Data structures are saved as such streams, written as hexadecimal text.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string_view>

#include "core/memory_manager.h"

class CStream : public EngineObject {
  public:
    explicit CStream(int64_t capacity = 0);
    ~CStream() { Free(); }
    CStream(const CStream&) = delete;
    CStream& operator=(const CStream&) = delete;

    // Reads somebody else's bytes in place. A write makes them the stream's own first.
    static std::unique_ptr<CStream> Borrow(const void* data, int64_t size);

    void Free();
    int32_t GetSize() const { return static_cast<int32_t>(size); }
    int32_t GetPosition() const { return static_cast<int32_t>(position); }
    const uint8_t* GetData() const { return data; }
    // Answers the new position, never below 0.
    int32_t Seek(int64_t offset, int origin); // from the start (0), the position (1) or the end (2)

    // A stream that cannot grow any more stores nothing. It ends below 2 GB.
    int32_t WriteBytes(const void* source, int32_t count); // answers how many were written
    void WriteInt(int32_t value);
    void WriteInt64(int64_t value);
    void WriteReal(double value);
    void WriteString(const char* text); // null is written as the empty text

    int32_t ReadBytes(void* destination, int32_t count); // answers how many there were
    // 0 when too few bytes are left, which are then skipped.
    int32_t ReadInt();
    int64_t ReadInt64();
    double ReadReal();
    OwnedText ReadString(); // null for the empty text

    // Becomes the bytes that the text spells, as far as it does. An empty text changes nothing.
    void FromHex(const char* text);
    OwnedText ToHex() const; // what was written, up to the position; null when that is nothing

    // Appends to `destination` what the bytes from the position on unpack to. Answers 0 or an error of zlib.
    int Inflate(CStream& destination);

  private:
    bool Reserve(int64_t count);
    template<class Value> Value ReadValue();

    bool borrowed = false;
    int64_t size = 0; // valid bytes of a stream that is read, capacity of one that is written
    int64_t position = 0;
    uint8_t* data = nullptr;
};

// Unpacks the block at the source's position: a 32-bit length and that many bytes. A length of 0 stands for
// everything in the source. Null when the block is damaged.
std::unique_ptr<CStream> ZDecompressStream(CStream& source);
