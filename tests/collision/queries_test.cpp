// What game code learns about the room: shapes, places, distances.
#include <gmock/gmock.h>

#include <random>

#include "collision/builtin_tables.h"
#include "collision/collision_world.h"
#include "data/structures/ds_lists.h"
#include "script/variables.h"

using testing::ElementsAre;

namespace {

class Queries : public CollisionWorld {
  protected:
    // Calls a function as `self`, with `other` beside it.
    double Ask(const char* name, CInstance* self, std::initializer_list<double> numbers) {
        return Call(Collision_Builtins(), name, self, numbers);
    }
    std::vector<double> ListOf(int list) {
        std::vector<double> numbers;
        for (const RValue& value : *DsList_Get(list))
            numbers.push_back(value.real);
        DsList_Clear(list);
        return numbers;
    }
    const int box = Draw(10, 10);
};

} // namespace

// Through the tree or one by one, a query must find the same. Fractions matter: with whole pixels, the last
// one reaches beyond the number of its edge.
TEST_F(Queries, MissNobodyInTheTree) {
    Sprite_Get(Draw({{"#....", ".#...", "..#..", "...#.", "....#"}}))->precise = true;
    const int target = NewObject(box), child = NewObject(box + 1, target), callers = NewObject(box);
    std::mt19937 random(4711);
    const auto place = [&] { return float(random() % 1200) / 4 - 150; };
    std::vector<CInstance*> instances;
    for (int i = 0; i < 150; ++i)
        instances.push_back(Place(i % 2 ? target : child, place(), place()));
    CInstance* caller = Place(callers, 0, 0);
    size_t hits = 0;
    for (int round = 0; round < 1500; ++round) {
        if (round % 300 == 0) {
            InclusiveBBoxCollision = !InclusiveBBoxCollision;
            for (CInstance* instance : room.active)
                instance->MarkShapeChanged();
        }
        instances[random() % instances.size()]->SetPosition(place(), place());
        const float x1 = place(), y1 = place(), x2 = random() % 3 ? x1 + float(random() % 50) : x1;
        const float y2 = y1 + float(random() % 100) - 50;

        FoundInstances rectangle, line, touched, ellipse, point;
        Collision_FindRectangle(nullptr, x1, y1, x2, y2, target, true, false, &rectangle);
        Collision_FindLine(nullptr, x1, y1, x2, y2, target, true, false, &line);
        Collision_InstancePlace(caller, x1, y1, target, &touched);
        Collision_FindEllipse(nullptr, x1, y1, x2, y2, target, true, false, &ellipse);
        Collision_FindPoint(nullptr, x1, y1, target, true, false, &point);
        const bool isMeeting = Collision_PositionMeeting(x1, y1, target);
        const auto select = [&](const auto& test) {
            FoundInstances expected;
            std::ranges::copy_if(instances, std::back_inserter(expected), test);
            return expected;
        };
        const auto expect = [&](FoundInstances found, const char* name, const auto& test) {
            ASSERT_THAT(found, testing::UnorderedElementsAreArray(select(test))) << name << " " << round;
            hits += found.size();
        };
        // These come in the order of the object's list.
        EXPECT_EQ(ellipse,
                  select([&](CInstance* i) { return Instance_CollideEllipse(*i, x1, y1, x2, y2, true); }))
            << round;
        EXPECT_EQ(point, select([&](CInstance* i) { return Instance_CollidePoint(*i, x1, y1, true); }))
            << round;
        expect(rectangle, "rectangle",
               [&](CInstance* i) { return Instance_CollideRectangle(*i, x1, y1, x2, y2, true); });
        expect(line, "line", [&](CInstance* i) { return Instance_CollideLine(*i, x1, y1, x2, y2, true); });
        EXPECT_EQ(isMeeting, Collision_IsInstanceAtPoint(x1, y1, target));
        EXPECT_EQ(caller->x, 0);
        caller->SetPosition(x1, y1);
        expect(touched, "place", [&](CInstance* i) { return Collision_Instance(i, caller, true); });
        caller->SetPosition(0, 0);
    }
    EXPECT_GT(hits, 1000u);
}

TEST_F(Queries, NameTheirTargets) {
    const int parent = NewObject(box), child = NewObject(box, parent), other = NewObject(box);
    CInstance* self = Place(parent, 0, 0);
    CInstance* young = Place(child, 0, 0);
    CInstance* stranger = Place(other, 0, 0);
    CInstance* dead = Place(other, 0, 0);
    dead->Destroy();
    CInstance* asleep = Place(other, 0, 0);
    asleep->Deactivate();
    EndStage();
    struct Case {
        int target;
        std::vector<double> found, foundNotMe;
    };
    const double a = self->id, b = young->id, c = stranger->id;
    const Case cases[] = {
        {TARGET_ALL, {a, b, c}, {b, c}},
        {parent, {a, b}, {b}},
        {child, {b}, {b}},
        {self->id, {a}, {}},
        {young->id, {b}, {b}},
        {asleep->id, {}, {}},
        {TARGET_NOONE, {}, {}},
        {TARGET_SELF, {}, {}},
        {12345, {}, {}},
    };
    const int list = DsList_Create();
    for (const Case& test : cases) {
        const double target = test.target;
        for (bool notMe : {false, true}) {
            const std::vector<double>& expected = notMe ? test.foundNotMe : test.found;
            const auto check = [&](const char* name, std::initializer_list<double> first,
                                   std::initializer_list<double> all) {
                const double hit = Ask(name, self, first);
                EXPECT_EQ(expected.empty() ? hit == double(TARGET_NOONE)
                                           : std::ranges::count(expected, hit) == 1,
                          true)
                    << name << " " << target << " " << notMe;
                EXPECT_EQ(Ask((std::string(name) + "_list").c_str(), self, all), double(expected.size()))
                    << name;
                EXPECT_THAT(ListOf(list), testing::UnorderedElementsAreArray(expected))
                    << name << " " << target;
            };
            const double n = notMe, l = list;
            check("collision_point", {5, 5, target, 1, n}, {5, 5, target, 1, n, l, 0});
            check("collision_rectangle", {5, 5, 50, 50, target, 1, n}, {5, 5, 50, 50, target, 1, n, l, 0});
            check("collision_circle", {15, 5, 8, target, 1, n}, {15, 5, 8, target, 1, n, l, 0});
            check("collision_ellipse", {5, -5, 50, 20, target, 1, n}, {5, -5, 50, 20, target, 1, n, l, 0});
            check("collision_line", {5, 5, 50, 5, target, 1, n}, {5, 5, 50, 5, target, 1, n, l, 0});
            if (notMe) check("instance_place", {5, 5, target}, {5, 5, target, l, 0});
            if (!notMe) check("instance_position", {5, 5, target}, {5, 5, target, l, 0});
        }
    }
}

TEST_F(Queries, FindWhoeverHasJustWoken) {
    const int wall = NewObject(box), brick = NewObject(box, wall);
    CInstance* self = Place(NewObject(box), 0, 0);
    CInstance* sleeper = Place(brick, 100, 0);
    sleeper->Deactivate();
    EndStage();
    sleeper->Activate();
    for (const double target : {double(wall), double(TARGET_ALL)}) {
        EXPECT_EQ(Ask("place_meeting", self, {100, 0, target}), 1);
        EXPECT_EQ(Ask("place_empty", self, {100, 0, target}), 0);
        EXPECT_EQ(Ask("collision_point", self, {105, 5, target, 0, 1}), sleeper->id);
        EXPECT_EQ(Ask("collision_circle", self, {105, 5, 4, target, 0, 1}), sleeper->id);
        EXPECT_EQ(Ask("collision_rectangle", self, {90, -5, 120, 5, target, 0, 1}), sleeper->id);
        EXPECT_EQ(Ask("collision_line", self, {50, 5, 200, 5, target, 0, 1}), sleeper->id);
    }
    Ask("position_change", self, {105, 5, double(wall), 0});
    EXPECT_EQ(sleeper->object_index, wall);
    Ask("position_destroy", self, {105, 5});
    EXPECT_TRUE(sleeper->Has(INSTANCE_DESTROYED));
}

// The first few look through the object's list, those after them through the tree. Until the stage ends, an
// object also lists those who were of it before.
TEST_F(Queries, AnswerAlikeHoweverManyAsk) {
    const int rock = NewObject(box), pebble = NewObject(box, rock), egg = NewObject(box);
    for (int i = 1; i <= 100; ++i)
        Place(rock, float(i) * 20, 0);
    CInstance* woken = Place(pebble, 0, 0);
    CInstance* wokenLater = Place(pebble, 0, 0);
    CInstance* becomesEgg = Place(rock, 0, 0);
    CInstance* becomesPebble = Place(egg, 0, 0);
    Place(egg, 0, 0);
    CInstance* staysRock = Place(rock, 0, 0);
    woken->Deactivate();
    wokenLater->Deactivate();
    EndStage();
    wokenLater->Activate();
    woken->Activate();
    becomesPebble->ChangeObject(pebble, false);
    becomesEgg->ChangeObject(egg, false);
    ++EventPassCounter;
    for (int search = 0; search < 20; ++search) {
        FoundInstances found;
        Collision_FindPoint(nullptr, 5, 5, rock, false, false, &found);
        EXPECT_THAT(found, ElementsAre(becomesEgg, staysRock, becomesPebble, wokenLater, woken)) << search;
        EXPECT_EQ(Collision_FindEllipse(nullptr, 2, 2, 8, 8, rock, false, false, nullptr), becomesEgg);
    }
}

TEST_F(Queries, ListTheNearestFirst) {
    const int object = NewObject(box), list = DsList_Create();
    std::vector<double> ids;
    for (int x : {40, 0, 20, 10, 30})
        ids.push_back(Place(object, float(x), 0)->id);
    const double l = list;
    Ask("collision_line_list", nullptr, {-5, 5, 100, 5, double(object), 0, 0, l, 1});
    EXPECT_THAT(ListOf(list), ElementsAre(ids[1], ids[3], ids[2], ids[4], ids[0]));
    Ask("collision_rectangle_list", nullptr, {-5, 5, 65, 5, double(object), 0, 0, l, 1}); // from its middle
    EXPECT_EQ(ListOf(list)[0], ids[4]);
    EXPECT_EQ(ErrorOf([&] {
                  Ask("collision_point_list", nullptr, {5, 5, TARGET_ALL, 0, 0, 77, 0});
              }),
              "Data structure with index does not exist.");
}

// --- places ------------------------------------------------------------------------------------------------

TEST_F(Queries, TryPlacesWithoutGoingThere) {
    const int walker = NewObject(box), wall = NewObject(box), flower = NewObject(box);
    Object_Get(wall)->solid = true;
    CInstance* self = Place(walker, 0, 0);
    CInstance* stone = Place(wall, 20, 0);
    Place(flower, 40, 0);
    struct Case {
        const char* name;
        std::vector<double> arguments; // after x and y
        std::string free;              // for x = 5, 15, 35
    };
    const Case cases[] = {
        {"place_free", {}, "101"},
        {"place_empty", {}, "100"},
        {"place_empty", {double(flower)}, "110"},
        {"place_meeting", {double(wall)}, "010"},
        {"place_meeting", {double(stone->id)}, "010"},
        {"place_meeting", {TARGET_ALL}, "011"},
        {"place_meeting", {TARGET_SELF}, "000"},
        {"place_meeting", {TARGET_NOONE}, "000"},
        {"position_meeting", {TARGET_SELF}, "100"},
        {"position_meeting", {double(flower)}, "000"},
        {"position_empty", {}, "011"},
    };
    for (const Case& test : cases) {
        std::string answers;
        for (double x : {5, 15, 35}) {
            double more = test.arguments.empty() ? 0 : test.arguments[0];
            answers += test.arguments.empty()               ? Ask(test.name, self, {x, 5}) ? '1' : '0'
                       : Ask(test.name, self, {x, 5, more}) ? '1'
                                                            : '0';
            EXPECT_EQ(self->x, 0);
            EXPECT_EQ(self->bbox_right, 10);
        }
        EXPECT_EQ(answers, test.free) << test.name;
    }
    const char* NO_INSTANCE = "current self is not an instance";
    for (const char* name : {"place_free", "place_empty", "place_meeting", "place_snapped", "instance_place",
                             "distance_to_point", "distance_to_object"})
        EXPECT_EQ(ErrorOf([&] { Ask(name, Object_AsCaller(GlobalObject), {0, 0, 0}); }), NO_INSTANCE) << name;
}

TEST_F(Queries, MoveUntilContactAndOutOfIt) {
    const int walker = NewObject(box), wall = NewObject(box);
    Object_Get(wall)->solid = true;
    CInstance* self = Place(walker, 0, 0);
    Place(wall, 50, 0);
    const auto after = [&](auto move, float x, float direction, float distance, bool all) {
        self->SetPosition(x, 0);
        move(self, direction, distance, all);
        return self->x;
    };
    EXPECT_EQ(after(Collision_MoveContact, 0, 0, 100, false), 40);
    EXPECT_EQ(after(Collision_MoveContact, 0, 0, 25, true), 25);
    EXPECT_NEAR(after(Collision_MoveContact, 0, 180, 0, true), -1000, 0.01) << "the longest way";
    EXPECT_EQ(after(Collision_MoveContact, 45, 0, 100, true), 45) << "is not free to begin with";
    EXPECT_EQ(after(Collision_MoveOutside, 45, 0, 100, false), 60);
    EXPECT_EQ(after(Collision_MoveOutside, 45, 0, 5, true), 50);
    EXPECT_EQ(after(Collision_MoveOutside, 20, 0, 100, true), 20);
}

TEST_F(Queries, MeasureDistancesAndGrids) {
    const int walker = NewObject(box), wall = NewObject(box), nobody = NewObject(box);
    CInstance* self = Place(walker, 0, 0);
    CInstance* stone = Place(wall, 13.7f, 0);
    const auto toWall = [&](float x, float y) {
        stone->SetPosition(x, y);
        return Ask("distance_to_object", self, {double(wall)});
    };
    EXPECT_EQ(toWall(13.7f, 0), 3);
    EXPECT_EQ(toWall(10, 5), 0);
    EXPECT_EQ(toWall(-14.9f, -13), 5);
    EXPECT_NEAR(toWall(60010, 80010), 100000, 0.01) << "a distance whose square is large";
    EXPECT_EQ(Ask("distance_to_object", self, {double(nobody)}), 1000000);
    EXPECT_EQ(Ask("distance_to_object", self, {TARGET_SELF}), 1000000);
    EXPECT_EQ(Ask("distance_to_point", self, {13, -4}), 5);
    EXPECT_EQ(Ask("distance_to_point", self, {5, 5}), 0);

    struct Case {
        float x;
        double snap;
        bool isSnapped;
    };
    for (const Case& test :
         {Case{32.0004f, 16, true}, {32.01f, 16, false}, {31.9996f, 16, true}, {5, 0, true}, {5, -3, true}}) {
        self->SetPosition(test.x, 48);
        EXPECT_EQ(Ask("place_snapped", self, {test.snap, 16}), test.isSnapped) << test.x << " " << test.snap;
    }
}

TEST_F(Queries, ActOnWhateverCoversAPoint) {
    const int first = NewObject(box), second = NewObject(box);
    CInstance* here = Place(first, 0, 0);
    CInstance* there = Place(first, 20, 0);
    Ask("position_change", nullptr, {5, 5, double(second), 0});
    EXPECT_EQ(here->object_index, second);
    EXPECT_EQ(there->object_index, first);
    Ask("position_destroy", nullptr, {25, 5});
    EXPECT_TRUE(there->Has(INSTANCE_DESTROYED));
    EXPECT_FALSE(here->Has(INSTANCE_DESTROYED));
}

// Game code divides by nought, too. Nothing is found out there, and nobody is lost for it.
TEST_F(Queries, TakeAnyNumber) {
    Sprite_Get(box)->precise = true;
    const int object = NewObject(box);
    CInstance* self = Place(object, 0, 0);
    CInstance* other = Place(object, 5, 5);
    for (bool inclusive : {false, true})
        for (double odd : {double(NAN), double(INFINITY), -double(INFINITY), 1e30}) {
            InclusiveBBoxCollision = inclusive;
            for (const char* name : {"collision_line", "collision_rectangle", "collision_ellipse"})
                for (double y : {odd, 1000.0})
                    EXPECT_EQ(Ask(name, self, {odd, 1000, odd, y, TARGET_ALL, 1, 0}), double(TARGET_NOONE))
                        << name << odd;
            EXPECT_FALSE(Ask("place_meeting", self, {odd, 0, double(object)}));
            EXPECT_FALSE(Ask("position_meeting", self, {odd, 0, double(object)}));
            other->SetPosition(float(odd), 5);
            other->SetImageAngle(float(odd));
            EXPECT_FALSE(Ask("place_meeting", self, {0, 0, double(object)}));
            HandleCollision();
            other->SetImageAngle(0);
            other->SetPosition(5, 5);
            EXPECT_TRUE(Ask("place_meeting", self, {0, 0, double(object)})) << odd;
        }
}

// One that has just changed into a child of its object must not make the other children look entered.
TEST_F(Queries, ForAllFindTheKinOfAChangedInstance) {
    for (int family = 0; family < 8; ++family) {
        const int parent = NewObject(box), child = NewObject(box, parent);
        Place(child, 0, 0);
        Place(parent, 0, 0)->ChangeObject(child, false);
    }
    FoundInstances found;
    Collision_FindRectangle(nullptr, 0, 0, 5, 5, TARGET_ALL, false, false, &found);
    EXPECT_EQ(found.size(), 16u);
}
