#include "core/byte_stream.h"

#include <algorithm>
#include <cstring>
#include <new>

#include <zlib.h>

#include "core/consoles.h"

namespace {

constexpr int64_t LARGEST_STREAM = INT32_MAX; // positions are answered in 32 bits

uint8_t* NewBlock(int64_t size) {
    auto* block = static_cast<uint8_t*>(MemoryManager_Alloc(static_cast<size_t>(size)));
    if (!block && size > 0) throw std::bad_alloc();
    return block;
}

} // namespace

// --- the block ---

CStream::CStream(int64_t capacity)
    : size(std::clamp<int64_t>(capacity, 0, LARGEST_STREAM)), data(NewBlock(size)) {}

std::unique_ptr<CStream> CStream::Borrow(const void* data, int64_t size) {
    auto stream = std::make_unique<CStream>();
    stream->borrowed = true;
    stream->size = size;
    stream->data = static_cast<uint8_t*>(const_cast<void*>(data));
    return stream;
}

void CStream::Free() {
    if (borrowed) return;
    MemoryManager_Free(data);
    data = nullptr;
    size = 0;
}

int32_t CStream::Seek(int64_t offset, int origin) {
    switch (origin) {
    case 0:
        position = offset;
        break;
    case 1:
        position += offset;
        break;
    case 2:
        position = size + offset;
        break;
    }
    position = std::clamp<int64_t>(position, 0, LARGEST_STREAM);
    return GetPosition();
}

// Makes room for `count` bytes at the position.
bool CStream::Reserve(int64_t count) {
    const int64_t needed = position + count;
    if (needed <= size && !borrowed) return true;
    if (needed > LARGEST_STREAM) return false;
    const int64_t wanted = std::min(std::max(size * 2, needed), LARGEST_STREAM);
    void* moved = borrowed ? MemoryManager_Alloc(wanted) : MemoryManager_Realloc(data, wanted);
    if (!moved) return false;
    if (borrowed && size > 0) std::memcpy(moved, data, size);
    data = static_cast<uint8_t*>(moved);
    size = wanted;
    borrowed = false;
    return true;
}

// --- writing ---

int32_t CStream::WriteBytes(const void* source, int32_t count) {
    if (count < 1 || !source || !Reserve(count)) return 0;
    std::memcpy(data + position, source, count);
    position += count;
    return count;
}

void CStream::WriteInt(int32_t value) { WriteBytes(&value, sizeof value); }
void CStream::WriteInt64(int64_t value) { WriteBytes(&value, sizeof value); }
void CStream::WriteReal(double value) { WriteBytes(&value, sizeof value); }

void CStream::WriteString(const char* text) {
    const auto length = static_cast<int32_t>(text ? std::strlen(text) : 0);
    WriteInt(length);
    WriteBytes(text, length);
}

// --- reading ---

int32_t CStream::ReadBytes(void* destination, int32_t count) {
    if (!destination) return 0;
    const int64_t there = std::min<int64_t>(count, size - position);
    if (there <= 0) return 0;
    std::memcpy(destination, data + position, there);
    position += there;
    return static_cast<int32_t>(there);
}

template<class Value> Value CStream::ReadValue() {
    Value value;
    return ReadBytes(&value, sizeof value) == sizeof value ? value : 0;
}

int32_t CStream::ReadInt() { return ReadValue<int32_t>(); }
int64_t CStream::ReadInt64() { return ReadValue<int64_t>(); }
double CStream::ReadReal() { return ReadValue<double>(); }

OwnedText CStream::ReadString() {
    uint32_t wanted = 0; // stays partly 0 at the end of the data
    ReadBytes(&wanted, sizeof wanted);
    if (wanted == 0) return nullptr;
    const auto length = static_cast<int32_t>(std::clamp<int64_t>(size - position, 0, wanted));
    OwnedText text(reinterpret_cast<char*>(NewBlock(int64_t{length} + 1)));
    ReadBytes(text.get(), length);
    return text;
}

// --- hexadecimal text ---

namespace {

int HexDigit(char character) {
    if (character >= '0' && character <= '9') return character - '0';
    if (character >= 'A' && character <= 'F') return character - 'A' + 10;
    if (character >= 'a' && character <= 'f') return character - 'a' + 10;
    return -1;
}

} // namespace

void CStream::FromHex(const char* text) {
    if (!text || !*text) return;
    int64_t count = 0;
    while (HexDigit(text[count * 2]) >= 0 && HexDigit(text[count * 2 + 1]) >= 0)
        ++count;
    uint8_t* bytes = NewBlock(count);
    for (int64_t i = 0; i < count; ++i)
        bytes[i] = static_cast<uint8_t>(HexDigit(text[i * 2]) << 4 | HexDigit(text[i * 2 + 1]));
    Free();
    borrowed = false;
    data = bytes;
    size = count;
    position = 0;
}

OwnedText CStream::ToHex() const {
    const int64_t count = std::min(position, size);
    if (count < 1) return nullptr;
    OwnedText text(reinterpret_cast<char*>(NewBlock(count * 2 + 1)));
    for (int64_t i = 0; i < count; ++i) {
        text[i * 2] = "0123456789ABCDEF"[data[i] >> 4];
        text[i * 2 + 1] = "0123456789ABCDEF"[data[i] & 15];
    }
    return text;
}

// --- unpacking ---

namespace {

constexpr int CHUNK_BYTES = 16384;

// The out-of-memory handler may throw, which must not happen inside zlib.
void* AllocForZlib(void*, unsigned count, unsigned size) {
    return MemoryManager_AllocRaw(size_t{count} * size);
}
void FreeForZlib(void*, void* block) { MemoryManager_Free(block); }

struct Inflater : z_stream {
    Inflater() : z_stream{} {
        zalloc = AllocForZlib;
        zfree = FreeForZlib;
    }
    ~Inflater() { inflateEnd(this); }
};

} // namespace

int CStream::Inflate(CStream& destination) {
    Inflater inflater;
    if (int error = inflateInit(&inflater)) return error;
    uint8_t output[CHUNK_BYTES];
    while (position < size) {
        inflater.next_in = data + position;
        inflater.avail_in = static_cast<unsigned>(std::min<int64_t>(CHUNK_BYTES, size - position));
        position += inflater.avail_in;
        do {
            inflater.next_out = output;
            inflater.avail_out = CHUNK_BYTES;
            const int result = inflate(&inflater, Z_NO_FLUSH);
            if (result == Z_NEED_DICT) return Z_DATA_ERROR;
            if (result < 0 && result != Z_BUF_ERROR) return result; // that one only asks for more input
            const int produced = CHUNK_BYTES - static_cast<int>(inflater.avail_out);
            if (destination.WriteBytes(output, produced) != produced) return Z_ERRNO;
            if (result == Z_STREAM_END) return Z_OK;
        } while (inflater.avail_out == 0);
    }
    return Z_DATA_ERROR;
}

std::unique_ptr<CStream> ZDecompressStream(CStream& source) {
    uint32_t length = 0;
    source.ReadBytes(&length, sizeof length);
    const int64_t remaining = int64_t{source.GetSize()} - source.GetPosition();
    if (length > std::max<int64_t>(remaining, 0)) return nullptr;

    const uint8_t* block = source.GetData() + source.GetPosition();
    int64_t blockBytes = length;
    if (length == 0) {
        block = source.GetData();
        blockBytes = source.GetSize();
    }
    source.Seek(length, length ? 1 : 2);

    DebugConsole.Output("ZDecompressStream %d\n", static_cast<int>(length));
    auto result = std::make_unique<CStream>();
    if (CStream::Borrow(block, blockBytes)->Inflate(*result) != Z_OK) return nullptr;
    DebugConsole.Output("Done ZDecompressStream\n");
    result->Seek(0, 0);
    return result;
}
