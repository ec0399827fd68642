#include "core/game_format.h"
#include "graphics/textures/texture_pages.h"
#include "object/object_world.h"
#include "script/variables.h"
#include "sprite/sprites.h"
#include "sprite/upcalls.h"
#include "support/packed_game.h"

namespace {

packer::GameBuilder TwoSprites() {
    packer::GameBuilder game;
    const packer::Picture flag = packer::DrawPicture({"##wb", "##wb"});
    game.sprites = {{.name = "spr_wave", .frames = {flag, flag, flag, flag}, .originX = 3, .originY = 1},
                    {.name = "spr_blink", .frames = {flag, flag}}};
    return game;
}

class Looks : public ObjectWorld {
  protected:
    Looks() : game(TwoSprites()) {
        LayersEnabled = true;
        TexturePages_Init();
        TexturePages_LoadEntries(game.Chunk("TPAG"), game.File());
        Sprite_Load(game.Chunk("SPRT"), game.File());
    }
    ~Looks() override {
        Sprite_FreeAll();
        LayersEnabled = false;
    }

    PackedGame game;
};

TEST_F(Looks, FollowTheSprite) {
    const int object = NewObject();
    Object_Get(object)->spriteIndex = 0;
    CInstance* instance = Create(object);
    Set(instance, "image_xscale", RValue::Real(-2));
    const std::pair<const char*, double> values[] = {{"sprite_index", 0},    {"image_number", 4},
                                                     {"sprite_width", -8},   {"sprite_height", 2},
                                                     {"sprite_xoffset", -6}, {"sprite_yoffset", 1}};
    for (const auto& [name, value] : values)
        EXPECT_EQ(Get(instance, name).real, value) << name;

    instance->image_index = 1.5f;
    instance->Set(INSTANCE_BBOX_DIRTY, false);
    Set(instance, "sprite_index", RValue::Real(1));
    EXPECT_EQ(instance->image_index, 1.5f) << "there is such a frame";
    EXPECT_TRUE(instance->Has(INSTANCE_BBOX_DIRTY));
    instance->image_index = 3;
    Set(instance, "sprite_index", RValue::Real(0));
    EXPECT_EQ(instance->image_index, 3);
    Set(instance, "sprite_index", RValue::Real(1));
    EXPECT_EQ(instance->image_index, 0);

    EXPECT_EQ(Instance_GetLook(instance).xScale, -2);
    EXPECT_EQ(Instance_GetLook(Object_AsCaller(GlobalObject)).sprite, -1);
    instance->Set(INSTANCE_BBOX_DIRTY, false);
    Sprite_MarkInstancesDirty(0);
    EXPECT_FALSE(instance->Has(INSTANCE_BBOX_DIRTY));
    Sprite_MarkInstancesDirty(1);
    EXPECT_TRUE(instance->Has(INSTANCE_BBOX_DIRTY));
    Set(instance, "sprite_index", RValue::Real(9));
    EXPECT_EQ(Get(instance, "sprite_width").real, 0);
    EXPECT_FALSE(instance->HasShape());
}

} // namespace
