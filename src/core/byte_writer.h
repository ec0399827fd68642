// Puts together bytes that a ByteReader takes apart again: little-endian numbers without gaps, and texts that
// end in a zero byte. For what is written many times a frame, so everything is inline.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <span>
#include <type_traits>
#include <utility>
#include <vector>

class ByteWriter {
  public:
    // Each takes as many bytes as its type has.
    template<class... Number> void Write(Number... numbers) {
        static_assert((std::is_arithmetic_v<Number> && ...));
        (std::memcpy(Extend(sizeof numbers), &numbers, sizeof numbers), ...);
    }
    void WriteBytes(std::span<const uint8_t> more) { std::ranges::copy(more, Extend(more.size())); }
    void WriteText(const char* text) {
        WriteBytes({reinterpret_cast<const uint8_t*>(text), std::strlen(text) + 1});
    }

    void Clear() { size = 0; } // keeps its memory
    size_t Size() const { return size; }
    std::span<const uint8_t> Bytes() const { return {room.data(), size}; }

  private:
    uint8_t* Extend(size_t count) {
        if (count > room.size() - size) room.resize(2 * (size + count));
        return room.data() + std::exchange(size, size + count);
    }

    std::vector<uint8_t> room;
    size_t size = 0;
};
