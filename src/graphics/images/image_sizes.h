// How large pictures may get. Neither a damaged file nor a slip in game code decides how much memory is
// taken.
#pragma once

#include <cstddef>
#include <cstdint>

inline bool Image_IsSizeAllowed(int64_t width, int64_t height) {
    constexpr int64_t MOST_PIXELS = 1 << 28; // the largest texture
    return width > 0 && height > 0 && width <= MOST_PIXELS / height;
}

// Whether so many pixels can come out of a file of this length.
inline bool Image_IsPlausible(int64_t width, int64_t height, size_t length) {
    constexpr int64_t ALWAYS_FINE = 1 << 22;
    constexpr int64_t MOST_PIXELS_PER_BYTE = 8256; // a PNG of one colour and one bit a pixel
    return Image_IsSizeAllowed(width, height) &&
           (width * height <= ALWAYS_FINE || width * height / MOST_PIXELS_PER_BYTE <= int64_t(length));
}
