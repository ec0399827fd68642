#include <gmock/gmock.h>

#include "core/game_format.h"
#include "graphics/textures/textures.h"
#include "object/instance.h"
#include "sprite/builtin_tables.h"
#include "sprite/sprite_drawing.h"
#include "sprite/sprite_maker.h"
#include "support/call_builtin.h"
#include "support/drawing_test.h"
#include "support/packed_game.h"
#include "support/runtime_error.h"

using testing::ElementsAre;

namespace {

// A flag on its pole, with margins that the texture page leaves out. The second frame has it at half mast.
packer::GameBuilder FlagGame() {
    packer::GameBuilder game;
    game.sprites = {
        {.name = "spr_flag",
         .frames = {packer::DrawPicture({"............", "..wrrrrrr...", "..wrryyrr...", "..wrrrrrr...",
                                         "..wggggg....", "..w.........", "..w.........", "............"}),
                    packer::DrawPicture({"............", "..w.........", "..w.........", "..wBBBBBB...",
                                         "..wBByyBB...", "..wBBBBBB...", "..w.........", "............"})},
         .originX = 2,
         .originY = 7,
         .trimmed = true}};
    return game;
}

class LoadedFlag {
  public:
    LoadedFlag() : game(FlagGame()) {
        LayersEnabled = true;
        TexturePages_Init();
        TexturePages_LoadEntries(game.Chunk("TPAG"), game.File());
        Texture_Load(game.Chunk("TXTR"), game.File());
        Sprite_Load(game.Chunk("SPRT"), game.File());
    }
    ~LoadedFlag() {
        Sprite_FreeAll();
        LayersEnabled = false;
    }
    CSprite* operator->() const { return Sprite_Get(0); }
    operator CSprite*() const { return Sprite_Get(0); }

  private:
    PackedGame game;
};

constexpr uint32_t WHITE = 0xFFFFFF, RED = 0x0000FF, GREEN = 0x00FF00, BLUE = 0xFF0000;

} // namespace

TEST_F(PictureDrawing, SpritesInEveryWay) {
    const LoadedFlag flag;
    GR_Draw_Clear(0xFF403830);
    flag->DrawTiled(0, 0, 0, 1, 1, true, true, 0, 0, WIDTH, HEIGHT, 0x605850, 1);

    SpriteDrawSimple(flag, 0, 6, 12);
    SpriteDrawSimple(flag, 3, 24, 12);
    GR_Draw_SetAlpha(0.5f);
    SpriteDrawSimple(flag, 0, 42, 12);
    GR_Draw_SetAlpha(1);

    SpriteDraw(flag, 0, 6, 34, 2, 2, 0, WHITE, 1);
    SpriteDraw(flag, 1, 56, 34, -2, 2, 0, WHITE, 1);
    SpriteDraw(flag, 0, 62, 20, 1, -2, 0, WHITE, 1);
    SpriteDraw(flag, 0, 84, 34, 2, 2, 30, WHITE, 1);
    SpriteDraw(flag, 0, 112, 20, 2, 2, 270, WHITE, 1);
    SpriteDraw(flag, 0, 134, 34, 2, 2, 0, 0x80FF80, 0.6f);

    flag->DrawStretched(0, 4, 42, 50, 20, WHITE, 1);
    flag->DrawPart(0, 3, 1, 6, 3, 60, 44, 3, 3, WHITE, 1);
    flag->DrawPart(1, 0, 0, 12, 8, 84, 44, 2, 2, 0xFFFF80, 0.7f); // the margins stay where they were
    flag->DrawGeneral(0, 2, 1, 7, 4, 116, 44, 5, 4, 0, WHITE, RED, GREEN, BLUE, 1);
    flag->DrawGeneral(0, 2, 1, 7, 4, 10, 100, 4, 4, 45, WHITE, WHITE, WHITE, WHITE, 1);
    flag->DrawPos(0, 60, 70, 100, 80, 90, 110, 56, 100, WHITE, 1);
    flag->DrawTiled(1, 110, 76, 1, 1, false, false, 0, 0, WIDTH, HEIGHT, WHITE, 1);
    EXPECT_TRUE(MatchesStored(TakePicture(), "sprites"));
}

namespace {

class SpriteRecords : public RecordedDrawing {
  protected:
    struct Corner {
        float x, y, u;
        uint32_t colour;
        bool operator==(const Corner&) const = default;
    };
    // The upper left corner of everything that was drawn.
    std::vector<Corner> TakeCorners() {
        std::vector<Corner> corners;
        for (const GpuRecordedDraw& draw : TakeDraws()) {
            const auto vertices = draw.As<TexturedVertex>();
            for (size_t i = 0; i < vertices.size(); i += 6)
                corners.push_back({vertices[i].x, vertices[i].y, vertices[i].u, vertices[i].colour});
        }
        return corners;
    }
    bool IsDrawn() { return !TakeCorners().empty(); }
};

// Each frame has a picture of its own size, so that its entry shows in the corner.
void SetNumberedFrames(CSprite& sprite, int count) {
    SetFrames(sprite, std::vector<Rows>(size_t(count), {"####", "####"}));
    for (int frame = 0; frame < count; ++frame)
        sprite.ownedEntries[size_t(frame)]->xOffset = int16_t(frame);
}

} // namespace

TEST_F(SpriteRecords, FramesRunInACircle) {
    CSprite sprite;
    SetNumberedFrames(sprite, 4);
    const auto frameOf = [&](auto draw) {
        draw();
        const std::vector<Corner> corners = TakeCorners();
        return corners.size() == 1 ? int(corners[0].x) - 50 : -1;
    };
    // clang 14 captures no structured bindings by themselves.
    for (const auto& [given, shown] :
         {std::pair(0.0f, 0), {3.9f, 3}, {4.0f, 0}, {-0.5f, 3}, {-4.0f, 0}, {1e9f, 0}, {NAN, 0}})
        EXPECT_EQ(frameOf([&, given = given] { SpriteDraw(&sprite, given, 50, 50, 1, 1, 0, WHITE, 1); }),
                  shown)
            << given;
    for (const auto& [given, shown] : {std::pair(1, 1), {5, 1}, {-1, 3}, {-5, 3}})
        EXPECT_EQ(frameOf([&, given = given] { SpriteDrawSimple(&sprite, given, 50, 50); }), shown) << given;

    sprite.frameCount = 0;
    SpriteDraw(&sprite, 0, 50, 50, 1, 1, 0, WHITE, 1);
    EXPECT_FALSE(IsDrawn());
}

TEST_F(SpriteRecords, WhatTheViewDoesNotShowIsLeftOut) {
    CSprite sprite;
    SetNumberedFrames(sprite, 1);
    sprite.cullRadius = 10;
    const auto draw = [&](float x, float xScale) {
        SpriteDraw(&sprite, 0, x, 50, xScale, 1, 0, WHITE, 1);
        return IsDrawn();
    };
    EXPECT_TRUE(draw(-9, 1));
    EXPECT_FALSE(draw(-11, 1));
    EXPECT_TRUE(draw(-29, -3));
    EXPECT_FALSE(draw(-31, -3));
    EXPECT_FALSE(draw(NAN, 1));
    SpriteDrawSimple(&sprite, 0, 651, 50);
    EXPECT_FALSE(IsDrawn());

    // A mirrored part reaches to the other side of its corner.
    const auto drawPart = [&](float x, float xScale) {
        sprite.DrawGeneral(0, 0, 0, 4, 2, x, 50, xScale, 1, 0, WHITE, WHITE, WHITE, WHITE, 1);
        return IsDrawn();
    };
    EXPECT_TRUE(drawPart(660, -10));
    EXPECT_FALSE(drawPart(-30, -10));
}

TEST_F(SpriteRecords, WhatCannotBeDrawnIsSaid) {
    CSprite sprite;
    sprite.name = "spr_lost";
    SetNumberedFrames(sprite, 1);
    const auto draw = [&] {
        testing::internal::CaptureStdout();
        SpriteDraw(&sprite, 0, 50, 50, 1, 1, 0, WHITE, 1);
        SpriteDrawSimple(&sprite, 0, 50, 50);
        sprite.DrawPos(0, 0, 0, 4, 0, 4, 2, 0, 2, WHITE, 1);
        sprite.DrawStretched(0, 50, 50, 10, 10, WHITE, 1);
        sprite.DrawPart(0, 0, 0, 4, 2, 50, 50, 1, 1, WHITE, 1);
        sprite.DrawGeneral(0, 0, 0, 4, 2, 50, 50, 1, 1, 0, WHITE, WHITE, WHITE, WHITE, 1);
        sprite.DrawTiled(0, 0, 0, 1, 1, true, true, 0, 0, 10, 10, WHITE, 1);
        std::string said = testing::internal::GetCapturedStdout(), marks;
        const std::string start = "Error attempting to draw sprite ", end = "spr_lost\n";
        for (size_t at; (at = said.find(start)) != std::string::npos;
             said.erase(0, said.find(end) + end.size()))
            marks += said.substr(at + start.size(), said.find(end) - at - start.size()) + "|";
        return marks;
    };
    EXPECT_EQ(draw(), "");
    EXPECT_EQ(TakeDraws().empty(), false);
    sprite.ownedEntries[0]->texture = -1;
    EXPECT_EQ(draw(), "|(7) |(5) |(10) |(12) |(14) |(16) |");
    sprite.frameEntries.clear();
    sprite.FreeTextures();
    EXPECT_EQ(draw(), "|(6) |(11) |(13) |(15) |(17) |");
}

TEST_F(SpriteRecords, InstancesShowTheirOwnLook) {
    CSprite sprite;
    SetNumberedFrames(sprite, 4);
    CInstance instance(50, 60, 100001, -1, false);
    instance.image_xscale = 2;
    instance.image_blend = GREEN;
    instance.image_alpha = 0.5f;
    GR_Draw_SetAlpha(0.25f);
    for (const auto& [imageIndex, frame] : {std::pair(2.7f, 2), {-0.5f, 0}, {-1.5f, 3}, {5.0f, 1}}) {
        instance.image_index = imageIndex;
        sprite.DrawInstance(&instance);
        EXPECT_THAT(TakeCorners(), ElementsAre(Corner{50 + 2 * float(frame), 60, 0, 0x7F00FF00}));
        sprite.DrawInstanceSimple(&instance);
        EXPECT_THAT(TakeCorners(), ElementsAre(Corner{50 + float(frame), 60, 0, 0x3FFFFFFF}))
            << "only its place";
    }
}

TEST_F(SpriteRecords, GameCodeNamesSpritesAndFrames) {
    const LoadedFlag flag;
    CInstance instance(50, 60, 100001, -1, false);
    instance.sprite_index = 0;
    const auto call = [&](const char* name, std::vector<double> numbers) {
        std::vector<RValue> arguments;
        std::ranges::transform(numbers, std::back_inserter(arguments), RValue::Real);
        CallBuiltinFor(&instance, SpriteDrawing_Builtins(), name, std::move(arguments));
        const std::vector<Corner> corners = TakeCorners();
        return corners.size() == 1 ? corners[0].u : -1;
    };
    const float first = call("draw_sprite", {0, 0, 50, 60}), second = call("draw_sprite", {0, 1, 50, 60});
    ASSERT_NE(first, second);

    // Below 0 it is the frame of the instance, rounded down, but for one function.
    instance.image_index = 0.7f;
    EXPECT_EQ(call("draw_sprite", {0, -1, 50, 60}), first);
    EXPECT_EQ(call("draw_sprite_ext", {0, -1, 50, 60, 1, 1, 0, WHITE, 1}), first);
    EXPECT_EQ(call("draw_sprite_stretched", {0, -1, 50, 60, 10, 10}), first);
    EXPECT_EQ(call("draw_sprite_pos", {0, -1, 0, 0, 9, 0, 9, 9, 0, 9, 1}), second);
    instance.image_index = 1.2f;
    EXPECT_EQ(call("draw_self", {}), second);

    EXPECT_EQ(call("draw_sprite_tiled", {7, 0, 0, 0}), -1)
        << "does not even look at the sprite without a room";
    const auto errorOf = [&](const char* name) {
        return ErrorOf([&] { call(name, {double(instance.sprite_index)}); });
    };
    for (SpriteType type : {SPRITE_VECTOR, SPRITE_SKELETON}) {
        flag->type = type;
        const std::string kind = type == SPRITE_VECTOR ? "vector sprites" : "skeleton based sprites";
        for (const char* name :
             {"draw_sprite_general", "draw_sprite_part", "draw_sprite_part_ext", "draw_sprite_pos"})
            EXPECT_EQ(errorOf(name), std::string(name) + ": not supported for " + kind);
    }
    flag->type = SPRITE_BITMAP;
    instance.sprite_index = 1;
    for (const char* name :
         {"draw_sprite", "draw_sprite_ext", "draw_sprite_part", "draw_sprite_pos", "draw_self"})
        EXPECT_EQ(errorOf(name), "Trying to draw non-existing sprite.");
}
