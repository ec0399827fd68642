// The data of a skeleton sprite, as it stands in the data file: the skeleton and its atlas, both texts
// scrambled, and the atlas pages. The bytes belong to the data file and are never freed.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

struct SkeletonPage {
    int32_t width = 0, height = 0;
    std::span<const uint8_t> image; // encoded
};

struct SkeletonPayload {
    std::span<const uint8_t> skeletonText, atlasText;
    std::vector<SkeletonPage> pages;
};
