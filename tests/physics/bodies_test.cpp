#include <random>
#include <ranges>

#include "physics/checked_values.h"
#include "physics/joints.h"
#include "physics/physics.h"
#include "physics/physics_game.h"
#include "room/live_room.h"
#include "script/builtin_functions.h"

using testing::DoubleNear;

namespace {

const std::string NO_WORLD = "The current room does not have a physics world representation";

class Bodies : public PhysicsGame {};

class Joints : public PhysicsGame {
  protected:
    Joints() { Start(); }
    static Value Hinge(CInstance* first, CInstance* second, double x, double y, double motorSpeed = 0) {
        return Call("physics_joint_revolute_create",
                    {first->id, second->id, x, y, -45, 45, false, 1000, motorSpeed, motorSpeed != 0, false});
    }
    static double Read(const Value& joint, int code) {
        return Call("physics_joint_get_value", {joint, code}).real;
    }
};

} // namespace

TEST_F(Bodies, AStackComesToRestAndWhatHasNoEventFallsThrough) {
    Start();
    std::vector<CInstance*> stack;
    for (int level = 0; level < 8; ++level)
        stack.push_back(Make(BOX, 100, 378 - 21.0f * level));
    CInstance* ghost = Make(GHOST, 300, 300);
    game->Frames(1);
    Make(GROUND, 0, 400); // its category comes later than theirs
    game->Frames(300);
    for (int level = 0; level < 8; ++level) {
        EXPECT_NEAR(stack[level]->x, 100, 1);
        EXPECT_NEAR(stack[level]->y, 380 - 20 * level, 1.5);
        EXPECT_EQ(Get(stack[level], "phy_sleeping"), 1);
    }
    EXPECT_NEAR(ghost->y, 300 + 100 * 5 * 5 / 2.0, 20);
}

TEST_F(Bodies, AFrameSimulatesItsOwnTimeAtAnyUpdateSpeed) {
    Start();
    for (int speed : {30, 60, 90, 600, 0}) {
        CInstance* body = Make(GHOST, 0, 0);
        Call("physics_world_update_speed", {speed});
        CallAs(body, "physics_apply_force", {0, 0, 24, 0});
        game->Frames(2);
        EXPECT_NEAR(Get(body, "phy_linear_velocity_y"), speed ? 100 / 30.0 : 0, 1e-3) << speed;
        EXPECT_NEAR(Get(body, "phy_linear_velocity_x"), speed ? 1 : 0, 1e-3) << "a force lasts for one frame";
    }
}

TEST_F(Bodies, CollisionEventsComeOnceAFrameAndKnowTheirContact) {
    Start(Describe(NoteValue("self.phy_collision_points") +
                   "push.e 3\npush.v self.phy_col_normal_y[]\ncall.i abs 1\npop.v.v global.normal\n"));
    Call("physics_world_update_speed", {120});
    Make(GROUND, 0, 400);
    CInstance* box = Make(BOX, 100, 380);
    EXPECT_EQ(game->FrameNotes(), "ground 4") << "two corners in each of two steps";
    EXPECT_EQ(Show(GlobalObject->GetVarByName("normal")), "1");
    EXPECT_EQ(Get(box, "phy_collision_points"), 0);
    EXPECT_THROW(Get(box, "phy_collision_x"), WZZVLException);
    Call("physics_pause_enable", {true});
    EXPECT_EQ(game->FrameNotes(), "");
}

TEST_F(Bodies, SleepersNoticeWhatHappensToAStaticBody) {
    struct Place {
        CInstance *ground, *wall;
        void Add(const Value& fixture) const {
            Call("physics_fixture_bind_ext", {fixture, ground->id, 100, -20});
        }
    };
    const struct {
        const char* deed;
        void (*run)(const Place&);
        bool wakes;
    } cases[] = {
        {"sinks", [](const Place& at) { Set(at.ground, "phy_position_y", 401); }, true},
        {"turns", [](const Place& at) { Set(at.ground, "phy_rotation", 1); }, true},
        {"goes", [](const Place& at) { Call("instance_destroy", {at.ground->id}); }, true},
        {"comes", [](const Place& at) { Set(at.wall, "phy_position_x", 0); }, true},
        {"is made", [](const Place&) { Make(GROUND, 0, 380); }, true},
        {"grows", [](const Place& at) { at.Add(BoxFixture(10, 10, 0)); }, true},
        {"is put to its own place",
         [](const Place& at) {
             Set(at.ground, "phy_position_x", at.ground->x);
             Set(at.ground, "phy_rotation", -at.ground->image_angle);
         },
         false},
        {"gets a sensor",
         [](const Place& at) {
             const Value fixture = BoxFixture(10, 10, 0);
             Call("physics_fixture_set_sensor", {fixture, true});
             at.Add(fixture);
         },
         false},
    };
    packer::GameBuilder description = Describe();
    description.objects[BOX].physics->awake = false;
    Start(description);
    for (const auto& c : cases) {
        Call("room_restart");
        game->Frames(1);
        const Place place = {Make(GROUND, 0.7f, 400), Make(GROUND, 5000, 380)};
        Set(place.ground, "phy_rotation", 0.3);
        CInstance* box = Make(BOX, 100, 380.5f);
        game->Frames(1);
        ASSERT_EQ(Get(box, "phy_sleeping"), 1);
        c.run(place);
        game->Frames(1);
        EXPECT_EQ(Get(box, "phy_sleeping"), !c.wakes) << c.deed;
    }
}

TEST_F(Bodies, SleepersAreTouchedWithoutHearingOfIt) {
    Start(Describe(Note("box")));
    const int ground = Make(GROUND, 0, 400)->id, box = Make(BOX, 100, 380)->id;
    for (const auto& [sleeper, notes] : {std::pair{box, "ground"}, {ground, "box"}}) {
        Call("instance_deactivate_object", {sleeper});
        EXPECT_EQ(game->FrameNotes(), notes);
        Call("instance_activate_all");
    }
}

TEST_F(Bodies, SleepOnUntilTheirMassesReallyChange) {
    packer::GameBuilder description = Describe();
    description.objects[BOX].physics->awake = false;
    Start(description);
    CInstance* icicle = Make(BOX, 100, 100);
    for (const auto& [mass, sleeps] : {std::pair{5, 1}, {5, 1}, {9, 0}}) {
        CallAs(icicle, "physics_set_density", {0, 0.7}); // which alone wakes nobody
        CallAs(icicle, "physics_mass_properties", {mass, 3.3, 0, 100});
        EXPECT_EQ(Get(icicle, "phy_sleeping"), sleeps) << mass;
        game->Frames(1);
    }
}

TEST_F(Bodies, AreNotLeftInTheGroundWhenTheyGrowAndKeepTheirMasses) {
    Start();
    Make(GROUND, 0, 400);
    CInstance* box = Make(BOX, 100, 380);
    const auto setMasses = [&] { CallAs(box, "physics_mass_properties", {5, 0, 0, 100}); };
    setMasses();
    game->Frames(100);
    ASSERT_EQ(Get(box, "phy_sleeping"), 1);
    Call("physics_fixture_bind", {BoxFixture(5, 20, 1), box->id});
    setMasses();
    game->Frames(100);
    EXPECT_NEAR(box->y, 370, 1);
}

TEST_F(Bodies, ForcesOfAPauseEndWithTheirFrame) {
    Start();
    Call("physics_world_gravity", {0, 0});
    CInstance* body = Make(GHOST, 0, 0);
    Call("physics_pause_enable", {true});
    for (int frame = 0; frame < 10; ++frame) {
        CallAs(body, "physics_apply_force", {0, 0, 24, 0});
        game->Frames(1);
    }
    CallAs(body, "physics_apply_impulse", {0, 0, 0, 4});
    Call("physics_pause_enable", {false});
    game->Frames(1);
    EXPECT_EQ(Get(body, "phy_linear_velocity_x"), 0);
    EXPECT_NEAR(Get(body, "phy_linear_velocity_y"), 10, 1e-3);
}

TEST_F(Bodies, CollisionEventsMayTakeAnyBodyAway) {
    for (const char* deed :
         {"push.e 0\nconv.i.v\ncall.i instance_destroy 1\npopz.v\n",
          "push.e 0\nconv.i.v\npush.e 4\nconv.i.v\ncall.i instance_change 2\npopz.v\n",
          "push.e 0\nconv.i.v\npush.e -3\nconv.i.v\ncall.i physics_remove_fixture 2\npopz.v\n"}) {
        Start(Describe(deed + NoteValue("self.phy_collision_points")));
        Make(GROUND, 0, 400);
        for (int i = 0; i < 4; ++i)
            Make(BOX, 100 + 19.0f * i, 380);
        EXPECT_THAT(game->FrameNotes(), testing::HasSubstr("ground"));
        EXPECT_EQ(game->FrameNotes(5), "") << deed;
        game.reset();
    }
}

TEST_F(Bodies, VariablesConvertAndRefuse) {
    Start();
    CInstance *ball = Make(BALL, 30, 50), *ground = Make(GROUND, 0, 400), *bare = Make(BARE, 0, 0);
    EXPECT_NEAR(Get(ball, "phy_position_x"), 34, 1e-4) << "the body's origin is the circle's centre";
    EXPECT_NEAR(Get(ball, "phy_mass"), 0.5 * 3.14159 * 0.64, 1e-4);
    EXPECT_NEAR(Get(Make(BOX, 0, 0), "phy_inertia"), 2 * 8 / 12.0, 1e-4);
    Call("physics_world_gravity", {0, 0});
    Set(ball, "phy_rotation", 90);
    Set(ball, "phy_position_x", NAN);
    Set(ground, "phy_speed_x", 3);
    game->Frames(1);
    EXPECT_THAT((std::array<double, 3>{ball->x, ball->y, ball->image_angle}),
                testing::Pointwise(DoubleNear(1e-3), {34, 46, -90}));
    EXPECT_EQ(Get(ground, "phy_kinematic"), 1);
    EXPECT_NEAR(ground->x, 3, 1e-4);
    EXPECT_NEAR(Get(ground, "phy_linear_velocity_x"), 180, 1e-3);
    EXPECT_EQ(Get(ground, "phy_position_xprevious"), 0);
    EXPECT_TRUE(std::isnan(Get(bare, "phy_rotation")));
    EXPECT_EQ(Set(bare, "phy_rotation", 1),
              "Can not set the physics property for object \"bare\", as physics have "
              "not been enabled for this object.");
    PhysicsAssert_Install();
    EXPECT_EQ(Set(ball, "phy_position_x", NAN), "IsValid(length) ");
}

TEST_F(Bodies, AMirroredBallIsAsRound) {
    Start();
    CInstance* ball = Make(BALL, 30, 50);
    for (const auto& [xScale, yScale, centre] : {std::array{-1, 1, 26}, {1, -1, 34}, {-1, -1, 26}}) {
        ball->SetImageXScale(float(xScale));
        ball->SetImageYScale(float(yScale));
        CInstance_ResetPhysics(*ball, *Room_Current());
        EXPECT_NEAR(Get(ball, "phy_com_x"), centre, 1e-4);
        EXPECT_NEAR(Get(ball, "phy_mass"), 0.5 * 3.14159 * 0.64, 1e-4);
    }
    ball->SetImageXScale(2);
    EXPECT_THROW(CInstance_ResetPhysics(*ball, *Room_Current()), WZZVLException);
}

TEST_F(Bodies, FunctionsCheckWhatTheyWorkOn) {
    Start();
    CInstance *bare = Make(BARE, 0, 0), *second = Make(BARE, 100, 0);
    Check({
        {"physics_fixture_create", {}, "1"},
        {"physics_fixture_set_density", {2, 1}, "error: The physics fixture does not exist"},
        {"physics_fixture_bind", {1, bare->id}, "error: No fixture shape data present for bare\n"},
        {"physics_fixture_add_point",
         {1, 0, 0},
         "error: physics_fixture_add_point called without shape having been set"},
        {"physics_fixture_set_polygon_shape", {1}, "undefined"},
        {"physics_fixture_add_point", {1, 0, 0}, "undefined"},
        {"physics_fixture_add_point", {1, 10, 10}, "undefined"},
        {"physics_fixture_bind", {1, bare->id}, "error: Too few vertices in polygon shape fixture for bare"},
        {"physics_fixture_add_point",
         {1, 10, 0},
         "error: ERROR: The polygon shape for fixture 1 is concave or ordered anti-clockwise"},
        {"physics_fixture_set_circle_shape", {1, 10}, "undefined"},
        {"physics_fixture_add_point",
         {1, 0, 0},
         "error: The fixture must be a polygon shape, convex, ordered clockwise and have no more than 8 "
         "points"},
        {"physics_fixture_set_density", {1, 2}, "undefined"},
        {"physics_fixture_bind", {1, int(BOX)}, "-1"},
        {"physics_fixture_bind", {1, int(BARE)}, "0"},
        {"physics_fixture_bind_ext", {1, bare->id, 40, 0}, "1"},
        {"physics_apply_torque",
         {1},
         "error: The instance does not have an associated physics representation"},
    });
    EXPECT_NEAR(Get(bare, "phy_com_x"), 20, 1e-4);
    EXPECT_EQ(CallAs(bare, "physics_test_overlap", {41, 0, 0, second->id}), "1");
    EXPECT_EQ(CallAs(bare, "physics_test_overlap", {41, 0, 90, second->id}), "0");
    EXPECT_EQ(CallAs(bare, "physics_set_density", {1, 6}), "0");
    EXPECT_NEAR(Get(bare, "phy_com_x"), 30, 1e-4);
    CallAs(bare, "physics_set_friction", {0, -1});
    EXPECT_EQ(CallAs(bare, "physics_get_friction", {0}) + CallAs(bare, "physics_get_density", {1}), "06");
    Check({{"physics_remove_fixture", {bare->id, 1}, "1"}, {"physics_remove_fixture", {bare->id, 1}, "0"}});
    EXPECT_EQ(Get(bare, "phy_com_x"), 0);

    Call("room_goto", {2});
    game->Frames(1);
    Check({
        {"physics_world_gravity", {0, 0}, "error: " + NO_WORLD},
        {"physics_pause_enable", {true}, "error: physics_pause_enable() " + NO_WORLD},
        {"physics_particle_get_radius", {}, "error: physics_particle_radius() " + NO_WORLD},
        {"physics_fixture_bind",
         {1, -3},
         "error: Cannot bind a fixture if no physics world exists for the current room"},
        {"physics_world_create", {0.5}, "undefined"},
        {"physics_particle_get_radius", {}, "1"},
    });
}

TEST_F(Bodies, AChainIsOneFixtureAndSolidFromBothSides) {
    Start();
    CInstance* there = MakeChain({{0, 100}, {50, 100}, {100, 100}});
    MakeChain({{300, 100}, {250, 100}, {200, 100}});
    CInstance *first = Make(BALL, 46, 80), *second = Make(BALL, 246, 80);
    game->Frames(90);
    EXPECT_NEAR(first->y, 92, 0.5);
    EXPECT_NEAR(second->y, 92, 0.5);
    Check({{"physics_remove_fixture", {there->id, 0}, "1"}});
    game->Frames(60);
    EXPECT_GT(first->y, 120);
}

TEST_F(Bodies, NothingStumblesOverTheJointsOfAChain) {
    Start();
    std::vector<std::pair<double, double>> points;
    for (int i = 0; i <= 100; ++i)
        points.push_back({8 * i, 100});
    MakeChain(points);
    for (int direction : {1, -1}) { // by which edge a joint is met first
        CInstance* ball = Make(BALL, direction > 0 ? 50 : 750, 91);
        CallAs(ball, "physics_set_friction", {0, 0});
        Set(ball, "phy_linear_damping", 0);
        Set(ball, "phy_linear_velocity_x", 600 * direction);
        float highest = 91;
        for (int frame = 0; frame < 60; ++frame) {
            game->Frames(1);
            highest = std::min(highest, ball->y);
        }
        EXPECT_GT(highest, 90.5);
        EXPECT_NEAR(Get(ball, "phy_linear_velocity_x"), 600 * direction, 1);
    }
}

TEST_F(Bodies, FollowPathsUnlessTheyAreDynamic) {
    packer::GameBuilder description = Describe();
    description.paths = {{.name = "rail", .points = {{0, 0}, {30, 0}}, .closed = false}};
    description.objects[GROUND].events.push_back({"Other 8", Note("end")});
    description.objects[BALL].physics->density = 0;
    Start(description);
    Call("physics_world_gravity", {0, 0});
    CInstance *lift = Make(GROUND, 0, 400), *loose = Make(GHOST, 0, 0), *bare = Make(BARE, 0, 0);
    CInstance* saw = Make(BALL, 0, 0); // whose body's origin is elsewhere
    Set(saw, "phy_rotation", 90);
    for (CInstance* instance : {lift, loose, bare, saw})
        CallAs(instance, "path_start", {0, 10, 0, false});
    Set(bare, "vspeed", 5);
    EXPECT_EQ(game->FrameNotes(2), "");
    EXPECT_THAT((std::array<double, 5>{lift->x, Get(lift, "phy_position_x"), loose->x, bare->x, bare->y}),
                testing::Pointwise(DoubleNear(1e-3), {20, 20, 0, 20, 0}));
    EXPECT_THAT((std::array{saw->x, saw->y}), testing::Pointwise(DoubleNear(1e-3), {20, 0}));
    Call("physics_pause_enable", {true});
    EXPECT_EQ(game->FrameNotes(3), "end") << "paths go on in a pause";
    EXPECT_NEAR(Get(lift, "phy_position_x"), 30, 1e-3);
}

TEST_F(Bodies, RestWithAPersistentRoomAndTravelWithoutTheirJoints) {
    packer::GameBuilder description = Describe();
    description.rooms[0].persistent = description.objects[GHOST].persistent = true;
    Start(description);
    Call("physics_world_gravity", {0, 0});
    CInstance *carried = Make(GHOST, 0, 0), *sleeper = Make(BOX, 50, 0), *resting = Make(BOX, 100, 0);
    CInstance* ship = Make(BARE, 0, 200);
    Call("physics_fixture_bind", {BoxFixture(10, 10, 1), ship->id});
    Set(ship, "phy_linear_velocity_x", 60);
    const auto join = [&](CInstance* first) {
        return Call("physics_joint_distance_create", {first->id, resting->id, 50, 0, 100, 0, false});
    };
    const Value tow = join(carried), rod = join(sleeper);
    Call("instance_deactivate_object", {sleeper->id});
    for (int room : {1, 2, 0}) {
        Call("room_goto", {room});
        game->Frames(1);
        EXPECT_EQ(carried->physicsObject != nullptr, room != 2);
        Check({{"physics_joint_get_value", {tow, 0}, "error: A joint does not exist"}});
        EXPECT_NE(Joint_FindById(int(rod.real)), nullptr);
    }
    EXPECT_EQ(Get(sleeper, "phy_dynamic") + Get(resting, "phy_dynamic"), 2);
    const float x = ship->x;
    game->Frames(10);
    EXPECT_NEAR(ship->x - x, 10, 1e-2);
    for (const char* end : {"game_restart", "game_end"}) {
        Call("room_goto", {2});
        game->Frames(1);
        Call(end);
        game->Frames(2);
    }
    EXPECT_EQ(Joint_FindById(int(rod.real)), nullptr);
}

// As games do that were written when a rest took both away.
TEST_F(Bodies, WhatRoomStartBindsAndJoinsAgainIsThereOnce) {
    const auto call = [](const std::string& function, std::vector<int> arguments) {
        std::string code;
        for (int argument : std::views::reverse(arguments))
            code += "push.e " + std::to_string(argument) + "\nconv.i.v\n";
        return code + "call.i " + function + " " + std::to_string(arguments.size()) + "\npopz.v\n";
    };
    packer::GameBuilder description = Describe();
    description.rooms[0].persistent = true;
    description.objects[BARE].events.push_back(
        {"Other 4", call("physics_fixture_bind", {1, -1}) + call("physics_fixture_bind", {1, -1}) +
                        call("physics_joint_distance_create", {-1, BOX, 0, 0, 0, 50, 0})});
    Start(description);
    const Value fixture = BoxFixture(10, 10, 1);
    CInstance *bare = Make(BARE, 0, 0), *box = Make(BOX, 0, 50), *ball = Make(BALL, 50, 0);
    for (int i = 0; i < 2; ++i)
        Call("physics_fixture_bind", {fixture, bare->id});
    const double mass = Get(bare, "phy_mass"), boxMass = Get(box, "phy_mass");
    const auto join = [&](CInstance* other) {
        return int(Call("physics_joint_distance_create", {bare->id, other->id, 0, 0, 50, 50, false}).real);
    };
    const int made = join(box), other = join(ball);
    for (int visit = 1; visit < 3; ++visit) {
        for (int room : {2, 0}) {
            Call("room_goto", {room});
            game->Frames(1);
        }
        EXPECT_EQ(Get(bare, "phy_mass"), mass);
        EXPECT_EQ(Get(box, "phy_mass"), boxMass);
        EXPECT_EQ(Joint_FindById(made), nullptr);
        EXPECT_NE(Joint_FindById(other), nullptr);
        EXPECT_NE(Joint_FindById(other + visit), nullptr);
        EXPECT_EQ(Joint_FindById(other + visit - 1) != nullptr, visit == 1);
    }
}

// The library ends the program on much that it does not like.
TEST_F(Bodies, NoValueEndsTheProgram) {
    Start();
    const double odd[] = {0,   0,   1,    1,     2,   3,    5,    -1,   0.5, 8,       20,
                          -30, 100, 1e-3, 1e-20, 1e5, -1e6, 9e11, 1e30, NAN, INFINITY};
    const char* variables[] = {"phy_rotation",   "phy_angular_velocity", "phy_linear_damping",
                               "phy_bullet",     "phy_fixed_rotation",   "phy_active",
                               "phy_position_x", "phy_speed_y"};
    std::vector<const BuiltinFunction*> functions;
    for (const BuiltinFunction& function : BuiltinFunctions)
        if (function.name.starts_with("physics_") && !function.name.starts_with("physics_world_update") &&
            function.name != "physics_pause_enable" && function.name != "physics_particle_group_end")
            functions.push_back(&function);
    std::mt19937 random(GTEST_FLAG_GET(shuffle) ? testing::UnitTest::GetInstance()->random_seed() : 6);
    const auto any = [&](const auto& choices) { return choices[random() % std::size(choices)]; };
    for (int round = 0; round < 40; ++round) {
        Call("room_goto", {round % 2});
        game->Frames(1);
        std::vector<CInstance*> crowd;
        for (Kind kind : {BOX, BOX, BALL, BALL, GROUND, BARE, BARE})
            crowd.push_back(Make(kind, float(random() % 40), float(random() % 40)));
        const std::vector<double> fixtures = {Call("physics_fixture_create").real, BoxFixture(5, 5, 1).real};
        std::vector<double> joints = {0};
        for (int call = 0; call < 600; ++call) {
            const BuiltinFunction& function = *any(functions);
            std::vector<Value> arguments;
            for (int i = 0; i < 13; ++i)
                arguments.push_back(random() % 4 ? odd[random() % 13] : any(odd));
            const bool joins =
                function.name.starts_with("physics_joint") && function.name.ends_with("create");
            if (function.name.starts_with("physics_fixture")) arguments[0] = any(fixtures);
            if (function.name.starts_with("physics_fixture_bind") || joins) arguments[1] = any(crowd)->id;
            if (function.name.starts_with("physics_joint"))
                arguments[0] = joins ? any(crowd)->id : any(joints);
            if (function.name.ends_with("_value")) arguments[1] = int(random() % 25);
            if (function.name.ends_with("gear_create"))
                arguments[2] = any(joints), arguments[3] = any(joints);
            const std::string answer = CallAs(any(crowd), function.name.c_str(), arguments);
            if (joins && std::isdigit(answer[0])) joints.push_back(std::stod(answer));
            if (call % 5 == 0) Set(any(crowd), any(variables), any(odd));
            if (call % 10 == 0) game->Frames(1);
        }
    }
}

TEST_F(Joints, ABridgeHolds) {
    CInstance* bank = Make(GROUND, 0, 1000);
    std::vector<CInstance*> planks;
    for (int i = 0; i < 10; ++i) {
        planks.push_back(Make(GHOST, 110 + 20.0f * i, 100));
        Hinge(i ? planks[i - 1] : bank, planks[i], 100 + 20 * i, 100);
    }
    const Value last = Hinge(planks.back(), bank, 300, 100);
    game->Frames(240);
    EXPECT_THAT(planks[5]->y, testing::AllOf(testing::Gt(100), testing::Lt(115)));
    Call("physics_joint_delete", {last});
    game->Frames(120);
    EXPECT_GT(planks.back()->y, 200);
}

TEST_F(Joints, AMotorTurnsAWheelAndAGearTheNextOne) {
    CInstance *frame = Make(GROUND, 0, 1000), *first = Make(GHOST, 0, 0), *second = Make(GHOST, 50, 0);
    const Value motor = Hinge(frame, first, 0, 0, 2), idle = Hinge(frame, second, 50, 0);
    const Value gear = Call("physics_joint_gear_create", {first->id, second->id, motor, idle, 2});
    game->Frames(60);
    EXPECT_NEAR(Read(motor, 8), 2, 0.05);
    EXPECT_NEAR(Read(idle, 8), -1, 0.05);
    EXPECT_NEAR(first->image_angle, -114.6, 3);
    Call("instance_destroy", {frame->id});
    game->Frames(2);
    Check({{"physics_joint_enable_motor", {gear, true}, "error: A joint does not exist"}});
}

TEST_F(Joints, MotorsLeaveTheirLimitsAsSoonAsTheyTurnRound) {
    CInstance *frame = Make(GROUND, 0, 1000), *lift = Make(GHOST, 100, 0);
    const Value rail = Call("physics_joint_prismatic_create",
                            {frame->id, lift->id, 100, 0, 0, 1, -20, 20, true, 1e6, 2, true, false});
    std::vector<Value> arm; // which must not be hurled about
    for (CInstance* last = frame; arm.size() < 3;) {
        const float x = 200 + 20.0f * float(arm.size());
        CInstance* link = Make(GHOST, x, 0);
        arm.push_back(Call("physics_joint_revolute_create",
                           {last->id, link->id, x - 10, 0, -45, 45, true, 1e6, 2, true, false}));
        last = link;
    }
    const auto turn = [&](double speed) { // as games do it, in every step
        Call("physics_joint_set_value", {rail, 7, speed});
        for (const Value& hinge : arm)
            Call("physics_joint_set_value", {hinge, 7, speed});
        game->Frames(1);
    };
    const auto expectWhole = [&] {
        for (const Value& hinge : arm)
            for (int code : {0, 1})
                EXPECT_NEAR(Read(hinge, code), Read(hinge, code + 2), 0.1) << "torn apart";
    };
    for (int frames = 0; frames < 300; ++frames)
        turn(2);
    for (int frames = 0; frames < 13; ++frames) {
        turn(-2);
        expectWhole();
    }
    EXPECT_LT(Read(rail, 11), 17);
    for (const Value& hinge : arm)
        EXPECT_LT(Read(hinge, 8), 0.6);

    for (int frames = 0; frames < 300; ++frames)
        turn(-2);
    for (const Value& hinge : arm)
        Call("physics_joint_enable_motor", {hinge, false});
    for (int frames = 0; frames < 5; ++frames) {
        game->Frames(1);
        expectWhole();
    }
}

TEST_F(Joints, AnObjectNamesItsFirstLivingInstance) {
    CInstance *hook = Make(GROUND, 0, 0), *lamp = Make(GHOST, 0, 50);
    Call("instance_destroy", {hook->id});
    Make(GROUND, 0, 0);
    Call("physics_joint_distance_create", {int(GROUND), int(GHOST), 0, 0, 0, 50, false});
    game->Frames(30);
    EXPECT_NEAR(lamp->y, 50, 0.2);
}

TEST_F(Joints, SettingTheSpeedOfAMotorWakesItsBodiesAlsoWhenItStaysTheSame) {
    CInstance* wheel = Make(GHOST, 0, 0);
    const Value hinge = Hinge(Make(GROUND, 0, 1000), wheel, 0, 0);
    game->Frames(60);
    ASSERT_EQ(Get(wheel, "phy_sleeping"), 1);
    Call("physics_joint_set_value", {hinge, 7, 0});
    EXPECT_EQ(Get(wheel, "phy_sleeping"), 0);
}

TEST_F(Joints, WakeWhomTheyHoldWhenAValueChanges) {
    CInstance* ceiling = Make(GROUND, 0, 0);
    const auto hang = [&](const char* function, float x, std::vector<Value> further) {
        CInstance* lamp = Make(GHOST, x, 33.3f);
        further.insert(further.begin(), {ceiling->id, lamp->id, x, 0});
        return std::pair(lamp, Call(function, further));
    };
    const struct {
        std::pair<CInstance*, Value> lamp;
        int code;
        double toMetres;
    } cases[] = {
        {hang("physics_joint_distance_create", 0, {0, 33.3, false}), 15, 0.1},
        {hang("physics_joint_rope_create", 50, {50, 33.3, 33.3, false}), 22, 0.1},
        {hang("physics_joint_friction_create", 100, {1000, 1000, false}), 24, 1},
    };
    game->Frames(120);
    for (const auto& [lamp, code, toMetres] : cases) {
        const double value = Read(lamp.second, code) * toMetres;
        for (double factor : {1.0, 0.9}) {
            Call("physics_joint_set_value", {lamp.second, code, factor * value});
            EXPECT_EQ(Get(lamp.first, "phy_sleeping"), factor == 1) << code;
        }
    }
    CInstance* lamp = cases[0].lamp.first;
    const std::function<void()> deeds[] = {
        [&] {
            CallAs(lamp, "physics_mass_properties", {9, 0, 0, 9});
        },
        [&] { Set(ceiling, "phy_active", 0); },
    };
    for (const auto& deed : deeds) {
        game->Frames(120);
        EXPECT_EQ(Get(lamp, "phy_sleeping"), 1);
        deed();
        EXPECT_EQ(Get(lamp, "phy_sleeping"), 0);
    }
}

TEST_F(Joints, RopesHangLooseAndSpringsSwing) {
    CInstance *ceiling = Make(GROUND, 0, -50), *onRope = Make(GHOST, 0, 20), *onSpring = Make(GHOST, 100, 50);
    const Value rope = Call("physics_joint_rope_create", {ceiling->id, onRope->id, 0, 0, 0, 20, 60, false});
    const Value spring =
        Call("physics_joint_distance_create", {ceiling->id, onSpring->id, 100, 0, 100, 50, false});
    game->Frames(120);
    EXPECT_NEAR(onRope->y, 60, 0.2);
    EXPECT_NEAR(onSpring->y, 50, 0.2);
    EXPECT_THAT((std::array{Read(rope, 22), Read(rope, 15), Read(spring, 15)}),
                testing::Pointwise(DoubleNear(1e-3), {60, 0, 50}));
    Call("physics_joint_set_value", {spring, 18, 0.5});
    Call("physics_joint_set_value", {spring, 17, 1});
    Call("physics_joint_set_value", {spring, 15, 7}); // metres
    Set(onSpring, "phy_speed_y", 0.1);
    game->Frames(240);
    EXPECT_NEAR(onSpring->y, 70 + 100 / (3.14159 * 3.14159), 0.5)
        << "gravity over the square of the frequency";
}

TEST_F(Joints, AreCheckedAndReadBack) {
    const int first = Make(GHOST, 0, 0)->id, second = Make(GHOST, 50, 0)->id, bare = Make(BARE, 0, 0)->id;
    Check({
        {"physics_joint_weld_create", {first, 99, 0, 0, 0, 0, 0, 0}, "error: Unable to find instance: 99"},
        {"physics_joint_rope_create",
         {first, bare, 0, 0, 0, 0, 0, 0},
         "error: physics_rope_distance_create: An instance does not have an associated physics "
         "representation"},
        {"physics_joint_weld_create", {first, first, 0, 0, 0, 0, 0, 0}, "-1"},
        {"physics_joint_pulley_create", {first, second, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}, "-1"},
        {"physics_joint_weld_create", {first, second, 0, 0, 90, 4, 0.5, 0}, "1"},
        {"physics_joint_revolute_create", {first, second, 10, 0, -45, 45, true, 3, 0, false, false}, "2"},
        {"physics_joint_prismatic_create", {first, second, 0, 0, 1, 0, -5, 5, true, 7, 2, false, false}, "3"},
        {"physics_joint_pulley_create", {first, second, 0, -30, 50, -40, 0, 0, 0, 1, 1, 0}, "4"},
        {"physics_joint_wheel_create", {first, second, 0, 0, 0, 1, true, 9, 6, 2, 0.25, 0}, "5"},
        {"physics_joint_friction_create", {first, second, 0, 0, 11, 12, 0}, "6"},
        {"physics_joint_gear_create", {first, second, 2, 1, 1}, "-1"},
        {"physics_joint_gear_create", {first, second, 2, 9, 1}, "error: A joint does not exist"},
        {"physics_joint_set_value", {2, 19, 60}, "undefined"}, // above the upper one, for now
        {"physics_joint_set_value", {2, 20, 90}, "undefined"},
        {"physics_joint_set_value", {6, 24, -1}, "undefined"},
        {"physics_joint_wheel_create", {first, second, 0, 0, 0, 1, false, NAN, -1, 2, 1, 0}, "-1"},
        // -1 for all that is not used
        {"physics_joint_revolute_create", {first, second, 0, 0, -1, -1, false, -1, -1, false, false}, "7"},
        {"physics_joint_prismatic_create", {first, second, 0, 0, 1, 0, -1, -1, false, -1, -1, false, 0}, "8"},
        {"physics_joint_wheel_create", {first, second, 0, 0, 0, 1, false, -1, -1, 2, 1, 0}, "9"},
    });
    const struct {
        int joint, code;
        double value;
    } readings[] = {{1, 8, -1.5708}, {1, 18, 4}, {1, 17, 0.5}, {2, 0, 10},    {2, 10, 3},  {2, 19, 60},
                    {2, 20, 90},     {2, 21, 1}, {2, 18, 0},   {3, 14, 7},    {3, 7, 2},   {4, 15, 30},
                    {4, 16, 50},     {4, 4, 0},  {5, 10, 9},   {5, 17, 0.25}, {6, 24, 11}, {6, 23, 12},
                    {6, 99, 0},      {7, 10, 0}, {8, 14, 0},   {9, 10, 0}};
    for (const auto& reading : readings)
        EXPECT_NEAR(Read(reading.joint, reading.code), reading.value, 1e-3)
            << reading.joint << " " << reading.code;
}
