// Which objects share a category, and which get none.
#include "physics/categories.h"

#include <set>

#include "object/object_world.h"

class Categories : public ObjectWorld {};

TEST_F(Categories, GoToObjectsThatCollideAndToAncestorsWithAsManyPartners) {
    const int ball = NewObject(), wall = NewObject(), cloud = NewObject();
    const int softBall = NewObject(ball), brick = NewObject(wall);
    Log(wall, EVENT_COLLISION, ball);
    Log(ball, EVENT_COLLISION, wall);
    Log(brick, EVENT_COLLISION, brick);

    CollisionCategoryTable table;
    const int32_t ofBalls = table.Assign(softBall), ofWalls = table.Assign(wall);
    EXPECT_EQ(table.Assign(ball), ofBalls);
    EXPECT_EQ(table.Assign(cloud), -1);
    const std::set<int32_t> all = {ofBalls, ofWalls, table.Assign(brick), -1};
    EXPECT_EQ(all.size(), 4u) << "a brick also collides with its like";
}
