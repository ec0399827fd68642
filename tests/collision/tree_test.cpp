// The tree finds what is there, and always in the same order.
#include <gmock/gmock.h>

#include <random>

#include "collision/collision_world.h"

using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::UnorderedElementsAreArray;

namespace {

class Tree : public CollisionWorld {
  protected:
    Tree() {
        const int object = ObjectWorld::NewObject();
        for (int i = 0; i < 400; ++i)
            instances.push_back(Create(object));
    }
    ~Tree() override { tree.Clear(); }

    std::vector<int> Search(const TreeBox& box) const {
        std::vector<int> numbers;
        tree.Search(box, [&](CInstance* instance) {
            numbers.push_back(instance->id - instances[0]->id);
            return true;
        });
        return numbers;
    }

    std::vector<CInstance*> instances;
    RTree tree;
    const TreeBox everywhere = {-INFINITY, -INFINITY, INFINITY, INFINITY};
};

} // namespace

// Game code sees the order in lists and in its collision events. These numbers come from a second, plain
// program that follows the same rules: if they change, games behave differently.
TEST_F(Tree, KeepsItsOrder) {
    const auto insert = [&](int i, int shift) {
        const int x = (i * 37 + shift) % 100, y = (i * 61 + shift) % 100, size = 5 + i * 7 % 20;
        tree.Insert(instances[i], TreeBox(float(x), float(y), float(x + size), float(y + size)));
    };
    for (int i = 0; i < 24; ++i)
        insert(i, 0);
    EXPECT_THAT(Search(everywhere), ElementsAre(0, 3, 8, 13, 16, 18, 21, 1, 9, 14, 22, 4, 12, 17, 20, 2, 5, 7,
                                                10, 15, 23, 6, 11, 19));
    for (int i = 0; i < 24; i += 3)
        tree.Remove(instances[i]);
    EXPECT_THAT(Search(everywhere), ElementsAre(19, 11, 8, 13, 16, 1, 22, 14, 4, 20, 17, 2, 5, 7, 10, 23));
    for (int i = 0; i < 24; i += 3)
        insert(i, 50);
    EXPECT_THAT(Search(everywhere), ElementsAre(19, 11, 15, 8, 13, 16, 9, 12, 1, 22, 14, 18, 4, 20, 17, 0, 21,
                                                2, 7, 10, 3, 6, 5, 23));
    EXPECT_EQ(tree.RootLevel(), 1);
    for (int i = 0; i < 21; ++i)
        tree.Remove(instances[i]);
    EXPECT_THAT(Search(everywhere), ElementsAre(21, 22, 23));
    EXPECT_EQ(tree.RootLevel(), 0);
}

TEST_F(Tree, FindsWhatOverlaps) {
    std::mt19937 random(4711);
    const auto randomBox = [&] {
        const int x = int(random() % 300), y = int(random() % 300);
        return SpriteBox{float(x), float(y), float(x + random() % 20), float(y + random() % 20)};
    };
    std::vector<SpriteBox> boxes(instances.size());
    for (int round = 0; round < 4000; ++round) {
        const size_t i = random() % instances.size();
        tree.Remove(instances[i]); // those that are not in it as well
        boxes[i] = round % 5 ? randomBox() : SpriteBox{NAN, 0, 0, 0};
        if (round % 100 == 1) boxes[i] = {-INFINITY, 0, INFINITY, 1};
        if (round % 5)
            tree.Insert(instances[i], {boxes[i].left, boxes[i].top, boxes[i].right, boxes[i].bottom});
        if (round % 20) continue;
        const SpriteBox wanted = randomBox();
        std::vector<int> expected;
        for (size_t k = 0; k < boxes.size(); ++k)
            if (instances[k]->treeNode && boxes[k].left <= wanted.right && boxes[k].right >= wanted.left &&
                boxes[k].top <= wanted.bottom && boxes[k].bottom >= wanted.top)
                expected.push_back(int(k));
        ASSERT_THAT(Search({wanted.left, wanted.top, wanted.right, wanted.bottom}),
                    UnorderedElementsAreArray(expected));
    }
}

// --- who is in the collision tree --------------------------------------------------------------------------

TEST_F(CollisionWorld, TreeHoldsThoseThatSomebodyMayAskFor) {
    const int sprite = Draw(10, 10);
    const int stone = NewObject(sprite), ball = NewObject(sprite), parent = NewObject(sprite),
              child = NewObject(sprite, parent);
    Log(ball, EVENT_COLLISION, ball);
    CInstance* instances[] = {Place(stone, 0, 0), Place(ball, 0, 0), Place(parent, 0, 0), Place(child, 0, 0)};
    const auto members = [&] {
        CollisionTree_Flush();
        std::string names;
        for (int i = 0; i < 4; ++i)
            if (instances[i]->Has(INSTANCE_IN_COLLISION_TREE)) names += "sbpc"[i];
        return names;
    };
    const auto find = [](int target, float x) {
        return Collision_FindRectangle(nullptr, x, 0, x + 5, 5, target, false, false);
    };
    EXPECT_EQ(members(), "b");
    instances[0]->SetSolid(true);
    EXPECT_EQ(members(), "sb");
    instances[0]->SetSolid(false);
    EXPECT_EQ(members(), "b");

    EXPECT_EQ(find(parent, 0), instances[2]);
    EXPECT_EQ(members(), "bpc");
    instances[3]->SetPosition(5000, 0);
    EXPECT_EQ(find(parent, 5000), instances[3]) << "far from where it was";

    // Queries for another object must not go by the place where the tree saw it last.
    instances[3]->ChangeObject(stone, false);
    instances[3]->SetPosition(100, 0);
    EXPECT_EQ(find(stone, 100), instances[3]);
    EXPECT_EQ(members(), "sbpc");

    CollisionTree_Rebuild(true);
    EXPECT_EQ(members(), "b");
    EXPECT_EQ(find(TARGET_ALL, 100), instances[3]);
    EXPECT_EQ(members(), "sbpc");
    const int late = NewObject(sprite); // made when everybody was tracked already
    CInstance* newcomer = Place(late, 200, 0);
    newcomer->SetPosition(300, 0);
    EXPECT_EQ(find(late, 300), newcomer);
    EXPECT_EQ(find(late, 200), nullptr);

    // An event that comes at run time: those that rest take part as well.
    CollisionTree_Rebuild(true);
    Log(stone, EVENT_COLLISION, parent);
    EXPECT_EQ(members(), "sbpc");
}
