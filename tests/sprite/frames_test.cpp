// Frames that were made while the game runs, or taken back from the texture pages: their boxes and masks.
#include <gmock/gmock.h>

#include "graphics/textures/textures.h"
#include "sprite/sprite_maker.h"
#include "support/drawing_test.h"
#include "support/packed_game.h"

using testing::ElementsAre;

namespace {

std::vector<float> Sides(const SpriteBox& box) { return {box.left, box.top, box.right, box.bottom}; }

Rows PictureRows(const CBitmap32& bitmap) {
    Rows rows;
    for (int y = 0; y < bitmap.GetHeight(); ++y) {
        rows.emplace_back();
        for (int x = 0; x < bitmap.GetWidth(); ++x)
            rows.back() += bitmap.GetData()[size_t(y * bitmap.GetWidth() + x)] >> 24 ? '#' : '.';
    }
    return rows;
}

const Rows CROSS = {"......", "..#...", ".###..", "..#...", "......"};
const Rows CORNER = {"......", "......", "......", "......", "....?#"};

} // namespace

TEST_F(RecordedDrawing, MasksOfAnyShape) {
    struct Case {
        bool separate;
        int mode;
        SpriteBox given;
        int shape, tolerance;
        std::vector<float> box;
        Rows firstMask, secondMask;
    };
    const Rows whole(5, "######");
    const Case cases[] = {
        {true,
         BBOX_AUTOMATIC,
         {},
         MASK_PRECISE,
         0,
         {1, 1, 5, 4},
         CROSS,
         {"......", "......", "......", "......", "....##"}},
        {false,
         BBOX_AUTOMATIC,
         {},
         MASK_PRECISE,
         128,
         {1, 1, 5, 4},
         {"......", "..#...", ".###..", "..#...", ".....#"},
         {"......", "..#...", ".###..", "..#...", ".....#"}},
        {true, BBOX_FULL_IMAGE, {}, MASK_RECTANGLE, 0, {0, 0, 5, 4}, whole, whole},
        {true,
         BBOX_MANUAL,
         {-3, 1, 99, 3},
         MASK_RECTANGLE,
         0,
         {0, 1, 5, 3},
         {"......", "######", "######", "######", "......"},
         {"......", "######", "######", "######", "......"}},
        {true,
         BBOX_MANUAL,
         {0, 0, 4, 4},
         MASK_ELLIPSE,
         0,
         {0, 0, 4, 4},
         {".###..", "#####.", "#####.", "#####.", ".###.."},
         {".###..", "#####.", "#####.", "#####.", ".###.."}},
        {false,
         BBOX_MANUAL,
         {0, 0, 4, 4},
         MASK_DIAMOND,
         0,
         {0, 0, 4, 4},
         {"..#...", ".###..", "#####.", ".###..", "..#..."},
         {"..#...", ".###..", "#####.", ".###..", "..#..."}},
        {true, BBOX_AUTOMATIC, {}, MASK_PRECISE, 255, {0, 0, 0, 0}, Rows(5, "......"), Rows(5, "......")},
    };
    for (const Case& test : cases) {
        CSprite sprite;
        SetFrames(sprite, {CROSS, CORNER});
        sprite.SetCollisionMask(test.separate, test.mode, test.given, test.shape, test.tolerance);
        EXPECT_EQ(Sides(sprite.bbox), test.box);
        ASSERT_EQ(sprite.masks.count, 2);
        EXPECT_EQ(MaskRows(sprite, 0), test.firstMask);
        EXPECT_EQ(MaskRows(sprite, 1), test.secondMask);
    }
}

TEST_F(RecordedDrawing, BoxesFollowTheirMode) {
    CSprite sprite;
    SetFrames(sprite, {CROSS, CORNER});
    EXPECT_THAT(Sides(sprite.bbox), ElementsAre(1, 1, 5, 4));
    sprite.SetManualBBox({2, 2, 3, 3});
    EXPECT_THAT(Sides(sprite.bbox), ElementsAre(1, 1, 5, 4)) << "not while it is automatic";
    sprite.SetBBoxMode(BBOX_FULL_IMAGE);
    EXPECT_THAT(Sides(sprite.bbox), ElementsAre(0, 0, 5, 4));
    sprite.SetBBoxMode(3);
    EXPECT_EQ(sprite.bboxMode, BBOX_FULL_IMAGE);
    sprite.SetBBoxMode(BBOX_MANUAL);
    sprite.SetManualBBox({2, 2, 3, 3});
    sprite.ComputeBoundingBox();
    EXPECT_THAT(Sides(sprite.bbox), ElementsAre(2, 2, 3, 3));

    // What an automatic mask leaves out need not be drawn.
    sprite.SetCollisionMask(true, BBOX_AUTOMATIC, {}, MASK_PRECISE, 0);
    const TPageEntry& cross = *sprite.ownedEntries[0];
    EXPECT_THAT((std::vector<int>{cross.x, cross.y, cross.sourceWidth, cross.targetHeight, cross.xOffset,
                                  cross.fullWidth}),
                ElementsAre(1, 1, 3, 3, 1, 6));
    EXPECT_THAT(Sides(sprite.GetFrameBounds(0)), ElementsAre(1, 1, 4, 4));
}

TEST_F(RecordedDrawing, FramesComeBackFromTheirPages) {
    packer::GameBuilder description;
    description.layers = false;
    const packer::Picture picture = packer::DrawPicture({"......", "..#...", ".###..", "..#...", "......"});
    description.sprites = {{.name = "spr",
                            .frames = {picture, picture},
                            .boxMode = packer::BoxMode::fullImage,
                            .trimmed = true}};
    const PackedGame game(description);
    TexturePages_Init();
    TexturePages_LoadEntries(game.Chunk("TPAG"), game.File());
    Texture_Load(game.Chunk("TXTR"), game.File());
    Sprite_Load(game.Chunk("SPRT"), game.File());
    CSprite& sprite = *Sprite_Get(0);

    sprite.SetBBoxMode(BBOX_AUTOMATIC);
    EXPECT_THAT(Sides(sprite.bbox), ElementsAre(1, 1, 3, 3));
    EXPECT_TRUE(sprite.bitmaps.empty()) << "they were read for the box only";
    EXPECT_TRUE(sprite.ReadBackFrames());
    ASSERT_EQ(sprite.bitmaps.size(), 2u);
    EXPECT_EQ(PictureRows(sprite.bitmaps[1]), CROSS);

    // Stored at half its size, larger than it is shown, and not at all.
    const Rows twice = {"............", "............", "....##......", "....##......", "..######....",
                        "..######....", "....##......", "....##......", "............", "............"};
    TPageEntry entry = *sprite.frameEntries[0];
    sprite.frameEntries[0] = &entry;
    entry.targetWidth = entry.targetHeight = 6;
    entry.fullWidth = 12;
    entry.fullHeight = 10;
    entry.xOffset = entry.yOffset = 2;
    EXPECT_TRUE(sprite.ReadBackFrames());
    EXPECT_EQ(PictureRows(sprite.bitmaps[0]), twice);
    entry.targetWidth = entry.targetHeight = entry.fullWidth = entry.fullHeight = 2;
    entry.xOffset = entry.yOffset = 0;
    EXPECT_TRUE(sprite.ReadBackFrames());
    EXPECT_EQ(PictureRows(sprite.bitmaps[0]), (Rows{".#", "##"}));
    entry.sourceWidth = 0;
    EXPECT_FALSE(sprite.ReadBackFrames());
    Sprite_FreeAll();
}
