// A hash for tables whose order nobody sees, made for the short texts and the numbers that games use as keys.
// It may change at any time: never store it, and never let an order depend on it.
#pragma once

#include <cstdint>
#include <cstring>
#include <string_view>

inline uint32_t Hash_Quickly(std::string_view bytes) {
    const auto mix = [](uint64_t number) {
        const auto product = static_cast<unsigned __int128>(number) * 0x9E3779B97F4A7C15u;
        return static_cast<uint64_t>(product) ^ static_cast<uint64_t>(product >> 64);
    };
    const auto read = [&](size_t offset, size_t size) {
        uint64_t piece = 0;
        std::memcpy(&piece, bytes.data() + offset, size);
        return piece;
    };
    // The last piece may overlap those before it, which saves a loop over single bytes.
    const size_t size = bytes.size();
    uint64_t hash = size, last = 0;
    if (size >= 8) {
        for (size_t offset = 0; offset + 8 < size; offset += 8)
            hash = mix(hash ^ read(offset, 8));
        last = read(size - 8, 8);
    } else if (size >= 4) {
        last = read(0, 4) | read(size - 4, 4) << 32;
    } else if (size > 0) {
        last = read(0, 1) << 8 | read(size / 2, 1) << 16 | read(size - 1, 1) << 24;
    }
    return static_cast<uint32_t>(mix(mix(hash ^ last)));
}
