// The one reader for bytes from outside: game data files, saves, images, packets. It never answers a byte
// that lies beyond its range; whoever asks for one gets a DamagedData, which tells what was being read and
// where. Readers are small and cheap to copy, they refer to the bytes and don't own them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>

class DamagedData : public std::runtime_error {
  public:
    DamagedData(std::string_view rangeName, size_t offset, std::string_view fault);

    const std::string& RangeName() const { return rangeName; } // "SPRT"
    size_t Offset() const { return offset; }                   // in the outermost data

  private:
    std::string rangeName;
    size_t offset;
};

class ByteReader {
  public:
    ByteReader() = default; // an empty range
    // The name stands in messages, so it should say what is being read. Long ones are cut.
    ByteReader(const void* data, size_t length, std::string_view name);
    ByteReader(std::span<const uint8_t> data, std::string_view name)
        : ByteReader(data.data(), data.size(), name) {}

    size_t Position() const { return position; }
    size_t Begin() const { return begin; }
    size_t End() const { return end; }
    size_t Remaining() const { return end - position; }
    bool AtEnd() const { return position == end; }
    void Seek(size_t offset); // anywhere in the range, its end included
    void Skip(size_t count);

    // Numbers are little-endian and need not be aligned.
    int8_t ReadInt8() { return ReadNumber<int8_t>(); }
    uint8_t ReadUInt8() { return ReadNumber<uint8_t>(); }
    int16_t ReadInt16() { return ReadNumber<int16_t>(); }
    uint16_t ReadUInt16() { return ReadNumber<uint16_t>(); }
    int32_t ReadInt32() { return ReadNumber<int32_t>(); }
    uint32_t ReadUInt32() { return ReadNumber<uint32_t>(); }
    int64_t ReadInt64() { return ReadNumber<int64_t>(); }
    uint64_t ReadUInt64() { return ReadNumber<uint64_t>(); }
    float ReadFloat() { return ReadNumber<float>(); }
    double ReadDouble() { return ReadNumber<double>(); }
    bool ReadBool32() { return ReadUInt32() != 0; }

    // A 32-bit count of things that take at least `bytesEach` bytes of what follows. Checked, so that a
    // damaged count never decides how much memory is taken or how long a loop runs. A negative count is
    // damage too.
    int32_t ReadCount(size_t bytesEach);

    const uint8_t* ReadBytes(size_t count);
    void ReadBytes(void* destination, size_t count);
    std::string_view ReadText(size_t length); // may hold zero bytes
    // A text that ends in a zero byte, which must lie in the range. The reader moves past it.
    const char* ReadText();
    const char* TextAt(size_t offset) const;

    // The same range, read from another place: for records that an offset leads to.
    ByteReader At(size_t offset) const {
        ByteReader reader = *this;
        reader.Seek(offset);
        return reader;
    }
    // A part of this range that keeps its offsets: for files whose offsets count from their own start.
    ByteReader Range(size_t offset, size_t length, std::string_view name) const;
    // The next bytes as data of their own, with offsets from 0. The reader moves past them.
    ByteReader ReadBlock(size_t length, std::string_view name);

    // For values that lie in the range and still make no sense.
    [[noreturn]] void Fail(std::string_view fault) const;

  private:
    template<class Number> Number ReadNumber();
    void Need(size_t count) const {
        if (count > end - position) FailShort(count);
    }
    [[noreturn]] void FailShort(size_t count) const;
    [[noreturn]] void FailAt(size_t offset, std::string_view fault) const;
    void SetName(std::string_view text);

    const uint8_t* data = nullptr; // offset 0, which may lie before the range
    size_t begin = 0;
    size_t position = 0;
    size_t end = 0;
    size_t origin = 0; // of offset 0 in the outermost data
    char name[24] = "";
};

// --- bodies that belong into the callers' loops ---

template<class Number> Number ByteReader::ReadNumber() {
    Need(sizeof(Number));
    Number number;
    __builtin_memcpy(&number, data + position, sizeof number);
    position += sizeof number;
    return number;
}
