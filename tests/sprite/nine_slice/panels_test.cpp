// Nine-slice settings as game code sees them, and the panels that are drawn with them.
#include <gmock/gmock.h>

#include "graphics/drawing/vertex_batcher.h"
#include "sprite/nine_slice/nine_slice.h"
#include "sprite/sprites.h"
#include "support/function_cases.h"
#include "support/runtime_error.h"
#include "support/shown_game.h"
#include "value/conversions.h"

namespace {

// Sprite n fills its edges and centre in mode n. The margin around the frame is trimmed away.
packer::GameBuilder PanelGame() {
    const packer::Picture frame = packer::DrawPicture(
        {"............", ".rrrbbcc#yy.", ".rrrbbcc#yy.", ".rrrbbcc#yy.", ".gggmm444gg.", ".gggmm444gg.",
         ".ccc44444cc.", ".ccc4444#cc.", ".###4444###.", ".ooobbcc#mm.", ".ooobbcc#mm.", "............"});
    packer::GameBuilder game;
    for (int mode = 0; mode < 5; ++mode)
        game.sprites.push_back(
            {.name = "spr_" + std::to_string(mode),
             .frames = {frame},
             .originX = 6,
             .originY = 6,
             .nineSlice = packer::NineSlice{4, 4, 3, 3, true, {mode, mode, mode, mode, mode}},
             .trimmed = true});
    game.rooms = {{.name = "room", .width = 280, .height = 170}};
    return game;
}

} // namespace

TEST(Panels, AreShownInEveryMode) {
    packer::GameBuilder description = PanelGame();
    std::string code = CallCode("draw_sprite", {"1", "0", "265", "10"});
    packer::Layer sprites{.name = "Sprites"};
    for (int mode = 0; mode < 5; ++mode) {
        code += CallCode("draw_sprite_stretched",
                         {std::to_string(mode), "0", std::to_string(4 + 50 * mode), "4", "44", "35"});
        code += CallCode("draw_sprite_stretched", {"0", "0", std::to_string(150 + 15 * mode), "120",
                                                   std::to_string(3 + mode * 2), "20"});
        sprites.sprites.push_back({.sprite = std::to_string(mode),
                                   .x = 26 + 50 * mode,
                                   .y = 70,
                                   .scaleX = -3.5f,
                                   .scaleY = mode % 2 ? -3.0f : 3.0f});
    }
    description.objects = {{.name = "obj_painter", .events = {{"Draw", code}}},
                           {.name = "obj_panel", .sprite = "spr_2"}};
    description.rooms[0].layers = {{.name = "Instances",
                                    .instances = {{"obj_painter"},
                                                  {"obj_panel", 50, 130, 0, 5, 3, 90},
                                                  {"obj_panel", 110, 130, 0, 4, 3}}},
                                   sprites};
    ShownGame game(description);
    game.Frames(1);
    EXPECT_TRUE(MatchesStored(game.TakePicture(), "panels"));
}

TEST(Panels, FollowTheirSettingsAndAlwaysFaceTheViewer) {
    PlayedGame game(PanelGame());
    auto* recorder = static_cast<GpuRecorder*>(GR_Device());
    recorder->recording = true;
    const auto draw = [&](float width) {
        CSprite& sprite = *Sprite_Get(0);
        sprite.nineSlice->Draw(0, 0, width, 12, 0, 0xFFFFFF, 1, 0, &sprite, true);
        VertexBuilder_Flush();
        const auto corners = std::exchange(recorder->draws, {}).at(0).As<TexturedVertex>();
        float farthest = 0;
        for (auto at = corners.begin(); at != corners.end(); at += 3) {
            EXPECT_GE((at[1].x - at[0].x) * (at[2].y - at[0].y), (at[1].y - at[0].y) * (at[2].x - at[0].x));
            farthest = std::max({farthest, std::abs(at[1].x), std::abs(at[2].x)});
        }
        return std::pair(int(corners.size()) / 6, farthest);
    };
    const auto set = [](const char* name, const Value& value) {
        Call("variable_struct_set", {Call("sprite_get_nineslice", {0}), name, value});
    };
    EXPECT_EQ(draw(-32), std::pair(9, 31.0f));
    set("tilemode", ArrayOf({0, 0, 0, 0, 1}));
    EXPECT_EQ(draw(32), std::pair(8 + 5, 31.0f));
    EXPECT_EQ(draw(-33), std::pair(8 + 6, 32.0f));
    set("left", 7);
    EXPECT_EQ(draw(-33), std::pair(8 + 12, 32.0f));
    EXPECT_EQ(draw(1e7).first, 9) << "too many tiles are stretched";

    Sprite_Get(0)->nineSlice->tileModes[4] = 77;
    set("left", 9);
    EXPECT_EQ(draw(40), std::pair(9, 11.0f)) << "no centre is left that could be stretched";
    set("left", 0);
    EXPECT_EQ(draw(39), std::pair(9, 38.0f)) << "the margin reaches into the centre";
}

TEST(Panels, HaveSettingsThatGameCodeChanges) {
    PlayedGame game(PanelGame());
    const Value settings = Call("sprite_nineslice_create");
    const int modes = Code_Variable_FindAlloc("tilemode");
    Check({
        {"sprite_set_nineslice", {0, settings}, "-1"},
        {"variable_struct_set", {settings, "right", 2.9}, "undefined"},
        {"variable_struct_get", {Call("sprite_get_nineslice", {2}), "tilemode"}, "[2 2 2 2 2]"},
        {"variable_struct_get", {settings, "right"}, "2"},
        {"variable_struct_get", {settings, "enabled"}, "0"},
        {"variable_struct_set",
         {settings, "tilemode", ArrayOf({1, 1, 1, 1})},
         "error: Array passed to tilemode property is too small - should have 5 elements"},
        {"variable_struct_set", {settings, "tilemode", ArrayOf({0, 1, 2, 3, 9})}, "undefined"},
        {"variable_struct_get", {settings, "tilemode"}, "[0 1 2 3 0]"},
        {"sprite_get_nineslice", {9}, "-1"},
        {"draw_sprite_part",
         {1, 0, 0, 0, 4, 4, 0, 0},
         "error: This function can't be used to draw sprites that have nine-slice drawing enabled"},
    });
    EXPECT_EQ(Sprite_Get(0)->nineSlice, settings.object);
    Variable_SetValue(settings.object, modes, 4, RValue::Real(3));
    EXPECT_EQ(Sprite_Get(0)->nineSlice->tileModes[4], 3);
    EXPECT_EQ(ErrorOf([&] { Variable_SetValue(settings.object, modes, 5, RValue::Real(3)); }),
              "trying to access index 5 from an array with 5 elements");

    const CNineSliceData* copied = Sprite_Get(RValue_ToInt32(Call("sprite_duplicate", {0})))->nineSlice;
    EXPECT_TRUE(copied != settings.object && copied->right == 2);
    EXPECT_THAT(LogOf([] {
                    Call("sprite_set_nineslice", {0, 3});
                }),
                testing::HasSubstr("Invalid second argument"));
    Call("sprite_set_nineslice", {0, -1});
    EXPECT_NE(Call("sprite_get_nineslice", {0}).object, settings.object);
}
