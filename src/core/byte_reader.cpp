#include "core/byte_reader.h"

#include <algorithm>
#include <bit>
#include <cstring>

static_assert(std::endian::native == std::endian::little, "numbers are taken from the data as they stand");

DamagedData::DamagedData(std::string_view rangeName, size_t offset, std::string_view fault)
    : std::runtime_error(std::string(rangeName) + " is damaged at byte " + std::to_string(offset) + ": " +
                         std::string(fault)),
      rangeName(rangeName), offset(offset) {}

ByteReader::ByteReader(const void* data, size_t length, std::string_view name)
    : data(static_cast<const uint8_t*>(data)), end(length) {
    SetName(name);
}

void ByteReader::SetName(std::string_view text) {
    const size_t length = std::min(text.size(), sizeof name - 1);
    std::memcpy(name, text.data(), length);
    name[length] = 0;
}

void ByteReader::Seek(size_t offset) {
    if (offset < begin || offset > end) FailAt(offset, "an offset leads out of the data");
    position = offset;
}

void ByteReader::Skip(size_t count) {
    Need(count);
    position += count;
}

int32_t ByteReader::ReadCount(size_t bytesEach) {
    const size_t at = position;
    const int32_t count = ReadInt32();
    if (count < 0 || static_cast<size_t>(count) > Remaining() / std::max<size_t>(bytesEach, 1))
        FailAt(at, "a count of " + std::to_string(count) + " is more than the data can hold");
    return count;
}

const uint8_t* ByteReader::ReadBytes(size_t count) {
    Need(count);
    const uint8_t* bytes = data + position;
    position += count;
    return bytes;
}

void ByteReader::ReadBytes(void* destination, size_t count) {
    const uint8_t* bytes = ReadBytes(count);
    if (count) std::memcpy(destination, bytes, count);
}

std::string_view ByteReader::ReadText(size_t length) {
    return {reinterpret_cast<const char*>(ReadBytes(length)), length};
}

const char* ByteReader::ReadText() {
    const char* text = TextAt(position);
    position += std::strlen(text) + 1;
    return text;
}

const char* ByteReader::TextAt(size_t offset) const {
    if (offset < begin || offset >= end) FailAt(offset, "a text lies outside the data");
    if (!std::memchr(data + offset, 0, end - offset)) FailAt(offset, "a text has no end");
    return reinterpret_cast<const char*>(data + offset);
}

ByteReader ByteReader::Range(size_t offset, size_t length, std::string_view name) const {
    if (offset < begin || offset > end || length > end - offset)
        FailAt(offset, std::string(name) + " leads out of the data");
    ByteReader range = *this;
    range.begin = range.position = offset;
    range.end = offset + length;
    range.SetName(name);
    return range;
}

ByteReader ByteReader::ReadBlock(size_t length, std::string_view name) {
    ByteReader block = Range(position, length, name);
    block.data += position;
    block.origin += position;
    block.begin = block.position = 0;
    block.end = length;
    position += length;
    return block;
}

void ByteReader::Fail(std::string_view fault) const { FailAt(position, fault); }

void ByteReader::FailShort(size_t count) const {
    FailAt(position, std::to_string(count) + " bytes wanted, " + std::to_string(end - position) + " left");
}

void ByteReader::FailAt(size_t offset, std::string_view fault) const {
    throw DamagedData(name, origin + offset, fault);
}
