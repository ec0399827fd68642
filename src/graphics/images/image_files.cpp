#include "graphics/images/image_files.h"

#include <cstring>

namespace {

bool BeginsWith(const void* data, size_t length, const char* beginning) {
    size_t count = std::strlen(beginning);
    return length >= count && std::memcmp(data, beginning, count) == 0;
}

} // namespace

ImagePixels ReadImage(const void* data, size_t length) {
    if (BeginsWith(data, length, "\x89PNG")) return ReadImageToRGBA(data, length, false);
    if (BeginsWith(data, length, "GIF8")) return ReadGIF(data, length);
    if (BeginsWith(data, length, "\xFF\xD8\xFF")) return ReadJPEG(data, length);
    return {};
}

void Image_Resample(int targetWidth, int targetHeight, uint32_t* target, int sourceWidth, int sourceHeight,
                    const uint32_t* source) {
    constexpr uint32_t EVEN_BYTES = 0x00FF00FF;
    const size_t across = size_t(sourceWidth) * 65536 / size_t(targetWidth);
    const size_t down = size_t(sourceHeight) * 65536 / size_t(targetHeight);
    for (size_t y = 0; y < size_t(targetHeight); ++y)
        for (size_t x = 0; x < size_t(targetWidth); ++x) {
            const uint32_t* first = source + (y * down >> 16) * size_t(sourceWidth) + (x * across >> 16);
            uint32_t even = 0, odd = 0;
            for (const uint32_t* pixel : {first, first + 1, first + sourceWidth, first + sourceWidth + 1}) {
                even += *pixel & EVEN_BYTES;
                odd += *pixel >> 8 & EVEN_BYTES;
            }
            *target++ = (even >> 2 & EVEN_BYTES) | (odd >> 2 & EVEN_BYTES) << 8;
        }
}
