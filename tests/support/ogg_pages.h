// The pages of Ogg files, for tests and fuzz targets that change what is in them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <numeric>
#include <span>
#include <string_view>

// Players drop a page whose checksum is wrong, so damage would never get beyond it.
inline void MendChecksums(std::span<uint8_t> file) {
    constexpr size_t CHECKSUM = 22, PIECES = 26, HEADER = 27;
    constexpr std::string_view MARK = "OggS";
    while (file.size() > HEADER) {
        const auto found = std::search(file.begin(), file.end(), MARK.begin(), MARK.end());
        file = file.subspan(found - file.begin());
        if (file.size() < HEADER || file.size() < HEADER + file[PIECES]) return;
        const std::span<uint8_t> lengths = file.subspan(HEADER, file[PIECES]);
        const size_t size = std::accumulate(lengths.begin(), lengths.end(), HEADER + lengths.size());
        if (file.size() < size) return;

        const std::span<uint8_t> checksum = file.subspan(CHECKSUM, 4);
        std::ranges::fill(checksum, 0);
        uint32_t sum = 0;
        for (const uint8_t byte : file.first(size)) {
            sum ^= uint32_t{byte} << 24;
            for (int bit = 0; bit < 8; ++bit)
                sum = sum << 1 ^ (sum >> 31 ? 0x04C11DB7 : 0);
        }
        for (int index = 0; index < 4; ++index)
            checksum[index] = static_cast<uint8_t>(sum >> 8 * index);
        file = file.subspan(size);
    }
}
