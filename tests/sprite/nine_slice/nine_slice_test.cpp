#include "core/game_format.h"
#include "sprite/nine_slice/nine_slice.h"
#include "sprite/sprites.h"
#include "support/packed_game.h"
#include "value/object_world.h"

namespace {

class NineSlices : public ObjectWorld {
  protected:
    NineSlices() {
        packer::GameBuilder description;
        for (const char* name : {"spr_a", "spr_b"})
            description.sprites.push_back(
                {.name = name, .frames = {packer::DrawPicture({"#"})}, .nineSlice = packer::NineSlice{}});
        LayersEnabled = true;
        TexturePages_Init();
        const PackedGame game(description);
        Sprite_Load(game.Chunk("SPRT"), game.File());
    }
    ~NineSlices() override {
        Sprite_FreeAll();
        LayersEnabled = false;
    }
    static int CountAfterCollection() {
        GC_Collect();
        GC_Collect(); // the thread has given back what the first one found
        return ObjectCount();
    }
};

struct CollectorOff {
    CollectorOff() { GC_On = false; }
    ~CollectorOff() { GC_On = true; }
};

} // namespace

TEST_F(NineSlices, LiveAsLongAsASpriteHasThem) {
    CSprite& first = *Sprite_Get(0);
    CSprite& second = *Sprite_Get(1);
    const int both = CountAfterCollection();
    first.SetNineSlice(second.nineSlice); // shared from now on
    EXPECT_EQ(CountAfterCollection(), both - 1);
    Sprite_Delete(1);
    EXPECT_EQ(CountAfterCollection(), both - 2) << "only what stood for the second sprite is gone";
    EXPECT_TRUE(first.DrawsNineSlices());
    first.SetNineSlice(nullptr);
    EXPECT_EQ(CountAfterCollection(), both - 4);
}

TEST_F(NineSlices, BelongToTheirSpritesWithoutACollector) {
    Sprite_FreeAll();
    const int none = CountAfterCollection();
    const CollectorOff off;
    {
        CSprite sprite;
        sprite.SetNineSlice(new CNineSliceData);
        sprite.SetNineSlice(new CNineSliceData);
        sprite.SetNineSlice(sprite.nineSlice);
        EXPECT_FALSE(sprite.DrawsNineSlices());
    }
    EXPECT_EQ(ObjectCount(), none);
}
