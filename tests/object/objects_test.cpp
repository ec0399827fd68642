#include <cstring>

#include "object/builtin_tables.h"
#include "object/object_world.h"
#include "packer/data_writer.h"
#include "script/game_code.h"
#include "support/packed_game.h"

namespace {

class Objects : public ObjectWorld {
  protected:
    Objects() { GameCode.bytecodeVersion = 17; }
    ~Objects() override { GameCode = {}; }

    static void Load(const packer::GameBuilder& game) {
        const PackedGame packed(game);
        EXPECT_TRUE(Object_Load(packed.Chunk("OBJT"), packed.File()));
    }
    static packer::Object Named(const char* name, const char* parent = "") {
        packer::Object object;
        object.name = name;
        object.parent = parent;
        return object;
    }
    // Which object's code answers a collision with `other`; -1 for none.
    static int CollisionOwner(int object, int other) {
        const ObjectEvent* event = Object_Get(object)->GetEvent(EVENT_COLLISION, other);
        return event ? event->owner : -1;
    }
};

TEST_F(Objects, AreReadWithTheirEventsAndPhysics) {
    packer::GameBuilder game;
    packer::Object wall = Named("obj_wall");
    wall.solid = wall.persistent = true;
    wall.visible = false;
    wall.depth = -300;
    wall.events = {{"Create", "exit.i"}, {"Alarm 3", "exit.i"}};
    wall.physics = {.shape = 2, .points = {{1, 2}, {3, 4}, {5, 6}}, .kinematic = true, .density = 0.25f};
    packer::Object door = Named("obj_door", "obj_wall");
    door.events = {{"Create", "exit.i"}};
    game.objects = {wall, door};
    Load(game);

    const CObject& object = *Object_Get(0);
    EXPECT_TRUE(object.solid && object.persistent && !object.visible && object.usesPhysics);
    EXPECT_EQ(object.depth, -300);
    EXPECT_EQ(object.spriteIndex, -1);
    EXPECT_EQ(object.physics.shapePoints.at(2).y, 6);
    EXPECT_TRUE(object.physics.kinematic);
    EXPECT_EQ(object.physics.density, 0.25f);
    EXPECT_EQ(Object_Find("obj_door"), 1);
    EXPECT_EQ(Object_Get(1)->GetEvent(EVENT_CREATE, 0)->owner, 1);
    EXPECT_EQ(Object_Get(1)->GetEvent(EVENT_ALARM, 3)->owner, 0);
    EXPECT_EQ(InternalObjectIndex, 2);
    EXPECT_EQ(Object_Add(), 3);
    EXPECT_STREQ(Object_GetName(3), "__WZInternalObject__3");
    EXPECT_STREQ(Object_GetName(9), "<undefined>");
}

TEST_F(Objects, CollideWithTheDescendantsOfWhatTheirEventsName) {
    packer::GameBuilder game;
    packer::Object ball = Named("obj_ball");
    ball.events = {{"Collision obj_brick", "exit.i"}, {"Collision obj_gold", "exit.i"}};
    game.objects = {Named("obj_brick"),
                    Named("obj_red", "obj_brick"),
                    Named("obj_gold", "obj_brick"),
                    Named("obj_shiny", "obj_gold"),
                    ball,
                    Named("obj_fire", "obj_ball")};
    Load(game);
    const CObject& object = *Object_Get(4);
    const ObjectEvent* brick = object.GetEvent(EVENT_COLLISION, 0);
    const ObjectEvent* gold = object.GetEvent(EVENT_COLLISION, 2);
    ASSERT_TRUE(brick && gold);
    EXPECT_EQ(object.GetEvent(EVENT_COLLISION, 1), brick);
    EXPECT_EQ(object.GetEvent(EVENT_COLLISION, 3), gold) << "the nearest one that names an ancestor";
    for (int other = 0; other < 4; ++other)
        EXPECT_EQ(CollisionOwner(5, other), 4) << other;
}

TEST_F(Objects, ThatDescendFromThemselvesGetNoParent) {
    packer::GameBuilder game;
    game.objects = {Named("obj_chicken", "obj_egg"), Named("obj_egg", "obj_chicken"), Named("obj_nest")};
    Load(game);
    EXPECT_EQ((Object_Get(0)->parent != nullptr) + (Object_Get(1)->parent != nullptr), 1);
}

TEST_F(Objects, LackTheEventsAndActionsWhoseOffsetIs0) {
    packer::GameBuilder game;
    packer::Object ball = Named("obj_ball");
    ball.events = {{"Alarm 0", "exit.i"}, {"Alarm 1", "exit.i"}, {"Alarm 2", "exit.i"}};
    game.objects = {ball};
    PackedGame packed(game);
    const auto at = [&](size_t offset) { return reinterpret_cast<uint32_t*>(&packed.bytes[offset]); };
    constexpr size_t EVENTS = 84, ACTION = 8;
    uint32_t* alarms = at(at(at(packed.Chunk("OBJT").Begin())[1] + EVENTS)[1 + EVENT_ALARM]);
    alarms[1] = 0;
    *at(alarms[2] + ACTION) = 0;
    ASSERT_TRUE(Object_Load(packed.Chunk("OBJT"), packed.File()));
    const CObject& object = *Object_Get(0);
    EXPECT_FALSE(object.HasEvent(EVENT_ALARM, 0));
    ASSERT_TRUE(object.HasEvent(EVENT_ALARM, 1) && object.HasEvent(EVENT_ALARM, 2));
    EXPECT_FALSE(object.GetEvent(EVENT_ALARM, 1)->code);
    EXPECT_TRUE(object.GetEvent(EVENT_ALARM, 2)->code);
}

// Every word of the two chunks in turn becomes something else. Whatever that leads to, it stays inside of the
// file: the sanitizers watch.
TEST_F(Objects, AndTimelinesSurviveAnySingleWrongWord) {
    packer::GameBuilder game;
    packer::Object ball = Named("obj_ball", "obj_brick");
    ball.events = {{"Step", "exit.i"}, {"Collision obj_brick", "exit.i"}};
    ball.physics = {.points = {{1, 2}, {3, 4}}};
    game.objects = {Named("obj_brick"), ball};
    game.timelines = {{.name = "tml_day", .moments = {{0, "exit.i"}, {9, "exit.i"}}}};
    const PackedGame packed(game);
    int loaded = 0, refused = 0;
    for (const char* id : {"OBJT", "TMLN"}) {
        const ByteReader chunk = packed.Chunk(id);
        for (size_t at = chunk.Begin(); at + 4 <= chunk.End(); at += 4) {
            for (uint32_t word : {0u, 1u, 0x7FFFFFFFu, 0xFFFFFFFFu, static_cast<uint32_t>(at)}) {
                std::vector<uint8_t> bytes = packed.bytes;
                std::memcpy(&bytes[at], &word, sizeof word);
                const ByteReader file(bytes, "game");
                const ByteReader damaged = file.Range(chunk.Begin(), chunk.Remaining(), id);
                try {
                    EXPECT_TRUE(*id == 'O' ? Object_Load(damaged, file) : TimeLine_Load(damaged, file));
                    ObjectEventLists_Build();
                    ++loaded;
                } catch (const DamagedData&) {
                    ++refused;
                }
                Object_Free();
                TimeLine_FreeAll();
            }
        }
    }
    EXPECT_GT(loaded, 0);
    EXPECT_GT(refused, 0);
}

TEST_F(Objects, ChangeParentsWhileTheGameRuns) {
    const int grandparent = NewObject(), parent = NewObject(), child = NewObject(parent);
    Log(grandparent, EVENT_STEP, STEP_NORMAL);
    Log(parent, EVENT_ALARM, 0);
    const auto setParent = [](int object, int newParent) {
        Call(Object_Builtins(), "object_set_parent", nullptr, {double(object), double(newParent)});
    };
    Create(child);
    EventPass().Perform(EVENT_STEP, STEP_NORMAL);
    EXPECT_EQ(TakeLog(), "");
    setParent(parent, grandparent);
    EventPass().Perform(EVENT_STEP, STEP_NORMAL);
    EXPECT_EQ(TakeLog(), "1:3.0") << "the whole family answers the new ancestor's events";
    EXPECT_EQ(Call(Object_Builtins(), "object_is_ancestor", nullptr, {double(child), double(grandparent)}),
              1);
    EXPECT_EQ(Call(Object_Builtins(), "object_is_ancestor", nullptr, {double(child), double(child)}), 0);

    EXPECT_EQ(ErrorOf([=] { setParent(grandparent, child); }), "Creating a cycle in the parent relation.");
    EXPECT_EQ(ErrorOf([=] { setParent(child, 99); }), "Setting a non-existing parent.");
    EXPECT_TRUE(Object_Get(child)->HasEvent(EVENT_ALARM, 0));

    setParent(child, -1);
    EXPECT_FALSE(Object_Get(child)->HasEvent(EVENT_ALARM, 0));
    Create(child);
    EXPECT_EQ(Instance_Count(nullptr, nullptr, parent), 1)
        << "only those that exist stay in the old family's lists";
    EndStage();
    CInstance_FindById(100001)->Destroy();
    EndStage();
    EXPECT_EQ(Instance_Count(nullptr, nullptr, parent), 0);
}

TEST_F(Objects, MeetWhatBecomesAChildWhileTheGameRuns) {
    const int pad = NewObject(), late = NewObject(), ball = NewObject(), fast = NewObject(ball);
    Log(ball, EVENT_COLLISION, pad);
    EXPECT_FALSE(Object_Get(fast)->HasEvent(EVENT_COLLISION, late));
    Object_SetParent(Object_Get(late), Object_Get(pad));
    EXPECT_TRUE(Object_Get(fast)->HasEvent(EVENT_COLLISION, late));
    Object_SetParent(Object_Get(late), nullptr);
    EXPECT_FALSE(Object_Get(fast)->HasEvent(EVENT_COLLISION, late));
    EXPECT_TRUE(Object_Get(fast)->HasEvent(EVENT_COLLISION, pad));
}

TEST_F(Objects, LeaveNothingBehindWhenTheyAreDeleted) {
    const int grandparent = NewObject(), parent = NewObject(grandparent), child = NewObject(parent);
    Log(grandparent, EVENT_STEP, STEP_NORMAL);
    Log(child, EVENT_STEP, STEP_END);
    CInstance* orphan = Create(parent);
    CInstance* heir = Create(child);
    EXPECT_EQ(Call(Object_Builtins(), "object_delete", nullptr, {double(parent)}), 1);
    EXPECT_EQ(Object_Get(child)->parentIndex, -1);
    EventPass().Perform(EVENT_STEP, STEP_NORMAL);
    EventPass().Perform(EVENT_STEP, STEP_END);
    EXPECT_EQ(TakeLog(), "2:3.2");
    EXPECT_EQ(Instance_Count(nullptr, nullptr, TARGET_ALL), 2);
    EXPECT_EQ(ErrorOf([=] { Call(Object_Builtins(), "object_delete", nullptr, {double(parent)}); }),
              "Trying to delete non-existing object.");
    orphan->ChangeObject(child, false);
    heir->Destroy();
    EndStage();
    EXPECT_EQ(Instance_Count(nullptr, nullptr, child), 1);
    EXPECT_EQ(Instance_Count(nullptr, nullptr, grandparent), 0);
}

} // namespace
