// Finds the lowest or highest of a priority queue's priorities without looking at all of them. The answer is
// always that of a walk from the first place on which keeps its candidate until another is better by more
// than the precision; where the tree cannot be sure of that, it gives none. A heap would break ties
// otherwise.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "value/rvalue.h"

class PriorityTree {
  public:
    explicit PriorityTree(int direction) : direction(direction) {}
    int Direction() const { return direction; } // 1 looks for the highest, -1 for the lowest

    // Builds the tree when it is first needed. From then on every change must be told.
    std::optional<int> FindBest(std::span<const RValue> priorities, double precision);
    void Update(int place, const RValue* priority); // null for a place that is no longer in use
    void Forget() { nodes.clear(); }

  private:
    size_t Leaves() const { return nodes.size() / 2; }
    double Rank(const RValue* priority) const;
    void Join(size_t node);
    void Build(std::span<const RValue> priorities);

    const int direction;
    // Node n holds the lower rank of nodes 2n and 2n + 1; the second half stands for the places. Priorities
    // that are no reals rank as NaN, which rises to the root.
    std::vector<double> nodes;
};
