// Which bodies collide at all: those whose objects are joined by a collision event, unless the groups of
// their fixtures say otherwise. An object gets one of 32 categories when its first instance gets a body, or
// shares that of an ancestor. The library's own filter has only 16, so this one takes its place.
#pragma once

#include <box2d/box2d.h>

#include <cstdint>
#include <utility>
#include <vector>

class CollisionCategoryTable : public b2ContactFilter {
  public:
    int32_t Assign(int32_t object); // -1: it collides with nothing
    // Whether pairs that were turned down before would now collide.
    bool TakeMasksChanged() { return std::exchange(masksChanged, false); }

    bool ShouldCollide(b2Fixture* first, b2Fixture* second) override;

  private:
    struct Category {
        int32_t holder;    // an object
        uint32_t mask = 0; // a bit for each category that it collides with
    };
    int32_t Find(int32_t holder) const;
    bool MayTouch(b2Fixture& first, b2Fixture& second) const;

    std::vector<Category> categories;
    bool masksChanged = false;
};
