// The skeleton of a sprite: its data, and the atlas whose pages have become textures. The sprite shares it
// with every instance that plays it, so it outlives a sprite that is deleted or replaced meanwhile.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "skeleton/runtime/skeleton_data.h"

struct SkeletonPayload;

class CSkeletonSprite {
  public:
    CSkeletonSprite() = default;
    ~CSkeletonSprite();
    CSkeletonSprite(const CSkeletonSprite&) = delete;
    CSkeletonSprite& operator=(const CSkeletonSprite&) = delete;

    // Both throw rig::DamagedText. Pages of files are looked for in the directory, as game code names it.
    void LoadFromPayload(const SkeletonPayload& payload, rig::Unplayed& unplayed);
    void LoadFromFiles(std::string_view atlasText, std::string_view skeletonText,
                       const std::string& directory, rig::Unplayed& unplayed);

    std::vector<int> GetPageTextures() const; // -1 for a page that could not be read

    rig::Atlas atlas;
    rig::SkeletonData data;
};

// Skeletons of the data file that could not be read. The load goes on, so that the log tells of them all.
struct SkeletonErrors {
    int count = 0;
    std::string last;
};
extern SkeletonErrors SkeletonLoadErrors;
