// Sprites that a test draws as text: '#' is a solid pixel, '.' a transparent one, anything else half seen.
#pragma once

#include <string>
#include <vector>

#include "sprite/sprites.h"

using Rows = std::vector<std::string>;

inline void SetMasks(CSprite& sprite, const std::vector<Rows>& frames) {
    sprite.frameCount = int(frames.size());
    sprite.width = int(frames[0][0].size());
    sprite.height = int(frames[0].size());
    sprite.bbox = {0, 0, float(sprite.width - 1), float(sprite.height - 1)};
    sprite.masks = {sprite.frameCount, sprite.width, sprite.height, {}};
    for (const Rows& frame : frames)
        for (const std::string& row : frame)
            for (char pixel : row)
                sprite.masks.pixels.push_back(pixel == '#');
}

// As sprites are that were made while the game runs: with pixels, textures and entries of their own.
inline void SetFrames(CSprite& sprite, const std::vector<Rows>& frames) {
    sprite.frameCount = int(frames.size());
    sprite.width = int(frames[0][0].size());
    sprite.height = int(frames[0].size());
    for (const Rows& frame : frames) {
        CBitmap32 bitmap(sprite.width, sprite.height, 0);
        size_t position = 0;
        for (const std::string& row : frame)
            for (char pixel : row)
                bitmap.GetData()[position++] = pixel == '#' ? 0xFFFFFFFF : pixel == '.' ? 0 : 0x80FFFFFF;
        sprite.bitmaps.push_back(std::move(bitmap));
    }
    sprite.CreateTextures();
    sprite.CreateFrameEntries();
    sprite.ComputeBoundingBox();
    sprite.CreateMasks();
}

inline Rows MaskRows(const CSprite& sprite, int mask) {
    Rows rows;
    const uint8_t* pixel = sprite.masks.Get(mask);
    for (int y = 0; y < sprite.masks.height; ++y) {
        rows.emplace_back();
        for (int x = 0; x < sprite.masks.width; ++x)
            rows.back() += *pixel++ ? '#' : '.';
    }
    return rows;
}
