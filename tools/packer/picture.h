// Pictures on their way into a data file: read from PNG files, or drawn with letters where a test needs a
// small one.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

namespace packer {

struct Picture {
    int width = 0, height = 0;
    std::vector<uint32_t> pixels; // rows from the top; bytes red, green, blue, alpha

    Picture() = default;
    Picture(int width, int height, uint32_t colour = 0)
        : width(width), height(height), pixels(size_t(width) * height, colour) {}

    uint32_t& At(int x, int y) { return pixels[size_t(y) * width + x]; }
    uint32_t At(int x, int y) const { return pixels[size_t(y) * width + x]; }
    uint8_t Alpha(int x, int y) const { return At(x, y) >> 24; }
    Picture Part(int left, int top, int width, int height) const;
};

// One text for each row. '.' is transparent, '#' white, '0' to '9' grey from black to white; the others are
// r(ed), g(reen), b(lue), c(yan), m(agenta), y(ellow), o(range) and w(hite) in full strength, in capitals at
// half alpha.
Picture DrawPicture(std::initializer_list<std::string_view> rows);

Picture ReadPicture(const std::string& path); // a PNG file

// Smooth drawing mixes visible pixels with the transparent ones beside them, which most programs leave black.
// These take the mean colour of the visible ones around them, within parts of this size that are drawn alone.
void FillClearEdges(Picture& picture, int partWidth, int partHeight);
inline void FillClearEdges(Picture& picture) { FillClearEdges(picture, picture.width, picture.height); }

std::vector<uint8_t> EncodePng(const Picture& picture);

// Inclusive; the right is below the left when nothing is there.
struct PictureBounds {
    int left = 0, top = 0, right = -1, bottom = -1;
    bool Empty() const { return right < left; }
};
PictureBounds VisibleBounds(const Picture& picture, int alphaTolerance = 0); // where alpha is above it

} // namespace packer
