// The data of a skeleton sprite, as it stands in the data file: the skeleton and its atlas, both texts
// scrambled, and the atlas pages. The bytes belong to the data file and are never freed.
#pragma once

#include <cstdint>
#include <span>
#include <utility>
#include <vector>

struct SkeletonPage {
    int32_t width = 0, height = 0;
    std::span<const uint8_t> image; // encoded
};

struct SkeletonPayload {
    std::span<const uint8_t> skeletonText, atlasText;
    std::vector<SkeletonPage> pages;
};

// Each text is stored with a running key added to its bytes. Whoever writes data files uses the same.
class SkeletonTextKey {
  public:
    uint8_t Next() { return std::exchange(key, static_cast<uint8_t>(key * (key + 1))); }

  private:
    uint8_t key = 90;
};
