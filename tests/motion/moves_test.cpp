#include "motion/motion_world.h"
#include "script/variables.h"

namespace {

class Moves : public MotionWorld {
  protected:
    double Do(const char* function, std::initializer_list<double> numbers) {
        return Call(Motion_Builtins(), function, mover, numbers);
    }
};

TEST_F(Moves, BounceBackFromWhatIsInTheWay) {
    // The mover is at (100, 100) and goes 3 pixels to the right and down; the wall stands beside it.
    const struct {
        const char* what;
        float wallX, wallY;
        float hspeed, vspeed;
    } cases[] = {{"right", 117, 100, -3, 3},
                 {"below", 100, 117, 3, -3},
                 {"a corner ahead", 118, 118, -3, -3},
                 {"far away", 200, 200, 3, 3}};
    CInstance* block = Put(wall, 0, 0);
    for (const auto& [what, wallX, wallY, hspeed, vspeed] : cases) {
        block->SetPosition(wallX, wallY);
        mover->SetPosition(100, 100);
        mover->SetHSpeed(3);
        mover->SetVSpeed(3);
        Do("move_bounce_solid", {0});
        EXPECT_EQ(std::pair(mover->hspeed, mover->vspeed), std::pair(hspeed, vspeed)) << what;
    }
    // Into a tunnel that is closed on both sides.
    Put(wall, 100, 117);
    block->SetPosition(117, 100);
    Do("move_bounce_solid", {0});
    EXPECT_EQ(std::pair(mover->hspeed, mover->vspeed), std::pair(-3.0f, -3.0f));
}

TEST_F(Moves, BounceGoesByWhereTheInstanceCameFrom) {
    Put(wall, 110, 100);
    mover->SetPosition(100, 100);
    mover->xprevious = 90;
    mover->yprevious = 100;
    mover->SetHSpeed(10);
    Do("move_bounce_solid", {0});
    EXPECT_EQ(Where(), Place(90, 100));
    EXPECT_EQ(mover->hspeed, -10);

    Do("move_bounce_solid", {1}); // nothing ahead any more
    EXPECT_EQ(mover->direction, 180);
    Put(square, 100, 100);
    Do("move_bounce_solid", {1});
    EXPECT_EQ(mover->direction, 180) << "it is not solid";
}

TEST_F(Moves, AdvancedBounceLeavesAtTheAngleOfTheSurface) {
    for (int y = 0; y < 240; y += 16)
        Put(wall, 120, y);
    mover->SetPosition(100, 100);
    mover->SetSpeed(10);
    for (const auto& [direction, after] : {std::pair(0.0f, 180.0f), {40.0f, 140.0f}, {322.0f, 220.0f}}) {
        mover->SetDirection(direction);
        Do("move_bounce_all", {1});
        EXPECT_EQ(mover->direction, after) << direction;
    }
}

TEST_F(Moves, AdvancedBounceFindsAWayOut) {
    mover->SetPosition(100, 100);
    mover->SetSpeed(4);
    mover->SetDirection(320);
    CInstance* corner = Put(wall, 118.9f, 118.5f); // 10 degrees to either side the way is free
    Do("move_bounce_solid", {1});
    EXPECT_EQ(mover->direction, 140);

    // A shaft that is open above. The way back from its left wall leads into the right one.
    corner->SetPosition(118, 100);
    Put(wall, 83, 100);
    Put(wall, 100, 118);
    for (int bounces = 0; bounces < 9 && mover->direction != 90; ++bounces)
        Do("move_bounce_solid", {1});
    EXPECT_EQ(mover->direction, 90);
}

// At 0 a coordinate keeps even the smallest change.
TEST_F(Moves, StraightOnLeadsNowhereAside) {
    const struct {
        double direction;
        float x, y;
    } ways[] = {{0, 1, 0}, {90, 0, -1}, {180, -1, 0}, {270, 0, 1}};
    for (const auto& [direction, x, y] : ways) {
        mover->SetPosition(0, 0);
        Do("move_contact_all", {direction, 100});
        EXPECT_EQ(Where(), Place(100 * x, 100 * y)) << direction;
        mover->SetPosition(0, 0);
        mover->SetDirection(float(direction));
        Call(Planning_Builtins(), "mp_potential_step", mover, {200 * x, 200 * y, 50, 0});
        EXPECT_EQ(Where(), Place(50 * x, 50 * y)) << direction;
    }
}

TEST_F(Moves, GoToPointsAndGridsAndRoundTheRoom) {
    const struct {
        const char* function;
        std::initializer_list<double> numbers;
        Place from, to;
    } cases[] = {
        {"move_snap", {32, 32}, {47, 16}, {32, 0}},    {"move_snap", {32, 32}, {48, 17}, {64, 32}},
        {"move_snap", {0, -1}, {47, 16}, {47, 16}},    {"move_wrap", {1, 0, 0}, {-1, -5}, {319, -5}},
        {"move_wrap", {1, 1, 0}, {321, 241}, {1, 1}},  {"move_wrap", {1, 1, 8}, {-8, 248}, {-8, 248}},
        {"move_wrap", {1, 1, 8}, {-9, 249}, {327, -7}}};
    for (const auto& [function, numbers, from, to] : cases) {
        mover->SetPosition(from.first, from.second);
        Do(function, numbers);
        EXPECT_EQ(Where(), to) << function;
    }

    mover->SetPosition(100, 100);
    Do("move_towards_point", {100, 50, 7});
    EXPECT_EQ(std::tuple(mover->direction, mover->hspeed, mover->vspeed), std::tuple(90.0f, 0.0f, -7.0f));
    Do("move_towards_point", {100, 100, 7}); // it is there: off to the right
    EXPECT_EQ(std::tuple(mover->direction, mover->hspeed, mover->vspeed), std::tuple(0.0f, 7.0f, 0.0f));
    Do("motion_set", {90, 0});
    EXPECT_EQ(std::tuple(mover->direction, mover->hspeed, mover->vspeed), std::tuple(90.0f, 0.0f, 0.0f));
    EXPECT_THAT(ErrorOf([&] {
                    Call(Motion_Builtins(), "motion_add", Object_AsCaller(GlobalObject), {0, 0});
                }),
                testing::HasSubstr("current self is not an instance"));
}

TEST_F(Moves, RandomPlacesAreFreeAndInTheRoom) {
    for (int x = 0; x < 320; x += 16)
        for (int y = 0; y < 240; y += 16)
            if (x != 160 || y < 112) Put(wall, x, y);
    for (int times = 0; times < 20; ++times) {
        Do("move_random", {16, 16});
        if (Where() != Place(0, 0)) {
            EXPECT_EQ(mover->x, 160);
            EXPECT_TRUE(mover->y >= 112 && mover->y <= 224) << mover->y;
        }
    }
    mover->SetImageXScale(20); // as wide as the room
    mover->SetImageYScale(15);
    Do("move_random", {0, 0});
    mover->SetImageYScale(-2e8f); // a range whose length does not fit into 32 bits
    Do("move_random", {0, 0});
}

} // namespace
