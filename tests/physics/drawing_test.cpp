// What physics draws, on OpenGL. No step is made, so nothing depends on how the library rounds.
#include "physics/physics_game.h"
#include "support/pictured_game.h"

namespace {

class PhysicsDrawing : public PhysicsGame {
  protected:
    PhysicsDrawing() {
        packer::GameBuilder description = Describe();
        description.sprites.push_back(
            {.name = "drop",
             .frames = {packer::DrawPicture({"####", "####"}), packer::DrawPicture({"#...", "####"})},
             .originX = 1,
             .originY = 1});
        Start(description, Gpu_CreateOpenGL());
        Start_Frame();
    }
    ~PhysicsDrawing() override { End_Frame(false); }

    // A letter for each pixel: its strongest channel, or a dot.
    template<class Draw> static std::vector<std::string> Letters(Draw draw) {
        const Picture picture = PicturedGame::Drawn(12, 6, draw);
        std::vector<std::string> rows(picture.height, std::string(picture.width, '.'));
        for (int y = 0; y < picture.height; ++y)
            for (int x = 0; x < picture.width; ++x)
                for (int channel = 0; channel < 3; ++channel)
                    if ((picture.At(x, y) >> 8 * channel & 255) > 128) rows[y][x] = "rgb"[channel];
        return rows;
    }
};

} // namespace

// From left to right: the world's shapes and joints; its boxes and centres; each body by itself.
TEST_F(PhysicsDrawing, BodiesAndJointsLookAsStored) {
    constexpr int SIDE = 140;
    const std::vector<CInstance*> all = {Make(GROUND, 0, 130), Make(BOX, 30, 40), Make(BOX, 90, 40),
                                         Make(BALL, 60, 90), MakeChain({{10, 70}, {25, 105}, {45, 110}})};
    Set(all[1], "phy_rotation", 30);
    Call("physics_joint_pulley_create", {all[1]->id, all[2]->id, 30, 10, 90, 10, 0, 0, 0, 0, 1, false});
    Call("physics_joint_distance_create", {all[2]->id, all[3]->id, 90, 40, 64, 90, false});
    Call("physics_joint_revolute_create", {all[0]->id, all[2]->id, 120.3, 80.3, 0, 0, false, 0, 0, false, false});
    const Picture panels[] = {
        PicturedGame::Drawn(SIDE, SIDE, [] { Call("physics_world_draw_debug", {1 | 2}); }),
        PicturedGame::Drawn(SIDE, SIDE, [] { Call("physics_world_draw_debug", {4 | 8 | 16 | 32}); }),
        PicturedGame::Drawn(SIDE, SIDE, [&] {
            Call("draw_set_colour", {0x00FFFF});
            for (CInstance* instance : all)
                CallAs(instance, "physics_draw_debug", {});
        })};
    Picture whole(3 * SIDE, SIDE);
    for (int y = 0; y < whole.height; ++y)
        for (int x = 0; x < whole.width; ++x)
            whole.At(x, y) = panels[x / SIDE].At(x % SIDE, y);
    EXPECT_TRUE(MatchesStored(whole, "debug_drawing"));
}

TEST_F(PhysicsDrawing, LiquidIsChosenByFlagsAndCategoryAndDrawnWithAFrame) {
    using testing::ElementsAre;
    Call("physics_particle_create", {0, 2, 1, 0, 0, 0x0000FF, 1, 1});
    Call("physics_particle_create", {32, 8, 1, 0, 0, 0x00FF00, 1, 1});
    Call("physics_particle_create", {64, 5, 4, 0, 0, 0xFF0000, 1, 2});
    EXPECT_THAT(Letters([] {
                    Call("physics_particle_draw", {64, 0, 1, -1});
                }),
                ElementsAre(".r..........", ".rrrr.......", "............", "....b.......", "....bbbb....",
                            "............"));
    EXPECT_THAT(Letters([] {
                    Call("physics_particle_draw", {32 | 64, 1, 1, 1});
                }),
                ElementsAre(".r.....g....", ".rrrr..gggg.", "............", "............", "............",
                            "............"));
    EXPECT_THAT(Letters([] {
                    Call("physics_particle_draw_ext", {64, 2, 1, 1, 1, 2, 90, 0x00FF00, 1});
                }),
                ElementsAre("............", ".....gg.....", ".....gg.....", ".....gg.....", "...gggg.....",
                            "............"));
}
