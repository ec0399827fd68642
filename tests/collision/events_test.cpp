// The collision stage: who gets which event, and where solid instances end up.
#include <gmock/gmock.h>

#include <algorithm>
#include <iterator>
#include <sstream>

#include "collision/collision_world.h"

using testing::ElementsAre;

TEST_F(CollisionStage, RunsBothEventsOfAPairInTurns) {
    const int sprite = Draw(10, 10);
    const int ball = NewObject(sprite), paddle = NewObject(sprite), wall = NewObject(sprite);
    LogCollisions(ball, ball);
    LogCollisions(ball, paddle);
    CInstance* first = Place(ball, 0, 0);
    CInstance* second = Place(ball, 5, 0);
    Place(wall, 0, 5);
    const std::string one = Name(first), two = Name(second);
    EXPECT_EQ(Pass(), two + ">" + one + " " + one + ">" + two) << "the last to move comes first";
    EXPECT_EQ(Pass(), one + ">" + two + " " + two + ">" + one) << "then they take turns";
    second->SetPosition(100, 0);
    EXPECT_EQ(Pass(), "");
    EXPECT_TRUE(g_CollisionCandidates.IsEmpty());

    CInstance* bat = Place(paddle, 105, 0); // has no events itself
    EXPECT_EQ(Pass(), two + ">" + Name(bat));
    EXPECT_EQ(Pass(), two + ">" + Name(bat));
}

TEST_F(CollisionStage, PutsSolidInstancesBack) {
    const int sprite = Draw(10, 10);
    const int ball = NewObject(sprite), wall = NewObject(sprite);
    Object_Get(wall)->solid = true;
    EventRoutine bounce = [](CInstance*) {};
    On(ball, EVENT_COLLISION, wall, [&](CInstance* self) {
        log += std::to_string(int(self->x)) + " ";
        bounce(self);
    });
    CInstance* self = Place(ball, 0, 0);
    Place(wall, 12, 0);
    Place(wall, 12, 8);
    self->SetHSpeed(4);
    Move({self});
    EXPECT_EQ(Pass(), "0 ") << "the first block has put it back from the second";
    EXPECT_EQ(self->x, 0);

    // The step is tried again in the new direction, whoever has looked at the box meanwhile.
    for (bool looksAtBox : {false, true}) {
        bounce = [=](CInstance* ball) {
            ball->SetHSpeed(-ball->hspeed);
            if (looksAtBox) Get(ball, "bbox_left");
        };
        self->SetHSpeed(4);
        Move({self});
        EXPECT_EQ(Pass(), "0 ");
        EXPECT_EQ(self->x, -4);
        self->SetPosition(0, 0);
    }
}

TEST_F(CollisionStage, ReachesWhatLiesAgainstAWall) {
    const int sprite = Draw(10, 10), round = Draw({{"..####..", ".######.", "########", "########",
                                                    "########", "########", ".######.", "..####.."}});
    Sprite_Get(round)->precise = true;
    const int hero = NewObject(sprite), wall = NewObject(sprite), door = NewObject(sprite),
              coin = NewObject(sprite);
    Object_Get(wall)->solid = Object_Get(door)->solid = true;
    bool stops = false, looksAround = false, doorSearches = false;
    for (int object : {wall, door, coin})
        On(hero, EVENT_COLLISION, object, [&, object](CInstance* self) {
            log += object == wall ? "wall " : object == door ? "door " : "coin ";
            if (object == wall && stops) self->SetHSpeed(0); // he goes on falling
            if (looksAround) Get(self, "bbox_left");
        });
    const auto run = [&](const std::vector<int>& objects) {
        std::vector<CInstance*> all = {Place(hero, 0, 0)};
        for (int object : objects) // the wall has a block above the door and one below it
            for (int y : object == wall ? std::vector{-8, 8} : std::vector{2})
                all.push_back(Place(object, 12, float(y)));
        EndStage();
        HandleCollision();
        all[0]->SetHSpeed(6);
        all[0]->SetVSpeed(0.5f);
        Move({all[0]});
        for (CInstance* instance : all)
            if (doorSearches && instance->object_index == door) Instance_MarkCollisionCandidate(instance);
        HandleCollision();
        std::istringstream words(TakeLog());
        EXPECT_THAT(std::vector<std::string>(std::istream_iterator<std::string>(words), {}),
                    testing::UnorderedElementsAre("wall", "door", "coin"));
        EXPECT_EQ(all[0]->x, 0);
        for (CInstance* instance : all)
            instance->Destroy();
        EndStage();
    };
    const struct {
        const char* name;
        bool& isOn;
    } circumstances[] = {{"the hero is solid, too", Object_Get(hero)->solid},
                         {"the wall stops him", stops},
                         {"his events look around", looksAround},
                         {"the door finds him, not he the door", doorSearches}};
    for (int mask : {sprite, round})
        for (const auto& one : circumstances)
            for (const auto& another : circumstances) {
                SCOPED_TRACE(std::string(one.name) + ", " + another.name + (mask == round ? ", round" : ""));
                Object_Get(hero)->spriteIndex = mask;
                one.isOn = another.isOn = true;
                run({wall, door, coin});
                run({coin, door, wall});
                one.isOn = another.isOn = false;
            }
}

TEST_F(CollisionStage, KeepsHeroesFromWhatTheyDidNotReach) {
    const int sprite = Draw(10, 10), thin = Draw(2, 10);
    const int hero = NewObject(sprite), lava = NewObject(thin), spike = NewObject(sprite);
    Object_Get(lava)->solid = true;
    bool isSentHome = false;
    On(hero, EVENT_COLLISION, lava, [&](CInstance* self) {
        log += "lava ";
        if (isSentHome) self->SetPosition(200, 0);
        Get(self, "bbox_left");
    });
    On(hero, EVENT_COLLISION, spike, [this](CInstance*) { log += "spike "; });
    for (bool sendsHome : {true, false}) {
        isSentHome = sendsHome;
        CInstance* all[] = {isSentHome ? Place(spike, 12, 10) : Place(spike, 14, 5), Place(lava, 12, 0),
                            Place(hero, 0, 5)};
        EndStage();
        HandleCollision();
        all[2]->SetHSpeed(6);
        Move({all[2]});
        Instance_MarkCollisionCandidate(all[1]); // the lava finds him before he finds the spike
        EXPECT_EQ(Pass(), "lava ") << (isSentHome ? "the spike is far away then" : "the spike is behind it");
        for (CInstance* instance : all)
            instance->Destroy();
        EndStage();
    }
}

TEST_F(CollisionStage, LetsEverybodyWhoHitsAWallMeetTheDoorsBesideIt) {
    const int sprite = Draw(10, 10);
    const int hero = NewObject(sprite), wall = NewObject(sprite), door = NewObject(sprite);
    Object_Get(wall)->solid = Object_Get(door)->solid = true;
    LogCollisions(hero, wall);
    LogCollisions(hero, door);
    CInstance* block = Place(wall, 12, 0);
    Place(door, 12, 10);
    Place(door, 12, -10);
    CInstance *lower = Place(hero, 0, 5), *upper = Place(hero, 0, -5);
    EndStage();
    HandleCollision();
    for (CInstance* mover : {lower, upper})
        mover->SetHSpeed(4);
    Move({lower, upper});
    Instance_MarkCollisionCandidate(block); // it finds both before they find their doors
    HandleCollision();
    const std::string log = TakeLog();
    EXPECT_EQ(std::ranges::count(log, '>'), 4) << log;
}

// Who has met the second block before makes no difference to a ball that the first one has turned round.
TEST_F(CollisionStage, TurnsABallRoundOnceBesideOthersAtTheWall) {
    const int sprite = Draw(10, 10);
    const int hero = NewObject(sprite), ball = NewObject(sprite), wall = NewObject(sprite);
    Object_Get(wall)->solid = true;
    On(hero, EVENT_COLLISION, wall, [](CInstance*) {});
    On(ball, EVENT_COLLISION, wall, [](CInstance* self) { self->SetHSpeed(-self->hspeed); });
    for (bool heroFirst : {false, true}) {
        CInstance* blocks[] = {Place(wall, 12, 0), Place(wall, 12, 10)};
        CInstance* first = Place(heroFirst ? hero : ball, 0, heroFirst ? 14 : 5);
        CInstance* second = Place(heroFirst ? ball : hero, 0, heroFirst ? 5 : 14);
        EndStage();
        HandleCollision();
        for (CInstance* mover : {first, second})
            mover->SetHSpeed(4);
        Move({first, second});
        for (int block : {1, 0}) // those of the last frame's contacts look for new ones themselves
            Instance_MarkCollisionCandidate(blocks[block]);
        HandleCollision();
        EXPECT_EQ((heroFirst ? second : first)->hspeed, -4) << heroFirst;
        for (CInstance* instance : {first, second, blocks[0], blocks[1]})
            instance->Destroy();
        EndStage();
    }
}

TEST_F(CollisionStage, GoesOnWhateverItsEventsDo) {
    const int sprite = Draw(10, 10);
    const int bomb = NewObject(sprite);
    On(bomb, EVENT_COLLISION, bomb, [&](CInstance* self) {
        Note(self);
        eventOther->Destroy();
        Place(bomb, self->x, self->y); // waits for the next pass
    });
    for (int i = 0; i < 3; ++i)
        Place(bomb, 0, 0);
    HandleCollision();
    EXPECT_EQ(std::ranges::count(TakeLog(), ':'), 2) << "one survivor of three";
    EndStage();
    EXPECT_EQ(room.active.Count(), 3);
}

// Its next frame can touch what this one does not.
TEST_F(CollisionStage, WatchesAnimatedMasks) {
    const int blinking = Draw({{"#.", ".."}, {"..", ".#"}});
    Sprite_Get(blinking)->precise = true;
    const int lamp = NewObject(blinking), dot = NewObject(Draw(1, 1));
    LogCollisions(lamp, dot);
    CInstance* self = Place(lamp, 0, 0);
    CInstance* other = Place(dot, 1, 1);
    EXPECT_EQ(Pass(), "");
    self->image_index = 1;
    EXPECT_EQ(Pass(), Name(self) + ">" + Name(other));
}
