#include <gmock/gmock.h>

#include "core/game_format.h"
#include "sprite/backgrounds.h"
#include "sprite/builtin_tables.h"
#include "support/call_builtin.h"
#include "support/drawing_test.h"
#include "support/packed_game.h"

using testing::ElementsAre;

namespace {

class Backgrounds : public testing::Test {
  protected:
    ~Backgrounds() override {
        Background_Free();
        LayersEnabled = false;
    }
    void Load(const packer::GameBuilder& game) {
        LayersEnabled = game.layers;
        packed = std::make_unique<PackedGame>(game);
        TexturePages_Init();
        ASSERT_TRUE(Background_Load(packed->Chunk("BGND"), packed->File()));
    }
    std::unique_ptr<PackedGame> packed;
};

} // namespace

TEST_F(Backgrounds, ComeAsTheyWerePacked) {
    packer::GameBuilder game;
    game.backgrounds = {{.name = "bg_sky", .picture = packer::DrawPicture({"bbb", "bbb"})},
                        {.name = "ts_ground",
                         .picture = packer::Picture(8, 4, 0xFF00FF00),
                         .tiles = packer::TileGrid{.width = 2,
                                                   .height = 2,
                                                   .borderX = 1,
                                                   .borderY = 0,
                                                   .frameTime = 250000,
                                                   .animations = {{3, {3, 5}}}}},
                        {.name = "bg_sky", .picture = packer::DrawPicture({"r"})}};
    for (bool layers : {true, false}) {
        game.layers = layers;
        Load(game);
        const CBackground& sky = *Background_Get(0);
        EXPECT_EQ(sky.GetWidth(), 3);
        EXPECT_EQ(sky.GetHeight(), 2);
        EXPECT_EQ(Background_Find("bg_sky"), 0) << "the first of that name";
        EXPECT_EQ(Background_Find("bg_SKY"), -1);
        EXPECT_EQ(TexturePage_FindEntry(sky.GetTexture())->fullWidth, 3);

        const TileGrid& tiles = Background_Get(1)->GetTiles();
        if (!layers) {
            EXPECT_EQ(tiles.tileCount, 0);
            continue;
        }
        EXPECT_THAT((std::vector{tiles.tileWidth, tiles.tileBorderX, tiles.tileColumns, tiles.framesPerTile,
                                 tiles.tileCount}),
                    ElementsAre(2, 1, 4, 2, 8));
        EXPECT_EQ(tiles.frameTime, 250000);
        EXPECT_EQ(tiles.GetImage(3, 0), 3u);
        EXPECT_EQ(tiles.GetImage(3, 1), 5u);
        EXPECT_EQ(tiles.GetImage(8, 0), 0u) << "there is no such tile";
    }
}

TEST_F(Backgrounds, GapsAndDamageLeaveEmptyPlaces) {
    packer::GameBuilder game;
    game.backgrounds = {
        {.name = "a", .picture = packer::DrawPicture({"r"})},
        {.name = "b", .picture = packer::DrawPicture({"g"})},
        {.name = "c", .picture = packer::Picture(4, 4), .tiles = packer::TileGrid{.width = 2, .height = 2}}};
    Load(game);
    ByteReader chunk = packed->Chunk("BGND");
    const size_t offsets = chunk.Position() + 4;
    uint32_t record;
    std::memcpy(&record, &packed->bytes[offsets + 8], 4);
    std::memset(&packed->bytes[offsets + 4], 0, 4);    // the second has no record
    std::memset(&packed->bytes[record + 48], 0x70, 4); // the third claims to have very many tiles
    ASSERT_TRUE(Background_Load(packed->Chunk("BGND"), packed->File()));
    for (const auto& [index, name] : {std::pair(0, "a"),
                                      {1, "<undefined>"},
                                      {2, "<undefined>"},
                                      {3, "<undefined>"},
                                      {-1, "<undefined>"}}) {
        EXPECT_EQ(Background_Exists(index), index == 0);
        EXPECT_STREQ(RValue_GetText(CallBuiltin(Background_Builtins(), "tileset_get_name", Real(index))),
                     name);
    }
}

TEST_F(PictureDrawing, Backgrounds) {
    packer::GameBuilder description;
    description.backgrounds = {
        {.name = "bg",
         .picture = packer::DrawPicture({"yyyyyyyb", "yrrrrrgb", "yrwwwggb", "yrrrgggb", "bbbbbbbb"})}};
    const PackedGame game(description);
    TexturePages_Init();
    TexturePages_LoadEntries(game.Chunk("TPAG"), game.File());
    Texture_Load(game.Chunk("TXTR"), game.File());
    Background_Load(game.Chunk("BGND"), game.File());
    const CBackground& background = *Background_Get(0);

    constexpr uint32_t WHITE = 0xFFFFFF;
    EXPECT_TRUE(background.DrawTiled(3, 4, 2, 1, true, true, 0x404040, 1));
    EXPECT_TRUE(background.DrawTiled(3, 30, 2, 3, true, false, WHITE, 0.5f));
    EXPECT_TRUE(background.DrawPart(1, 1, 6, 3, 10, 60, 5, 6, WHITE, 1));
    EXPECT_TRUE(
        background.DrawGeneral(0, 0, 8, 5, 70, 100, 6, 4, 30, WHITE, 0x0000FF, 0x00FF00, WHITE, 0.8f));
    EXPECT_TRUE(MatchesStored(TakePicture(), "backgrounds"));
    Background_Free();
}
