// Nine-slice settings: a sprite's frame is cut into corners that keep their size, edges that stretch in one
// direction and a centre that stretches in both. Game code sees them as a struct, and several sprites can
// share it.
#pragma once

#include <array>
#include <cstdint>

#include "value/objects/script_object.h"

enum NineSliceMode : int32_t {
    NINE_SLICE_STRETCH = 0,
    NINE_SLICE_REPEAT = 1,
    NINE_SLICE_MIRROR = 2, // every other copy
    NINE_SLICE_ONCE = 3,   // a single copy, the rest stays empty
    NINE_SLICE_HIDE = 4,
};

class CNineSliceData final : public WZObjectBase {
  public:
    CNineSliceData();

    int32_t left = 0, top = 0, right = 0, bottom = 0; // widths of the slices, in pixels of the frame
    bool enabled = false;
    std::array<int32_t, 5> tileModes{}; // left, top, right, bottom edge, centre
    bool dirty = true;                  // what drawing keeps must be made again
};
