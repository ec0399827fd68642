// A room of 320 by 240 pixels. Its instances are squares of 16 pixels, held by their upper left corner, and
// touch each other by their boxes.
#pragma once

#include <gmock/gmock.h>

#include "collision/collision_tree.h"
#include "graphics/textures/texture_pages.h"
#include "motion/builtin_tables.h"
#include "motion/paths.h"
#include "object/object_world.h"
#include "room/live_room.h"
#include "sprite/sprites.h"
#include "support/packed_game.h"

class MotionWorld : public ObjectWorld {
  protected:
    MotionWorld() : game(Squares()) {
        TexturePages_Init();
        TexturePages_LoadEntries(game.Chunk("TPAG"), game.File());
        Sprite_Load(game.Chunk("SPRT"), game.File());
        size.room_width = 320;
        size.room_height = 240;
        Room_SetCurrent(&size);
        CurrentInstances = &room;
        for (int object : {square, wall})
            Object_Get(object)->spriteIndex = 0;
        Object_Get(wall)->solid = true;
        mover = Put(square, 0, 0);
    }
    ~MotionWorld() override {
        CollisionTree_Reset();
        Room_SetCurrent(nullptr);
        Path_FreeAll();
        Sprite_FreeAll();
    }

    static CInstance* Put(int object, float x, float y) { return Instance_CreateAtDepth(object, x, y, 0); }

    using Place = std::pair<float, float>;
    Place Where() const { return {mover->x, mover->y}; }

    const int square = NewObject(), wall = NewObject();
    CInstance* mover;

  private:
    static packer::GameBuilder Squares() {
        packer::GameBuilder game{.layers = false};
        game.sprites = {{.name = "spr", .frames = {packer::Picture(16, 16, packer::OPAQUE_WHITE)}}};
        return game;
    }
    PackedGame game;
    CRoom size;
};
