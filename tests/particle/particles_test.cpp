// Particles as game code makes them, in little games.
#include <gmock/gmock.h>

#include "core/time/game_speed.h"
#include "particle/particle_systems.h"
#include "room/layers/layers.h"
#include "room/live_room.h"
#include "support/function_cases.h"
#include "support/played_game.h"
#include "value/random.h"

using testing::ElementsAre;

namespace {

packer::GameBuilder TwoRooms() {
    packer::GameBuilder game;
    game.rooms = {
        {.name = "first", .layers = {{.name = "Smoke", .depth = 30}, {.name = "Fire", .depth = 70}}},
        {.name = "second", .layers = {{.name = "Fire", .depth = 5}}}};
    return game;
}

class Particles : public testing::Test {
  protected:
    const std::vector<Particle>& All() const { return ParticleSystem_Get(int(system.real))->particles; }
    void Update(int times = 1) {
        for (; times > 0; --times)
            Call("part_system_update", {system});
    }
    static std::string PlaceOf(const Value& id) {
        const RoomLayer* layer =
            Layer_FindByID(Room_Current(), int(Call("part_system_get_layer", {id}).real));
        return layer ? layer->name + "@" + std::to_string(layer->depth) : "nowhere";
    }

    PlayedGame game{TwoRooms()};
    Value system = Call("part_system_create");
    Value type = Call("part_type_create");
};

} // namespace

TEST_F(Particles, IdsAreReusedAndWrongOnesAreHarmless) {
    Check({
        {"part_type_create", {}, "1"},
        {"part_type_destroy", {0}, "undefined"},
        {"part_type_exists", {0}, "0"},
        {"part_type_size", {0, 1, 1, 0, 0}, "undefined"},
        {"part_type_size",
         {0, 1, UNDEFINED, 0, 0},
         "error: part_type_size argument 3 incorrect type (undefined) expecting a Number (WZGF)"},
        {"part_particles_create", {0, 0, 0, 0, 5}, "undefined"},
        {"part_particles_count", {0}, "0"},
        {"part_type_create", {}, "0"},
        {"part_system_exists", {99999}, "0"},
        {"part_particles_count", {-1}, "0"},
        {"part_system_create_layer", {"Missing", true}, "-1"},
        {"part_system_get_layer", {1}, "-1"},
        {"part_emitter_create", {1}, "-1"},
        {"part_emitter_create", {0}, "0"},
        {"part_emitter_create", {0}, "1"},
        {"part_emitter_destroy", {0, 0}, "undefined"},
        {"part_emitter_stream", {0, 0, 0, 5}, "undefined"},
        {"part_emitter_create", {0}, "0"}, // without that stream
        {"part_emitter_stream", {0, 1, 0, 3}, "undefined"},
        {"part_system_update", {0}, "undefined"},
        {"part_particles_count", {0}, "3"},
        {"part_system_clear", {0}, "undefined"},
        {"part_emitter_exists", {0, 1}, "0"},
        {"part_particles_count", {0}, "0"},
    });
}

TEST_F(Particles, MoveAndChangeOverTheirLife) {
    Call("part_type_life", {type, 4, 4});
    Call("part_type_speed", {type, 3, 3, 0, 0});
    Call("part_type_gravity", {type, 2, 270});
    Call("part_type_size", {type, 0.4, 0.3, -0.25, 0});
    Call("part_type_colour3", {type, 0x000000, 0x0000C8, 0x64FFC8});
    Call("part_type_alpha2", {type, 0.8, 0});
    Call("part_particles_create_colour", {system, 10, 20, type, 0x123456, 1});
    EXPECT_EQ(All()[0].colour, 0x123456u);
    const struct {
        float x, y, size, alpha;
        uint32_t colour;
    } steps[] = {{13, 22, 0.15f, 0.6f, 0x000064}, {16, 26, 0, 0.4f, 0x0000C8}, {19, 32, 0, 0.2f, 0x3280C8}};
    for (const auto& step : steps) {
        game.Frames(1);
        EXPECT_NEAR(All()[0].x, step.x, 1e-3);
        EXPECT_NEAR(All()[0].y, step.y, 1e-3);
        EXPECT_NEAR(All()[0].size, step.size, 1e-5);
        EXPECT_NEAR(All()[0].alpha, step.alpha, 1e-5);
        EXPECT_EQ(All()[0].colour, step.colour);
    }
    EXPECT_NEAR(All()[0].heading.Degrees(), 296.565, 1e-2);
    Call("part_system_automatic_update", {system, false});
    game.Frames(1);
    EXPECT_EQ(All().size(), 1u);
    Update();
    EXPECT_TRUE(All().empty());
}

TEST_F(Particles, DrawTheirChancesInAFixedOrder) {
    Call("part_type_speed", {type, 0, 10, 0, 0});
    Call("part_type_orientation", {type, 0, 360, 0, 0, false});
    Call("part_type_life", {type, 10, 20});
    Call("part_type_colour_rgb", {type, 0, 255, 7, 7, 0, 255});
    Call("part_type_size", {type, 1, 2, 0, 0});
    Random_SetSeed(5);
    Call("part_particles_create", {system, 0, 0, type, 1});
    Random_SetSeed(5);
    const Particle& born = All()[0];
    EXPECT_FLOAT_EQ(born.speed, Random_Real(10));
    EXPECT_FLOAT_EQ(born.orientation, Random_Real(360));
    EXPECT_EQ(born.life, 10 + int(Random_Real(10)));
    EXPECT_EQ(born.colour & 0xFFFF, 0x700 | uint32_t(Random_Real(255)));
    EXPECT_EQ(born.colour >> 16, uint32_t(Random_Real(255)));
    EXPECT_FLOAT_EQ(born.size, 1 + Random_Real(1));
    EXPECT_EQ(born.wigglePhase, int(Random_Int(100000)));
}

TEST_F(Particles, SpawnOthers) {
    const Value spark = Call("part_type_create");
    Call("part_type_life", {type, 2, 2});
    Call("part_type_step", {type, 1, spark});
    Call("part_type_death", {type, 2, spark});
    Call("part_particles_create", {system, 0, 0, type, 1});
    Update(2);
    std::vector<int> ages;
    for (const Particle& particle : All())
        ages.push_back(particle.age);
    EXPECT_THAT(ages, ElementsAre(2, 1, 1));

    for (const char* setter : {"part_type_step", "part_type_death"}) {
        Call("part_particles_clear", {system});
        Call("part_type_clear", {type});
        Call("part_type_life", {type, 2, 2});
        Call(setter, {type, -4, spark});
        Random_SetSeed(1);
        Call("part_particles_create", {system, 0, 0, type, 4000});
        Update(2);
        EXPECT_NEAR(double(All().size()), 1000, 100) << setter;
    }

    Call("part_type_step", {type, 1, type});
    Call("part_particles_create", {system, 0, 0, type, 1});
    Check(
        {{"part_system_update", {system}, "error: Error: a particle cannot spawn another of the same type"}});
}

TEST_F(Particles, ThatDieAtOnceAndLeaveTheirOwnKindComeToAnEnd) {
    Call("part_type_life", {type, 1, 1});
    Call("part_type_death", {type, 2, type});
    Call("part_particles_create", {system, 0, 0, type, 1});
    Update();
    EXPECT_TRUE(All().empty());
}

TEST_F(Particles, AskedForByTheBillionNeitherFillTheMemoryNorTheLog) {
    const Value emitter = Call("part_emitter_create", {system});
    testing::internal::CaptureStdout();
    Call("part_emitter_burst", {system, emitter, 99, INT32_MAX});
    Call("part_particles_create", {system, 0, 0, type, INT32_MAX});
    Call("part_emitter_burst", {system, emitter, type, INT32_MAX});
    EXPECT_EQ(testing::internal::GetCapturedStdout().substr(0, 200),
              "part_particles_create :: particle type does not exist!\n"
              "A particle system holds at most 2097152 particles\n");
    EXPECT_EQ(All().size(), 2097152);
}

TEST_F(Particles, AreEmittedWithinTheRegion) {
    const struct {
        EmitterShape shape;
        EmitterDistribution distribution;
        bool (*inside)(float x, float y);
        double nearMiddle; // the share that lies less than half way out, across
    } cases[] = {
        {EMITTER_RECTANGLE, EMITTER_LINEAR, [](float x, float y) { return std::abs(y) <= 1; }, 0.5},
        {EMITTER_RECTANGLE, EMITTER_GAUSSIAN, [](float x, float y) { return std::abs(x) <= 1; }, 0.87},
        {EMITTER_RECTANGLE, EMITTER_INVERSE_GAUSSIAN, [](float x, float y) { return std::abs(x) <= 1; },
         0.32},
        {EMITTER_ELLIPSE, EMITTER_LINEAR, [](float x, float y) { return x * x + y * y <= 1.001f; }, 0.61},
        {EMITTER_DIAMOND, EMITTER_LINEAR,
         [](float x, float y) { return std::abs(x) + std::abs(y) <= 1.001f; }, 0.75},
        {EMITTER_LINE, EMITTER_INVERSE_GAUSSIAN, [](float x, float y) { return x == y; }, 0.13},
    };
    const Value emitter = Call("part_emitter_create", {system});
    Random_SetSeed(1);
    for (const auto& one : cases) {
        Call("part_particles_clear", {system});
        Call("part_emitter_region", {system, emitter, -1, 1, -1, 1, int(one.shape), int(one.distribution)});
        Call("part_emitter_burst", {system, emitter, type, 4000});
        EXPECT_EQ(std::ranges::count_if(All(), [&](const Particle& p) { return one.inside(p.x, p.y); }),
                  4000);
        const auto near =
            std::ranges::count_if(All(), [](const Particle& p) { return std::abs(p.x) < 0.5f; });
        EXPECT_NEAR(near / 4000.0, one.nearMiddle, 0.03) << one.shape << " " << one.distribution;
    }
}

TEST_F(Particles, SystemsKeepTheirLayersFromRoomToRoom) {
    const Value smoke = Call("part_system_create_layer", {"Smoke", true});
    const Value fire = Call("part_system_create_layer", {"Smoke", true});
    const Value bound = Call("part_system_create_layer", {"Fire"});
    Call("part_system_layer", {fire, "fire"});
    Call("part_system_depth", {system, -8.5});
    EXPECT_EQ(PlaceOf(system), "@0");
    game.Frames(1);
    EXPECT_THAT((std::vector{PlaceOf(system), PlaceOf(smoke), PlaceOf(fire), PlaceOf(bound)}),
                ElementsAre("@-8", "Smoke@30", "Fire@70", "Fire@70"));

    Call("part_particles_create", {smoke, 0, 0, type, 3});
    Call("effect_create_above", {1, 0, 0, 0, 0});
    Call("room_goto", {1});
    game.Frames(1);
    EXPECT_THAT((std::vector{PlaceOf(system), PlaceOf(smoke), PlaceOf(fire), PlaceOf(4), PlaceOf(5)}),
                ElementsAre("@-8", "Smoke@30", "Fire@5", "@50", "@-15000"));
    Check({{"part_system_exists", {bound}, "0"},
           {"part_particles_count", {smoke}, "3"},
           {"part_particles_count", {5}, "0"}});
    Call("part_system_clear", {fire});
    EXPECT_EQ(PlaceOf(fire), "@0");
}

TEST_F(Particles, EffectsFollowTheSpeedOfTheGame) {
    const struct {
        int framesLastSecond;
        float factor;
        int longestLife;
    } cases[] = {{60, 0.5f, 30}, {40, 0.75f, 20}, {30, 1, 15}};
    for (const auto& one : cases) {
        Run_FramesLastSecond = one.framesLastSecond;
        Call("effect_clear");
        Call("effect_create_below", {0, 5, 6, 0, 0xFF});
        const std::vector<Particle>& made = ParticleSystem_Get(1)->particles;
        ASSERT_EQ(made.size(), 21u);
        EXPECT_EQ(made.front().speed, 2 * one.factor);
        EXPECT_EQ(made.front().colour, 0xFFu);
        EXPECT_EQ(made.back().life, one.longestLife);
        EXPECT_EQ(made.back().colour, 0u);
    }
    Check({{"part_type_create", {}, "36"},
           {"part_type_destroy", {1}, "undefined"}, // the flames
           {"effect_create_above", {0, 0, 0, 0, 0}, "undefined"},
           {"effect_create_above", {12, 0, 0, 0, 0}, "undefined"},
           {"part_particles_count", {2}, "1"}});
}
