// How the tree grows, splits and shrinks. Rectangles that reach infinitely far have no area that could be
// compared: every choice below comes to a result all the same.
#include "collision/rtree.h"

#include <cmath>

#include "object/instance.h"

namespace {

[[maybe_unused]] constexpr char STAYS_DURING_SEARCHES[] =
    "the collision tree stays as it is while it is searched";

} // namespace

// --- nodes -------------------------------------------------------------------------------------------------

void RTreeNode::Append(const TreeBox& box, Item item) {
    boxes[count] = box;
    items[count++] = item;
    (level ? item.child->parent : item.instance->treeNode) = this;
}

void RTreeNode::RemoveAt(int position) {
    --count;
    boxes[position] = boxes[count];
    items[position] = items[count];
}

int RTreeNode::Find(const RTreeNode* child) const {
    int position = 0;
    while (items[position].child != child)
        ++position;
    CHECK_RULE(position < count, "a node of the collision tree is a branch of its parent");
    return position;
}
int RTreeNode::Find(const CInstance* instance) const {
    int position = 0;
    while (items[position].instance != instance)
        ++position;
    CHECK_RULE(position < count, "an instance is in the collision tree where it says");
    return position;
}

TreeBox RTreeNode::GetCover() const {
    TreeBox cover = boxes[0];
    for (int i = 1; i < count; ++i)
        cover = cover.Union(boxes[i]);
    return cover;
}

// The branch that has to grow least, of equals the smallest one.
int RTreeNode::ChooseSubtree(const TreeBox& box) const {
    int best = 0;
    float leastGrowth = INFINITY, leastArea = INFINITY;
    for (int i = 0; i < count; ++i) {
        const float area = boxes[i].Area(), growth = box.Union(boxes[i]).Area() - area;
        if (!(growth < leastGrowth || (growth == leastGrowth && area < leastArea))) continue;
        best = i;
        leastGrowth = growth;
        leastArea = area;
    }
    return best;
}

RTreeNode* RTree::NewNode(int32_t level) {
    RTreeNode* node = freeNodes;
    if (node) {
        freeNodes = node->parent;
    } else {
        if (usedOfLastBlock == BLOCK_NODES) {
            blocks.push_back(std::make_unique<Block>());
            usedOfLastBlock = 0;
        }
        node = &blocks.back()->nodes[usedOfLastBlock++];
    }
    node->count = 0;
    node->level = level;
    node->parent = nullptr;
    return node;
}

void RTree::Release(RTreeNode* node) {
    node->parent = freeNodes;
    freeNodes = node;
}

void RTree::Clear() {
    CHECK_RULE(!CheckScope<RTree>::IsOpen(), STAYS_DURING_SEARCHES);
    const auto isAnywhere = [](const TreeBox&) { return true; };
    SearchBy(isAnywhere, [](CInstance* instance) {
        instance->treeNode = nullptr;
        instance->Set(INSTANCE_IN_COLLISION_TREE, false);
        return true;
    });
    blocks.clear();
    usedOfLastBlock = BLOCK_NODES;
    freeNodes = root = nullptr;
}

// --- insertion ---------------------------------------------------------------------------------------------

void RTree::Insert(CInstance* instance, const TreeBox& box) {
    CHECK_RULE(!CheckScope<RTree>::IsOpen(), STAYS_DURING_SEARCHES);
    CHECK_RULE(!instance->treeNode, "an instance is in the collision tree once");
    instance->Set(INSTANCE_IN_COLLISION_TREE);
    if (!root) root = NewNode(0);
    InsertAt(0, box, {.instance = instance});
}

void RTree::InsertAt(int32_t level, const TreeBox& box, RTreeNode::Item item) {
    RTreeNode* node = root;
    while (node->level > level) {
        const int position = node->ChooseSubtree(box);
        node->boxes[position] = node->boxes[position].Union(box);
        node = node->items[position].child;
    }
    RTreeNode* sibling = Add(node, box, item);
    while (sibling && node != root) {
        RTreeNode* parent = node->parent; // when that splits, too, the node may get another one
        parent->boxes[parent->Find(node)] = node->GetCover();
        sibling = Add(parent, sibling->GetCover(), {.child = sibling});
        node = parent;
    }
    if (!sibling) return;
    root = NewNode(node->level + 1);
    root->Append(node->GetCover(), {.child = node});
    root->Append(sibling->GetCover(), {.child = sibling});
}

// --- splitting ---------------------------------------------------------------------------------------------

namespace {

// Divides the branches of a full node, and one more, between two nodes.
class Division {
  public:
    Division(const RTreeNode& node, const TreeBox& box, RTreeNode::Item item) {
        for (int i = 0; i < node.count; ++i) {
            boxes[i] = node.boxes[i];
            items[i] = node.items[i];
        }
        boxes[COUNT - 1] = box;
        items[COUNT - 1] = item;
        ChooseSeeds();
        Distribute();
    }
    void Fill(RTreeNode& node, int group) const {
        for (int i = 0; i < COUNT; ++i)
            if (groupOf[i] == group) node.Append(boxes[i], items[i]);
    }

  private:
    static constexpr int COUNT = RTreeNode::MOST + 1, FULL = COUNT - RTreeNode::FEWEST;
    static constexpr int NONE = -1;

    struct Group {
        int count = 0;
        TreeBox cover;
        float area;

        float GrowthFor(const TreeBox& box) const { return cover.Union(box).Area() - area; }
    };

    // The two that would waste most room in one node.
    void ChooseSeeds() {
        float areas[COUNT];
        TreeBox cover = boxes[0];
        for (int i = 0; i < COUNT; ++i) {
            areas[i] = boxes[i].Area();
            cover = cover.Union(boxes[i]);
        }
        int first = 0, second = 1;
        float mostWaste = -cover.Area() - 1;
        for (int i = 0; i < COUNT; ++i)
            for (int j = i + 1; j < COUNT; ++j) {
                const float waste = boxes[i].Union(boxes[j]).Area() - areas[i] - areas[j];
                if (!(waste > mostWaste)) continue;
                mostWaste = waste;
                first = i;
                second = j;
            }
        Assign(first, 0);
        Assign(second, 1);
    }

    // Those first to which it matters most where they go.
    void Distribute() {
        while (groups[0].count + groups[1].count < COUNT && groups[0].count < FULL && groups[1].count < FULL)
            AssignNext();
        const int remaining = groups[0].count == FULL ? 1 : 0;
        for (int& group : groupOf)
            if (group == NONE) group = remaining;
    }

    void AssignNext() {
        int next = NONE, nextGroup = 0;
        float mostDifference = -1;
        for (int i = 0; i < COUNT; ++i) {
            if (groupOf[i] != NONE) continue;
            const float difference = groups[1].GrowthFor(boxes[i]) - groups[0].GrowthFor(boxes[i]);
            const int group = difference >= 0 ? 0 : 1;
            const float weight = std::abs(difference);
            const bool isNext = next == NONE || weight > mostDifference ||
                                (weight == mostDifference && groups[group].count < groups[nextGroup].count);
            if (!isNext) continue;
            next = i;
            nextGroup = group;
            mostDifference = weight;
        }
        Assign(next, nextGroup);
    }

    void Assign(int branch, int number) {
        Group& group = groups[number];
        group.cover = group.count ? group.cover.Union(boxes[branch]) : boxes[branch];
        group.area = group.cover.Area();
        ++group.count;
        groupOf[branch] = number;
    }

    TreeBox boxes[COUNT];
    RTreeNode::Item items[COUNT];
    int groupOf[COUNT] = {NONE, NONE, NONE, NONE, NONE, NONE, NONE};
    Group groups[2];
};

} // namespace

// Answers the new node that took a part of a full one's branches, or null.
RTreeNode* RTree::Add(RTreeNode* node, const TreeBox& box, RTreeNode::Item item) {
    if (node->count < RTreeNode::MOST) {
        node->Append(box, item);
        return nullptr;
    }
    const Division division(*node, box, item);
    RTreeNode* sibling = NewNode(node->level);
    division.Fill(*sibling, 1);
    node->count = 0;
    division.Fill(*node, 0);
    return sibling;
}

// --- removal -----------------------------------------------------------------------------------------------

void RTree::Remove(CInstance* instance) {
    RTreeNode* node = instance->treeNode;
    if (!node) return;
    CHECK_RULE(!CheckScope<RTree>::IsOpen(), STAYS_DURING_SEARCHES);
    instance->treeNode = nullptr;
    instance->Set(INSTANCE_IN_COLLISION_TREE, false);
    node->RemoveAt(node->Find(instance));

    // Nodes with too few branches leave the tree, linked by `parent`, and their branches look for new places.
    RTreeNode* dissolved = nullptr;
    for (RTreeNode* parent; (parent = node->parent); node = parent) {
        const int position = parent->Find(node);
        if (node->count < RTreeNode::FEWEST) {
            parent->RemoveAt(position);
            node->parent = dissolved;
            dissolved = node;
            continue;
        }
        const TreeBox cover = node->GetCover();
        if (cover == parent->boxes[position]) break; // nothing changes above
        parent->boxes[position] = cover;
    }
    while ((node = dissolved)) {
        dissolved = node->parent;
        for (int i = 0; i < node->count; ++i)
            InsertAt(node->level, node->boxes[i], node->items[i]);
        Release(node);
    }
    if (root->level > 0 && root->count == 1) {
        node = root;
        root = node->items[0].child;
        root->parent = nullptr;
        Release(node);
    }
}
