// A room whose instances collide by masks that the test draws as text, see sprite/sprite_maker.h.
#pragma once

#include <utility>
#include <vector>

#include "collision/bounding_boxes.h"
#include "collision/collision_events.h"
#include "collision/collision_queries.h"
#include "collision/collision_tree.h"
#include "object/object_world.h"
#include "sprite/sprite_maker.h"
#include "support/packed_game.h"

class CollisionWorld : public ObjectWorld {
  protected:
    CollisionWorld() : game(BlankSprites()) { Sprite_Load(game.Chunk("SPRT"), game.File()); }
    ~CollisionWorld() override {
        for (RoomInstanceList* list : {&room.active, &room.deactivated})
            for (CInstance* instance : *list)
                instance->Destroy();
        EndStage();
        CurrentInstances = nullptr;
        CollisionTree_Rebuild(true);
        Sprite_FreeAll();
        InclusiveBBoxCollision = false;
    }

    // The number of a sprite of this shape. It collides by its box until the test says otherwise.
    int Draw(const std::vector<Rows>& frames) {
        CSprite& sprite = *Sprite_Get(spriteCount);
        SetMasks(sprite, frames);
        sprite.precise = false;
        return spriteCount++;
    }
    int Draw(int width, int height) { return Draw({Rows(size_t(height), std::string(size_t(width), '#'))}); }

    static int NewObject(int sprite, int parent = -1) {
        const int object = ObjectWorld::NewObject(parent);
        Object_Get(object)->spriteIndex = sprite;
        return object;
    }
    static CInstance* Place(int object, float x, float y) { return Instance_CreateAtDepth(object, x, y, 0); }

  private:
    static constexpr int MOST_SPRITES = 8;

    static packer::GameBuilder BlankSprites() {
        packer::GameBuilder blank;
        blank.layers = false;
        for (int i = 0; i < MOST_SPRITES; ++i)
            blank.sprites.push_back({.name = "spr_" + std::to_string(i), .frames = {packer::Picture(1, 1)}});
        return blank;
    }

    PackedGame game;
    int spriteCount = 0;
};

// ... and whose collision stage the test runs.
class CollisionStage : public CollisionWorld {
  protected:
    // Notes "self>other" for every collision event of the object.
    void LogCollisions(int object, int other) {
        On(object, EVENT_COLLISION, other, [this](CInstance* self) {
            log += (log.empty() ? "" : " ") + Name(self) + ">" + Name(eventOther);
        });
    }
    std::string Name(const CInstance* instance) const {
        return std::to_string(instance->id - FIRST_INSTANCE_ID);
    }
    std::string Pass() {
        HandleCollision();
        return TakeLog();
    }
    // What the frame does before the collision stage.
    static void Move(std::initializer_list<CInstance*> instances) {
        for (CInstance* instance : instances) {
            instance->xprevious = instance->x;
            instance->yprevious = instance->y;
            instance->SetPosition(instance->x + instance->hspeed, instance->y + instance->vspeed);
        }
    }
};
