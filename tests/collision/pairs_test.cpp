// Which pairs could touch, and who need not search for them.
#include "collision/collision_pairs.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <set>

#include "collision/collision_world.h"

TEST_F(CollisionStage, FindsThePairsOfAPlainSearch) {
    const int sprites[] = {Draw(12, 12), Draw({{"#...........", "#...........", "############"}}),
                           Draw(3, 40)};
    Sprite_Get(sprites[1])->precise = true;
    Sprite_Get(sprites[2])->rotatedMask = true;
    const int parent = NewObject(sprites[0]);
    const int objects[] = {parent, NewObject(sprites[1]), NewObject(sprites[2]),
                           NewObject(sprites[0], parent), NewObject(sprites[1])};
    LogCollisions(objects[0], objects[1]); // its child answers, too
    LogCollisions(objects[1], objects[1]);
    LogCollisions(objects[2], objects[0]);
    LogCollisions(objects[0], objects[2]);

    std::mt19937 random(4711);
    size_t events = 0;
    for (int world = 0; world < 6; ++world) {
        InclusiveBBoxCollision = world % 2;
        std::vector<CInstance*> instances;
        for (int i = 0; i < 80; ++i)
            instances.push_back(Place(objects[random() % 5], float(random() % 200), float(random() % 200)));
        for (int frame = 0; frame < 12; ++frame) {
            for (int moves = frame % 3 ? 25 : 0; moves > 0; --moves) { // in some frames everybody rests
                CInstance* instance = instances[random() % instances.size()];
                instance->SetPosition(float(random() % 400) / 2, float(random() % 400) / 2);
                instance->SetImageAngle(float(random() % 8) * 45);
                instance->SetImageXScale(random() % 2 ? 1 : -1.5f);
            }
            if (frame == 5) instances[3]->Deactivate(), instances[4]->Destroy();
            HandleCollision();
            std::multiset<std::string> found, expected;
            const std::string all = TakeLog();
            for (size_t at = 0; at < all.size();
                 at = all.find(' ', at) == std::string::npos ? all.size() : all.find(' ', at) + 1)
                found.insert(all.substr(at, all.find(' ', at) - at));
            for (CInstance* self : instances)
                for (CInstance* other : instances)
                    if (self->IsAlive() && other->IsAlive() &&
                        self->object->HasEvent(EVENT_COLLISION, other->object_index) &&
                        Collision_Instance(self, other, true))
                        expected.insert(Name(self) + ">" + Name(other));
            ASSERT_EQ(found, expected) << "world " << world << ", frame " << frame;
            events += found.size();
        }
        for (CInstance* instance : instances)
            instance->Destroy();
        EndStage();
    }
    EXPECT_GT(events, 1000u);
}

// One among many is who searches. The events come as if all had done so.
TEST_F(CollisionStage, GivesTheFewTheirEventsInTheOrderOfTheMany) {
    const int sprite = Draw(10, 10);
    const int ship = NewObject(sprite), bullet = NewObject(sprite);
    LogCollisions(ship, bullet);
    CInstance* target = Place(ship, 100, 100);
    std::vector<CInstance*> bullets;
    for (int i = 0; i < 40; ++i)
        bullets.push_back(Place(bullet, i % 3 ? 0 : 95, 100));
    Pass();
    std::string expected;
    for (int i : {3, 39, 1, 12, 2, 4, 5, 7, 8, 10, 11, 0}) {
        bullets[i]->SetPosition(bullets[i]->x, 101);
        if (i % 3 == 0) expected = " " + Name(target) + ">" + Name(bullets[i]) + expected;
    }
    g_CollisionCandidates.Remove(target);
    for (int i = 0; i < 40; ++i)
        if (bullets[i]->y == 100) g_CollisionCandidates.Remove(bullets[i]);
    EXPECT_EQ(" " + Pass(), expected) << "the last to move comes first";

    Object_Delete(bullet);
    target->SetPosition(101, 100);
    EXPECT_NE(Pass(), "") << "bullets outlive their object";
}

TEST_F(CollisionStage, LooksAtNoWholeLevelForTheFew) {
    const int sprite = Draw(10, 10);
    const int enemy = NewObject(sprite), area = NewObject(sprite), bullet = NewObject(sprite),
              ship = NewObject(sprite), wall = NewObject(sprite);
    Object_Get(wall)->solid = true;
    LogCollisions(enemy, area);
    LogCollisions(ship, bullet);
    for (int i = 0; i < 500; ++i)
        Place(wall, float(i * 10), 50);
    CInstance *large = Place(area, 0, 50), *hit = Place(bullet, 0, 0);
    Place(ship, 5, 0);
    std::vector<CInstance*> enemies, bullets;
    for (int i = 0; i < 10; ++i) {
        enemies.push_back(Place(enemy, float(i * 20), 100));
        bullets.push_back(Place(bullet, float(i * 20), 200));
    }
    const auto searches = [](const CInstance* instance) { return instance->lastCollisionPass == NEAR_FEW; };
    for (int width : {1, 500}) {
        large->SetImageXScale(float(width));
        HandleCollision();
        for (CInstance* instance : bullets)
            instance->SetPosition(instance->x + 1, 200);
        for (CInstance* instance : enemies)
            instance->SetPosition(instance->x + 1, 100);
        hit->SetPosition(hit->x + 1, 0);
        CollisionTree_Flush();
        ASSERT_TRUE(MarkThoseNearFew());
        EXPECT_TRUE(searches(hit));
        EXPECT_EQ(std::ranges::count_if(bullets, searches), 0);
        EXPECT_EQ(std::ranges::count_if(enemies, searches), width > 1 ? 10 : 0) << "whom large areas are for";
    }
}

TEST_F(CollisionStage, AHeapOfEnemiesIsNoWholeLevel) {
    const int sprite = Draw(10, 10);
    const int enemy = NewObject(sprite), bullet = NewObject(sprite);
    LogCollisions(enemy, bullet);
    for (int i = 0; i < 30; ++i)
        Place(enemy, 0, 0);
    std::vector<CInstance*> bullets;
    for (int i = 0; i < 150; ++i)
        bullets.push_back(Place(bullet, float(i), 200));
    CollisionTree_Flush();
    ASSERT_TRUE(MarkThoseNearFew());
    EXPECT_NE(bullets[0]->lastCollisionPass, NEAR_FEW);
}
