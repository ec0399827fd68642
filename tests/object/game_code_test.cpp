// Instances as games with bytecode of their own see them.
#include "object/events.h"
#include "object/instances/instance_services.h"
#include "support/game_program.h"

#include <gtest/gtest.h>

namespace {

constexpr char HUNT[] = R"(
        push.i.e 40
        pop.v.i self.x          ; x = 40
        push.i obj_prey
        pushenv end
    each:
        push.v other.x
        push.v self.id
        add.v.v
        pop.v.v self.y          ; with (obj_prey) y = other.x + id
    end:
        popenv each
        push.i obj_prey
        conv.i.v
        call.i instance_number 1
        pop.v.v self.prey_count
        push.i.e 0
        conv.i.v
        call.i event_user 1
        popz.v
    )";

TEST(GameCode, WorksOnInstances) {
    packer::GameBuilder game;
    game.objects = {{.name = "obj_prey", .events = {{"Alarm 0", "exit.i"}}},
                    {.name = "obj_hunter",
                     .events = {{"Step", HUNT}, {"Other 10", "push.i.e 9\npop.v.i self.speed\nexit.i"}}}};
    Program program(game);
    RoomInstances room;
    CurrentInstances = &room;
    ObjectEventLists_Build();
    CInstance* prey[] = {Instance_CreateAtDepth(0, 0, 0, 0), Instance_CreateAtDepth(0, 0, 0, 0)};
    CInstance* hunter = Instance_CreateAtDepth(1, 0, 0, 0);
    EventPass().Perform(EVENT_STEP, STEP_NORMAL);
    for (const CInstance* instance : prey)
        EXPECT_EQ(instance->y, 40 + static_cast<float>(instance->id));
    EXPECT_EQ(hunter->x, 40);
    EXPECT_EQ(hunter->hspeed, 9);
    EXPECT_EQ(hunter->FindVarByName("prey_count")->real, 2);
    CurrentInstances = nullptr;
}

} // namespace
