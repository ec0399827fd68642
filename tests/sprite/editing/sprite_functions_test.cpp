// What game code asks of sprites, and what it makes of them while the game runs.
#include <gmock/gmock.h>

#include "graphics/images/image_files.h"
#include "graphics/textures/texture_objects.h"
#include "graphics/textures/texture_pixels.h"
#include "graphics/textures/textures.h"
#include "object/instance.h"
#include "sprite/nine_slice/nine_slice.h"
#include "sprite/sprite_maker.h"
#include "sprite/sprites.h"
#include "support/data_folder.h"
#include "support/function_cases.h"
#include "support/shown_game.h"
#include "value/conversions.h"

using packer::DrawPicture;
using testing::HasSubstr;

namespace {

constexpr int INSTANCE = 100001;
constexpr uint32_t RED = 0xFF0000FF, GREEN = 0xFF00FF00, BLUE = 0xFFFF0000, BLACK = 0xFF000000;

// The instance shows the sprite at (10, 10), and writes with it as a font at (30, 10).
packer::GameBuilder DotGame() {
    packer::GameBuilder game;
    game.sprites = {{.name = "spr_dot",
                     .frames = {DrawPicture({"....", ".rr.", ".rr.", "...."}),
                                DrawPicture({"....", ".gg.", "....", "...."})},
                     .speed = 0,
                     .trimmed = true}};
    game.objects = {{.name = "obj_dot", .sprite = "spr_dot"},
                    {.name = "obj_writer",
                     .events = {{"Create", CallCode("font_add_sprite", {"0", "65", "0", "0"}) +
                                               CallCode("draw_set_font", {"0"})},
                                {"Draw", CallCode("draw_text", {"30", "10", "\"AB\""})}}}};
    game.rooms = {
        {.name = "room",
         .width = 64,
         .height = 48,
         .layers = {{.name = "Instances", .instances = {{"obj_dot", 10, 10, INSTANCE}, {"obj_writer"}}}}}};
    return game;
}

std::vector<uint32_t> SavedPixels(const char* name) {
    const std::vector<uint8_t> file = LoadSave_ReadSaveFile(name).value();
    const ImagePixels image = ReadImage(file.data(), file.size());
    return {image.pixels.get(), image.pixels.get() + image.width * image.height};
}

} // namespace

TEST(SpriteFunctions, ReachTheBoxesOfInstancesThatHaveTheSpriteAsTheirMask) {
    PlayedGame game(DotGame());
    const Value mask = Call("sprite_duplicate", {0}), slices = Call("sprite_nineslice_create");
    CInstance* instance = CInstance_FindById(INSTANCE);
    instance->SetMaskIndex(int(mask.real));
    instance->SetImageXScale(10);
    Check({{"collision_point", {25, 11, INSTANCE, false, false}, "100001"},
           {"sprite_set_offset", {mask, 0, -20}, "undefined"},
           {"collision_point", {25, 11, INSTANCE, false, false}, "-4"},
           {"collision_point", {25, 31, INSTANCE, false, false}, "100001"},
           {"collision_point", {12, 31, INSTANCE, false, false}, "-4"}});
    auto* settings = static_cast<CNineSliceData*>(slices.object);
    settings->enabled = true;
    settings->left = 2;
    Call("sprite_set_nineslice", {mask, slices});
    Check({{"collision_point", {12, 31, INSTANCE, false, false}, "100001"}}); // the margin has kept its size
    for (const auto& [field, value, found] :
         {std::tuple{"left", 0, "-4"}, {"left", 2, "100001"}, {"enabled", 0, "-4"}}) {
        Call("variable_struct_set", {slices, field, value});
        Check({{"collision_point", {12, 31, INSTANCE, false, false}, found}});
    }
}

TEST(SpriteFunctions, ReadFramesFromAPageThatTheGlobalScaleHasShrunk) {
    packer::GameBuilder builder = DotGame();
    builder.sprites[0].frames.clear();
    for (uint32_t colour : {RED, GREEN}) {
        packer::Picture& frame = builder.sprites[0].frames.emplace_back(32, 32, 0);
        for (int y = 8; y < 24; ++y)
            std::fill_n(&frame.At(8, y), 16, colour);
    }
    builder.sprites[0].trimmed = false;
    ShownGame game(builder);
    GR_Texture_GetTexture(TexturePage_GetTexture(0))->flags &= ~TEXTURE_KEEPS_SIZE;
    Call("texture_global_scale", {2});
    GR_Texture_FlushAll(false);

    const CSprite& copy = *Sprite_Get(int(Call("sprite_duplicate", {0}).real));
    ASSERT_EQ(copy.bitmaps.size(), 2u);
    EXPECT_EQ(copy.bitmaps[0].GetData()[16 * 32 + 16], RED);
    EXPECT_EQ(copy.bitmaps[1].GetData()[16 * 32 + 16], GREEN);
    Call("sprite_collision_mask", {0, false, 0, 0, 0, 0, 0, 1, 0});
    EXPECT_NEAR(Sprite_Get(0)->bbox.left, 8, 2);
    EXPECT_NEAR(Sprite_Get(0)->bbox.bottom, 23, 2);
}

TEST(SpriteFunctions, GiveEachOfVeryManyFramesItsOwnTexture) {
    PlayedGame game(DotGame());
    CSprite sprite;
    SetFrames(sprite, std::vector<Rows>(33000, {"#"}));
    EXPECT_EQ(Texture_FromHandle(sprite.GetFrameTexture(32999)), sprite.textures.back());
}

TEST(SpriteFunctions, TellAndChangeWhatASpriteIsLike) {
    PlayedGame game(DotGame());
    const char* const none = "undefined";
    Check({
        {"sprite_exists", {0}, "1"},
        {"sprite_get_name", {5}, "'<undefined>'"},
        {"sprite_get_number", {0}, "2"},
        {"sprite_get_width", {5}, "-1"},
        {"sprite_set_bbox", {0, 0, 0, 31.9, 3}, none},
        {"sprite_get_bbox_right", {0}, "2"},
        {"sprite_set_bbox_mode", {0, 2}, none},
        {"sprite_set_bbox", {0, 0, 0, 31.9, 3}, none},
        {"sprite_get_bbox_right", {0}, "31"},
        {"sprite_set_offset", {0, 2, -3}, none},
        {"sprite_get_yoffset", {0}, "-3"},
        {"sprite_set_speed", {0, 12, 1}, none},
        {"sprite_get_speed", {0}, "12"},
        {"sprite_get_speed_type", {0}, "1"},
        {"sprite_get_speed", {5}, "-1"},
        {"sprite_get_uvs", {5, 0}, "error: Trying to get texture from non-existing sprite."},
        {"sprite_get_texture", {0, 3}, "ptr"},
        {"sprite_prefetch", {5}, "0"},
        {"sprite_flush_multi", {0}, "-1"},
        {"sprite_get_info", {5}, none},
    });
    EXPECT_THAT(Show(Call("sprite_get_uvs", {0, 3})), testing::EndsWith(" 1 1 0.5 0.25]"));
    const std::string info = RValue_GetText(Call("string", {Call("sprite_get_info", {0})}));
    for (const char* part :
         {"bbox_right : 31.90", "frame_speed : -1", "crop_height : 1", "nineslice : undefined"})
        EXPECT_THAT(info, HasSubstr(part));

    const TextureD3D* page = GR_Texture_GetTexture(Sprite_Get(0)->frameEntries[0]->texture);
    EXPECT_EQ(LogOf([] {
                  Check({{"sprite_prefetch_multi", {ArrayOf({5, 0})}, "0"}});
              }),
              "sprite_prefetch_multi: Sprite id 5 not found\n");
    EXPECT_TRUE(page->gpu);
    Call("sprite_flush", {0});
    EXPECT_FALSE(page->gpu);
}

TEST(SpriteFunctions, CopySpritesWithTheirMasksAndTheirSpeed) {
    packer::GameBuilder builder = DotGame();
    builder.sprites[0].speed = 12;
    builder.sprites[0].collision = packer::CollisionShape::precise;
    builder.sprites.push_back(builder.sprites[0]);
    builder.sprites[1].name = "spr_box";
    builder.sprites[1].collision = packer::CollisionShape::rotatedRectangle;
    PlayedGame game(builder);
    const auto masksOf = [](int sprite) {
        CSprite& shown = *Sprite_Get(sprite);
        shown.UnpackMasks();
        return std::pair(shown.masks.pixels, shown.rotatedMask);
    };
    const int copy = int(Call("sprite_duplicate", {0}).real), box = int(Call("sprite_duplicate", {1}).real);
    EXPECT_EQ(masksOf(copy), masksOf(0));
    EXPECT_EQ(masksOf(box), masksOf(1));
    const int merged = int(Call("sprite_duplicate", {0}).real);
    Call("sprite_merge", {merged, copy});
    EXPECT_EQ(masksOf(merged).first.size(), 4u * 16) << "new frames have masks of their own";

    Call("sprite_set_speed", {box, 30, 0});
    Call("sprite_collision_mask", {copy, false, 2, 0, 0, 3, 3, 2, 0}); // an ellipse
    Call("sprite_assign", {box, copy});
    EXPECT_EQ(masksOf(box), masksOf(copy));
    Check({{"sprite_get_speed", {copy}, "12"}, {"sprite_get_speed", {box}, "30"}});
}

TEST(SpriteFunctions, AddFilesOfEveryFormat) {
    const OwnSaveArea files;
    PlayedGame game(DotGame());
    for (const char* name : {"two_colours.gif", "two_colours.jpg"}) {
        files.Put(name, LoadSave_ReadWholeFile(Test_DataFolder() + "/" + std::string(name)).value());
        const CSprite* sprite = Sprite_Get(RValue_ToInt32(Call("sprite_add", {name, 2, 0, 0, 0, 0})));
        ASSERT_TRUE(sprite) << name;
        EXPECT_LT(Pixel_Distance(sprite->bitmaps.at(1).GetData()[4], BLUE), 8);
    }
    files.Put("strip.png", packer::EncodePng(DrawPicture({"Rgbbrgb", "bbbbbbb"})));
    files.Put("text.png", std::string("no picture"));
    Check({
        {"sprite_add", {"missing.png", 1, 0, 0, 0, 0}, "-1"},
        {"sprite_add", {"text.png", 1, 0, 0, 0, 0}, "-1"},
        {"sprite_add", {"strip.png", 8, 0, 0, 0, 0}, "-1"},
        {"sprite_add", {"strip.png", 0, 0, 0, 3, 4}, "3"},
        {"sprite_get_name", {3}, "'__newsprite3'"},
        {"sprite_get_width", {3}, "7"},
        {"sprite_add", {"strip.png", 3, 1, 1, 0, 0, 5, 6}, "4"},
        {"sprite_get_width", {4}, "2"},
        {"sprite_get_xoffset", {4}, "5"},
        {"sprite_get_bbox_bottom", {4}, "0"},
        {"sprite_replace", {4, "text.png", 1, 0, 0, 0, 0}, "0"},
        {"sprite_get_number", {4}, "3"},
        {"sprite_delete", {2}, "1"},
        {"sprite_delete", {2}, "-1"},
        {"asset_get_index", {"__newsprite2"}, "-1"},
        {"sprite_replace", {2, "strip.png", 7, 0, 0, 0, 0}, "1"},
        {"asset_get_index", {"__newsprite2"}, "2"},
        {"sprite_replace", {9, "strip.png", 7, 0, 0, 0, 0}, "0"},
    });
    EXPECT_EQ(Sprite_Get(3)->bitmaps[0].GetData()[0], DrawPicture({"R"}).pixels[0]) << "its own alpha";
    EXPECT_EQ(Sprite_Get(4)->bitmaps[0].GetData()[0], RED) << "lost with the background";
    EXPECT_EQ(Sprite_Get(3)->masks.count, 0);
    EXPECT_EQ(Sprite_Get(4)->masks.count, 3);
}

TEST(SpriteFunctions, EditSpritesThatAreInUse) {
    ShownGame game(DotGame());
    const auto shown = [&] {
        game.Frames(1);
        const Picture picture = game.TakePicture();
        EXPECT_EQ(picture.At(31, 11), picture.At(11, 11)) << "the font shows the same";
        return picture.At(11, 11);
    };
    EXPECT_EQ(shown(), RED);
    EXPECT_EQ(LogOf([] {
                  Call("sprite_save", {0, 0, "dot.png"});
              }),
              "sprite_save() failed - no bitmap data available\n");
    const Value surface = Call("surface_create", {2, 2});
    Call("surface_set_target", {surface});
    Call("draw_clear", {0xFF0000});
    Call("surface_reset_target");
    const char* const none = "undefined";
    Check({
        {"sprite_duplicate", {0}, "1"},
        {"sprite_merge",
         {0, 1},
         "error: sprite_merge() requires the destination sprite to have been duplicated"},
        {"sprite_merge", {1, 0}, "error: sprite_merge() requires the source sprite to have been duplicated"},
        {"sprite_assign", {1, 7}, "error: Cannot assign to or from non-existing sprite"},
        {"sprite_assign", {1, 1}, none},
        {"sprite_merge", {1, 1}, none},
        {"sprite_add_from_surface", {1, surface, 0, 0, 2, 2, 0, 0}, none},
        {"sprite_get_number", {1}, "5"},
        {"sprite_save", {1, 3, "dot.png"}, none},
        {"sprite_save_strip", {1, "strip.png"}, none},
        {"sprite_create_from_surface", {surface, 0, 0, 2, 2, 0, 0, 0, 0}, "2"},
        {"sprite_create_from_surface", {99, 0, 0, 2, 2, 0, 0, 0, 0}, "3"},
        {"sprite_get_number", {3}, "0"},
        {"sprite_assign", {0, 2}, none},
    });
    // Without fetching half a gigabyte first.
    EXPECT_EQ(
        LogOf([&] {
            const Value wide = Call("sprite_create_from_surface", {surface, 0, 0, 1 << 24, 8, 0, 0, 0, 0});
            Check({{"sprite_get_number", {wide}, "0"}});
        }),
        "A sprite cannot have frames of 16777216 x 8 pixels\n");
    EXPECT_EQ(SavedPixels("dot.png").at(5), GREEN);
    const std::vector<uint32_t> strip = SavedPixels("strip.png");
    EXPECT_THAT((std::vector{strip.at(0) >> 24, strip.at(21), strip.at(25), strip.at(79)}),
                testing::ElementsAre(0, RED, GREEN, BLUE));
    EXPECT_EQ(shown(), BLUE);
    std::vector<uint32_t> onDevice; // frames that were there and frames that were added
    for (int frame = 0; frame < 5; ++frame) {
        TextureD3D* texture =
            GR_Texture_GetTexture(Texture_FromHandle(Sprite_Get(1)->GetFrameTexture(frame)));
        onDevice.push_back(GR_Texture_ReadPixels(texture, 1, 1, 1, 1)[0]);
    }
    EXPECT_THAT(onDevice, testing::ElementsAre(RED, GREEN, RED, GREEN, BLUE));

    Call("sprite_replace", {0, "strip.png", 5, 0, 0, 0, 0});
    EXPECT_EQ(shown(), RED);
    Check({{"collision_point", {13, 13, INSTANCE, false, false}, "100001"},
           {"sprite_collision_mask", {0, 1, 2, 0, 0, 1, 1, 1, 0}, none},
           {"collision_point", {13, 13, INSTANCE, false, false}, "-4"},
           {"sprite_set_alpha_from_sprite", {0, 2}, none}});
    EXPECT_LT(Pixel_Distance(shown(), BLACK), 128) << "blue is dark";
    Call("sprite_delete", {0});
    EXPECT_EQ(shown(), BLACK);
}
