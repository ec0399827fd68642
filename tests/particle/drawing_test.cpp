#include <gmock/gmock.h>

#include "particle/effects.h"
#include "particle/particle_drawing.h"
#include "particle/particle_life.h"
#include "particle/particle_systems.h"
#include "room/live_room.h"
#include "room/upcalls.h"
#include "support/drawing_test.h"
#include "support/pictured_game.h"
#include "value/random.h"

namespace {

class ParticleDrawing : public RecordedDrawing {
  protected:
    void SetUp() override {
        RecordedDrawing::SetUp();
        Particle_CreateTextures();
    }
    void TearDown() override {
        Particle_Shutdown();
        RecordedDrawing::TearDown();
    }
    // For each draw, where the middles of its particles are across.
    std::vector<std::vector<float>> TakeMiddles() {
        std::vector<std::vector<float>> middles;
        for (const GpuRecordedDraw& draw : TakeDraws()) {
            const std::vector<TexturedVertex> vertices = draw.As<TexturedVertex>();
            middles.emplace_back();
            for (size_t i = 0; i < vertices.size(); i += 6)
                middles.back().push_back((vertices[i].x + vertices[i + 2].x) / 2);
        }
        return middles;
    }
};
using Middles = std::vector<std::vector<float>>;

} // namespace

TEST_F(ParticleDrawing, BatchesRunsOfEqualBlendingInTheSystemsOrder) {
    const int system = ParticleSystem_Create(-1, true);
    const int plain = ParticleType_Create(), glowing = ParticleType_Create();
    ParticleType_Get(glowing)->additive = true;
    ParticleType_Clear(glowing); // which keeps that
    float x = 0.75f;
    for (int type : {plain, plain, glowing, glowing})
        Particle_Create(system, x++, 0, type, 1);
    ParticleSystem_Get(system)->particles.push_back({.type = plain, .life = 0}); // hides no other
    const int normal = RenderStates.GetRenderState(RS_DESTINATION_BLEND);
    ParticleSystem_DrawElement(system);
    EXPECT_EQ(TakeMiddles(), (Middles{{0, 1}, {2, 3}}));

    CParticleSystem& record = *ParticleSystem_Get(system);
    record.oldToNew = record.automaticDraw = false;
    record.x = 10;
    ParticleType_Get(plain)->shape = PARTICLE_SHAPE_COUNT;
    record.particles.front().type = glowing;
    ParticleSystem_DrawElement(system);
    ParticleSystem_DrawIt(system);
    EXPECT_EQ(TakeMiddles(), (Middles{{13, 12}})) << "a shape that does not exist ends the drawing";
    EXPECT_EQ(RenderStates.GetRenderState(RS_DESTINATION_BLEND), normal);
}

TEST_F(ParticleDrawing, RoomsWithoutLayersFindSystemsByDepth) {
    const int type = ParticleType_Create();
    for (float depth : {100.0f, 10.004f, 10.009f, 500.0f}) {
        const int system = ParticleSystem_Create(-1, true);
        ParticleSystem_Get(system)->depth = depth;
        Particle_Create(system, float(system), 0, type, 1);
    }
    ParticleSystem_Get(3)->automaticDraw = false;
    EXPECT_EQ(ParticleSystem_MaxDepth(), 100);
    EXPECT_EQ(ParticleSystem_NextDepthBelow(100), 10.009f);
    EXPECT_EQ(ParticleSystem_NextDepthBelow(10), -1e9f);
    ParticleSystem_DrawAtDepth(10);
    EXPECT_EQ(TakeMiddles(), (Middles{{1, 2}}));
}

// A column for each effect and a row for each size, at half their size.
TEST(ParticleEffects, LookAsStored) {
    constexpr int CELL = 100, COLUMNS = 12, ROWS = 3;
    OffscreenWindow window{CELL * COLUMNS, CELL * ROWS};
    Graphics_Start(Gpu_CreateOpenGL(), window.window, CELL * COLUMNS, CELL * ROWS);
    GR_Draw_Clear(0xFF402010);
    GR_SetTextureInterpolation(true);
    Particle_CreateTextures();
    CRoom room;
    room.room_width = room.room_height = 2 * CELL;
    Room_SetCurrent(&room);
    Random_SetSeed(1);
    for (int kind = 0; kind < COLUMNS; ++kind)
        for (int size = 0; size < ROWS; ++size) {
            const bool falls = kind >= EFFECT_RAIN;
            Effect_Clear();
            for (int step = 0; step < (kind >= EFFECT_CLOUD ? 50 : 7); ++step) {
                if (step == 0 || falls)
                    Effect_Create(true, kind, CELL, CELL, size, falls ? 0xFFFFFF : 0x40C0FF);
                ParticleSystem_UpdateAll();
            }
            GR_SetViewport(kind * CELL, size * CELL, CELL, CELL);
            GR_Set2DView(0, 0, 2 * CELL, 2 * CELL, 0);
            ParticleSystem_DrawIt(0);
            VertexBuilder_Flush();
        }
    constexpr int TOLERANCE = 7; // many soft lights over each other add up what ARM rounds otherwise
    EXPECT_TRUE(Picture_Matches(Graphics_TakePicture(CELL * COLUMNS, CELL * ROWS),
                                Test_DataFolder() + "/effects.png", TOLERANCE));
    Particle_Shutdown();
    Room_SetCurrent(nullptr);
    Graphics_End();
}

namespace {

constexpr uint32_t BLACK = 0, RED = 0x0000FF, GREEN = 0x00FF00, BLUE = 0xFF0000, YELLOW = 0x00FFFF;

// With and without layers. A yellow wall of depth 0 covers the place (40, 40).
class ParticlesInAGame : public testing::TestWithParam<bool> {
  protected:
    static packer::GameBuilder Describe() {
        const auto block = [](int side, uint32_t colour) {
            return packer::Picture(side, side, 0xFF000000 | colour);
        };
        packer::GameBuilder game;
        game.layers = GetParam();
        game.sprites = {{.name = "lights", .frames = {block(4, RED), block(4, GREEN), block(4, BLUE)}},
                        {.name = "wall", .frames = {block(8, YELLOW)}}};
        game.embeddedImages = {{"images/pt_shape_disk.png", block(64, GREEN)}};
        game.objects = {{.name = "wall", .sprite = "wall"}};
        game.rooms = {{.name = "room", .width = 64, .height = 64}};
        if (game.layers)
            game.rooms[0].layers = {{.name = "Back",
                                     .depth = 1000,
                                     .background = packer::BackgroundElement{.colour = 0xFF000000}},
                                    {.name = "Walls", .depth = 0, .instances = {{"wall", 36, 36}}}};
        else
            game.rooms[0].instances = {{"wall", 36, 36}};
        return game;
    }
    uint32_t NextColourAt(int x, int y) {
        game.Frames(1);
        return game.PictureOf(ApplicationSurface.surface).At(x, y) & 0xFFFFFF;
    }

    PicturedGame game{Describe()};
    Value system = Call("part_system_create");
    Value type = Call("part_type_create");
};
INSTANTIATE_TEST_SUITE_P(Layers, ParticlesInAGame, testing::Bool());

} // namespace

TEST_P(ParticlesInAGame, ShowTheFramesOfASpriteByTheirAge) {
    const struct {
        bool animate, stretch;
        std::vector<uint32_t> colours;
    } cases[] = {{false, false, {RED, RED, RED, RED, RED, BLACK}},
                 {true, false, {GREEN, BLUE, RED, GREEN, BLUE, BLACK}},
                 {true, true, {RED, GREEN, GREEN, BLUE, BLUE, BLACK}}};
    Call("part_type_life", {type, 6, 6});
    for (const auto& [animate, stretch, expected] : cases) {
        Call("part_type_sprite", {type, 0, animate, stretch, false});
        Call("part_particles_create", {system, 10, 10, type, 1});
        std::vector<uint32_t> colours;
        while (colours.size() < expected.size())
            colours.push_back(NextColourAt(12, 12));
        EXPECT_EQ(colours, expected) << animate << stretch;
    }
}

TEST_P(ParticlesInAGame, OfANewTypeAreOnePixelOfTheirSize) {
    Call("part_type_size", {type, 5, 5, 0, 0});
    Call("part_particles_create", {system, 10, 10, type, 1});
    EXPECT_EQ(NextColourAt(9, 9), BLACK);
    EXPECT_EQ(NextColourAt(10, 10), 0xFFFFFF);
    EXPECT_EQ(NextColourAt(14, 14), 0xFFFFFF);
    EXPECT_EQ(NextColourAt(15, 15), BLACK);
}

TEST_P(ParticlesInAGame, TakeTheGamesOwnShapesAndKeepTheirDepthThroughALoad) {
    Call("part_type_shape", {type, int(pt_shape_disk)});
    Call("part_type_size", {type, 0.25, 0.25, 0, 0});
    Call("part_particles_create", {system, 40, 40, type, 1});
    Call("part_system_depth", {system, 10});
    EXPECT_EQ(NextColourAt(40, 40), YELLOW);
    EXPECT_EQ(NextColourAt(33, 33), GREEN) << "a corner, which the built-in disk does not have";
    EXPECT_EQ(NextColourAt(30, 30), BLACK);
    Call("part_system_depth", {system, -10});
    EXPECT_EQ(NextColourAt(40, 40), GREEN);

    const Value saved = Call("buffer_create", {1, 1, 1});
    Check({{"game_save_buffer", {saved}, "true"},
           {"instance_destroy", {0}, "undefined"},
           {"game_load_buffer", {saved}, "true"}});
    game.Frames(1);
    EXPECT_EQ(NextColourAt(40, 40), GREEN);
    Call("part_system_destroy", {system});
    EXPECT_EQ(NextColourAt(40, 40), YELLOW);
}
