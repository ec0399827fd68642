// An atlas says where on which page each named picture of a skeleton lies. It only names the pages: whoever
// reads an atlas gives each of them its texture and size before attachments are cut from it.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "skeleton/runtime/faults.h"
#include "skeleton/runtime/geometry.h"

namespace rig {

struct AtlasPage {
    std::string name;
    int width = 0, height = 0;
    int texture = -1;
    Point texel; // a pixel in texture coordinates
};

struct AtlasRegion {
    std::string name;
    size_t page = 0;
    int x = 0, y = 0, width = 0, height = 0; // the size is that of the upright picture
    bool turned = false;                     // it lies on the page a quarter turn counter-clockwise
    int marginLeft = 0, marginBottom = 0;    // what was trimmed away
    int fullWidth = 0, fullHeight = 0;
};

struct Atlas {
    std::vector<AtlasPage> pages;
    std::vector<AtlasRegion> regions;

    // Texture coordinates for a point of the untrimmed picture, which runs from 0 to 1 rightwards and down.
    Point Locate(const AtlasRegion& region, Point inPicture) const;
};

Atlas ReadAtlas(std::string_view text, Unplayed& unplayed); // throws DamagedText

} // namespace rig
