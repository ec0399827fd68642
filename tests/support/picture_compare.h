// Compares pictures with stored ones: EXPECT_TRUE(MatchesStored(picture, "circles")) looks for circles.png in
// the test folder's data. Drivers round differently, so a channel may be off by a little. A picture that does
// not match is written to the folder for temporary files, with a map of what differs if the sizes agree; the
// failure names them. To store a picture (after a look at it), run the test with STORE_PICTURES=1.
#pragma once

#include <gtest/gtest.h>
#include <png.h>

#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <string>
#include <vector>

#include "support/data_folder.h"

struct Picture {
    int width = 0, height = 0;
    std::vector<uint32_t> pixels; // 0xAABBGGRR, top row first

    Picture() = default;
    Picture(int width, int height) : width(width), height(height), pixels(size_t(width) * size_t(height)) {}
    uint32_t At(int x, int y) const { return pixels[size_t(y) * size_t(width) + size_t(x)]; }
    uint32_t& At(int x, int y) { return pixels[size_t(y) * size_t(width) + size_t(x)]; }
};

inline bool Picture_Load(const std::string& path, Picture& picture) {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    if (!png_image_begin_read_from_file(&image, path.c_str())) return false;
    image.format = PNG_FORMAT_RGBA;
    picture = Picture(int(image.width), int(image.height));
    return png_image_finish_read(&image, nullptr, picture.pixels.data(), 0, nullptr) != 0;
}

inline bool Picture_Save(const std::string& path, const Picture& picture) {
    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = png_uint_32(picture.width);
    image.height = png_uint_32(picture.height);
    image.format = PNG_FORMAT_RGBA;
    return png_image_write_to_file(&image, path.c_str(), 0, picture.pixels.data(), 0, nullptr) != 0;
}

// How far two pixels are apart in their farthest channel.
inline int Pixel_Distance(uint32_t first, uint32_t second) {
    int farthest = 0;
    for (int shift = 0; shift < 32; shift += 8)
        farthest = std::max(farthest, std::abs(int(first >> shift & 255) - int(second >> shift & 255)));
    return farthest;
}

inline testing::AssertionResult Picture_Matches(const Picture& picture, const std::string& storedPath,
                                                int tolerance = 3) {
    std::string name = std::filesystem::path(storedPath).stem();
    if (std::getenv("STORE_PICTURES")) {
        std::filesystem::create_directories(std::filesystem::path(storedPath).parent_path());
        if (!Picture_Save(storedPath, picture))
            return testing::AssertionFailure() << "cannot write " << storedPath;
        return testing::AssertionSuccess();
    }
    const std::string place = std::filesystem::temp_directory_path() / name;
    const std::string actual = place + ".actual.png", map = place + ".difference.png";
    Picture stored;
    if (!Picture_Load(storedPath, stored)) {
        Picture_Save(actual, picture);
        return testing::AssertionFailure() << "no stored picture " << storedPath << "; see " << actual;
    }
    if (stored.width != picture.width || stored.height != picture.height) {
        Picture_Save(actual, picture);
        return testing::AssertionFailure()
               << name << " is " << picture.width << " x " << picture.height << ", the stored one "
               << stored.width << " x " << stored.height << "; see " << actual;
    }
    Picture difference(picture.width, picture.height);
    int count = 0, firstX = -1, firstY = -1;
    for (int y = 0; y < picture.height; ++y)
        for (int x = 0; x < picture.width; ++x) {
            bool same = Pixel_Distance(picture.At(x, y), stored.At(x, y)) <= tolerance;
            difference.At(x, y) = same ? 0xFF000000 : 0xFFFFFFFF;
            if (!same && count++ == 0) {
                firstX = x;
                firstY = y;
            }
        }
    if (count == 0) return testing::AssertionSuccess();
    Picture_Save(actual, picture);
    Picture_Save(map, difference);
    return testing::AssertionFailure()
           << name << " differs in " << count << " pixels, first at " << firstX << ", " << firstY << " ("
           << std::hex << picture.At(firstX, firstY) << " instead of " << stored.At(firstX, firstY)
           << "); see " << actual << " and " << map;
}

#define MatchesStored(picture, name) Picture_Matches(picture, Test_DataFolder() + "/" + (name) + ".png")
