// A figure with a body, a head, and a tail that two bones bend. It stands on its origin, 12 pixels wide and
// 30 high, and its animations take 30 frames.
#pragma once

#include "packer/game_builder.h"

constexpr char WALKER_ATLAS[] = R"(walker.png
size: 48, 32
body
  bounds: 1, 1, 12, 20
coat
  bounds: 15, 1, 12, 20
head
  bounds: 30, 1, 8, 10
  offsets: 2, 0, 12, 12
  rotate: 90
tail
  bounds: 1, 24, 24, 6
)";

constexpr char WALKER_JSON[] = R"({
"bones": [
  {"name": "root"},
  {"name": "hip", "parent": "root", "y": 10},
  {"name": "neck", "parent": "hip", "y": 10, "length": 8},
  {"name": "tail", "parent": "hip", "x": 6},
  {"name": "tip", "parent": "tail", "x": 12}],
"slots": [
  {"name": "tail", "bone": "tail", "attachment": "tail", "blend": "additive"},
  {"name": "window", "bone": "hip"},
  {"name": "body", "bone": "hip", "attachment": "body", "dark": "800000"},
  {"name": "head", "bone": "neck", "attachment": "head"},
  {"name": "hit", "bone": "root", "attachment": "box"}],
"skins": [
  {"name": "default", "attachments": {
    "tail": {"tail": {"type": "mesh",
      "uvs": [0,0, 0.5,0, 1,0, 0,1, 0.5,1, 1,1], "triangles": [0,1,3, 1,3,4, 1,2,4, 2,5,4],
      "vertices": [1, 3,0,3,1,   2, 3,12,3,0.5, 4,0,3,0.5,   1, 4,12,3,1,
                   1, 3,0,-3,1,  2, 3,12,-3,0.5, 4,0,-3,0.5, 1, 4,12,-3,1]}},
    "window": {"notch": {"type": "clipping", "end": "body", "vertices": [-8,-12, 0,0, 8,-12, 8,8, -8,8]}},
    "body": {"body": {}},
    "head": {"head": {"y": 6}},
    "hit": {"box": {"type": "boundingbox", "vertices": [-6,0, 6,0, 6,30, -6,30]}}}},
  {"name": "winter", "attachments": {"body": {"body": {"path": "coat"}}}}],
"events": {"step": {"int": 7, "string": "left"}},
"animations": {
  "walk": {
    "bones": {"tip": {"rotate": [{}, {"time": 0.25, "value": 90}, {"time": 0.5}]}},
    "events": [{"time": 0.1, "name": "step"}, {"time": 0.35, "name": "step", "float": 0.5, "string": "right"}]},
  "wave": {
    "bones": {"tail": {"rotate": [{"value": -60}, {"time": 0.5, "value": -60}]}},
    "slots": {"head": {"color": [{"color": "00ff00"}]}}},
  "peek": {
    "slots": {"window": {"attachment": [{"name": "notch"}, {"time": 0.5}]}}},
  "rest": {}}
})";

inline packer::Picture WalkerPage() {
    packer::Picture page(48, 32);
    const auto fill = [&](int left, int top, int width, int height, uint32_t colour) {
        for (int y = top; y < top + height; ++y)
            for (int x = left; x < left + width; ++x)
                page.At(x, y) = colour;
    };
    fill(1, 1, 12, 20, 0xFF2020E0);
    fill(1, 1, 12, 4, 0xFF00E0FF); // a collar
    fill(15, 1, 12, 20, 0xFFE06020);
    fill(30, 1, 10, 8, 0xFFFFFFFF);
    fill(32, 1, 2, 3, 0xFF800080); // upright, the eye is at the upper right
    for (int stripe = 0; stripe < 6; ++stripe)
        fill(1 + 4 * stripe, 24, 4, 6, stripe % 2 ? 0xFF00A000 : 0xFF80FFFF);
    return page;
}

inline packer::Sprite WalkerSprite(const char* name = "spr_walker") {
    return {.name = name,
            .collision = packer::CollisionShape::precise,
            .speed = 1,
            .speedPerGameFrame = true,
            .skeleton = packer::Skeleton{WALKER_JSON, WALKER_ATLAS, {WalkerPage()}}};
}
