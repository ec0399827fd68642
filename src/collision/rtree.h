// Finds the instances whose boxes overlap a rectangle, without looking at all the others. The same steps give
// the same tree, down to the order of its entries: it is the order in which game code gets the instances of a
// list and their collision events, so no tie may ever be decided in another way.
#pragma once

#include <bit>
#include <cstdint>
#include <memory>
#include <vector>

#include "core/check.h"
#include "core/memory_manager.h"

class CInstance;

// A rectangle whose edges belong to it. The processor compares all four at once: right and bottom are kept
// with their signs turned, so that smaller always means farther out.
class TreeBox {
  public:
    TreeBox() = default;
    TreeBox(float left, float top, float right, float bottom) : edges{left, top, -right, -bottom} {}

    float Left() const { return edges[0]; }
    float Top() const { return edges[1]; }
    float Right() const { return -edges[2]; }
    float Bottom() const { return -edges[3]; }
    float Area() const { return (edges[0] + edges[2]) * (edges[1] + edges[3]); }

    TreeBox Union(const TreeBox& other) const { return TreeBox(edges < other.edges ? edges : other.edges); }
    bool Overlaps(const TreeBox& other) const {
        return AreAll(edges <= Edges{-other.edges[2], -other.edges[3], -other.edges[0], -other.edges[1]});
    }
    bool operator==(const TreeBox& other) const { return AreAll(edges == other.edges); }

  private:
    using Edges = float __attribute__((vector_size(16)));
    using Answers = decltype(Edges() < Edges());

    explicit TreeBox(Edges edges) : edges(edges) {}
    static bool AreAll(Answers answers) {
#ifdef __SSE__
        return __builtin_ia32_movmskps(std::bit_cast<Edges>(answers)) == 0b1111;
#else
        return answers[0] & answers[1] & answers[2] & answers[3];
#endif
    }

    Edges edges;
};

struct RTreeNode {
    static constexpr int MOST = 6, FEWEST = 2; // branches; only the root may have fewer

    union Item {
        RTreeNode* child;
        CInstance* instance; // in leaves
    };

    void Append(const TreeBox& box, Item item);
    void RemoveAt(int position); // the last branch takes the place
    TreeBox GetCover() const;    // around all branches, of which there must be one
    int ChooseSubtree(const TreeBox& box) const;
    int Find(const RTreeNode* child) const;
    int Find(const CInstance* instance) const;

    TreeBox boxes[MOST]; // the smallest ones around what lies below
    Item items[MOST];
    RTreeNode* parent; // null for the root
    int32_t count;
    int32_t level; // 0 for a leaf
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

    // Call `visit` with every instance in a part of the tree, until it answers false: where boxes overlap the
    // rectangle, or where `isInside` says so of a box. The tree must stay as it is meanwhile.
    template<class Visit> void Search(const TreeBox& box, Visit visit) const {
        SearchBy([&](const TreeBox& other) { return box.Overlaps(other); }, visit);
    }
    template<class IsInside, class Visit> void SearchBy(const IsInside& isInside, Visit visit) const {
        const CheckScope<RTree> scope;
        if (root) Walk(*root, isInside, visit);
    }

  private:
    template<class IsInside, class Visit>
    static bool Walk(const RTreeNode& node, const IsInside& isInside, Visit& visit) {
        for (int i = 0; i < node.count; ++i) {
            if (!isInside(node.boxes[i])) continue;
            const RTreeNode::Item item = node.items[i];
            if (!(node.level ? Walk(*item.child, isInside, visit) : visit(item.instance))) return false;
        }
        return true;
    }

    void InsertAt(int32_t level, const TreeBox& box, RTreeNode::Item item);
    RTreeNode* Add(RTreeNode* node, const TreeBox& box, RTreeNode::Item item);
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
