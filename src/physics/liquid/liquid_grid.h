// Finds the particles near a place. The plane is cut into square cells, which wrap around into a table of a
// size that follows the number of particles: so the liquid may spread as far as it likes, and whoever asks
// gets some strangers too and must look at the distance.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <span>
#include <utility>
#include <vector>

#include "physics/liquid/liquid.h"

class LiquidGrid {
  public:
    void Build(const std::vector<LiquidParticle>& particles, float cellSize) {
        cellsInAMetre = 1 / cellSize;
        side = std::bit_ceil(std::max(8u, uint32_t(1.5 * std::sqrt(double(particles.size())))));
        starts.assign(size_t(side) * side + 2, 0);
        cells.resize(particles.size());
        sorted.resize(particles.size());
        for (size_t i = 0; i < particles.size(); ++i) {
            cells[i] = CellAt(Line(particles[i].position.x), Line(particles[i].position.y));
            ++starts[cells[i] + 2];
        }
        for (size_t cell = 2; cell < starts.size(); ++cell)
            starts[cell] += starts[cell - 1];
        for (size_t i = 0; i < particles.size(); ++i) // moves each cell's start down into its place
            sorted[starts[cells[i] + 1]++] = {particles[i].position, int32_t(i), cells[i]};
    }

    // Each pair closer than the size of a cell, once, with the way from the first to the second. Of a heap in
    // one cell only a few are paired with each, which is enough to drive it apart.
    template<class Visit> void ForEachPair(Visit visit) const {
        constexpr size_t MOST_PARTNERS = 24;
        const float reach = 1 / (cellsInAMetre * cellsInAMetre);
        // Pairs are gathered first and visited many at a time, and whoever is too far away is overwritten by
        // the next: so the processor has little to guess, which else takes most of the time.
        std::array<std::pair<const Place*, const Place*>, 512> pairs;
        size_t count = 0;
        const auto visitAll = [&] {
            for (const auto& [one, other] : std::span(pairs).first(count))
                visit(one->particle, other->particle, other->position - one->position);
            count = 0;
        };
        for (const Place& own : sorted) {
            if (count > pairs.size() - 5 * MOST_PARTNERS) visitAll();
            const auto pairWith = [&](std::span<const Place> others) {
                for (const Place& other : others.first(std::min(others.size(), MOST_PARTNERS))) {
                    pairs[count] = {&own, &other};
                    count += (other.position - own.position).LengthSquared() < reach;
                }
            };
            const int64_t column = own.cell & (side - 1), row = own.cell >> std::countr_zero(side);
            // The usual case is quick: cells side by side lie one after the other, unless the row wraps.
            if (column > 0 && column + 1 < side) {
                const uint32_t below = CellAt(column, row + 1);
                const std::span<const Place> beside(&own + 1, sorted.data() + starts[own.cell + 2]),
                    under(sorted.data() + starts[below - 1], sorted.data() + starts[below + 2]);
                if (beside.size() <= MOST_PARTNERS && under.size() <= MOST_PARTNERS) {
                    pairWith(beside);
                    pairWith(under);
                    continue;
                }
            }
            pairWith({&own + 1, sorted.data() + starts[own.cell + 1]});
            pairWith(In(CellAt(column + 1, row)));
            for (int64_t below = column - 1; below <= column + 1; ++below)
                pairWith(In(CellAt(below, row + 1)));
        }
        visitAll();
    }

    template<class Visit> void ForEachIn(const b2AABB& box, Visit visit) const {
        const int64_t left = Line(box.lowerBound.x), top = Line(box.lowerBound.y);
        const int64_t right = std::min(Line(box.upperBound.x), left + side - 1);
        const int64_t bottom = std::min(Line(box.upperBound.y), top + side - 1);
        for (int64_t row = top; row <= bottom; ++row)
            for (int64_t column = left; column <= right; ++column)
                for (const Place& place : In(CellAt(column, row)))
                    visit(place.particle);
    }

  private:
    struct Place {
        b2Vec2 position;
        int32_t particle;
        uint32_t cell;
    };
    int64_t Line(float metres) const {
        const float lines = metres * cellsInAMetre;
        if (!(std::abs(lines) < 1e15f)) return 0;
        return int64_t(lines) - (lines < 0);
    }
    uint32_t CellAt(int64_t column, int64_t row) const {
        return uint32_t(row & (side - 1)) * side + uint32_t(column & (side - 1));
    }
    std::span<const Place> In(uint32_t cell) const {
        return {sorted.data() + starts[cell], sorted.data() + starts[cell + 1]};
    }

    float cellsInAMetre = 1;
    uint32_t side = 8;
    std::vector<uint32_t> starts; // of each cell in `sorted`
    std::vector<uint32_t> cells;  // of each particle
    std::vector<Place> sorted;
};
