// Collision masks: which pixels of a sprite's frames are solid. Instances collide by their boxes; where a
// sprite is precise, its masks have the last word. The tests themselves are members of CSprite.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

// As a sprite's own box, in pixels of its frames, right and bottom belong to it. The box of an instance lies
// in the room.
struct SpriteBox {
    float left = 0, top = 0, right = 0, bottom = 0;
};

enum BBoxMode : int32_t { BBOX_AUTOMATIC = 0, BBOX_FULL_IMAGE = 1, BBOX_MANUAL = 2 };

// What sprite_collision_mask can make of a frame.
enum MaskShape : int32_t {
    MASK_PRECISE = 0, // what can be seen of it
    MASK_RECTANGLE = 1,
    MASK_ELLIPSE = 2,
    MASK_DIAMOND = 3,
};

// A byte for each pixel, 1 where it is solid. There can be fewer masks than frames: they then take turns.
struct SpriteMasks {
    int32_t count = 0;
    int32_t width = 0, height = 0;
    std::vector<uint8_t> pixels;

    size_t Size() const { return static_cast<size_t>(width) * static_cast<size_t>(height); }
    uint8_t* Get(int32_t mask) { return pixels.data() + Size() * static_cast<size_t>(mask); }
    const uint8_t* Get(int32_t mask) const { return pixels.data() + Size() * static_cast<size_t>(mask); }
};

// How an instance shows its sprite, for the precise tests.
struct MaskPose {
    int32_t frame = 0; // image_index without its fraction
    SpriteBox box;     // the instance's; a test for a single point needs none
    float x = 0, y = 0;
    float xScale = 1, yScale = 1;
    float angle = 0; // degrees
};

// A game option: boxes are whole pixels, their right and bottom edges included. Decides which of the tests of
// two sprites holds.
extern bool InclusiveBBoxCollision;
