// What a change of rooms leaves behind, keeps and brings back.
#include "runner/frame/room_switching.h"

#include <random>

#include "collision/collision_tree.h"
#include "object/events.h"
#include "object/instances/engine_instances.h"
#include "object/instances/instance_services.h"
#include "object/objects.h"
#include "object/room_change_request.h"
#include "room/cameras/cameras.h"
#include "room/layers/layers.h"
#include "room/live_room.h"
#include "runner/games_of_both_kinds.h"
#include "script/builtin_variables.h"
#include "support/played_game.h"
#include "value/collector/collector.h"

using packer::GameBuilder;

namespace {

class RoomSwitching : public GamesOfBothKinds {
  protected:
    // Three instances in the first room, which note their x when they draw; the second is empty.
    GameBuilder ThreeInARow(bool kept) const {
        GameBuilder game{.layers = Layers()};
        game.sprites = {{.name = "spr", .frames = {packer::Picture(4, 4, 0xFFFFFFFF)}}};
        game.objects = {{.name = "obj",
                         .sprite = "spr",
                         .events = {{"Draw", NoteValue("self.x")}, {"CleanUp", Note("u")}}},
                        {.name = "obj_other", .events = {{"Step", Note("other")}}}};
        game.rooms = {RoomWith("room", {{"obj", 1, 0, 100001}, {"obj", 2, 0, 100002}, {"obj", 3, 0, 100003}}),
                      RoomWith("room_next", {})};
        game.rooms[0].persistent = kept;
        return game;
    }
    static std::string GoTo(PlayedGame& played, int room) {
        RoomChangeRequest = room;
        return played.FrameNotes();
    }
    static CInstance* Instance(int number) { return CInstance_FindById(FIRST_INSTANCE_ID + number); }
    static void Set(CInstance* self, const char* name, double value) {
        Variable_BuiltIn_Set(self, Variable_BuiltIn_Find(name), WHOLE_VALUE, RValue::Real(value));
    }
};
INSTANTIATE_TEST_SUITE_P(Kinds, RoomSwitching, testing::Bool(), KindName);

std::string Destroy(const std::string& object) {
    return "push.i " + object + "\nconv.i.v\ncall.i instance_destroy 1\npopz.v\n";
}

} // namespace

TEST_P(RoomSwitching, InstancesWithoutARoomJoinNothing) {
    GameBuilder game = ThreeInARow(false);
    game.objects[0].events.push_back({"Other 10", "push.i.e 0\nconv.i.v\ncall.i instance_copy 1\npopz.v\n"});
    PlayedGame played(game);
    CInstance *swept = Instance(1), *leftBehind = Instance(2), *ofRoomCode = EngineInstance_Create();
    for (const auto& [name, instance] : {std::pair{"a", swept}, {"b", leftBehind}, {"c", ofRoomCode}}) {
        const OwnerScope owner(GlobalObject); // the game holds on to them, as a bound method would
        RValue_Assign(GlobalObject->GetVarByName(name), RValue::Object(instance));
    }
    swept->Destroy();
    GoTo(played, 1);
    for (CInstance* self : {swept, leftBehind, ofRoomCode}) {
        if (Layers()) Set(self, "layer", Room_Current()->layers.First()->id);
        Set(self, "depth", 7);
        Set(self, "solid", 1);
        self->Deactivate();
        self->Activate();
        Instance_PerformEvent(self, self, EVENT_OTHER, OTHER_USER_0);
        self->ChangeObject(1, true);
        Instance_DestroyTarget(self, self, TARGET_SELF, true, false);
        EXPECT_EQ(played.FrameNotes(2), "");
        EXPECT_EQ(self->depth, 7);
        EXPECT_TRUE(Room_Current()->active.IsEmpty());
        EXPECT_FALSE(Layer_FindInstanceElement(Room_Current(), self->id));
    }
}

TEST_P(RoomSwitching, RestingInstancesStayOutOfTheRunningRoom) {
    PlayedGame played(ThreeInARow(true));
    CInstance *moved = Instance(1), *woken = Instance(2), *changed = Instance(3);
    moved->SetSolid(true);
    woken->SetSolid(true);
    woken->Deactivate();
    GoTo(played, 1);
    moved->SetPosition(5, 5);
    moved->SetDepth(-10);
    Instance_ActivateTarget(nullptr, nullptr, woken->id);
    changed->ChangeObject(1, false);
    CollisionTree_Flush();
    EXPECT_FALSE(moved->treeNode || woken->treeNode);
    EXPECT_EQ(played.FrameNotes(), "");
    GoTo(played, 0);
    EXPECT_EQ(played.FrameNotes(), "other 2 5") << "what was done to them counts when their room wakes";
    CollisionTree_Flush();
    EXPECT_TRUE(moved->treeNode && woken->treeNode);
}

TEST_P(RoomSwitching, DeactivatedInstancesKeepTheirIds) {
    PlayedGame played(ThreeInARow(true));
    CInstance* sleeper = Instance(2);
    sleeper->Deactivate();
    GoTo(played, Room_Duplicate(0));
    GoTo(played, 0);
    EXPECT_EQ(Instance(2), sleeper);
}

TEST_P(RoomSwitching, TheOrderOfDrawingStays) {
    PlayedGame played(ThreeInARow(true));
    const std::string order = played.FrameNotes();
    for (int room : {Room_Duplicate(0), 0, Room_Duplicate(2), 0}) {
        GoTo(played, room);
        EXPECT_EQ(played.FrameNotes(), order) << room;
    }
}

// Also those who were in the other room meanwhile, where they stand behind the room's own.
TEST_P(RoomSwitching, APauseLeavesTheInstancesOfAnObjectInTheirOrder) {
    GameBuilder game = ThreeInARow(true);
    game.objects[0].events.clear();
    game.objects[0].depth = 5;
    game.rooms[1] = RoomWith("room_next", {{"obj", 9, 0, 100009}});
    PlayedGame played(game);
    const auto order = [] {
        std::string order;
        for (const CInstance* instance : Object_Get(0)->instances)
            order += std::to_string(int(instance->x));
        return order;
    };
    for (int x : {4, 5}) { // in the room they come before the others, the last one first
        CInstance* instance = Instance_CreateAtDepth(0, float(x), 0, -x);
        instance->Set(INSTANCE_PERSISTENT);
    }
    Instance(1)->Set(INSTANCE_PERSISTENT);
    Instance_CreateAtDepth(0, 6, 0, -6);
    GoTo(played, 1);
    EXPECT_EQ(order(), "9145");
    GoTo(played, 0);
    EXPECT_EQ(order(), "123456");
}

TEST(RoomEnd, CleansUpOnceAndDropsTheDead) {
    GameBuilder game;
    game.objects = {{.name = "obj_part", .events = {{"CleanUp", Note("part")}}},
                    {.name = "obj_owner", .events = {{"CleanUp", Destroy("obj_part") + Destroy("obj_pet")}}},
                    {.name = "obj_pet", .persistent = true, .events = {{"CleanUp", Note("pet")}}},
                    {.name = "obj_last",
                     .persistent = true,
                     .events = {{"GameEnd", Destroy("obj_last")}, {"CleanUp", Note("last")}}}};
    const packer::Layer layer{
        .name = "Instances",
        .instances = {{"obj_part"}, {"obj_owner"}, {"obj_part"}, {"obj_pet"}, {"obj_last"}}};
    game.rooms = {{.name = "room", .layers = {layer}}, {.name = "room_next"}};
    PlayedGame played(game);
    RoomChangeRequest = 1;
    EXPECT_EQ(played.FrameNotes(), "part part pet");
    EXPECT_EQ(Room_Current()->active.Count(), 1);
    EndRoom(true);
    EXPECT_EQ(played.TakeNotes(), "last");
}

TEST(RoomEnd, MayStillDecideToKeepTheCameras) {
    GameBuilder game;
    game.objects = {{.name = "obj", .events = {{"RoomEnd", "push.i.e 1\npop.v.i builtin.room_persistent"}}}};
    game.rooms = {{.name = "room", .layers = {{.name = "Instances", .instances = {{"obj"}}}}},
                  {.name = "room_next"}};
    game.rooms[0].views = {{}};
    PlayedGame played(game);
    const int32_t id = Room_Current()->views[0].view_camera;
    ASSERT_TRUE(Cameras.GetCamera(id));
    Cameras.GetCamera(id)->borderX = 77;
    for (int room : {1, 0}) {
        RoomChangeRequest = room;
        played.Frames(1);
    }
    ASSERT_TRUE(Cameras.GetCamera(id));
    EXPECT_EQ(Cameras.GetCamera(id)->borderX, 77);
}

// Crowds come and go from frame to frame, and each time the set would have to grow again.
TEST(RoomEnd, AloneShrinksTheSetOfRoots) {
    GameBuilder game;
    game.objects = {{.name = "obj"}};
    game.rooms = {{.name = "room"}, {.name = "room_next"}};
    PlayedGame played(game);
    const int before = ObjectContainer->members.Capacity();
    for (int number = 0; number < 20 * before; ++number)
        Instance_CreateAtDepth(0, 0, 0, 0);
    const int crowded = ObjectContainer->members.Capacity();
    Instance_DestroyTarget(nullptr, nullptr, 0, true, false);
    played.Frames(1);
    EXPECT_EQ(Room_Current()->active.Count(), 0);
    EXPECT_EQ(ObjectContainer->members.Capacity(), crowded);
    RoomChangeRequest = 1;
    played.Frames(1);
    EXPECT_LT(ObjectContainer->members.Capacity(), crowded / 4);
}

// The index by depth must survive every way of coming and going.
TEST_P(RoomSwitching, ACrowdStaysSortedByDepth) {
    GameBuilder game = ThreeInARow(true);
    game.objects[0].events.clear();
    PlayedGame played(game);
    std::mt19937 random(1);
    const auto anyDepth = [&] { return int(random() % 40) - 20; };
    for (int frame = 0; frame < 60; ++frame) {
        for (int count = 0; count < 3; ++count)
            Instance_CreateAtDepth(0, 0, 0, anyDepth());
        Instance_ActivateTarget(nullptr, nullptr, TARGET_ALL);
        for (CInstance* instance : Room_Current()->active) {
            const auto deed = random() % 20;
            if (deed < 8) instance->SetDepth(float(anyDepth()));
            if (deed == 8) instance->Destroy();
            if (deed == 9) instance->Deactivate();
        }
        played.Frames(1);
        float depth = -100;
        for (const RoomLayer* layer : Room_Current()->layers)
            ASSERT_LE(std::exchange(depth, float(layer->depth)), float(layer->depth)) << frame;
        depth = -100;
        for (const CInstance* instance : Room_Current()->active) {
            ASSERT_LE(std::exchange(depth, instance->sortedDepth), instance->sortedDepth) << frame;
            ASSERT_EQ(instance->depth,
                      Layers() ? Layer_FindByID(Room_Current(), instance->layer)->depth : depth)
                << frame;
        }
    }
}
