#include "collision/collision_tree.h"
#include "object/session_frame.h"
#include "room/room_world.h"

namespace {

class LiveRooms : public RoomWorld {
  protected:
    void Begin(bool layers) {
        packer::GameBuilder game;
        game.layers = layers;
        game.objects = {{.name = "obj"}, {.name = "obj_persistent", .persistent = true}};
        packer::Room room{.name = "room"};
        std::vector<packer::Instance> instances = {{.object = "obj", .id = 100001},
                                                   {.object = "obj_persistent", .id = 100002},
                                                   {.object = "obj", .id = 100003}};
        if (layers)
            room.layers = {{.name = "a", .instances = instances}};
        else
            room.instances = instances;
        game.rooms = {room, room};
        Load(game);
        live = &Enter(0);
    }
    static std::string Ids(const RoomInstanceList& list) {
        std::string text;
        for (const CInstance* instance : list)
            text += (text.empty() ? "" : " ") + std::to_string(instance->id - FIRST_INSTANCE_ID);
        return text;
    }
    static CInstance* Instance(int number) { return CInstance_FindById(FIRST_INSTANCE_ID + number); }

    CRoom* live = nullptr;
};

TEST_F(LiveRooms, InstancesMoveBetweenTheListsAtTheEndOfAStage) {
    Begin(false);
    for (int depth : {10, 5, 10})
        Create(0, depth);
    EXPECT_EQ(Ids(live->active), "1 2 3 12 11 13");
    Instance(11)->Deactivate();
    Instance(12)->Deactivate();
    Instance(12)->Activate(); // never leaves its place
    EndStage();
    EXPECT_EQ(Ids(live->active), "1 2 3 12 13");
    EXPECT_EQ(Ids(live->deactivated), "11");
    EXPECT_EQ(Object_Get(0)->instances.Count(), 4);
    Instance(11)->Activate();
    EndStage();
    EXPECT_EQ(Ids(live->active), "1 2 3 12 13 11");
    EXPECT_EQ(Object_Get(0)->instances.Count(), 5);
}

TEST_F(LiveRooms, DeadInstancesLeaveEverything) {
    Begin(true);
    std::vector<CInstance*> many;
    for (int i = 0; i < 300; ++i)
        many.push_back(Create(0, i));
    EXPECT_EQ(live->layers.Count(), 301);
    many[7]->Deactivate();
    EndStage();
    for (CInstance* instance : many)
        instance->Destroy();
    EXPECT_EQ(live->active.Count(), 302);
    EndStage();
    EXPECT_EQ(Ids(live->active), "1 2 3");
    EXPECT_TRUE(live->deactivated.IsEmpty());
    EXPECT_EQ(Describe(*live), "a:0[i1 i2 i3]");
    EXPECT_FALSE(Instance(11));
}

TEST_F(LiveRooms, ManyDeathsLeaveTheRestInPeace) {
    Begin(false);
    std::vector<CInstance*> many;
    for (int i = 0; i < 700; ++i)
        many.push_back(Create(0));
    for (CInstance* instance : many)
        instance->SetSolid(true); // so that they are in the collision tree
    CollisionTree_Flush();
    for (int i = 0; i < 300; ++i)
        many[i]->Destroy();
    EndStage();
    EXPECT_EQ(live->active.Count(), 403);
    EXPECT_TRUE(g_PendingTreeUpdates.IsEmpty()) << "nobody has to be entered anew";
}

// A session with other players can still go back to a frame in which the instance lived.
TEST_F(LiveRooms, DeferredDestructionWaits) {
    Begin(false);
    Log(0, EVENT_DESTROY, 0);
    CInstance* instance = Instance(1);
    instance->Set(INSTANCE_DESTROY_PENDING | INSTANCE_PENDING_RUNS_EVENT);
    instance->destroyFrame = PlayedFrame.number;
    PendingDestroyCount = 1;
    live->RemoveDeadInstances(false);
    EXPECT_EQ(TakeLog(), "");
    live->RemoveDeadInstances(true);
    EXPECT_EQ(TakeLog(), "1:1.0");
    EXPECT_EQ(Ids(live->active), "2 3");
    EXPECT_EQ(PendingDestroyCount, 0);
}

TEST_F(LiveRooms, CarriedInstancesSurviveTheirRoom) {
    for (bool layers : {true, false}) {
        Begin(layers);
        for (int object : {0, 1})
            Log(object, EVENT_CLEAN_UP, 0);
        CInstance* carried = Instance(2);
        CarriedInstances = {{carried, "a"}};
        Room_DeleteLive(0);
        EXPECT_EQ(TakeLog(), layers ? "1:12.0 3:12.0" : "");
        EXPECT_FALSE(Room_Current());
        EXPECT_EQ(carried->object, Object_Get(1));
        EXPECT_FALSE(carried->roomLink.list);
        EXPECT_EQ(Ids(Enter(1).active), "1 3") << "it is not made a second time";
        GCObjectContainer_Remove(carried);
        CarriedInstances.clear();
        Room_DeleteLive(1);
        TakeLog();
    }
}

} // namespace
