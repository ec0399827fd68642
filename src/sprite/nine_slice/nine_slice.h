// Nine-slice settings: a sprite's frame is cut into corners that keep their size, edges that stretch in one
// direction and a centre that stretches in both. Game code sees them as a struct, and several sprites can
// share it.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "value/objects/script_object.h"

class CSprite;

enum NineSliceMode : int32_t {
    NINE_SLICE_STRETCH = 0,
    NINE_SLICE_REPEAT = 1,
    NINE_SLICE_MIRROR = 2, // every other copy
    NINE_SLICE_ONCE = 3,   // a single copy, the rest stays empty
    NINE_SLICE_HIDE = 4,
};

// A piece of the frame along one axis, and where it is shown; all in pixels.
struct SliceSpan {
    float from = 0, to = 0;             // from the panel's first corner, before it is mirrored
    float sourceFrom = 0, sourceTo = 0; // in the frame; they run backwards in a mirrored copy
};

// All that the slices along one axis depend on, but for the settings themselves.
struct SliceAxis {
    float target = 0;                     // the panel's size, never negative
    float size = 0;                       // the frame's
    float visibleFrom = 0, visibleTo = 0; // what a trimmed frame has kept
    bool operator==(const SliceAxis&) const = default;
};

class CNineSliceData final : public WZObjectBase {
  public:
    CNineSliceData();

    int32_t left = 0, top = 0, right = 0, bottom = 0; // widths of the slices, in pixels of the frame
    bool enabled = false;
    std::array<int32_t, 5> tileModes{}; // left, top, right, bottom edge, centre
    bool dirty = true;                  // what drawing keeps must be made again
    bool givenToGame = false;           // then it is not freed with its sprite while the collector is off

    RValue GiveToGame();
    CNineSliceData* Clone() const;
    // A negative size mirrors the panel.
    void Draw(float x, float y, float width, float height, float angle, uint32_t colour, float alpha,
              int32_t frame, const CSprite* sprite, bool ignoreOrigin);

  private:
    // The tiles of one of the nine areas: every column with every row.
    struct Area {
        std::vector<SliceSpan> columns, rows;
    };
    void BuildGeometry(const SliceAxis& across, const SliceAxis& down);

    std::array<Area, 9> areas;
    SliceAxis cachedAcross, cachedDown;
};
