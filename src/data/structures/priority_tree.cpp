#include "data/structures/priority_tree.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>

namespace {

constexpr size_t FEW_ENTRIES = 16; // are walked faster
constexpr double UNUSED = std::numeric_limits<double>::infinity();

} // namespace

double PriorityTree::Rank(const RValue* priority) const {
    if (!priority) return UNUSED;
    return priority->kind == VALUE_REAL ? -direction * priority->real : std::nan("");
}

void PriorityTree::Join(size_t node) {
    const double left = nodes[2 * node], right = nodes[2 * node + 1];
    nodes[node] = std::isnan(right) || right < left ? right : left;
}

void PriorityTree::Build(std::span<const RValue> priorities) {
    nodes.assign(2 * std::bit_ceil(priorities.size() + 1), UNUSED);
    for (size_t place = 0; place < priorities.size(); ++place)
        nodes[Leaves() + place] = Rank(&priorities[place]);
    for (size_t node = Leaves() - 1; node > 0; --node)
        Join(node);
}

void PriorityTree::Update(int place, const RValue* priority) {
    if (size_t(place) >= Leaves()) return Forget(); // outgrown, or never built
    size_t node = Leaves() + place;
    nodes[node] = Rank(priority);
    while ((node /= 2) > 0) {
        const double before = nodes[node];
        Join(node);
        if (nodes[node] == before) return; // and so is all above it
    }
}

// No later entry can displace the first one that is as good as the best. So that one wins, if it displaces
// whichever candidate came before it.
std::optional<int> PriorityTree::FindBest(std::span<const RValue> priorities, double precision) {
    if (priorities.size() <= FEW_ENTRIES) return {};
    if (nodes.empty()) Build(priorities);
    const double best = nodes[1];
    if (!(best < UNUSED)) return {};

    double bestBefore = UNUSED;
    size_t node = 1;
    while (node < Leaves()) {
        node *= 2;
        const bool asGood = nodes[node] == best || nodes[node] - best <= precision;
        if (!asGood) bestBefore = std::min(bestBefore, nodes[node++]);
    }
    if (!(bestBefore - nodes[node] > precision)) return {};
    return static_cast<int>(node - Leaves());
}
