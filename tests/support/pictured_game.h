// A little game that really draws, with OpenGL in a window that nobody sees.
#pragma once

#include <algorithm>

#include "graphics/surfaces/surfaces.h"
#include "graphics/textures/texture_pixels.h"
#include "graphics/textures/textures.h"
#include "sprite/sprites.h"
#include "support/function_cases.h"
#include "support/picture_compare.h"
#include "support/played_game.h"

class PicturedGame : public PlayedGame {
  public:
    explicit PicturedGame(packer::GameBuilder game) : PlayedGame(std::move(game), Gpu_CreateOpenGL()) {}

    static Picture PictureOf(int surface) {
        Picture picture(GR_Surface_GetWidth(surface), GR_Surface_GetHeight(surface));
        TextureD3D* texture = GR_Texture_GetTexture(GR_Surface_GetTexture(surface));
        if (const auto pixels = GR_Texture_ReadPixels(texture, 0, 0, picture.width, picture.height))
            std::copy_n(pixels.get(), picture.pixels.size(), picture.pixels.begin());
        return picture;
    }
    // Of the first sprite: its texture as game code holds it, and its left, top, right and bottom there.
    static Value SpriteTexture() { return Sprite_Get(0)->GetFrameTexture(0); }
    static std::array<float, 4> SpriteCorners() {
        const TPageEntry& entry = *Sprite_Get(0)->frameEntries[0];
        const TextureEntry& page = *GR_Texture_GetEntry(entry.texture);
        return {entry.x * page.texelWidth, entry.y * page.texelHeight,
                (entry.x + entry.sourceWidth) * page.texelWidth,
                (entry.y + entry.sourceHeight) * page.texelHeight};
    }
    // What `draw` leaves on a black surface.
    template<class Draw> static Picture Drawn(int width, int height, Draw draw) {
        const int surface = GR_Surface_Create(width, height);
        Call("surface_set_target", {surface});
        Call("draw_clear", {0});
        draw();
        Call("surface_reset_target");
        Picture picture = PictureOf(surface);
        GR_Surface_Free(surface);
        return picture;
    }
};
