// Reads and writes image files. A reader gets the whole file in memory; damaged ones are refused with a line
// in the log. Pixels are bytes red, green, blue, alpha, top row first.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

struct ImagePixels {
    std::unique_ptr<uint32_t[]> pixels; // null when the file could not be read
    int width = -1, height = -1;
    explicit operator bool() const { return pixels != nullptr; }
};

// A PNG. `mayShrink`: halved as often as the global texture scale asks.
ImagePixels ReadImageToRGBA(const void* data, size_t length, bool mayShrink);
bool ReadPNG_GetSize(const void* data, size_t length, int& width, int& height);
ImagePixels ReadGIF(const void* data, size_t length); // its first picture
ImagePixels ReadJPEG(const void* data, size_t length);
// Any of the three, told apart by its first bytes. Anything else gives no pixels and no message.
ImagePixels ReadImage(const void* data, size_t length);

// Every pixel is the mean of four. The target is half the source's size or less, and may be the same buffer.
void Image_Resample(int targetWidth, int targetHeight, uint32_t* target, int sourceWidth, int sourceHeight,
                    const uint32_t* source);

std::vector<uint8_t> Image_EncodePNG(const uint32_t* pixels, int width, int height); // empty on failure
// Into the save area. False, with a line in the log, when the file is not there whole afterwards.
bool write_png_file(const char* name, const uint32_t* pixels, int width, int height);
