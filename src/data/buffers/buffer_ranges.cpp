#include "data/buffers/buffer_ranges.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>

#include <zlib.h>

#include "core/consoles.h"
#include "core/hashes.h"
#include "core/text/hex_text.h"

namespace {

// So many bytes of a block from an offset on, which lies inside it. They go on at its start when they pass
// its end.
struct Range {
    int64_t blockLength = 0;
    int64_t offset = 0;
    int64_t count = 0;

    bool Wraps() const { return offset + count > blockLength; }

    // Calls use(offset, length) for each stretch of bytes that lie side by side.
    template<class Use> void ForEachPiece(Use use) const {
        for (int64_t at = offset, left = count; left > 0; at = 0) {
            const int64_t length = std::min(left, blockLength - at);
            use(at, length);
            left -= length;
        }
    }
};

int64_t Wrapped(int64_t offset, int64_t length) { return (offset % length + length) % length; }

// A negative count means the block's length.
Range RangeToRead(int64_t length, int64_t offset, int64_t count, bool wraps) {
    if (length < 1) return {};
    if (count < 0) count = length;
    if (wraps) return {length, Wrapped(offset, length), count};
    offset = std::clamp<int64_t>(offset, 0, length - 1);
    return {length, offset, std::min(count, length - offset)};
}

// Of an empty block when there is no such place.
Range RangeToWrite(int64_t length, int64_t offset, int64_t count, bool wraps) {
    return wraps || offset < length ? RangeToRead(length, offset, count, wraps) : Range{};
}

// Answers the offset behind the copy.
int CopyRange(void* destination, const Range& to, const void* source, Range from) {
    from.count = to.count;
    const bool inPieces = to.Wraps() || from.Wraps();
    int64_t next = to.offset;
    from.ForEachPiece([&](int64_t sourceOffset, int64_t count) {
        const uint8_t* bytes = static_cast<const uint8_t*>(source) + sourceOffset;
        Range{to.blockLength, next % to.blockLength, count}.ForEachPiece([&](int64_t offset, int64_t length) {
            std::memmove(static_cast<uint8_t*>(destination) + offset, bytes, length);
            bytes += length;
        });
        next += count;
    });
    return static_cast<int>(inPieces ? next % to.blockLength : next);
}

} // namespace

// --- copies ---

int Buffer_CopyFromMemory(IBuffer* destination, const void* source, int sourceLength, int sourceOffset,
                          int count, int destinationOffset, bool mayGrow, bool destinationWraps,
                          bool sourceWraps) {
    if (!destination || !source || sourceLength < 1) return -1;
    const Range from = RangeToRead(sourceLength, sourceOffset, count, sourceWraps);
    if (mayGrow && destination->kind == buffer_grow) {
        const int64_t end = std::max(destinationOffset, 0) + from.count;
        if (end > destination->size) destination->Resize(end);
        if (from.count == 0 && end == destination->size) {
            destination->RaiseUsedSize(end);
            return destination->size;
        }
        destinationWraps = false;
    }
    const Range to = RangeToWrite(destination->size, destinationOffset, from.count, destinationWraps);
    if (to.blockLength < 1) return -1;
    destination->RaiseUsedSize(to.offset + to.count);
    return CopyRange(destination->data, to, source, from);
}

int Buffer_CopyMemory(void* destination, int destinationLength, const void* source, int sourceLength,
                      int sourceOffset, int count, int destinationOffset, bool destinationWraps,
                      bool sourceWraps) {
    if (!destination || !source || sourceLength < 1) return -1;
    const Range from = RangeToRead(sourceLength, sourceOffset, count, sourceWraps);
    const Range to = RangeToWrite(destinationLength, destinationOffset, from.count, destinationWraps);
    return to.blockLength < 1 ? -1 : CopyRange(destination, to, source, from);
}

void IBuffer::CopyTo(int offset, int count, IBuffer* destination, int destinationOffset) const {
    if (!destination) return;
    Buffer_CopyFromMemory(destination, data, size, offset, count, destinationOffset, true,
                          destination->kind == buffer_wrap, kind == buffer_wrap);
}

std::span<const uint8_t> IBuffer::UsedPart(int offset, int count) const {
    const Range range = RangeToRead(usedSize, offset, count, false);
    return {data + range.offset, static_cast<size_t>(range.count)};
}

// --- filling ---

void IBuffer::Fill(int offset, int count, int type, const RValue& value, int stride, bool zeroGaps) {
    // First of all: a struct's number comes from game code, which may do anything to the buffer. Unlike a
    // write, a fill reads all whole numbers as signed ones.
    Buffer_Standard encoded;
    if (type == buffer_u16) type = buffer_s16;
    if (type == buffer_u32) type = buffer_s32;
    if (encoded.Write(type, value) != BUFFER_OK || (offset < 0 && kind != buffer_wrap)) return;
    const Range range = RangeToWrite(size, offset, count, kind == buffer_wrap);
    if (range.count == 0) return;

    const int64_t end = range.offset + range.count;
    auto rangeFrom = [&](int64_t begin, int64_t length) {
        return Range{size, begin < size ? begin : begin % size, length};
    };
    auto setBytes = [&](int64_t begin, int64_t until, uint8_t byte) {
        rangeFrom(begin, std::min<int64_t>(std::min(until, end) - begin, size))
            .ForEachPiece([&](int64_t at, int64_t length) { std::memset(data + at, byte, length); });
    };
    auto aligned = [&](int64_t place) { return (place + alignment - 1) & -int64_t(alignment); };
    const int64_t width = stride > 0 ? std::min(encoded.usedSize, stride) : encoded.usedSize;
    const int64_t period = stride > 0 ? stride : aligned(width);
    RaiseUsedSize(end);
    if (width == 1 && period == 1) return setBytes(range.offset, end, encoded.data[0]);

    int64_t gap = range.offset; // where the bytes without a value begin
    for (int64_t place = stride > 0 ? gap : aligned(gap); width > 0 && place + width <= end;
         place += period) {
        if (zeroGaps && gap < place) setBytes(gap, place, 0);
        const uint8_t* bytes = encoded.data;
        rangeFrom(place, width).ForEachPiece([&](int64_t at, int64_t length) {
            std::memcpy(data + at, bytes, length);
            bytes += length;
        });
        gap = place + width;
    }
    if (zeroGaps) setBytes(gap, end, 0);
}

// --- digests ---

namespace {

// Calls feed(bytes, length) for a range of the whole buffer, used or not.
template<class Feed> void Digest(const IBuffer& buffer, int offset, int count, Feed feed) {
    RangeToRead(buffer.size, offset, count, buffer.kind == buffer_wrap)
        .ForEachPiece(
            [&](int64_t at, int64_t length) { feed(buffer.data + at, static_cast<size_t>(length)); });
}

} // namespace

void IBuffer::MD5(RValue& result, int offset, int count) const {
    if (size == 0) return;
    MD5Context context;
    MD5_Init(context);
    Digest(*this, offset, count,
           [&](const uint8_t* bytes, size_t length) { MD5_Update(context, bytes, length); });
    MD5_Final(context);
    RValue_SetString(result, HexText(context.digest).c_str());
}

void IBuffer::SHA1(RValue& result, int offset, int count) const {
    SHA1Context context;
    SHA1_Init(context);
    Digest(*this, offset, count,
           [&](const uint8_t* bytes, size_t length) { SHA1_Update(context, bytes, length); });
    SHA1_Final(context);
    RValue_SetString(result, HexText(context.hash).c_str());
}

// Without the final inversion of the published CRC-32: games have stored these numbers.
void IBuffer::CRC32(RValue& result, int offset, int count) const {
    uLong sum = 0;
    Digest(*this, offset, count,
           [&](const uint8_t* bytes, size_t length) { sum = crc32_z(sum, bytes, length); });
    RValue_Assign(result, RValue::Real(~static_cast<uint32_t>(sum)));
}

// --- base64 ---

void IBuffer::Base64Encode(RValue& result, int offset, int count) const {
    const std::span<const uint8_t> bytes = UsedPart(offset, count);
    const auto length = static_cast<int64_t>(bytes.size() + 2) / 3 * 4;
    if (!RefString_CanHold(length)) return;
    char* text;
    RefString* string = RefString_CreateEmpty(static_cast<int>(length), text);
    Base64_Encode(bytes.data(), static_cast<int32_t>(bytes.size()), text);
    RValue_Free(result);
    result = RValue::String(string);
}

bool IBuffer::Base64Decode(const char* text, int offset, int count) {
    if (!text) return false;
    std::string bytes(std::strlen(text) * 3 / 4, '\0');
    const int32_t length = Base64_Decode(text, static_cast<int32_t>(bytes.size()), bytes.data(), false);
    if (length == 0) return false;
    Buffer_CopyFromMemory(this, bytes.data(), length, 0, count, offset, true, kind == buffer_wrap, false);
    return true;
}

// --- compression ---

namespace {

using Block = OwnedBlock<uint8_t[]>;

// False, with the block as it was, when there is no memory or no buffer could hold it.
bool ResizeBlock(Block& block, uint64_t length) {
    void* moved = length <= INT32_MAX ? MemoryManager_Realloc(block.get(), length) : nullptr;
    if (!moved) return false;
    (void)block.release();
    block.reset(static_cast<uint8_t*>(moved));
    return true;
}

struct InflateStream : z_stream {
    InflateStream() : z_stream{} {}
    ~InflateStream() { inflateEnd(this); }
};

// The block grows with what really comes out, and `total_out` tells how much that is. Answers zlib's code.
int InflateAll(InflateStream& stream, Block& block) {
    constexpr uint64_t SMALLEST_BLOCK = 8192;
    int code = Z_OK;
    for (uint64_t length = std::max<uint64_t>(SMALLEST_BLOCK / 2, stream.avail_in); code == Z_OK;) {
        if (stream.avail_out == 0) {
            length = std::min<uint64_t>(length * 2, INT32_MAX);
            if (length == stream.total_out || !ResizeBlock(block, length)) return Z_MEM_ERROR;
            stream.next_out = block.get() + stream.total_out;
            stream.avail_out = static_cast<uInt>(length - stream.total_out);
        }
        code = inflate(&stream, Z_NO_FLUSH);
    }
    return code;
}

} // namespace

Block IBuffer::Compress(int offset, int count, int& length) const {
    length = 0;
    const std::span<const uint8_t> bytes = UsedPart(offset, count);
    uLongf packed = std::min<uLong>(compressBound(bytes.size()), INT32_MAX);
    Block block;
    if (bytes.empty() || !ResizeBlock(block, packed)) return nullptr;
    if (compress(block.get(), &packed, bytes.data(), bytes.size()) != Z_OK) return nullptr;
    ResizeBlock(block, packed);
    length = static_cast<int>(packed);
    return block;
}

Block IBuffer::Decompress(int& length) const {
    length = 0;
    if (usedSize == 0) return nullptr;
    InflateStream stream;
    stream.next_in = data;
    stream.avail_in = usedSize;
    if (const int code = inflateInit(&stream); code != Z_OK) {
        DebugConsole.Output("inflateInit failed with error:%d\n", code);
        return nullptr;
    }
    Block block;
    if (const int code = InflateAll(stream, block); code != Z_STREAM_END) {
        DebugConsole.Output("inflate failed with error:%d %s\n", code, stream.msg ? stream.msg : "");
        return nullptr;
    }
    if (stream.total_out == 0) return nullptr;
    ResizeBlock(block, stream.total_out);
    length = static_cast<int>(stream.total_out);
    return block;
}
