#include "physics/physics_game.h"
#include "physics/physics_world.h"

namespace {

// A closed basin of thin walls, 200 pixels wide with its floor at 300.
class Liquids : public PhysicsGame {
  protected:
    Liquids() {
        Start();
        MakeChain({{0, -500}, {0, 300}, {200, 300}, {200, -500}, {0, -500}});
    }
    static Value Block(uint32_t flags, uint32_t groupFlags, double x, double y, double halfWidth,
                       double halfHeight, int colour = 0xFF, double speedY = 0) {
        Call("physics_particle_group_begin", {flags, groupFlags, x, y, 0, 0, speedY, 0, colour, 1, 1, 7});
        Call("physics_particle_group_box", {halfWidth, halfHeight});
        return Call("physics_particle_group_end");
    }
    static const std::vector<LiquidParticle>& All() { return PhysicsWorld_Current()->liquid.particles; }
    // In pixels, of a group's particles between two places across.
    static b2AABB BoxOf(const Value& group, float left = -1e9f, float right = 1e9f) {
        b2AABB box{{1e9f, 1e9f}, {-1e9f, -1e9f}};
        for (const LiquidParticle& particle : All())
            if (const b2Vec2 place = 10 * particle.position;
                particle.group == group.real && place.x > left && place.x < right)
                box = {b2Min(box.lowerBound, place), b2Max(box.upperBound, place)};
        return box;
    }
    static double Ask(const std::string& what, const Value& group) {
        return Call(("physics_particle_group_get_" + what).c_str(), {group}).real;
    }
};

} // namespace

TEST_F(Liquids, APoolSettlesLevelLeaksNowhereAndLiftsALightBox) {
    const Value pool = Block(0, 0, 55, -100, 45, 100, 0xFF, 900);
    const double depth = double(All().size()) * 7.5 * 7.5 / 200;
    game->Frames(900);
    const b2AABB box = BoxOf(pool);
    EXPECT_TRUE(box.lowerBound.x > 0 && box.upperBound.x < 200 && box.upperBound.y < 300);
    for (float left = 0; left < 200; left += 40)
        EXPECT_NEAR(BoxOf(pool, left, left + 40).lowerBound.y, 300 - depth, 9) << left;
    EXPECT_LT(std::hypot(Ask("vel_x", pool), Ask("vel_y", pool)), 3);

    CInstance *light = Make(BARE, 50, 150), *heavy = Make(BARE, 150, 150);
    for (const auto& [body, density] : {std::pair(light, 0.3), std::pair(heavy, 5.0)})
        Call("physics_fixture_bind", {BoxFixture(20, 12, density), body->id});
    game->Frames(400);
    EXPECT_NEAR(light->y, 300 - depth - 5, 15) << "within one and a half drops";
    EXPECT_GT(heavy->y, 270);
    EXPECT_LT(BoxOf(pool).upperBound.y, 300);
}

TEST_F(Liquids, GetsNoEnergyFromNowhere) {
    const auto mostEnergy = [] { // of one drop, above the floor
        double most = 0;
        for (const LiquidParticle& particle : All())
            most = std::max(most, 10 * (30.0 - particle.position.y) +
                                      double(particle.velocity.LengthSquared()) / 2);
        return most;
    };
    const auto watch = [&](int frames, auto pour) {
        double most = 0;
        for (int frame = 0; frame < frames; ++frame) {
            pour(frame);
            game->Frames(1);
            most = std::max(most, mostEnergy());
        }
        return most;
    };
    for (const auto& [flags, every] : {std::pair(0, 3), std::pair(0, 1), std::pair(int(LIQUID_POWDER), 3),
                                       std::pair(int(LIQUID_SPRING), 3)}) {
        const double poured = watch(500, [&, flags = flags, every = every](int frame) {
            if (frame < 240 && frame % every == 0)
                Call("physics_particle_create", {flags, 100, 100, 0, 0, 0, 1, 0});
        });
        EXPECT_LT(poured, 1.5 * 10 * 20) << "a tap, whose drops are made within each other";
        EXPECT_LT(mostEnergy(), every == 1 ? 10 * 10 : 10 * 5) << "all lie at the bottom";
        Call("physics_particle_delete_region_box", {100, 0, 1000, 1000});
        game->Frames(1);
    }
    Block(0, 0, 60, 100, 55, 60);
    const double before = mostEnergy();
    EXPECT_LT(watch(200, [](int) {}), 1.5 * before) << "a block that falls flat";
}

TEST_F(Liquids, HoldsItsOwnWeightAndStaysBehindWallsOfDrops) {
    const Value wall = Block(LIQUID_WALL, 0, 100, 200, 99, 1);
    const Value pool = Block(0, 0, 100, -150, 95, 150);
    const double depth = double(All().size()) * 7.5 * 7.5 / 200;
    game->Frames(500);
    EXPECT_NEAR(BoxOf(pool).lowerBound.y, 200 - depth, 0.07 * depth);
    EXPECT_LT(BoxOf(pool).upperBound.y, 200);
}

TEST_F(Liquids, ElasticAndRigidGroupsKeepTheirShapeAndWallsStand) {
    const Value jelly = Block(LIQUID_ELASTIC, 0, 50, 150, 31, 31),
                brick = Block(0, LIQUID_GROUP_RIGID, 150, 150, 16, 31);
    const Value wall = Block(LIQUID_WALL, 0, 100, -200, 31, 8);
    const double spread = Ask("inertia", jelly);
    double fastestUpwards = 0;
    for (int frame = 0; frame < 400; ++frame) {
        game->Frames(1);
        fastestUpwards = std::max(fastestUpwards, -Ask("vel_y", jelly));
    }
    EXPECT_GT(fastestUpwards, 40);
    EXPECT_NEAR(Ask("inertia", jelly) / spread, 1, 0.05) << "however it has turned";
    const Value second = Block(LIQUID_ELASTIC, 0, 50, 0, 31, 31, 0xFF, 500);
    game->Frames(400);
    for (const Value& either : {jelly, second})
        EXPECT_NEAR(Ask("inertia", either) / spread, 1, 0.15) << "though one fell onto the other";
    EXPECT_NEAR(BoxOf(brick).GetExtents().x, 15, 0.5);
    EXPECT_NEAR(Ask("y", brick), 266, 1.5);
    EXPECT_NEAR(Ask("centre_y", wall), -200, 0.01);
}

TEST_F(Liquids, EachFlagHasItsEffect) {
    const auto widthAfterFall = [&](uint32_t flags) {
        const Value group = Block(flags, 0, 100, 260, 23, 31);
        game->Frames(70);
        const float width = BoxOf(group).GetExtents().x;
        Call("physics_particle_group_delete", {group});
        game->Frames(1);
        return width;
    };
    const float plain = widthAfterFall(0);
    for (uint32_t flag : {LIQUID_VISCOUS, LIQUID_SPRING, LIQUID_POWDER})
        EXPECT_LT(widthAfterFall(flag), plain - 1) << flag;

    Call("physics_particle_set_gravity_scale", {0});
    const Value drop = Block(LIQUID_TENSILE, 0, 100, -300, 46, 8);
    const double stretched = Ask("inertia", drop);
    game->Frames(240);
    EXPECT_LT(Ask("inertia", drop), 0.9 * stretched) << "it draws itself together";
    Call("physics_particle_group_delete", {drop});
    const Value red = Block(LIQUID_MIXES_COLOUR, 0, 50, 0, 1, 1),
                blue = Block(LIQUID_MIXES_COLOUR, 0, 57, 0, 1, 1, 0xFF0000);
    const Value solid = Block(LIQUID_WALL, LIQUID_GROUP_SOLID, 100, 150, 31, 31),
                inside = Block(0, 0, 110, 153, 1, 1);
    game->Frames(60);
    EXPECT_NEAR(All()[0].colour & 255, 128, 8);
    EXPECT_FALSE(BoxOf(solid).Contains(BoxOf(inside)));
}

TEST_F(Liquids, FunctionsCountDeleteAndWriteParticles) {
    const Value buffer = Call("buffer_create", {64, 1, 1}), list = Call("ds_list_create");
    Call("ds_list_add", {list, 0, 0, 60, 0, 0, 60});
    Check({
        {"physics_particle_set_gravity_scale", {0}, "undefined"},
        {"physics_particle_create", {32, 10, 20, 0, 0, 0x0000FF, 1, 5}, "0"},
        {"physics_particle_create", {0, 100, 20, 0, 0, 0, 1, 6}, "1"},
        {"physics_particle_create", {0, NAN, 20, 0, 0, 0, 1, 6}, "-1"},
        {"physics_particle_set_category_flags", {5, 64}, "undefined"},
        {"physics_particle_get_data_particle", {0, buffer, 1 | 2 | 8 | 16}, "-1"},
        {"buffer_read", {buffer, 5}, "64L"},
        {"buffer_read", {buffer, 8}, "10"},
        {"buffer_read", {buffer, 8}, "20"},
        {"buffer_read", {buffer, 5}, std::to_string(0xFFFF0000) + "L"},
        {"buffer_read", {buffer, 5}, "5L"},
        {"physics_particle_get_data", {99, 1}, "error: Illegal Buffer Index"},
        {"physics_particle_delete_region_poly", {list}, "undefined"},
        {"physics_particle_count", {}, "2"},
    });
    game->Frames(1);
    const Value first = Block(0, 0, 100, 100, 8, 8), second = Block(0, 0, 100, 200, 8, 0);
    Check({
        {"physics_particle_count", {}, "13"},
        {"physics_particle_group_get_mass", {first}, "5.0625"},
        {"physics_particle_set_density", {2}, "undefined"},
        {"physics_particle_group_get_mass", {first}, "10.125"},
        {"physics_particle_group_join", {first, second}, "undefined"},
        {"physics_particle_group_count", {first}, "12"},
        {"physics_particle_group_count", {second}, "0"},
        {"physics_particle_set_max_count", {15}, "undefined"},
        {"physics_particle_group_end", {}, "1"},
        {"physics_particle_count", {}, "15"},
        {"physics_particle_group_count", {1}, "2"},
        {"physics_particle_delete_region_circle", {100, 200, 20}, "undefined"},
        {"physics_particle_delete_region_box", {100, 20, 5, 5}, "undefined"},
        {"physics_particle_group_polygon", {}, "undefined"},
        {"physics_particle_group_end", {}, "-1"},
    });
    game->Frames(1);
    EXPECT_EQ(All().size(), 9u);
    Check({{"physics_particle_group_count", {first}, "9"}});
}
