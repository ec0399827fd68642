// Finds the instances whose boxes overlap a rectangle, without looking at all the others. The same steps give
// the same tree, down to the order of its entries: it is the order in which game code gets the instances of a
// list and their collision events, so no tie may ever be decided in another way.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "core/memory_manager.h"

class CInstance;

struct TreeBox {
    float left, top, right, bottom;
};

struct RTreeNode {
    static constexpr int MOST = 6, FEWEST = 2; // branches; only the root may have fewer
    static constexpr int LANES = 8;            // as processors compare them; unused ones overlap nothing

    float left[LANES], top[LANES], right[LANES], bottom[LANES];
    union Item {
        RTreeNode* child;
        CInstance* instance; // in leaves
    } items[MOST];
    RTreeNode* parent; // null for the root
    int32_t count;
    int32_t level; // 0 for a leaf

    // One bit for each branch that overlaps the rectangle, edges included.
    uint32_t FindOverlaps(const TreeBox& box) const {
        uint32_t found = 0;
        for (int i = 0; i < LANES; ++i)
            found |= uint32_t((left[i] <= box.right) & (right[i] >= box.left) & (top[i] <= box.bottom) &
                              (bottom[i] >= box.top))
                     << i;
        return found;
    }
};

class RTree {
  public:
    RTree() = default;
    RTree(const RTree&) = delete;
    RTree& operator=(const RTree&) = delete;

    // An instance is in one tree at most, and there once.
    void Insert(CInstance* instance, const TreeBox& box);
    void Remove(CInstance* instance);
    void Clear(); // its instances may join again

    int32_t RootLevel() const { return root ? root->level : 0; }

    // Call `visit` with every instance whose box overlaps the rectangle, edges included, until it answers
    // false. It must leave the tree alone.
    template<class Visit> void Search(const TreeBox& box, Visit visit) const {
        if (root)
            Walk(
                *root, [&](const RTreeNode& node) { return node.FindOverlaps(box); }, visit);
    }
    // The same with a test of one's own, which answers as RTreeNode::FindOverlaps does.
    template<class Overlaps, class Visit> void SearchBy(Overlaps overlaps, Visit visit) const {
        if (root) Walk(*root, overlaps, visit);
    }

  private:
    struct Branch {
        TreeBox box;
        RTreeNode::Item item;
    };
    class Split;

    template<class Overlaps, class Visit>
    static bool Walk(const RTreeNode& node, const Overlaps& overlaps, Visit& visit) {
        for (uint32_t found = overlaps(node); found; found &= found - 1) {
            const RTreeNode::Item& item = node.items[__builtin_ctz(found)];
            if (!(node.level ? Walk(*item.child, overlaps, visit) : visit(item.instance))) return false;
        }
        return true;
    }

    void InsertBranch(const Branch& branch, int32_t level);
    RTreeNode* AddBranch(RTreeNode* node, const Branch& branch);
    void Grow(RTreeNode* sibling);
    RTreeNode* NewNode(int32_t level);
    void Release(RTreeNode* node);

    // Nodes come in blocks, which are kept as long as the tree has entries.
    static constexpr int BLOCK_NODES = 1024;
    struct Block : EngineObject {
        RTreeNode nodes[BLOCK_NODES];
    };
    std::vector<std::unique_ptr<Block>> blocks;
    int usedOfLastBlock = BLOCK_NODES;
    RTreeNode* freeNodes = nullptr; // linked by `parent`

    RTreeNode* root = nullptr; // null until the first entry comes
};
