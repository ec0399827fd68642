#include "motion/moves.h"
#include "object/object_world.h"

namespace {

class Motion : public ObjectWorld {
  protected:
    CInstance* ball = Create(NewObject());

    struct Velocity {
        float hspeed, vspeed, direction, speed;
        bool operator==(const Velocity&) const = default;
        friend void PrintTo(const Velocity& v, std::ostream* out) {
            *out << v.hspeed << ", " << v.vspeed << ", to " << v.direction << " with " << v.speed;
        }
    };
    Velocity Now() const { return {ball->hspeed, ball->vspeed, ball->direction, ball->speed}; }

    void Move(int steps) {
        for (int step = 0; step < steps; ++step) {
            Instance_ApplyFrictionGravity(*ball);
            ball->SetPosition(ball->x + ball->hspeed, ball->y + ball->vspeed);
        }
    }
};

TEST_F(Motion, BothFormsOfTheVelocityAgree) {
    const struct {
        const char* what;
        std::function<void(CInstance& ball)> change;
        Velocity expected;
    } cases[] = {
        {"down", [](CInstance& ball) { ball.SetVSpeed(3); }, {0, 3, 270, 3}},
        {"a quarter turn", [](CInstance& ball) { ball.SetDirection(90); }, {0, -3, 90, 3}},
        {"stop", [](CInstance& ball) { ball.SetSpeed(0); }, {0, 0, 90, 0}},
        {"to the left", [](CInstance& ball) { ball.SetHSpeed(-3); }, {-3, 0, 180, 3}},
        {"stop by components", [](CInstance& ball) { ball.SetHSpeed(0); }, {0, 0, 0, 0}},
        {"a hair below full circle",
         [](CInstance& ball) {
             ball.SetHSpeed(4);
             ball.SetVSpeed(1e-6f);
         },
         {4, 1e-6f, 0, 4}},
        {"backwards",
         [](CInstance& ball) {
             ball.SetDirection(0);
             ball.SetSpeed(-2);
         },
         {-2, 0, 0, -2}},
        {"a push of nothing", [](CInstance& ball) { Instance_AddMotion(ball, 0, 0); }, {-2, 0, 180, 2}},
    };
    for (const auto& [what, change, expected] : cases) {
        change(*ball);
        EXPECT_EQ(Now(), expected) << what;
    }
}

TEST_F(Motion, FrictionStopsAndNeverTurnsRound) {
    ball->SetDirection(90);
    const struct {
        float speed, friction, expected;
    } cases[] = {{0.3f, 0.5f, 0}, {-0.3f, 0.5f, 0}, {2, -1, 3}, {-2, -1, -3},
                 {0, -1, 0},      {0, 1, 0},        {2, 2, 0}};
    for (const auto& [speed, friction, expected] : cases) {
        ball->SetSpeed(speed);
        ball->friction = friction;
        Instance_ApplyFrictionGravity(*ball);
        EXPECT_EQ(Now(), (Velocity{0, -expected, 90, expected})) << speed << " with friction " << friction;
    }
}

// The sums have no rounding in them, so a thousand steps end where they must to the last bit.
TEST_F(Motion, IsExactOverAThousandSteps) {
    ball->SetDirection(90);
    ball->SetSpeed(1000);
    ball->friction = 0.5f;
    Move(1000);
    EXPECT_EQ(Now(), (Velocity{0, -500, 90, 500}));
    EXPECT_EQ(ball->y, -1000 * 1000 + 0.5f * 1000 * 1001 / 2);
    Move(1000 + 10);
    EXPECT_EQ(Now(), (Velocity{0, 0, 90, 0}));

    ball->friction = 0;
    ball->gravity = 0.5f;
    ball->SetPosition(0, 0);
    Move(1000);
    EXPECT_EQ(Now(), (Velocity{0, 500, 270, 500}));
    EXPECT_EQ(ball->y, 0.5f * 1000 * 1001 / 2);
}

} // namespace
