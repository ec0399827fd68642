#include "motion/moves.h"
#include "motion/paths.h"
#include "object/object_world.h"

namespace {

enum { STOP, RESTART, CONTINUE, REVERSE };

class PathFollowing : public ObjectWorld {
  protected:
    PathFollowing() {
        CPath& path = *Path_Get(line);
        path.SetClosed(false);
        path.AddPoint({10, 10});
        path.AddPoint({110, 10});
    }
    ~PathFollowing() override { Path_FreeAll(); }

    // As the frame does it. Answers at how many ends of the path the instance arrived.
    int Move(int steps) {
        int ends = 0;
        for (int step = 0; step < steps; ++step) {
            Instance_ApplyFrictionGravity(*walker);
            ends += walker->AdvancePath();
            walker->SetPosition(walker->x + walker->hspeed, walker->y + walker->vspeed);
        }
        return ends;
    }
    std::pair<float, float> Place() const { return {walker->x, walker->y}; }
    using At = std::pair<float, float>;

    const int32_t line = Path_Add(); // 100 pixels to the right
    CInstance* walker = Create(NewObject());
};

TEST_F(PathFollowing, EndsAsToldAtEitherEnd) {
    // Four steps of 30 pixels each, then three more.
    const struct {
        const char* what;
        int action;
        float speed;
        float afterFour, afterSeven;
        int ends;
    } cases[] = {
        {"stop", STOP, 30, 110, 110, 1},
        {"stop backwards", STOP, -30, 10, 10, 1},
        {"restart", RESTART, 30, 10, 100, 1},
        {"restart backwards", RESTART, -30, 110, 20, 1},
        {"continue", CONTINUE, 30, 110, 200, 1},
        {"continue backwards", CONTINUE, -30, 10, -80, 1},
        {"reverse", REVERSE, 30, 110, 20, 1},
        {"reverse backwards", REVERSE, -30, 10, 100, 1},
        {"what nobody knows", 7, -30, 110, 110, 1},
    };
    for (const auto& [what, action, speed, afterFour, afterSeven, ends] : cases) {
        Instance_StartPath(*walker, line, speed, 1, 0, false, action);
        EXPECT_EQ(Place(), At(speed < 0 ? 110 : 10, 10)) << what;
        EXPECT_EQ(Move(3), 0) << what;
        EXPECT_EQ(Move(1), ends) << what;
        EXPECT_NEAR(walker->x, afterFour, 1e-4) << what;
        EXPECT_EQ(Move(3), 0) << what;
        EXPECT_NEAR(walker->x, afterSeven, 1e-4) << what;
        EXPECT_EQ(walker->y, 10) << what;
    }
}

TEST_F(PathFollowing, OnlyTheDirectionTellsOfTheMovement) {
    walker->SetSpeed(5);
    walker->friction = 0.1f;
    walker->gravity = 3;
    Instance_StartPath(*walker, line, 10, 2, 90, true, STOP); // 200 pixels upwards
    EXPECT_EQ(Place(), At(0, 0));
    Move(5);
    EXPECT_NEAR(walker->x, 0, 1e-4);
    EXPECT_NEAR(walker->y, -50, 1e-4);
    EXPECT_EQ(std::pair(walker->direction, walker->speed), std::pair(90.0f, 0.0f));
    EXPECT_EQ(std::pair(walker->hspeed, walker->vspeed), std::pair(0.0f, 0.0f));
    Instance_StartPath(*walker, -1, 0, 1, 0, true, STOP);
    EXPECT_EQ(walker->motionState->path_speed, 10);
    EXPECT_NEAR(walker->motionState->path_position, 0.25f, 1e-6);
    EXPECT_EQ(Move(1), 0);
}

TEST_F(PathFollowing, PointsSetThePace) {
    Path_Get(line)->ChangePoint(0, {10, 10, 50});
    Path_Get(line)->ChangePoint(1, {110, 10, 50});
    Instance_StartPath(*walker, line, 10, 1, 0, true, STOP);
    Move(4);
    EXPECT_NEAR(walker->x, 20, 1e-4);
}

// A thousand laps on one path, each beginning where the last one ended.
TEST_F(PathFollowing, GoesOnForAThousandSteps) {
    Instance_StartPath(*walker, line, 50, 1, 0, false, CONTINUE);
    EXPECT_EQ(Move(1000), 500);
    EXPECT_EQ(Place(), At(10 + 500 * 100, 10));
    Instance_StartPath(*walker, line, 50, 1, 0, false, REVERSE);
    EXPECT_EQ(Move(1001), 500);
    EXPECT_EQ(Place(), At(60, 10));
}

TEST_F(PathFollowing, CannotBeginOnWhatLeadsNowhere) {
    const int32_t point = Path_Add();
    Path_Get(point)->AddPoint({50, 50});
    const struct {
        int32_t path;
        float scale;
    } cases[] = {{point, 1}, {99, 1}, {line, -1}};
    for (const auto& [path, scale] : cases) {
        Instance_StartPath(*walker, path, 5, scale, 0, false, STOP);
        EXPECT_EQ(walker->motionState->path_index, -1);
        EXPECT_EQ(Move(1), 0);
        EXPECT_EQ(Place(), At(0, 0));
    }
    // Shrunk to nothing in the middle of the way.
    Instance_StartPath(*walker, line, 50, 1, 0, false, STOP);
    Move(1);
    walker->SetPathScale(0);
    walker->SetPathSpeed(0);
    Move(1);
    EXPECT_EQ(Place(), At(10, 10));
    Path_Delete(line);
    EXPECT_EQ(Move(1), 0);
}

} // namespace
